/* Some programs end a line of Chinese text at its last letter that has room, also within a number or a foreign word. */

import type { Piece } from "./pdf-annotations.ts";
import type { PlacedText } from "./placed-text.ts";
import { MAX_LINE_DISTANCE, MAX_SHIFT } from "./wrapped-cells.ts";

const CHINESE = /\p{sc=Han}/u;
const CHINESE_END = /[\p{sc=Han}，。、：；！？（）]$/u;
const WORD_END = /[\p{sc=Latin}\p{N}]+(?:[-/.][\p{sc=Latin}\p{N}]+)*$/u;
const WORD_START = /^[-/.]?[\p{sc=Latin}\p{N}]+(?:[-/.][\p{sc=Latin}\p{N}]+)*/u;
/** In font sizes, of a Latin letter or a figure. */
const LETTER = 0.7;

/**
 * Marks the lines whose last word goes on below. Such a line reaches as far as others of its column that end between Chinese
 * letters. Of two whole words, only those are taken for one that name a number, as "Excel" and "2024" do.
 */
export function withBrokenWords(pieces: readonly Piece[]): Piece[] {
  const lines = pieces.map(({ placed }) => placed).filter(({ text }) => text.trim());
  const wrapped = lines.flatMap((line, at) => {
    const next = lines[at + 1];
    return next && CHINESE.test(line.text) && isBelow(next, line) ? { line, next } : [];
  });
  const full = wrapped.filter(({ line }) => CHINESE_END.test(line.text.trim())).map(({ line }) => line);
  const broken = new Set(
    wrapped
      .filter(({ line, next }) => holdsNumber(line, next) && reachesEdge(line, full))
      .map(({ line }) => line),
  );
  return pieces.map((piece) =>
    broken.has(piece.placed) ? { ...piece, placed: { ...piece.placed, isBroken: true } } : piece,
  );
}

const isBelow = (next: PlacedText, { left, y, fontSize }: PlacedText): boolean =>
  next.y > y &&
  next.y - y <= MAX_LINE_DISTANCE * fontSize &&
  Math.abs(next.left - left) <= MAX_SHIFT * fontSize;

function holdsNumber({ text }: PlacedText, next: PlacedText): boolean {
  const [end, start] = [WORD_END.exec(text), WORD_START.exec(next.text)];
  return end !== null && start !== null && /\p{N}/u.test(end[0] + start[0]);
}

function reachesEdge({ left, right, fontSize }: PlacedText, full: readonly PlacedText[]): boolean {
  const column = full.filter((other) => Math.abs(other.left - left) <= MAX_SHIFT * fontSize);
  return column.length > 0 && column.every((other) => right + LETTER * fontSize > other.right);
}
