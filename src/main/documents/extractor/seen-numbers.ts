/* Telephone numbers and the like in Office files, which may be typed the other way round so that they look right. */
import {
  directionOfFirstWord,
  numbersSeenTurned,
  tellUnclear,
  type UnclearNumbers,
  withNumbersAsRead,
} from "../../../shared/text-direction/index.ts";
import { stylesOf, type WordStyles } from "../../../shared/word-numbering/index.ts";
import { advice } from "./markdown.ts";
import { child, isOn, outermost, seenChildren, type XmlElement } from "./xml.ts";

export const unclearNumbersNote = (unclear: UnclearNumbers): string =>
  unclear.size ? advice(`[${tellUnclear(unclear)}]`) : "";

/** As a cell of a workbook has them. Where nothing tells, it stays as it is stored, since formulas and filters go by that. */
export function cellWithNumbersAsSeen(stored: string, unclear: UnclearNumbers): string {
  const direction = directionOfFirstWord(stored);
  const lines = stored.split("\n").map((line) => {
    let read = line;
    for (const { start, typed, text, other } of numbersSeenTurned(line, direction))
      if (other) unclear.set(typed, typed === text ? other : text);
      else read = read.slice(0, start) + text + read.slice(start + typed.length);
    return read;
  });
  return lines.join("\n");
}

interface Piece {
  readonly text: string;
  /** Null for the end of a line. */
  readonly element: XmlElement | null;
  readonly isFromLeft: boolean;
}

/** Word sets each run from the left that doesn't say otherwise. On slides, the letters alone count. */
function piecesIn(element: XmlElement, isFromLeft: boolean): Piece[] {
  return seenChildren(element).flatMap((one) => {
    if (one.name === "p" || one.name === "txbxContent") return [];
    if (one.name === "t") return { text: one.text, element: one, isFromLeft };
    if (one.name === "br" || one.name === "tab") return { text: "\n", element: null, isFromLeft };
    return piecesIn(one, one.name === "r" && isFromLeft ? !isOn(child(one, "rPr", "rtl")) : isFromLeft);
  });
}

/** Writes each number of a text or a slide as its readers see it. */
export function readNumbersAsSeen(part: XmlElement, unclear: UnclearNumbers, styles?: WordStyles): void {
  for (const paragraph of paragraphsIn(part)) {
    const settings = child(paragraph, "pPr");
    const isSetByStyle = () =>
      styles && stylesOf(paragraph, styles).some((style) => isOn(child(style, "pPr", "bidi")));
    const own = child(paragraph, "pPr", "bidi");
    const isFromRight =
      /^(?:1|true)$/.test(settings?.attributes.rtl ?? "") || (own ? isOn(own) : isSetByStyle());
    const pieces = piecesIn(paragraph, styles !== undefined);
    const written = pieces.map(({ text }) => text).join("");
    // Most paragraphs have no number that anybody asks this of.
    let fromLeft: readonly boolean[] | undefined;
    const isKept = (place: number) => {
      fromLeft ??= pieces.flatMap(({ text, isFromLeft }) =>
        Array.from({ length: text.length }, () => isFromLeft),
      );
      return fromLeft[place] === true;
    };
    const read = withNumbersAsRead(written, isFromRight ? "rtl" : "ltr", unclear, isKept);
    if (read === written) continue;
    let end = 0;
    for (const { text, element } of pieces) {
      if (element) element.text = read.slice(end, end + text.length);
      end += text.length;
    }
  }
}

/** Also those in text boxes of another one. */
const paragraphsIn = (part: XmlElement): XmlElement[] =>
  outermost(part, "p").flatMap((one) => [one, ...paragraphsIn(one)]);
