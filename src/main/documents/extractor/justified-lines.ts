/* The words of a justified line may stand as far apart as the cells of a table. */

import { cellsOf, gapBetween, isParted, joined, type PlacedText, type Span } from "./placed-text.ts";
import { FIGURE, firstWordOf, MAX_LINE_DISTANCE } from "./wrapped-cells.ts";

type Line = readonly PlacedText[];

/** In font sizes. */
export const WIDE_LINE = 15;
/** In font sizes. */
const MAX_UNEVENNESS = 0.1;
/** In font sizes, of a blank within a text. */
const MOST_BLANK = 0.6;
/** Of the gaps in a line: a stop may have more room behind it. */
const MIN_EVEN_SHARE = 3 / 4;
/** In font sizes, more than between its words. A stop has less behind it, and a heading above a wide column has more. */
const MOST_ROOM = 6;

export const isWide = ({ left, right, fontSize, lineCount }: PlacedText): boolean =>
  lineCount === 1 && right - left > WIDE_LINE * fontSize;

/** Nothing where a line does not tell. */
type Kind = "text" | "row" | undefined;

/**
 * Words stand equally far from each other, and cells below each other. A line of two words, or of Chinese letters that
 * do both, tells nothing by itself: it is what the lines are that begin and end with it.
 */
export function withJustifiedLinesJoined(texts: readonly PlacedText[], lines: readonly Line[]): PlacedText[] {
  const cells = lines.map(cellsOf);
  const kinds = cells.map((line, at) =>
    isBetweenRules(line, cells[at - 1], cells[at + 1]) ? "row" : kindOf(line, [cells[at - 1], cells[at + 1]]),
  );
  const around = kinds.map((): Kind[] => []);
  /** Returns what the line tells the next one, after it was told `said` by the line `from`. */
  const tell = (at: number, from: number, said: Kind): Kind => {
    const [line, other] = [cells[at], cells[from]];
    if (!line || !other || !isNear(line, other)) return kinds[at];
    const isFlush = areFlush(line, other);
    if (isFlush) around[at]?.push(said);
    else if (kinds[from] === "row") around[at]?.push("row");
    else if (other.length > 1 || other.some(isWide)) around[at]?.push(undefined);
    return kinds[at] ?? (isFlush ? said : undefined);
  };
  let said: Kind;
  for (const at of lines.keys()) said = tell(at, at - 1, said);
  said = undefined;
  for (const at of [...lines.keys()].reverse()) said = tell(at, at + 1, said);

  const whole = new Map<PlacedText, PlacedText | null>();
  for (const [at, line] of lines.entries()) {
    const near = around[at] ?? [];
    const isParagraph = near.length > 0 && !near.includes("row");
    const isText = near.includes("text") || (kinds[at] === "text" && isParagraph);
    if (cells[at]?.length === 1 || kinds[at] === "row" || !isText) continue;
    for (const [index, text] of line.entries()) whole.set(text, index === 0 ? asOneText(line) : null);
  }
  return texts.flatMap((text) => (whole.has(text) ? (whole.get(text) ?? []) : text));
}

const isBetweenRules = (line: Line, [above]: Line = [], [below]: Line = []): boolean =>
  line.length > 1 && line.every((cell) => above && below && isParted(above, cell) && isParted(cell, below));

function kindOf(line: Line, around: readonly (Line | undefined)[]): Kind {
  if (line.length === 1) return "text";
  if (line.filter(({ isCell, text }) => isCell && FIGURE.test(text)).length > 1) return "row";
  if (line.length === 2 && hasRoomForNext(line, around[1])) return "row";
  if (line.length === 2 && (!line.some(hasBlank) || around.some((other) => other && goesOn(line, other))))
    return undefined;
  // The mark of a list has room of its own. A single gap behind it tells nothing where all three stand in columns.
  const areCells = line.length === 3 && line.every(({ isCell, cellText }) => isCell || cellText);
  if (!hasEvenGaps(line) && (areCells || !hasEvenGaps(line.slice(1)))) return "row";
  return around.some((other) => other && hasGapsOf(line, other)) ? undefined : "text";
}

/** Then the first word of the next line would have stood in this one. */
const hasRoomForNext = ([left, right]: Line, next: Line | undefined): boolean =>
  left !== undefined && next !== undefined && gapBetween(left, right) > MOST_ROOM + firstWordOf(next);

/** As the text of a list does below itself, beside its marks. */
function goesOn([left, right]: Line, next: Line): boolean {
  if (!left || !right) return false;
  const slack = 2 * MAX_UNEVENNESS * left.fontSize;
  const { left: from, right: to } = spanOf(next);
  return Math.abs(right.left - from) <= slack || Math.abs(left.right - to) <= slack;
}

const hasBlank = ({ text }: PlacedText): boolean => /\s/.test(text.trim());

const isNear = ([line]: Line, [next]: Line): boolean =>
  line !== undefined && next !== undefined && Math.abs(line.y - next.y) <= MAX_LINE_DISTANCE * line.fontSize;

function areFlush(line: Line, next: Line): boolean {
  const [one, other] = [spanOf(line), spanOf(next)];
  const slack = 2 * MAX_UNEVENNESS * (line[0]?.fontSize ?? 0);
  return (
    Math.abs(one.right - other.right) <= slack &&
    (line.length > 1 || Math.abs(one.left - other.left) <= slack)
  );
}

const spanOf = (line: Line): Span => ({
  left: Math.min(...line.map(({ left }) => left)),
  right: Math.max(...line.map(({ right }) => right)),
});

/** The library joins words that stand near each other, and names no gap between them. */
function hasEvenGaps(line: Line): boolean {
  const gaps = line.slice(1).map((text, index) => gapBetween(text, line[index]));
  const middle = gaps.toSorted((one, other) => one - other)[gaps.length >> 1] ?? 0;
  if (Math.max(...gaps) > middle + MOST_ROOM) return false;
  const blanks = line.flatMap(({ text }) => text.trim().match(/\s+/g) ?? []).length;
  const even = gaps.filter((gap) => Math.abs(gap - middle) <= MAX_UNEVENNESS).length;
  const all = gaps.length + blanks;
  return gaps.length > 0 && all > 1 && even + (middle <= MOST_BLANK ? blanks : 0) >= MIN_EVEN_SHARE * all;
}

/** The columns of a table may be as wide as their texts, and then its rows have even gaps too, above each other. */
function hasGapsOf(line: Line, other: Line): boolean {
  const edgesOf = (texts: Line) =>
    texts.slice(1).map(({ left, fontSize }, index) => ({ left, fontSize, end: texts[index]?.right ?? left }));
  const [gaps, others] = [edgesOf(line), edgesOf(other)];
  const shared = gaps.filter(({ left, end, fontSize }) =>
    others.some((one) =>
      [one.left - left, one.end - end].some((shift) => Math.abs(shift) <= MAX_UNEVENNESS * fontSize),
    ),
  );
  return gaps.length > 0 && shared.length >= MIN_EVEN_SHARE * gaps.length;
}

const asOneText = (line: Line): PlacedText =>
  line
    .toSorted((one, other) => (one.pieces?.[0] ?? 0) - (other.pieces?.[0] ?? 0))
    .reduce((whole, text) => joined(whole, text, " "));
