/*
 * Boxes to tick. Word keeps some as signs of a symbol font or as settings of a field, which no phrase can name, and notes
 * in a control whether its box is ticked.
 */
import type { Document, Element } from "@xmldom/xmldom";
import { distinct } from "../../../shared/values/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { openChoices, storeChoices } from "./form-fields.ts";
import { hasOtherThanText, nearest, paragraphsIn, textOfParagraph } from "./paragraphs.ts";

const EMPTY = /^[☐□]$/;
const BOX = /^[☐□☑☒]$/;

/** By the last two digits of their numbers. */
const BOXES_OF_FONTS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  Wingdings: { "6F": "☐", "71": "☐", "72": "☐", A8: "☐", FD: "☒", FE: "☑" },
  "Wingdings 2": { "52": "☑", "53": "☒", "54": "☒", A3: "☐" },
};

const textOf = (piece: Element) => piece.textContent ?? "";

export const hasBoxes = (text: string): boolean => /[☐□☑☒]/.test(text);

/** The lines that hold any. Whether a box belongs to the words before or behind it, only a reader can tell. */
export const linesWithBoxes = (parts: readonly Document[]): string[] =>
  distinct(
    parts
      .flatMap(paragraphsIn)
      .filter((paragraph) => hasBoxes(textOfParagraph(paragraph)))
      .map(lineOf),
  );

/** A box alone in its cell would seem to be a phrase, which stands in many places. */
export function lineOf(paragraph: Element): string {
  const text = textOfParagraph(paragraph).trim();
  const row = /[\p{L}\p{N}]/u.test(text) ? null : nearest(paragraph, ["tr"]);
  return row ? paragraphsIn(row).map(textOfParagraph).join(" | ") : text;
}

function signOf(symbol: Element): string {
  const number = (symbol.getAttribute("w:char") ?? "").toUpperCase();
  const own = BOXES_OF_FONTS[symbol.getAttribute("w:font") ?? ""]?.[number.slice(-2)];
  const sign = own ?? String.fromCodePoint(Number.parseInt(number.slice(-4), 16) || 0);
  return BOX.test(sign) ? sign : "";
}

/** Until `closeBoxes`, those of a symbol font and of form fields are text. */
export function openBoxes(parts: readonly Document[]): void {
  openChoices(parts);
  for (const symbol of parts.flatMap((part) => elementsIn(part, "sym"))) {
    const sign = signOf(symbol);
    if (!sign) continue;
    const text = elementLike(symbol, "t", sign);
    for (const name of ["w:font", "w:char"]) text.setAttribute(name, symbol.getAttribute(name) ?? "");
    symbol.parentNode?.replaceChild(text, symbol);
  }
}

/** The untouched ones look as before, and Word knows which of the others are ticked. */
export function closeBoxes(parts: readonly Document[]): void {
  storeChoices(parts);
  for (const box of parts.flatMap((part) => elementsIn(part, "checkbox"))) {
    const control = nearest(box, ["sdt"]);
    const [content] = elementsIn(control ?? box, "sdtContent");
    // Its line was taken out, and Word would go on showing a place to click. One around a cell holds the cell.
    if (control && nearest(control, ["p"]) && !content?.textContent && !hasOtherThanText(control))
      remove(control);
    const shown = content ? elementsIn(content, "t").map(textOf).join("").trim() : "";
    if (!BOX.test(shown)) continue;
    const checked = elementsIn(box, "checked")[0] ?? elementLike(box, "checked");
    checked.setAttribute(`${box.prefix}:val`, EMPTY.test(shown) ? "0" : "1");
    if (!checked.parentNode) box.insertBefore(checked, box.firstChild);
  }
  for (const text of parts
    .flatMap((part) => elementsIn(part, "t"))
    .filter((one) => one.hasAttribute("w:char"))) {
    const symbol = elementLike(text, "sym");
    for (const name of ["w:font", "w:char"]) symbol.setAttribute(name, text.getAttribute(name) ?? "");
    text.parentNode?.replaceChild(symbol, text);
  }
}
