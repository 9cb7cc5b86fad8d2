/* Office programs cut a paragraph into runs wherever they like, so a phrase is found in the joined text. */
import type { Document, Element } from "@xmldom/xmldom";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { releaseControl } from "./content-controls.ts";

const TEXT_PARTS =
  /^(?:word\/(?:document|header\d*|footer\d*|footnotes|endnotes)|ppt\/(?:slides|notesSlides)\/\w+|xl\/(?:sharedStrings|worksheets\/\w+))\.xml$/;

/** A paragraph, a workbook's shared text, and a text inside a cell. */
const PARAGRAPH_NAMES = ["p", "si", "is"];

export const textPartsOf = (file: OfficePackage) =>
  Promise.all(file.names(TEXT_PARTS).map((name) => file.part(name)));

/** With `parent` itself, when it is one. */
export const paragraphsIn = (parent: Document | Element): Element[] =>
  PARAGRAPH_NAMES.flatMap((name) => [
    ...(parent.localName === name ? [parent as Element] : []),
    ...elementsIn(parent, name),
  ]);

export function nearest(element: Element, names: readonly string[]): Element | null {
  for (let parent = element.parentNode; parent; parent = parent.parentNode)
    if (names.includes(parent.localName ?? "")) return parent as Element;
  return null;
}

/** Not those of a text box inside it, which has paragraphs of its own. */
export const piecesOf = (paragraph: Element) =>
  elementsIn(paragraph, "t").filter((piece) => nearest(piece, PARAGRAPH_NAMES) === paragraph);

export const textOfParagraph = (paragraph: Element) =>
  piecesOf(paragraph)
    .map((piece) => piece.textContent)
    .join("");

/** The new text takes the format of the run in which the old one began. Null from `replacementOf` leaves a match. */
export function replaceInParagraph(
  paragraph: Element,
  pattern: RegExp,
  replacementOf: (match: RegExpMatchArray) => string | null,
): void {
  const pieces = piecesOf(paragraph);
  const before = pieces.map((piece) => piece.textContent ?? "");
  const after = [...before];
  // From the end, so that the earlier matches keep their places.
  for (const match of [...before.join("").matchAll(pattern)].reverse()) {
    const replacement = replacementOf(match);
    if (replacement === null) continue;
    let offset = 0;
    before.forEach(({ length }, index) => {
      const [from, to, text = ""] = [
        match.index - offset,
        match.index + match[0].length - offset,
        after[index],
      ];
      offset += length;
      if (to > 0 && from < length)
        after[index] = text.slice(0, Math.max(0, from)) + (from >= 0 ? replacement : "") + text.slice(to);
    });
  }
  pieces.forEach((piece, index) => {
    if (after[index] !== before[index]) setText(piece, after[index] ?? "");
  });
}

export function releaseControlsAround(piece: Element): void {
  for (let control = nearest(piece, ["sdt"]); control; control = nearest(control, ["sdt"]))
    releaseControl(control);
}

export function setText(piece: Element, text: string): void {
  releaseControlsAround(piece);
  // XML cannot hold control characters, and Word refuses a file with one.
  const clean = text.replace(/(?![\t\n])\p{Cc}/gu, "");
  const lines = piece.prefix === "w" ? clean.split("\n") : [clean];
  lines.forEach((line, index) => {
    const element = elementLike(piece, "t", line);
    // Slides keep blanks anyway, and know no such attribute.
    if (piece.prefix !== "a") element.setAttribute("xml:space", "preserve");
    if (index) piece.parentNode?.insertBefore(elementLike(piece, "br"), piece);
    piece.parentNode?.insertBefore(element, piece);
  });
  piece.parentNode?.removeChild(piece);
}
