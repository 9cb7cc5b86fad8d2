/* Signs that Word takes from a typeface of symbols, and stores by their place in it. */

/** From "A" on, and from 0xa1 on. */
const [GREEK, OPERATORS] = [
  "ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼",
  "ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…",
];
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
  const known = typeface === "Symbol" ? symbolAt(Number.parseInt(code, 16) & 0xff) : "";
  return known || DRAWN[typeface]?.[code.slice(-2).toUpperCase()] || `[sign ${code} of ${typeface}]`;
}

function symbolAt(place: number): string {
  if (place < 0x41) return String.fromCharCode(place);
  return place < 0xa1 ? GREEK.charAt(place - 0x41) : OPERATORS.charAt(place - 0xa1);
}
