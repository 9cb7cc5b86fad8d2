import type { Bbox, Line } from "tesseract.js";
import { asRead, inReadingOrder, isMostlyArabic } from "./arabic.ts";
import { withLostWords } from "./lost-words.ts";
import { advice, joinParts, markdownTable, ourWords } from "./markdown.ts";
import { findTables } from "./pdf-tables.ts";
import { gapBetween, joined, type PlacedText } from "./placed-text.ts";
import { GUESSED, UNREAD_FIGURE } from "./reading.ts";
import {
  CLEAR_CONFIDENCE,
  cleaned,
  LEAST_WORD_CONFIDENCE,
  lineText,
  type ReadPage,
} from "./recognised-lines.ts";
import { isWithin, type RuledTable, tablesOfCells } from "./ruled-tables.ts";
import { LEAST_CONFIDENCE, type ReadWord, type TextLine } from "./second-reading.ts";
import { isChinese } from "./sign-places.ts";
import { CELL_GAP, uncertainRowIn, withWordsAsWritten } from "./words-as-written.ts";

/** In line heights, in a narrow column. */
const WIDEST_BLANK = 2.5;

const CROSSED_NOTE =
  "[Papers lie at different angles on this picture, so figures may stand beside words of another paper. Do not rely on which belongs to which: look at the picture if you can see pictures, or ask for a photo of each paper.]";

const rowNote = (row: string): string =>
  `[On this picture, numbers side by side among Arabic words, such as ${row}, are read from the right, each by itself. If they are the groups of one number, as on a card, it runs the other way round: look at the picture, or ask.]`;

const UNREAD_PAPER =
  "[Not recognised with certainty. What stands on it is not known: look at the picture, or ask for a photo of it.]";

/** In the picture's pixels. */
export interface PlacedWord {
  readonly text: string;
  /** In percent. */
  readonly confidence: number;
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** Null when none is recognised with certainty. */
export const textOfPapers = (texts: readonly (string | null | undefined)[]): string | null =>
  texts.some(Boolean)
    ? joinParts(
        texts.flatMap((text, index) => [
          ourWords(`### Paper ${index + 1} on this picture`),
          text || ourWords(UNREAD_PAPER),
        ]),
      )
    : null;

// Digits as in ١٢ may come out as a single 0, 1 or 7 too, with certainty, and an alef that stands apart as ١.
const WESTERN_DIGITS = /[2-689]|\d\D?\d/;
const ARABIC_INDIC_DIGITS = /[٠٢-٩]|١\P{L}?١/gu;
/** Of the sure figures with others. A point or a letter may come out as one. */
const FEW_INDIC = 0.1;

/** In lines that run from top to bottom, quotations have other marks. */
const COMMA_IN_COLUMN = /^["“”'‘’,]+$/;

/** Of such lines. Where a sign is missing, mostly a comma, a blank parts the words. */
export const textOfColumns = (columns: readonly Line[]): string =>
  columns
    .map(({ words }) => {
      const signs = words.flatMap(({ symbols }) => symbols);
      return signs
        .map(({ text, confidence, bbox }, index) => {
          const end = signs[index - 1]?.bbox.y1 ?? bbox.y0;
          const gap = bbox.y0 - end > (bbox.x1 - bbox.x0) / 2 ? " " : "";
          const isGuess = confidence < LEAST_WORD_CONFIDENCE && isChinese(text);
          return gap + text.replace(COMMA_IN_COLUMN, "，") + (isGuess ? GUESSED : "");
        })
        .join("");
    })
    .join("\n");

/**
 * The lines, with ruled tables in their places. What else stands in columns comes once more as a table: a line alone does not
 * show which cell is empty.
 *
 * Digits as in ١٢ are taken for others or for Latin letters, with a high confidence.
 */
export function textOf({ lines: read, isCrossed, upright, cells }: ReadPage): string {
  const lines = withWordsAsWritten(withLostWords(read, upright));
  const text = lines.map(lineText).join();
  const western = lines.flatMap(({ words }) =>
    words.filter((word) => WESTERN_DIGITS.test(word.text) && word.confidence >= CLEAR_CONFIDENCE),
  );
  const isArabic = isMostlyArabic(text);
  const indicCount = text.match(ARABIC_INDIC_DIGITS)?.length ?? 0;
  const isArabicIndic = isArabic && indicCount >= FEW_INDIC * western.length;
  // On a page with more Latin text, nothing else tells of which kind its digits are.
  const isLoneArabic = (line: TextLine) => !isArabic && isMostlyArabic(lineText(line));
  const isUnsure = ({ text, confidence }: ReadWord, isInArabic: boolean) => {
    if (isArabicIndic) return /[\p{N}\p{sc=Latin}]/u.test(text);
    if (/[٠-٩]/.test(text)) return true;
    return isInArabic
      ? /[\p{N}\p{sc=Latin}]/u.test(text) && confidence < CLEAR_CONFIDENCE
      : /\p{N}/u.test(text) && confidence < LEAST_CONFIDENCE;
  };
  const sure = lines.map((line) => {
    const isInArabic = isLoneArabic(line);
    const words = line.words.map((word) => {
      if (isUnsure(word, isInArabic)) return { ...word, text: UNREAD_FIGURE };
      const isWord = isChinese(word.text) || /\p{sc=Latin}{2}/u.test(word.text);
      // Arabic words come out as Latin ones.
      const isMisread = isArabic && /\p{sc=Latin}/u.test(word.text) && word.confidence < CLEAR_CONFIDENCE;
      const isGuess = isMisread || (isWord && word.confidence < LEAST_WORD_CONFIDENCE);
      return isGuess ? { ...word, text: word.text + GUESSED } : word;
    });
    return { words, bbox: line.bbox };
  });
  const ruled = tablesOfCells(cells, (cell) => {
    const own = sure.map(({ words }) => words.filter(({ bbox }) => isWithin(bbox, cell)));
    return cleaned(lineText({ words: own.flatMap(asRead) }));
  });
  // What stands between its cells would be lost with the line.
  const isInCell = ({ bbox }: ReadWord) => cells.some((cell) => isWithin(bbox, cell.bbox));
  const tableOf = ({ words }: TextLine) =>
    ruled.find(({ bbox }) => words.every((word) => isWithin(word.bbox, bbox) && isInCell(word)));
  const parts: (string[] | RuledTable)[] = [];
  for (const line of sure) {
    const [table, last] = [tableOf(line), parts.at(-1)];
    const text = lineText(line.words.some(isInCell) ? { words: asRead(line.words) } : line);
    if (table && !parts.includes(table)) parts.push(table);
    else if (!table && Array.isArray(last)) last.push(text);
    else if (!table) parts.push([text]);
  }
  const texts = sure.filter((line) => !tableOf(line)).flatMap(cellsOfLine);
  const tables = findTables(texts, true);
  const row = isArabic && texts.map(({ text }) => uncertainRowIn(text)).find(Boolean);
  return joinParts([
    isCrossed ? ourWords(CROSSED_NOTE) : "",
    row ? advice(rowNote(row)) : "",
    ...parts.map((part) =>
      Array.isArray(part) ? cleaned(part.join("\n")) : markdownTable(inReadingOrder(part.rows)),
    ),
    ...tables.map(inReadingOrder).map(markdownTable),
  ]);
}

/** It reads a page that lies askew after it has turned it, so the places are turned back. */
export async function wordsOf({ lines, rotateRadians }: ReadPage, picture: Buffer): Promise<PlacedWord[]> {
  const { default: sharp } = await import("sharp");
  const { width = 0, height = 0 } = await sharp(picture).metadata();
  const [sine, cosine] = [Math.sin(rotateRadians), Math.cos(rotateRadians)];
  return lines
    .flatMap(({ words }) => words)
    .map(({ text, confidence, bbox: { x0, x1, y0, y1 } }) => {
      const corners = [x0, x1].flatMap((x) => [y0, y1].map((y) => [x - width / 2, y - height / 2] as const));
      const xs = corners.map(([x, y]) => x * cosine + y * sine + width / 2);
      const ys = corners.map(([x, y]) => y * cosine - x * sine + height / 2);
      return {
        ...{ text, confidence: Math.round(confidence) },
        ...{ left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) },
      };
    });
}

function cellsOfLine({ words, bbox }: TextLine): PlacedText[] {
  const cells: { place: PlacedText; readonly own: Set<ReadWord> }[] = [];
  const cellGap = isSpread(words, bbox) ? WIDEST_BLANK : CELL_GAP;
  for (const word of words.toSorted((one, other) => one.bbox.x0 - other.bbox.x0)) {
    const place: PlacedText = {
      text: word.text,
      left: word.bbox.x0,
      right: word.bbox.x1,
      y: bbox.y1,
      lastY: bbox.y1,
      lineCount: 1,
      fontSize: bbox.y1 - bbox.y0,
    };
    const last = cells.at(-1);
    if (!last || gapBetween(place, last.place) > cellGap) cells.push({ place, own: new Set([word]) });
    else {
      last.place = joined(last.place, place, " ");
      last.own.add(word);
    }
  }
  return cells.map(({ place, own }) => ({
    ...place,
    text: cleaned(lineText({ words: words.filter((word) => own.has(word)) })),
  }));
}

/** Words that are set apart evenly, so that the line fills its column. */
function isSpread(words: readonly ReadWord[], { y0, y1 }: Bbox): boolean {
  const gaps = words.slice(1).map(({ bbox }, index) => (bbox.x0 - (words[index]?.bbox.x1 ?? 0)) / (y1 - y0));
  const withLetters = words.filter(({ text }) => /\p{L}/u.test(text));
  return (
    gaps.length >= 4 &&
    withLetters.length > words.length / 2 &&
    Math.max(...gaps) <= WIDEST_BLANK &&
    Math.min(...gaps) >= Math.max(...gaps) / 2
  );
}
