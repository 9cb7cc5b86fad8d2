/* Where a page draws lines between the cells of a table, they tell which are empty, and which reach over several rows or columns. */

import type { PaintedBox } from "../../../shared/pdf-glyphs/index.ts";
import { linesAmong } from "./fractions.ts";
import type { Piece } from "./pdf-annotations.ts";
import { gapBetween, isSameLine, type PlacedText, ROW_GAP, type Span } from "./placed-text.ts";

// In points.
/** Lines that meet may end a little before each other, and cells that are framed one by one stand a little apart. */
const SLACK = 2.5;
const SHORTEST_LINE = 4;
/** A drawing or a map has more. */
const MOST_CELLS = 20_000;
const MOST_LINES = 2000;
/** A line above the headings, and one below the sums, may be cells with texts that stand apart. More are rows without standing lines. */
const MOST_ROWS_IN_ONE = 2;
/** In font sizes above the base line, where all letters are. */
const MIDDLE = 0.3;
/** In font sizes, from one line to the next. */
const LEAST_STEP = 0.8;

/** Between two drawn lines, in the order of the page. */
export interface Grid {
  readonly columns: readonly Span[];
  /** Where its lying lines are, from the top. */
  readonly edges: readonly number[];
}

/** The first row and column that it reaches over, and the last column. */
export interface GridCell {
  readonly grid: Grid;
  readonly row: number;
  readonly column: number;
  readonly lastColumn: number;
}

/** At one place, from one end to the other. */
interface Rule {
  readonly at: number;
  from: number;
  to: number;
}

/** Null where lines end within the table, so that what they surround is no cell. */
type Cells = readonly (readonly (GridCell | null | undefined)[])[];

interface PlacedGrid {
  readonly cells: Cells;
  readonly xs: readonly number[];
  readonly ys: readonly number[];
}

/**
 * Texts that reach over a line, or into each other since their row is too low for them, leave their whole table to what places
 * alone tell.
 */
export function withGridCells(pieces: readonly Piece[], boxes: readonly PaintedBox[]): Piece[] {
  const found = new Map<Piece, GridCell>();
  const visible = pieces.filter(({ placed }) => placed.text.trim());
  const gridsIn = (drawn: readonly PaintedBox[], mostRowsInOne: number) =>
    gridsOf(drawn).map((grid) => ({
      grid,
      mostRowsInOne,
      inside: visible.filter(({ placed }) => placesOf(placed).some(isWithin(grid))),
    }));
  // Some programs frame or colour a cell, and draw no line beside it. An area within a cell would part it, and some rows have no colour.
  const grids = [...gridsIn(linesAmong(boxes), MOST_ROWS_IN_ONE), ...gridsIn(boxes, 0)];
  for (const { grid, inside, mostRowsInOne } of grids.sort(
    (one, other) => other.inside.length - one.inside.length,
  )) {
    const cells = inside.map((piece) => (found.has(piece) ? undefined : cellAround(piece.placed, grid)));
    const othersOf = (index: number) => inside.filter((_, at) => at < index && cells[at] === cells[index]);
    const isHit = ({ placed }: Piece, index: number) =>
      othersOf(index).some((other) => areOnEachOther(placed, other.placed));
    const isApart = ({ placed }: Piece, index: number) => {
      const beside = othersOf(index).filter((other) => isSameLine(placed, other.placed));
      return beside.length > 0 && beside.every((other) => gapBetween(placed, other.placed) > ROW_GAP);
    };
    const rowsInOne = new Set(inside.flatMap((piece, index) => (isApart(piece, index) ? cells[index] : [])));
    if (cells.includes(undefined) || inside.some(isHit) || rowsInOne.size > mostRowsInOne) continue;
    for (const [index, piece] of inside.entries()) {
      const cell = cells[index];
      if (cell) found.set(piece, cell);
    }
  }
  return pieces.map((piece) => {
    const cell = found.get(piece);
    return cell ? { ...piece, placed: { ...piece.placed, cell } } : piece;
  });
}

const areOnEachOther = (one: PlacedText, other: PlacedText): boolean =>
  Math.abs(one.y - other.y) < LEAST_STEP * one.fontSize &&
  Math.min(one.right, other.right) - Math.max(one.left, other.left) > SLACK;

type Place = readonly [x: number, y: number];

/** The two ends of a text, which may stand upright in its cell. */
function placesOf({ left, right, y, fontSize, direction = [1, 0] }: PlacedText): readonly Place[] {
  const [across, down] = direction;
  const inset = Math.min(SLACK, (right - left) / 2);
  const placeAt = (along: number): Place => [
    left + along * across + MIDDLE * fontSize * down,
    y + along * down - MIDDLE * fontSize * across,
  ];
  return [placeAt(inset), placeAt(right - left - inset)];
}

const isWithin =
  ({ xs, ys }: PlacedGrid) =>
  ([x, y]: Place): boolean =>
    x > (xs[0] ?? x) && x < (xs.at(-1) ?? x) && y > (ys[0] ?? y) && y < (ys.at(-1) ?? y);

function cellAround(text: PlacedText, { cells, xs, ys }: PlacedGrid): GridCell | undefined {
  const [cell, other] = placesOf(text).map(
    ([x, y]) => cells[ys.findLastIndex((one) => one <= y)]?.[xs.findLastIndex((one) => one <= x)],
  );
  return cell === other && cell ? cell : undefined;
}

function gridsOf(boxes: readonly PaintedBox[]): PlacedGrid[] {
  const lying = rulesOf(
    boxes.flatMap(({ left, right, top, bottom }) =>
      edgesOf(top, bottom).map((at) => ({ at, from: left, to: right })),
    ),
  );
  const standing = rulesOf(
    boxes.flatMap(({ left, right, top, bottom }) =>
      edgesOf(left, right).map((at) => ({ at, from: top, to: bottom })),
    ),
  );
  if (Math.max(lying.length, standing.length) > MOST_LINES) return [];
  return connected(lying, standing).flatMap(([across, down]) => {
    const [ys, xs] = [placesAmong(across), placesAmong(down)];
    if (xs.length < 3 || ys.length < 3 || xs.length * ys.length > MOST_CELLS) return [];
    return [{ cells: cellsBetween(xs, ys, across, down), xs, ys }];
  });
}

/** A line has one place, and the frame of a cell two. */
const edgesOf = (from: number, to: number): number[] => (to - from <= SLACK ? [(from + to) / 2] : [from, to]);

/** Each cell may have its own part of a line. */
function rulesOf(parts: readonly Rule[]): Rule[] {
  const rules: Rule[] = [];
  let place = Number.NEGATIVE_INFINITY;
  const placed = parts
    .filter(({ from, to }) => to - from >= SHORTEST_LINE)
    .sort((one, other) => one.at - other.at)
    .map((part) => {
      if (part.at > place + SLACK) place = part.at;
      return { ...part, at: place };
    });
  for (const part of placed.sort((one, other) => one.at - other.at || one.from - other.from)) {
    const last = rules.at(-1);
    if (last?.at === part.at && part.from <= last.to + SLACK) last.to = Math.max(last.to, part.to);
    else rules.push(part);
  }
  return rules;
}

const placesAmong = (rules: readonly Rule[]): number[] =>
  [...new Set(rules.map(({ at }) => at))].sort((one, other) => one - other);

/** The lines of each table, which meet. */
function connected(lying: readonly Rule[], standing: readonly Rule[]): (readonly [Rule[], Rule[]])[] {
  const left = new Set(standing);
  const free = new Set(lying);
  const grids: (readonly [Rule[], Rule[]])[] = [];
  for (const first of lying) {
    if (!free.delete(first)) continue;
    const grid = [[first], []] as const satisfies readonly [Rule[], Rule[]];
    const [across, down]: readonly [Rule[], Rule[]] = grid;
    for (let [row, column] = [0, 0]; row < across.length || column < down.length; ) {
      const isLying = row < across.length;
      const rule = isLying ? across[row++] : down[column++];
      const others = isLying ? left : free;
      for (const other of others)
        if (rule && meet(rule, other)) {
          others.delete(other);
          (isLying ? down : across).push(other);
        }
    }
    grids.push([across, down]);
  }
  return grids;
}

const meet = (one: Rule, other: Rule): boolean => isOn(one, other.at) && isOn(other, one.at);

const isOn = ({ from, to }: Rule, place: number): boolean => place >= from - SLACK && place <= to + SLACK;

function cellsBetween(
  xs: readonly number[],
  ys: readonly number[],
  across: readonly Rule[],
  down: readonly Rule[],
): Cells {
  const columns = xs.slice(1).map((right, column) => ({ left: xs[column] ?? right, right }));
  const grid = { columns, edges: ys };
  const isDrawn = (rules: readonly Rule[], at = 0, from = 0, to = 0) =>
    rules.some((rule) => rule.at === at && rule.from <= from + SLACK && rule.to >= to - SLACK);
  const hasLineBelow = (row: number, column: number) =>
    isDrawn(across, ys[row + 1], xs[column], xs[column + 1]);
  const hasLineBehind = (row: number, column: number) => isDrawn(down, xs[column + 1], ys[row], ys[row + 1]);
  const cells = ys.slice(1).map(() => new Array<GridCell | null | undefined>(columns.length).fill(undefined));
  for (const [row, own] of cells.entries())
    for (const column of columns.keys()) {
      if (own[column] !== undefined) continue;
      let [lastRow, lastColumn] = [row, column];
      while (lastColumn < columns.length - 1 && !hasLineBehind(row, lastColumn)) lastColumn += 1;
      while (lastRow < cells.length - 1 && !hasLineBelow(lastRow, column)) lastRow += 1;
      const area = cells.slice(row, lastRow + 1).map((line) => line.slice(column, lastColumn + 1));
      const isWhole = area.every((line, down) =>
        line.every(
          (taken, along) =>
            taken === undefined &&
            (row + down === lastRow || !hasLineBelow(row + down, column + along)) &&
            (column + along === lastColumn || !hasLineBehind(row + down, column + along)),
        ),
      );
      const cell = isWhole ? { grid, row, column, lastColumn } : null;
      for (const line of cells.slice(row, lastRow + 1)) line.fill(cell, column, lastColumn + 1);
    }
  return cells;
}
