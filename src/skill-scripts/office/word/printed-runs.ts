import type { Document, Element } from "@xmldom/xmldom";
import { hasReversedLetter } from "../look.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { childOf, nearest, setText } from "../templates/paragraphs.ts";
import { directionSet } from "../templates/turned-text.ts";

const STYLES = "word/styles.xml";
const PARTS = /^word\/(?:document|footnotes|endnotes|header\d*|footer\d*)\.xml$/;
const LEFT_TO_RIGHT = "\u200e";

const isOn = (setting: Element) => !/^(?:0|false|off)$/.test(setting.getAttribute("w:val") ?? "");

/**
 * In a paragraph from the right, Word sets each run from the left that doesn't say otherwise. LibreOffice goes by the letters
 * alone, so the groups of a number without any changed places. Such runs get a sign that nobody sees. Answers whether there
 * were any.
 */
export async function keepRunsFromLeft(file: OfficePackage): Promise<boolean> {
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
  let hasAny = false;
  for (const run of elementsIn(part, "r")) {
    const [text] = elementsIn(run, "t");
    const words = run.textContent ?? "";
    if (!text || !/\p{Nd}/u.test(words) || hasReversedLetter(words)) continue;
    const format = childOf(run, "rPr");
    const own = format && childOf(format, "rtl");
    const paragraph = nearest(run, ["p"]);
    if ((own ? isOn(own) : isSetByStyle) || !paragraph || directionOf(paragraph) !== "rtl") continue;
    setText(text, LEFT_TO_RIGHT + text.textContent);
    hasAny = true;
  }
  return hasAny;
}
