/* Signs that Word takes from a typeface of symbols, and stores by their place in it. */

import { letterOfSymbolFont } from "../../../shared/word-symbols/index.ts";

/** The boxes, ticks and arrows, of which forms are made. */
const DRAWN: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  Wingdings: {
    ...{ "6F": "☐", "71": "☐", "72": "☐", A8: "☐", "78": "☒", FD: "☒", FE: "☑", FB: "✗", FC: "✓" },
    ...{ DF: "←", E0: "→", E8: "→", "4A": "☺" },
  },
  "Wingdings 2": { A3: "☐", "2A": "☐", "52": "☑", "53": "☒", "54": "☒", "4F": "✗", "50": "✓" },
};

/** `code` is hexadecimal. */
export function symbolText(typeface: string, code: string): string {
  const known = typeface === "Symbol" ? letterOfSymbolFont(code) : "";
  return known || DRAWN[typeface]?.[code.slice(-2).toUpperCase()] || `[sign ${code} of ${typeface}]`;
}
