/* Signs that Word keeps as elements between the words: a hyphen at which no line ends, and those of its font "Symbol". */
import type { Document, Element } from "@xmldom/xmldom";
import { letterOfSymbolFont } from "../../../shared/word-symbols/index.ts";
import { elementLike, elementsIn, remove } from "../office-package.ts";
import { childOf, childrenOf, nearest } from "./paragraphs.ts";

const HYPHEN = "\u2011";
const FONT = "Symbol";
/** On the text that stands for a sign: its number, which a hyphen lacks. */
const MARK = "w:sign";

function letterOf(sign: Element): string {
  if (sign.nodeName === "w:noBreakHyphen") return HYPHEN;
  if (sign.nodeName !== "w:sym" || sign.getAttribute("w:font") !== FONT) return "";
  const letter = letterOfSymbolFont(sign.getAttribute("w:char") ?? "");
  return letter.trim();
}

/** Until `closeSigns`, they are text, so that a phrase may go over them as the agent reads them. */
export function openSigns(parts: readonly Document[]): void {
  for (const sign of parts.flatMap((part) =>
    ["noBreakHyphen", "sym"].flatMap((name) => elementsIn(part, name)),
  )) {
    const letter = letterOf(sign);
    if (!letter) continue;
    const text = elementLike(
      sign,
      nearest(sign, ["del", "p"])?.localName === "del" ? "delText" : "t",
      letter,
    );
    text.setAttribute(MARK, sign.getAttribute("w:char") ?? "");
    const run = sign.parentNode as Element;
    run.replaceChild(text, sign);
    const format = childOf(run, "rPr");
    const fonts = format && childOf(format, "rFonts");
    // A sign names its font itself. New words that join its run would be Greek in that.
    if (fonts?.getAttribute("w:ascii") === FONT && childrenOf(run).length === 2) remove(fonts);
  }
}

/** Those whose place in the text has stayed are signs again. */
export function closeSigns(parts: readonly Document[]): void {
  for (const text of parts.flatMap((part) => ["t", "delText"].flatMap((name) => elementsIn(part, name)))) {
    const number = text.getAttribute(MARK);
    if (!text.hasAttribute(MARK)) continue;
    const sign = elementLike(text, number ? "sym" : "noBreakHyphen");
    if (number) sign.setAttribute("w:font", FONT);
    if (number) sign.setAttribute("w:char", number);
    text.removeAttribute(MARK);
    if (text.textContent === letterOf(sign)) text.parentNode?.replaceChild(sign, text);
  }
}
