/*
 * Checks how rows of a table without ruled lines are found by their ink, and how their cells are
 * read once more. Each test prints strokes on a page and lays over them only the lines that the
 * first reading is said to have found. These go through spacedRows, openCells, withCellsReadAgain
 * and withRowsJoined in this order, as each step needs what the one before gives.
 */
import { expect, test } from "vitest";
import { unreadCells, withRowsJoined } from "./ruled-tables.ts";
import type { TextLine } from "./second-reading.ts";
import { openCells, spacedRows, withCellsReadAgain } from "./spaced-tables.ts";

const [WIDTH, HEIGHT, ROW, SIGN] = [1000, 300, 50, 20];

/** Each text is printed as strokes. A shadow lies on the right half. */
function pageOf(rows: number, columns: readonly (readonly [left: number, width: number])[]) {
  const data = new Uint8Array(WIDTH * HEIGHT);
  for (let at = 0; at < data.length; at++) data[at] = at % WIDTH < WIDTH / 2 ? 240 : 150;
  for (let row = 0; row < rows; row++)
    for (const [left, width] of columns)
      for (let y = row * ROW + 15; y < row * ROW + 15 + SIGN; y++)
        for (let x = left; x < left + width; x += 10) data.fill(20, y * WIDTH + x, y * WIDTH + x + 4);
  return { data, width: WIDTH, height: HEIGHT };
}

function lineAt(
  text: string,
  row: number,
  [x0, width]: readonly [number, number],
  confidence = 90,
): TextLine {
  const bbox = { x0, x1: x0 + width, y0: row * ROW + 15, y1: row * ROW + 15 + SIGN };
  return { words: [{ text, confidence, bbox }], bbox };
}

const [NAME, COUNT, UNIT, PRICE] = [
  [20, 120],
  [300, 10],
  [480, 20],
  [700, 60],
] as const;

test("a column that was passed over is read again, and what stays unsure is marked in its row", () => {
  const page = pageOf(3, [NAME, COUNT, UNIT, PRICE]);
  // The layout analysis goes down the columns.
  const lines = [
    ...[0, 1, 2].map((row) => lineAt("盐", row, NAME)),
    ...["箱", "估", "袋"].map((unit, row) => lineAt(unit, row, UNIT, unit === "估" ? 20 : 90)),
    ...[0, 1, 2].map((row) => lineAt("4.50", row, PRICE)),
  ];
  const rows = spacedRows(lines, page);
  const open = openCells(rows.flat(), lines);
  // COUNT was read in no row, and in the second row 估 has a confidence of only 20.
  expect(open.map(({ ink }) => ink?.x0)).toEqual([COUNT[0], COUNT[0], UNIT[0], COUNT[0]]);
  // The 5 is too unsure to be taken. The last line lies in a cell that was not open, so it changes
  // nothing.
  const again = [
    lineAt("6", 0, COUNT),
    lineAt("5", 1, COUNT, 40),
    lineAt("袋", 1, UNIT, 80),
    lineAt("箱", 0, UNIT, 99),
  ];
  const read = withCellsReadAgain(lines, open, again);
  // Cells in which nothing was read get their mark from unreadCells, not from withCellsReadAgain.
  const whole = withRowsJoined([...read, ...unreadCells(open, read)], rows);
  expect(whole.map(({ words }) => words.map(({ text }) => text).join(" "))).toEqual([
    "盐 6 箱 4.50",
    "盐 [?] 袋 4.50",
    "盐 [?] 袋 4.50",
  ]);
});

test("of an Arabic name only the number was read: it is read again, or marked, and its row begins on the right", () => {
  const [phone, name] = [
    [300, 150],
    [700, 120],
  ] as const;
  const page = pageOf(3, [phone, name]);
  // "1." covers 14 of the 114 pixels of ink in its cell, less than half, so the cell is open
  // despite a confidence of 90.
  const lines = [0, 1, 2].flatMap((row) => [
    row === 0 ? lineAt("أمل الغامدي", row, name) : lineAt(`${row}.`, row, [800, 20]),
    lineAt("0551234567", row, phone),
  ]);
  const rows = spacedRows(lines, page);
  const open = openCells(rows.flat(), lines);
  expect(open).toHaveLength(2);
  // The name replaces "1." although it is less sure, because it covers the ink. Nothing came for
  // the last row, so a mark joins "2." there.
  const read = withCellsReadAgain(lines, open, [lineAt("طارق يونس", 1, name, 80)]);
  expect(withRowsJoined(read, rows).map(({ words }) => words.map(({ text }) => text).join(" "))).toEqual([
    "أمل الغامدي 0551234567",
    "طارق يونس 0551234567",
    "0551234567 [?] 2.",
  ]);
});

test("columns of prose are no table, whose rows would be joined", () => {
  const columns = [20, 350, 680].map((left) => [left, 290] as const);
  const lines = columns.flatMap((column) =>
    [0, 1, 2, 3].map((row) => lineAt("今年春天雨水充足", row, column)),
  );
  // The pieces do lie below each other, but each is 284 pixels wide, and a cell must stay under 12
  // × 20 = 240.
  expect(spacedRows(lines, pageOf(4, columns))).toEqual([]);
});
