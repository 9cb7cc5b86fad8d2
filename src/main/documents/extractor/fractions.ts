/* A PDF has no fractions, only texts above and below a line. One after the other, the parts of 3/5 would be two numbers. */

import type { PaintedBox } from "../../../shared/pdf-glyphs/index.ts";
import { inTex } from "./equations.ts";
import type { Piece } from "./pdf-annotations.ts";
import { gapBetween, isSameLine, joined, overlap, type PlacedText, WORD_GAP } from "./placed-text.ts";

/** In points. */
const LINE_WIDTH = 2;
// In font sizes.
const [MOST_ABOVE, LEAST_BELOW, MOST_BELOW] = [0.8, 0.5, 1.5];
/** Between the base line of a part and that of the text beside the fraction. */
const LEAST_STEP = 0.2;
const MOST_STEP = 1.2;
const MOST_ROOM = 1;
const BLANK = 0.3;
/** A page draws the parts of a formula soon after each other. */
const PIECES_AROUND = 4;

export const STACKED_NOTE =
  "[On this page, texts stand above each other within a line, as the limits of a sum do. Their order below does not tell which belongs where: look at the page itself for them.]";

/** Each fraction as one text, in TeX. Where only a line parts two amounts, as above a total, nothing stands beside it. */
export function withFractions(pieces: readonly Piece[], boxes: readonly PaintedBox[]): Piece[] {
  const lines = boxes.filter(
    ({ left, right, top, bottom }) => Math.min(right - left, bottom - top) <= LINE_WIDTH,
  );
  let result = [...pieces];
  for (const line of lines) {
    if (line.right - line.left <= LINE_WIDTH) continue;
    const parts = partsOf(line, result);
    if (parts && !lines.some((other) => meets(other, line))) result = withFraction(result, line, parts);
  }
  return result.length < pieces.length ? withLinesJoined(result) : result;
}

const holdsFraction = ({ placed }: Piece): boolean => placed.text.includes("$\\frac{");

const isBlank = (piece: Piece | undefined): boolean => piece?.placed.text.trim() === "";

/** Else the texts around the fractions would look like the cells of a table. */
function withLinesJoined(pieces: readonly Piece[]): Piece[] {
  const result: Piece[] = [];
  for (const next of pieces) {
    // A blank may be wide, and stand anywhere.
    while (holdsFraction(next) && result.at(-1)?.endsLine === false && isBlank(result.at(-1))) result.pop();
    const last = result.at(-1);
    if (last && holdsFraction(last) && isBlank(next) && !last.endsLine) {
      result[result.length - 1] = { ...last, endsLine: next.endsLine };
      continue;
    }
    const isNext =
      last &&
      !last.endsLine &&
      (holdsFraction(last) || holdsFraction(next)) &&
      isSameLine(next.placed, last.placed) &&
      next.placed.left > last.placed.left &&
      gapBetween(next.placed, last.placed) <= MOST_ROOM;
    if (!isNext) {
      result.push(next);
      continue;
    }
    const isApart = gapBetween(next.placed, last.placed) > WORD_GAP && !/\s$/.test(last.placed.text);
    result[result.length - 1] = { ...next, placed: joined(last.placed, next.placed, isApart ? " " : "") };
  }
  return result;
}

interface Parts {
  readonly above: readonly Piece[];
  readonly below: readonly Piece[];
  readonly beside: PlacedText;
}

/** Null where they do not stand as those of a fraction do. */
function partsOf(line: PaintedBox, pieces: readonly Piece[]): Parts | null {
  const [above, below]: [Piece[], Piece[]] = [[], []];
  for (const piece of pieces) {
    const { text, left, right, y, fontSize } = piece.placed;
    if (!overlap(line, piece.placed) || !text.trim()) continue;
    const [rise, fall] = [(line.top - y) / fontSize, (y - line.bottom) / fontSize];
    const side =
      rise >= 0 && rise <= MOST_ABOVE ? above : fall >= LEAST_BELOW && fall <= MOST_BELOW ? below : null;
    if (!side) continue;
    // The library counts a blank behind it as a part of the text.
    const end = right - (/\s$/.test(text) ? BLANK * fontSize : 0);
    const isWithin = Math.max(line.left - left, end - line.right) <= LEAST_STEP * fontSize;
    if (!isWithin) return null;
    side.push(piece);
  }
  const [first, last] = [above[0]?.placed, below[0]?.placed];
  if (!first || !last) return null;
  const all = [...above, ...below].map(({ placed }) => placed);
  const width = Math.max(...all.map(({ right }) => right)) - Math.min(...all.map(({ left }) => left));
  if (line.right - line.left - width > MOST_ROOM * first.fontSize) return null;
  const beside = pieces.find(
    ({ placed }) => !all.includes(placed) && standsBetween(placed, first, last, line),
  );
  return beside ? { above, below, beside: beside.placed } : null;
}

/** Beside two texts of which one stands above the other, in the line that both belong to. */
function standsBetween(
  text: PlacedText,
  above: PlacedText,
  below: PlacedText,
  span: { left: number; right: number },
) {
  const steps = [text.y - above.y, below.y - text.y].map(
    (step) => step / Math.max(above.fontSize, text.fontSize),
  );
  const gap = gapBetween(text, span);
  return (
    text.text.trim() !== "" &&
    steps.every((step) => step >= LEAST_STEP && step <= MOST_STEP) &&
    gap <= MOST_ROOM &&
    gap > -LEAST_STEP
  );
}

/** As the lines of a table do, at one of its ends. */
function meets(other: PaintedBox, line: PaintedBox): boolean {
  const isSame = Math.max(Math.abs(other.left - line.left), Math.abs(other.right - line.right)) <= LINE_WIDTH;
  const isAt = (end: number) => other.left - LINE_WIDTH / 2 <= end && end <= other.right + LINE_WIDTH / 2;
  const isAsHigh = other.top - LINE_WIDTH / 2 <= line.bottom && line.top <= other.bottom + LINE_WIDTH / 2;
  return !isSame && isAsHigh && (isAt(line.left) || isAt(line.right));
}

function withFraction(
  pieces: readonly Piece[],
  { left, right }: PaintedBox,
  { above, below, beside }: Parts,
): Piece[] {
  const parts = new Set([...above, ...below]);
  const { y, lastY, fontSize } = beside;
  const text = `$\\frac{${textOf(above)}}{${textOf(below)}}$`;
  const placed: PlacedText = { text, left, right, y, lastY, lineCount: 1, fontSize };
  const first = pieces.findIndex((piece) => parts.has(piece));
  const endsLine = pieces.findLast((piece) => parts.has(piece))?.endsLine ?? false;
  const result = pieces.flatMap((piece, at) =>
    at === first ? { placed, endsLine } : parts.has(piece) ? [] : piece,
  );
  const isVisible = (piece: Piece) => piece.placed.text.trim() !== "";
  const own = result.findIndex((piece) => piece.placed === placed);
  const [before, behind] = [
    result.slice(0, own).findLastIndex(isVisible),
    result.findIndex((piece, at) => at > own && isVisible(piece)),
  ];
  const isBeside = (at: number) => result[at] !== undefined && isSameLine(result[at].placed, placed);
  // The library ends a line wherever a text stands higher.
  const from = isBeside(before) ? before : own;
  const to = isBeside(behind) ? behind : own;
  return result.map((piece, at) => (at >= from && at < to ? { ...piece, endsLine: false } : piece));
}

const textOf = (parts: readonly Piece[]): string =>
  parts
    .map(({ placed }) => ({ ...placed, text: placed.text.trim() }))
    .sort((one, other) => one.left - other.left)
    .map((placed) => ({
      ...placed,
      text: placed.text.startsWith("$") ? placed.text.slice(1, -1) : inTex(placed.text),
    }))
    .reduce((whole, part) => joined(whole, part, gapBetween(part, whole) > WORD_GAP ? " " : "")).text;

/** Whether a text stands above another within a line, and nothing tells what that means. */
export const hasStackedTexts = (pieces: readonly Piece[]): boolean => {
  const texts = pieces.map(({ placed }) => placed).filter(({ text }) => text.trim());
  return texts.some((above, at) =>
    texts.slice(at + 1, at + 1 + PIECES_AROUND).some((below) => {
      if (!overlap(above, below) || below.y <= above.y) return false;
      const both = joined(above, below, "");
      const around = texts.slice(Math.max(0, at - PIECES_AROUND), at + 2 * PIECES_AROUND);
      return around.some(
        (text) => text !== above && text !== below && standsBetween(text, above, below, both),
      );
    }),
  );
};
