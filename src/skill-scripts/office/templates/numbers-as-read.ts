/* Numbers whose groups somebody typed the other way round, so that they look right behind an Arabic word. */
import type { Document, Element } from "@xmldom/xmldom";
import { type Direction, unclearRowsIn, withNumbersAsRead } from "../../../shared/text-direction/index.ts";
import { hasReversedLetter } from "../look.ts";
import { asPlain } from "./letters-as-found.ts";
import {
  childOf,
  formulaAround,
  isOn,
  piecesAndBreaksOf,
  setText,
  textOfParagraph,
  textOfPiece,
} from "./paragraphs.ts";
import { directionSet, keepNumbers, newRowsIn } from "./turned-text.ts";

/**
 * Of a paragraph, with the text that it has once `write` is called. Null where each stands as it is read. Of what may as well be several
 * numbers, `isMeant` tells which ones count as one.
 */
function numbersAsRead(
  paragraph: Element,
  direction: Direction,
  isMeant: (row: string) => boolean = () => true,
) {
  const pieces = piecesAndBreaksOf(paragraph);
  const texts = pieces.map((piece) => {
    const text = textOfPiece(piece);
    return formulaAround(piece) ? "\n".repeat(text.length) : text;
  });
  const stored = texts.join("");
  // Word sets each run from the left that doesn't say otherwise.
  const fromLeft = pieces.flatMap((piece, index) => {
    const format = childOf(piece.parentNode as Element, "rPr");
    const isFromLeft = piece.prefix === "w" && !isOn(format && childOf(format, "rtl"));
    return texts[index]?.split("").map(() => isFromLeft) ?? [];
  });
  const asRead = withNumbersAsRead(stored, direction, new Map(), (place) => fromLeft[place] === true);
  const rows = unclearRowsIn(stored).filter((row) => !isMeant(row.split(" ").reverse().join(" ")));
  const read = rows.reduce((text, row) => {
    const start = stored.indexOf(row);
    return text.slice(0, start) + row + text.slice(start + row.length);
  }, asRead);
  if (read === stored) return null;
  const write = () => {
    let end = 0;
    for (const [index, piece] of pieces.entries()) {
      const start = end;
      end += texts[index]?.length ?? 0;
      const text = read.slice(start, end);
      if (text !== texts[index]) setText(piece, text);
    }
  };
  return { stored, read, write };
}

/** For paragraphs whose numbers get signs that keep them in order, and would stand turned with these. */
export function writeNumbersAsRead(paragraphs: readonly Element[], styles: Document | null): void {
  for (const paragraph of paragraphs) numbersAsRead(paragraph, directionSet(paragraph, styles))?.write();
}

/**
 * Where one of the phrases stands, the numbers of the paragraph are stored as readers see them, and phrases name them. They look as they did.
 * In a cell, formulas go by what is stored, so only a number that is named changes there.
 */
export function writeNumbersAsNamed(
  paragraphs: readonly Element[],
  phrases: readonly string[],
  styles: Document | null,
): void {
  const lines = phrases.flatMap((phrase) => phrase.split(/[\t\n]/)).map(asPlain);
  const named = lines.filter((line) => line.trim());
  const isConcerned = named.length > 0 && paragraphs.some((one) => hasReversedLetter(textOfParagraph(one)));
  for (const paragraph of isConcerned ? paragraphs : []) {
    const isCell = paragraph.localName !== "p";
    const direction = directionSet(paragraph, styles);
    const numbers = numbersAsRead(paragraph, direction, (row) => named.some((line) => line.includes(row)));
    if (!numbers) continue;
    const [stored, read] = [asPlain(numbers.stored), asPlain(numbers.read)];
    if (!named.some((line) => read.includes(line) && !(isCell && stored.includes(line)))) continue;
    numbers.write();
    if (!isCell) keepNumbers(paragraph, direction, styles, newRowsIn(numbers.read, numbers.stored));
  }
}
