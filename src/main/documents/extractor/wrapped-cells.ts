import { isMostlyArabic } from "./arabic.ts";
import {
  CELL_GAP,
  cellsOf,
  isParted,
  isSameLine,
  joined,
  overlap,
  type PlacedText,
  SAME_LINE,
} from "./placed-text.ts";

/** In font sizes. Chinese faces have tall lines. */
export const MAX_LINE_DISTANCE = 2;
/** In font sizes, of the left edge, the right edge or the middle. A caption stands a padding further out. */
export const MAX_SHIFT = 0.35;
/** Of the size of a table's own letters. */
export const MUCH_LARGER = 1.1;
/** In font sizes. Few typefaces have lines that stand further apart. */
const LOOSE_LINE = 1.75;
/** Between two letters, where a line may end without a blank. */
const WITHOUT_BLANK = /^([\p{sc=Han}，。、：；！？（）]{2}|.[，。、：；！？）]|（.)$/u;
/** As in a code or a span of time. A word such as "pre-" may have a blank behind it. */
const HYPHENED = /[\p{sc=Latin}\p{N}][-–/]$/u;
const HYPHENED_END = /^[\p{Lu}\p{N}]/u;
/** A whole one, as in a column of prices that is drawn by itself. A wrapped date ends in its stop. */
export const FIGURE = /^(\p{Sc}\s?)?\S*\p{N}(\s?[\p{Sc}%])?$/u;

/** In points. The thinnest that Word draws between rows by itself is half a point wide. */
export const TABLE_LINE = 0.25;

/** Of a cell's height, where its row's other cells stand. */
export const SHARES = [0, 1 / 2, 1];

type Stack = { whole: PlacedText; readonly lines: PlacedText[] };

/** Programs write a table cell by cell, so the lines of a wrapped cell follow each other in `texts`. */
export function withWrappedCellsJoined(texts: readonly PlacedText[]): PlacedText[] {
  const stacks: Stack[] = [];
  const cells = cellsOf(texts);
  const isFigureInRow = (cell: PlacedText | undefined): boolean =>
    cell !== undefined &&
    FIGURE.test(cell.text) &&
    cells.some((other) => isSameLine(cell, other) && !overlap(cell, other));
  for (const line of cells) {
    const stack = stacks.at(-1);
    const isBelow = stack !== undefined && standsBelow(line, stack.whole);
    const isFigureOfNextRow = isFigureInRow(stack?.lines.at(-1)) && isFigureInRow(line);
    if (isBelow && !isFigureOfNextRow) {
      stack.lines.push(line);
      stack.whole = withLine(stack.whole, line);
      continue;
    }
    // A column that is drawn by itself. Its first figure is no further line of the heading.
    const figure = isBelow && stack.lines.length > 1 ? stack.lines.pop() : undefined;
    if (stack && figure) stack.whole = stack.lines.reduce(withLine);
    for (const next of figure ? [figure, line] : [line]) stacks.push({ whole: next, lines: [next] });
  }
  const cut = cutByRows(stacks);
  const wholes = cut.map(({ whole }) => whole);
  return cut.flatMap((stack, position) => {
    const { whole, lines } = stack;
    if (lines.length === 1 || !standsInOneRow(whole, wholes)) return lines;
    if (isDrawnAfterRow(stack, wholes.slice(0, position)) || !isBelowHeading(lines, wholes))
      return { ...whole, lines };
    const [heading, ...cell] = lines;
    return heading && isFirstApart(lines) ? [heading, { ...cell.reduce(withLine), lines: cell }] : lines;
  });
}

/**
 * A spreadsheet program draws the wrapped cells of a column after all others, with hardly more room between two of them than
 * between two lines. The rows beside them tell which lines are one cell: all are aligned at the top, the middle or the bottom.
 */
function cutByRows(stacks: readonly Stack[]): Stack[] {
  const lines = stacks.flatMap((stack) => stack.lines);
  const single = stacks.flatMap((stack) => (stack.lines.length === 1 ? stack.whole : []));
  const cuts = stacks.map((stack) => {
    const rows = stack.lines.length > 1 ? rowsBeside(stack.whole, single) : [];
    const isInRows = rows.length > 1 || (rows.length === 1 && rowsBeside(stack.whole, lines).length === 1);
    return SHARES.map((share) => (isInRows ? cellsBeside(rows, stack.lines, share) : null));
  });
  const fitting = SHARES.map((_, share) => cuts.filter((cut) => cut[share]).length);
  return stacks.flatMap((stack, at) => {
    const possible = (cuts[at] ?? []).flatMap((cells, share) =>
      cells && cells.length > 1 ? { cells, room: roomBetween(cells), fitting: fitting[share] ?? 0 } : [],
    );
    const widest = Math.max(...possible.map(({ room }) => room));
    // Where the room tells nothing, the other cells do.
    const [best] = possible
      .filter(({ room }) => room > widest - TABLE_LINE)
      .sort((one, other) => other.fitting - one.fitting);
    return best?.cells.map((own) => ({ whole: own.reduce(withLine), lines: own })) ?? [stack];
  });
}

/** From the top. */
function rowsBeside(cell: PlacedText, texts: readonly PlacedText[]): number[] {
  const slack = SAME_LINE * cell.fontSize;
  return texts
    .filter((text) => text.y >= cell.y - slack && text.y <= cell.lastY + slack && !overlap(text, cell))
    .map(({ y }) => y)
    .sort((one, other) => one - other)
    .filter((y, index, places) => index === 0 || y - (places[index - 1] ?? y) > slack);
}

/** One for each row, which stands beside it at `share` of its height. Null where that leaves a line or a row. */
function cellsBeside(
  [row, ...further]: readonly number[],
  lines: readonly PlacedText[],
  share: number,
): PlacedText[][] | null {
  const [first] = lines;
  if (row === undefined || !first) return row === undefined && !first ? [] : null;
  for (const [at, { y, fontSize }] of lines.entries()) {
    if (Math.abs(first.y + share * (y - first.y) - row) > (SAME_LINE / 2) * fontSize) continue;
    const others = cellsBeside(further, lines.slice(at + 1), share);
    if (others) return [lines.slice(0, at + 1), ...others];
  }
  return null;
}

const roomBetween = (cells: readonly (readonly PlacedText[])[]): number =>
  Math.min(...cells.slice(1).map(([first], index) => (first?.y ?? 0) - (cells[index]?.at(-1)?.y ?? 0)));

export function withLine(above: PlacedText, line: PlacedText): PlacedText {
  const isWhole =
    above.isBroken ||
    WITHOUT_BLANK.test(above.text.slice(-1) + line.text.charAt(0)) ||
    (HYPHENED.test(above.text) && HYPHENED_END.test(line.text));
  return { ...joined(above, line, isWhole ? "" : " "), floor: line.floor, lineCount: above.lineCount + 1 };
}

function standsBelow(line: PlacedText, above: PlacedText): boolean {
  const distance = (line.y - above.lastY) / line.fontSize;
  const isNear = distance > SAME_LINE && distance <= MAX_LINE_DISTANCE;
  return isNear && isAligned(line, above) && !isParted(above, line);
}

/** By an edge, or the middle. */
export function isAligned(text: PlacedText, above: PlacedText): boolean {
  const [left, right] = [text.left - above.left, text.right - above.right];
  return [left, right, (left + right) / 2].some((shift) => Math.abs(shift) <= MAX_SHIFT * text.fontSize);
}

/** False for a paragraph, which has nothing beside it, and for a cell that spans several rows. */
function standsInOneRow(cell: PlacedText, all: readonly PlacedText[]): boolean {
  const slack = SAME_LINE * cell.fontSize;
  const row = all
    .filter(({ y, lastY }) => y <= cell.lastY + slack && lastY >= cell.y - slack)
    .sort((one, other) => one.left - other.left);
  return row.length > 1 && row.every(({ left }, position) => left > (row[position - 1]?.right ?? left - 1));
}

/** A heading is drawn before the row below it. */
const isDrawnAfterRow = ({ whole, lines }: Stack, before: readonly PlacedText[]): boolean =>
  before.some((text) => !overlap(text, whole) && lines.slice(1).some((line) => isSameLine(text, line)));

/** By the line between two rows. Those of one cell stand evenly. */
const isFirstApart = ([first, second, third]: readonly PlacedText[]): boolean =>
  first !== undefined &&
  second !== undefined &&
  third !== undefined &&
  second.y - first.y > third.y - second.y + TABLE_LINE;

/** In font sizes. A Chinese line may lack a letter, so that none begins with a stop. */
export function firstWordOf(line: readonly PlacedText[]): number {
  const first = line.at(isMostlyArabic(line.map(({ text }) => text).join("")) ? -1 : 0);
  if (!first) return 0;
  const [word = ""] = /^\s*(\p{sc=Han}{1,2}|[^\s\p{sc=Han}]+\s?)/u.exec(first.text) ?? [];
  return ((first.right - first.left) * word.length) / first.text.length / first.fontSize;
}

/** In a column as wide as the widest of `texts`, the first word below would have stood beside what is above it. */
export function hadRoom(above: PlacedText, below: PlacedText, texts: readonly PlacedText[]): boolean {
  const widest = Math.max(...texts.map(({ left, right }) => right - left));
  return above.right - above.left + (firstWordOf([below]) + CELL_GAP) * below.fontSize <= widest;
}

/**
 * With nothing beside its first line, which has larger letters, or is as far from the second as the nearest row is, or further
 * than the lines of other cells are from each other: a heading above a row. Two lines show a cell that holds both.
 */
function isBelowHeading(lines: readonly PlacedText[], all: readonly PlacedText[]): boolean {
  const [heading, cell] = lines;
  if (!heading || !cell) return false;
  const slack = SAME_LINE * heading.fontSize;
  // The other cells of a row may be centred beside one with several lines.
  const middle = (heading.y + (lines.at(-1)?.lastY ?? heading.y)) / 2;
  const isCentred = (text: PlacedText) =>
    !lines.some((line) => overlap(text, line)) && Math.abs((text.y + text.lastY) / 2 - middle) <= slack / 4;
  if (!isFirstApart(lines) && all.some(isCentred)) return false;
  const isBeside = (text: PlacedText) =>
    !overlap(text, heading) && text.y <= heading.y + slack && text.lastY >= heading.y - slack;
  if (all.some(isBeside)) return false;
  if (heading.fontSize > MUCH_LARGER * cell.fontSize) return true;
  const column = all.filter((text) => overlap(text, cell) || overlap(text, heading));
  const isRuled = heading.floor !== undefined && heading.floor === cell.floor;
  if (isRuled && column.some((text) => isParted(text, heading) && isOfRow(text, all))) return false;
  const distance = cell.y - heading.y;
  const distances = column.map(({ y, lastY }) => Math.max(y - cell.y, heading.y - lastY));
  if (distance + slack / 4 >= Math.min(...distances.filter((other) => other > slack))) return true;
  const steps = stepsIn(all.filter(({ y }) => y !== heading.y));
  if (steps.length > 0) return distance > Math.max(...steps) + slack / 4;
  const below = column.filter((text) => text.y > cell.lastY + slack && isOfRow(text, all));
  return distance > LOOSE_LINE * cell.fontSize && hadRoom(heading, cell, below);
}

const isOfRow = (text: PlacedText, all: readonly PlacedText[]): boolean =>
  all.some((other) => isSameLine(text, other) && !overlap(text, other));

/** From one line of a wrapped cell to its next. */
export const stepsIn = (cells: readonly PlacedText[]): number[] =>
  cells.flatMap(({ y, lastY, lineCount }) => (lineCount > 1 ? (lastY - y) / (lineCount - 1) : []));
