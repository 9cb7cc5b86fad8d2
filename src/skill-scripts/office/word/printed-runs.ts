import type { Document, Element } from "@xmldom/xmldom";
import { hasReversedLetter } from "../look.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { childOf, isOn, nearest, setText } from "../templates/paragraphs.ts";
import { directionSet } from "../templates/turned-text.ts";

const STYLES = "word/styles.xml";
const PARTS = /^word\/(?:document|footnotes|endnotes|header\d*|footer\d*)\.xml$/;
/** Behind a letter or a sign, a number has its place: one more sign would draw what stands before the first to the other side. */
const BEGINS_WITH_NUMBER = /^[^\p{L}\u200e\u200f]*\p{Nd}/u;
const ENDS_FROM_LEFT = /(?:(?![\p{sc=Arabic}\p{sc=Hebrew}])\p{L}|\u200e)[^\p{L}\u200e\u200f]*$/u;

/**
 * In a paragraph from the right, Word sets each run from the left that doesn't say otherwise. LibreOffice goes by the letters
 * alone: the groups of a number without any changed places, and the dose behind a Latin name stood apart from its Arabic unit.
 * Such runs get signs that nobody sees. Answers whether there were any.
 */
export async function keepSidesOfRuns(file: OfficePackage): Promise<boolean> {
  const styles = file.has(STYLES) ? await file.part(STYLES) : null;
  // Which style a run has it from would take long to find.
  const isSetByStyle = styles !== null && elementsIn(styles, "rtl").some(isOn);
  const mayAllBeReversed = styles !== null && elementsIn(styles, "bidi").length > 0;
  let hasAny = false;
  for (const name of file.names(PARTS)) {
    const isConcerned = mayAllBeReversed || /<w:bidi\b/.test(await file.text(name));
    if (isConcerned && markRuns(await file.part(name), styles, isSetByStyle)) hasAny = true;
  }
  return hasAny;
}

function markRuns(part: Document, styles: Document | null, isSetByStyle: boolean): boolean {
  const directions = new Map<Element, string>();
  const directionOf = (paragraph: Element) => {
    const known = directions.get(paragraph) ?? directionSet(paragraph, styles);
    directions.set(paragraph, known);
    return known;
  };
  const before = new Map<Element, { readonly text: string; readonly isFromRight: boolean }>();
  let hasAny = false;
  for (const run of elementsIn(part, "r")) {
    const [text] = elementsIn(run, "t");
    const paragraph = nearest(run, ["p"]);
    if (!text || !paragraph) continue;
    const words = run.textContent ?? "";
    const format = childOf(run, "rPr");
    const own = format && childOf(format, "rtl");
    const isFromRight = own ? isOn(own) : isSetByStyle;
    const last = before.get(paragraph) ?? { text: "", isFromRight: true };
    const isConcerned = isFromRight ? own && ENDS_FROM_LEFT.test(last.text) : !hasReversedLetter(words);
    if (isConcerned && BEGINS_WITH_NUMBER.test(words) && directionOf(paragraph) === "rtl") {
      // In "25/3/2026: 42", the colon may be a run from the right between two from the left.
      const fromLeft = last.isFromRight ? "\u200f\u200e" : "\u200e";
      const written = text.textContent ?? "";
      setText(text, isFromRight ? `\u200f${written}` : written.replace(/(?=\S)/, fromLeft));
      hasAny = true;
    }
    before.set(paragraph, { text: last.text + run.textContent, isFromRight });
  }
  return hasAny;
}
