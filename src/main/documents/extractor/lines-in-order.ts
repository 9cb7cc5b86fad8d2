import type { Bbox, Line } from "tesseract.js";
import { isMostlyArabic } from "./arabic.ts";
import { isBeside } from "./line-beginnings.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import { CLEAR_CONFIDENCE, chineseShareOf, lineText, meanConfidence } from "./recognised-lines.ts";
import { LEAST_CONFIDENCE, type ReadWord, type TextLine } from "./second-reading.ts";
import { around } from "./sign-places.ts";

/** Those of tables, before what stands below them. */
export function withLinesBetween(lines: readonly Line[], ofTables: readonly Line[]): Line[] {
  const result = [...lines];
  for (const line of ofTables.toReversed()) {
    const below = result.findIndex(({ bbox }) => bbox.y0 + bbox.y1 > line.bbox.y0 + line.bbox.y1);
    result.splice(below < 0 ? result.length : below, 0, line);
  }
  return result;
}

const WORD = /\p{sc=Han}|\p{L}{3}/u;

const isDoubtfulSign = ({ text, confidence }: ReadWord): boolean =>
  confidence < LEAST_CONFIDENCE && /\p{L}/u.test(text);

/** Adds to the lines, or between them, what was read on a second look, where a rule or a speck may look like a letter. */
export function withPassedOver(lines: readonly TextLine[], passedOver: readonly TextLine[]): TextLine[] {
  const result = [...lines];
  for (const { words: all, bbox } of passedOver) {
    // Specks don't read as a clear Chinese sign, or as a clear word, and the others beside one are the rest of a name.
    const isClear = ({ text, confidence }: ReadWord) => confidence >= CLEAR_CONFIDENCE && WORD.test(text);
    const isChineseText = chineseShareOf({ lines: [{ words: all, bbox }] }) > 1 / 2;
    const isText =
      (isChineseText && meanConfidence([{ words: all }]) >= LEAST_CONFIDENCE) || all.some(isClear);
    const words = isText
      ? all.map((word) => (isDoubtfulSign(word) ? { ...word, text: UNREAD_FIGURE } : word))
      : all.filter(
          ({ text, confidence }) =>
            text === UNREAD_FIGURE ||
            (confidence < LEAST_CONFIDENCE ? /\p{N}.*\p{N}/u : /[\p{L}\p{N}]/u).test(text),
        );
    if (words.length === 0) continue;
    const piece = { words, bbox };
    const distance = ({ bbox: { x0, x1 } }: TextLine) => Math.max(x0 - bbox.x1, bbox.x0 - x1);
    const [beside] = result
      .filter((line) => isBeside(line.bbox, bbox))
      .toSorted((one, other) => distance(one) - distance(other));
    if (beside) result[result.indexOf(beside)] = joinedLine(beside, piece);
    else {
      const below = result.findIndex((line) => line.bbox.y0 >= bbox.y1 && overlap(line.bbox, bbox));
      result.splice(below < 0 ? result.length : below, 0, piece);
    }
  }
  return result;
}

/** A title over short lines comes out below them. */
export function withTitleFirst(lines: readonly TextLine[]): TextLine[] {
  const [title, others]: [TextLine[], TextLine[]] = [[], []];
  for (const line of lines) {
    const isAbove = others.length > 0 && others.every(({ bbox }) => bbox.y0 >= line.bbox.y1);
    (isAbove ? title : others).push(line);
  }
  return [...title, ...others];
}

const overlap = (one: Bbox, other: Bbox): boolean => one.x0 < other.x1 && other.x0 < one.x1;

/** The layout analysis also passes over single columns between others, so the piece may belong between two words. */
function joinedLine(line: TextLine, piece: TextLine): TextLine {
  const isArabic = isMostlyArabic(lineText(line));
  const left = Math.min(...piece.words.map(({ bbox }) => bbox.x0));
  const next = line.words.findIndex(({ bbox }) => (isArabic ? bbox.x0 < left : bbox.x0 > left));
  return {
    words: line.words.toSpliced(next < 0 ? line.words.length : next, 0, ...piece.words),
    // Its height stays, or it would reach into the rows around it.
    bbox: { ...around(line.bbox, piece.bbox), y0: line.bbox.y0, y1: line.bbox.y1 },
  };
}
