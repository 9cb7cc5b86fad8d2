/* A PDF has no fractions, only texts above and below a line. One after the other, the parts of 3/5 would be two numbers. */

import { inTex } from "../../../shared/equation-fields/index.ts";
import {
  isOfOneBefore,
  type PaintedBox,
  smallTexts,
  withSmallWritten,
} from "../../../shared/pdf-glyphs/index.ts";
import { smallInTex } from "../../../shared/small-signs/index.ts";
import { ourWords } from "./markdown.ts";
import type { Piece } from "./pdf-annotations.ts";
import {
  gapBetween,
  isSameLine,
  joined,
  overlap,
  type PlacedText,
  type Span,
  WORD_GAP,
} from "./placed-text.ts";
import { isIndex, isSign, partsOfRoot, ROOT_SIGN, type Root, standsUnder } from "./roots.ts";

/** In points. */
const LINE_WIDTH = 2;
// In font sizes.
const [MOST_ABOVE, LEAST_BELOW, MOST_BELOW] = [0.8, 0.5, 1.5];
/** Between the base line of a part and that of the text beside the fraction. */
const LEAST_STEP = 0.2;
const MOST_STEP = 1.2;
const MOST_ROOM = 1;
const BLANK = 0.3;
/** From the base line of a text up to the line of a fraction beside it. */
const AXIS = 0.25;
const DIGIT_HEIGHT = 0.7;
/** A page draws the parts of a formula soon after each other. */
const PIECES_AROUND = 4;

export const STACKED_NOTE =
  "[On this page, texts stand above each other within a line, as the limits of a sum do. Their order below does not tell which belongs where: look at the page itself for them.]";

const ROOT_NOTE = "[a root whose index and inside cannot be told from this text: look at the page]";

/**
 * Each fraction and root as one text, in TeX. Where only a line parts two amounts, as above a total, nothing stands beside
 * it. `isWhole` unless a line may belong to a formula that was not read.
 */
export function withFormulas(
  pieces: readonly Piece[],
  lines: readonly PaintedBox[],
  roots: readonly Root[],
): { readonly pieces: Piece[]; readonly isWhole: boolean } {
  // What stands within another formula comes first.
  const inOrder = lines
    .filter((line) => widthOf(line) > LINE_WIDTH)
    .sort((one, other) => widthOf(one) - widthOf(other));
  const ruled = lines.filter((line) => roots.every(({ rule }) => rule !== line));
  const unread: PaintedBox[] = [];
  let result = withSmallTexts(pieces, inOrder, roots);
  for (const [at, line] of inOrder.entries()) {
    const root = roots.find(({ rule }) => rule === line);
    if (root) {
      // It may have a power.
      result = withSmallTexts(withRoot(result, root), inOrder.slice(at + 1), roots);
      continue;
    }
    if (ruled.some((other) => meets(other, line))) continue;
    const parts = partsOf(line, result);
    const beside = parts && besideOf(line, parts, { pieces: result, lines, roots });
    if (beside) result = withFraction(result, line, parts, beside);
    else if (parts && standsAsFraction(line, parts)) unread.push(line);
  }
  result = withSmallTexts(result, unread, roots);
  return {
    pieces: result.some(holdsFormula) ? withLinesJoined(result) : result,
    isWhole: unread.length === 0,
  };
}

function withSmallTexts(
  pieces: readonly Piece[],
  lines: readonly PaintedBox[],
  roots: readonly Root[],
): Piece[] {
  const texts = pieces.map(({ placed }) => placed);
  const indexes = texts.filter((text) => roots.some((root) => isIndex(root, text)));
  // What goes on as an index is one too.
  const isOfIndex = (text: PlacedText) =>
    indexes.some(
      (index) =>
        index.y === text.y &&
        index.fontSize === text.fontSize &&
        Math.abs(gapBetween(index, text)) <= 2 * WORD_GAP,
    );
  const smalls = smallTexts(
    texts,
    (text, beside) => isOfIndex(text) || beginsPart(text, beside, lines, roots),
  );
  const written = withSmallWritten(
    texts.map(({ text }) => text),
    smalls,
  );
  const result: Piece[] = [];
  for (const [at, { placed, endsLine }] of pieces.entries()) {
    const before = result.at(-1)?.placed;
    const text = written[at] ?? "";
    if (!before || !isOfOneBefore(smalls, at)) {
      result.push({ placed: { ...placed, text }, endsLine });
      continue;
    }
    const isInFormula = FORMULA.test(before.text) && before.text.endsWith("$");
    const whole = isInFormula ? `${before.text.slice(0, -1)}${smallInTex(text)}$` : before.text + text;
    const { left, right } = joined(before, placed, "");
    const level = smalls[at] ? before : placed;
    result[result.length - 1] = { placed: { ...level, text: whole, left, right }, endsLine };
  }
  return result;
}

/** Whether a small figure stands above its line as a part of a fraction or root, which what stands before it is not. */
function beginsPart(
  figure: PlacedText,
  before: Span & Pick<PlacedText, "y" | "fontSize">,
  lines: readonly PaintedBox[],
  roots: readonly Root[],
): boolean {
  const isAt = (line: Span, place: number) => place >= line.left && place <= line.right;
  const end = before.right - LEAST_STEP * before.fontSize;
  return (
    roots.some((root) => isIndex(root, figure) || isSign(root, before)) ||
    lines.some(
      (line) =>
        Math.abs(line.top - figure.y) <= MOST_BELOW * before.fontSize &&
        isAt(line, (figure.left + figure.right) / 2) !== isAt(line, end),
    )
  );
}

export const linesAmong = (boxes: readonly PaintedBox[]): PaintedBox[] =>
  boxes.filter(({ left, right, top, bottom }) => Math.min(right - left, bottom - top) <= LINE_WIDTH);

const widthOf = ({ left, right }: Span): number => right - left;

const FORMULA = /\$\\(?:frac|sqrt)/;

const holdsFormula = ({ placed }: Piece): boolean => FORMULA.test(placed.text);

const isBlank = (piece: Piece | undefined): boolean => piece?.placed.text.trim() === "";

/** Else the texts around the fractions would look like the cells of a table. */
function withLinesJoined(pieces: readonly Piece[]): Piece[] {
  const result: Piece[] = [];
  for (const next of pieces) {
    // A blank may be wide, and stand anywhere.
    while (holdsFormula(next) && result.at(-1)?.endsLine === false && isBlank(result.at(-1))) result.pop();
    const last = result.at(-1);
    if (last && holdsFormula(last) && isBlank(next) && !last.endsLine) {
      result[result.length - 1] = { ...last, endsLine: next.endsLine };
      continue;
    }
    const isNext =
      last &&
      !last.endsLine &&
      (holdsFormula(last) || holdsFormula(next)) &&
      isSameLine(next.placed, last.placed) &&
      next.placed.left > last.placed.left &&
      gapBetween(next.placed, last.placed) <= MOST_ROOM;
    if (!isNext) {
      result.push(next);
      continue;
    }
    // Two dollar signs would begin a formula of its own line.
    const isDouble = last.placed.text.endsWith("$") && next.placed.text.startsWith("$");
    const isGap = gapBetween(next.placed, last.placed) > WORD_GAP && !/\s$/.test(last.placed.text);
    const isApart = isDouble || isGap;
    result[result.length - 1] = { ...next, placed: joined(last.placed, next.placed, isApart ? " " : "") };
  }
  return result;
}

interface Parts {
  readonly above: readonly Piece[];
  readonly below: readonly Piece[];
}

/** Null where they do not stand as those of a fraction do. */
function partsOf(line: PaintedBox, pieces: readonly Piece[]): Parts | null {
  const [above, below]: [Piece[], Piece[]] = [[], []];
  for (const piece of pieces) {
    const { text, left, right, y, fontSize, reach = [y, y] } = piece.placed;
    if (!overlap(line, piece.placed) || !text.trim()) continue;
    const [rise, fall] = [(line.top - reach[1]) / fontSize, (reach[0] - line.bottom) / fontSize];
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
  return { above, below };
}

interface Page {
  readonly pieces: readonly Piece[];
  readonly lines: readonly PaintedBox[];
  readonly roots: readonly Root[];
}

/** The place of a text in the line that the fraction belongs to. Null where nothing tells that it is one. */
function besideOf(line: PaintedBox, { above, below }: Parts, { pieces, lines, roots }: Page): Level | null {
  const [first, last] = [above[0]?.placed, below[0]?.placed];
  if (!first || !last) return null;
  const { fontSize } = first;
  const others = pieces.filter((piece) => piece.placed.text.trim() && ![...above, ...below].includes(piece));
  const middle = { ...line, y: line.bottom + AXIS * fontSize, fontSize };
  if (roots.some((root) => standsUnder(root, middle))) return middle;
  const beside = others.find(({ placed }) => standsBetween(placed, first, last, line));
  if (beside) return beside.placed;
  const cell = cellAround(line, lines);
  const isAlone = cell && !others.some(({ placed }) => overlap(cell, placed) && isBetween(placed.y, cell));
  if (!isAlone || !standsAsFraction(line, { above, below })) return null;
  const isOfRow = ({ placed }: Piece) => isBetween(placed.y, { top: first.y - 1, bottom: last.y + 1 });
  return others.find(isOfRow)?.placed ?? middle;
}

const isBetween = (y: number, { top, bottom }: Pick<PaintedBox, "top" | "bottom">): boolean =>
  y > top && y < bottom;

/** Null unless lines stand on all its sides. */
function cellAround(line: PaintedBox, lines: readonly PaintedBox[]): PaintedBox | null {
  const upright = lines.filter((other) => other.top <= line.top && other.bottom >= line.bottom);
  const flat = lines.filter(
    (other) => other !== line && other.left <= line.left && other.right >= line.right,
  );
  const left = Math.max(...upright.map((other) => other.right).filter((right) => right <= line.left));
  const right = Math.min(...upright.map((other) => other.left).filter((start) => start >= line.right));
  const top = Math.max(...flat.map((other) => other.bottom).filter((bottom) => bottom <= line.top));
  const bottom = Math.min(...flat.map((other) => other.top).filter((start) => start >= line.bottom));
  return [left, right, top, bottom].every(Number.isFinite) ? { left, right, top, bottom } : null;
}

/** In the middle between its two texts, and they in the middle of it. A line under a word is nearer to that. */
function standsAsFraction(line: PaintedBox, { above, below }: Parts): boolean {
  const middleOf = ({ left, right }: Span) => (left + right) / 2;
  const [first, last] = [above, below].map((parts) =>
    parts.map(({ placed }) => placed).reduce((whole, part) => joined(whole, part, "")),
  );
  if (!first || !last) return false;
  const { fontSize } = first;
  const [over, under] = [line.top - first.y, last.y - DIGIT_HEIGHT * last.fontSize - line.bottom];
  return (
    Math.abs(over - under) <= LEAST_STEP * fontSize &&
    [first, last].every((part) => Math.abs(middleOf(part) - middleOf(line)) <= LEAST_STEP * fontSize)
  );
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

type Level = Pick<PlacedText, "y" | "fontSize">;

function withFraction(
  pieces: readonly Piece[],
  { left, right }: PaintedBox,
  { above, below }: Parts,
  { y, fontSize }: Level,
): Piece[] {
  const text = `$\\frac{${textOf(above)}}{${textOf(below)}}$`;
  return withFormula(pieces, [...above, ...below], {
    text,
    left,
    right,
    y,
    lastY: y,
    lineCount: 1,
    fontSize,
  });
}

function withRoot(pieces: readonly Piece[], root: Root): Piece[] {
  const parts = partsOfRoot(root, pieces);
  const first = parts?.under[0];
  if (!first) return withRootMarked(pieces, root);
  const { sign, index, under } = parts;
  const text = `$\\sqrt${index.length > 0 ? `[${textOf(index)}]` : ""}{${textOf(under)}}$`;
  const left = Math.min(...[sign, ...index].map(({ placed }) => placed.left));
  return withFormula(pieces, [sign, ...index, ...under], {
    ...first.placed,
    text,
    left,
    right: root.rule.right,
  });
}

const withRootMarked = (pieces: readonly Piece[], { sign }: Root): Piece[] =>
  pieces.map((piece) => {
    const { placed } = piece;
    const isOwn = placed.text.includes(ROOT_SIGN) && Math.abs(placed.y - sign.y) < 1 && overlap(sign, placed);
    const text = isOwn ? placed.text.replaceAll(ROOT_SIGN, ROOT_SIGN + ourWords(ROOT_NOTE)) : placed.text;
    return { ...piece, placed: { ...placed, text } };
  });

/** In the place of its parts. */
function withFormula(pieces: readonly Piece[], replaced: readonly Piece[], whole: PlacedText): Piece[] {
  const levels = replaced.flatMap(({ placed: { y, reach } }) => reach ?? [y]);
  const [top, bottom] = [Math.min(...levels), Math.max(...levels)];
  const placed: PlacedText = { ...whole, reach: [top, bottom] };
  const isGap = (piece: Piece) => {
    const { left, right, y } = piece.placed;
    const middle = (left + right) / 2;
    return isBlank(piece) && middle > whole.left && middle < whole.right && y >= top && y <= bottom;
  };
  const parts = new Set([...replaced, ...pieces.filter(isGap)]);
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

function textOf(parts: readonly Piece[]): string {
  const texts = parts
    .map(({ placed }) => ({ ...placed, text: placed.text.trim() }))
    .sort((one, other) => one.left - other.left)
    .map((placed) => ({
      ...placed,
      text: FORMULA.test(placed.text) ? placed.text.slice(1, -1) : inTex(placed.text),
    }));
  const smalls = smallTexts(texts);
  const written = withSmallWritten(
    texts.map(({ text }) => text),
    smalls,
  );
  return texts
    .map((part, at) => ({ ...part, text: smallInTex(written[at] ?? "") }))
    .reduce((whole, part, at) => {
      const isApart = !isOfOneBefore(smalls, at) && gapBetween(part, whole) > WORD_GAP;
      return joined(whole, part, isApart ? " " : "");
    }).text;
}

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
