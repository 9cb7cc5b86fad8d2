/* The words of a justified line may stand as far apart as the cells of a table. */

import { cellsOf, joined, type PlacedText } from "./placed-text.ts";
import { MAX_LINE_DISTANCE } from "./wrapped-cells.ts";

type Line = readonly PlacedText[];

/** In font sizes. */
export const WIDE_LINE = 15;
/** Fewer may stand equally far from each other by chance. */
const LEAST_WORDS = 4;
/** In font sizes. */
const MAX_UNEVENNESS = 0.1;
/** Of the gaps in a line: a stop may have more room behind it. */
const MIN_EVEN_SHARE = 3 / 4;

export const isWide = ({ left, right, fontSize, lineCount }: PlacedText): boolean =>
  lineCount === 1 && right - left > WIDE_LINE * fontSize;

/** A table's head may have even gaps too, but no other line of a paragraph above or below it. */
export function cellsOfLines(lines: readonly Line[]): PlacedText[][] {
  const cells = lines.map(cellsOf);
  const even = lines.map(hasEvenGaps);
  const isOfParagraph = (at: number, other: number) => {
    const [line, next] = [cells[at]?.[0], cells[other]?.[0]];
    if (!line || !next || Math.abs(line.y - next.y) > MAX_LINE_DISTANCE * line.fontSize) return false;
    return even[other] || (cells[other]?.length === 1 && isWide(next));
  };
  return lines.map((line, at) => {
    const isJustified = even[at] && (isOfParagraph(at, at - 1) || isOfParagraph(at, at + 1));
    const isRow = isJustified && (hasGapsOf(line, lines[at - 1]) || hasGapsOf(line, lines[at + 1]));
    return isJustified && !isRow ? [asOneText(line)] : (cells[at] ?? []);
  });
}

/** The columns of a table may be as wide as their texts, and then its rows have even gaps too, above each other. */
function hasGapsOf(line: Line, other: Line = []): boolean {
  const gapsOf = (texts: Line) =>
    texts.slice(1).map(({ left, fontSize }, index) => ({ left, fontSize, end: texts[index]?.right ?? left }));
  const [gaps, others] = [gapsOf(line), gapsOf(other)];
  const shared = gaps.filter(({ left, end, fontSize }) =>
    others.some((one) =>
      [one.left - left, one.end - end].some((shift) => Math.abs(shift) <= MAX_UNEVENNESS * fontSize),
    ),
  );
  return shared.length >= MIN_EVEN_SHARE * gaps.length;
}

/** Its words stand equally far from each other, while columns would begin or end so. */
function hasEvenGaps(line: Line): boolean {
  if (line.length < LEAST_WORDS) return false;
  const areEven = (distance: (text: PlacedText, before: PlacedText) => number) => {
    const all = line.slice(1).map((text, index) => distance(text, line[index] ?? text) / text.fontSize);
    const middle = all.toSorted((one, other) => one - other)[all.length >> 1] ?? 0;
    return (
      all.filter((one) => Math.abs(one - middle) <= MAX_UNEVENNESS).length >= MIN_EVEN_SHARE * all.length
    );
  };
  return (
    areEven((text, before) => text.left - before.right) &&
    !areEven((text, before) => text.left - before.left) &&
    !areEven((text, before) => text.right - before.right)
  );
}

const asOneText = (line: Line): PlacedText =>
  line
    .toSorted((one, other) => (one.pieces?.[0] ?? 0) - (other.pieces?.[0] ?? 0))
    .reduce((whole, text) => joined(whole, text, " "));
