/*
 * Builds small tables from cells given by row and column, turns them into placed texts and painted
 * boxes, and compares the lines that come out of `withGridCells` and `pageText`. The text and the
 * frame of a cell are computed apart, so a case can leave out the lines of some cells, or frame a
 * cell that has no text. GROUPS is read both with its lines and without them. The last case sets
 * its edges by hand, because it depends on a text much wider than its heading.
 */
import { expect, test } from "vitest";
import type { PaintedBox } from "../../../shared/pdf-glyphs/index.ts";
import { withGridCells } from "./drawn-grids.ts";
import { pageText } from "./page-text.ts";
import type { Piece } from "./pdf-annotations.ts";

const [WIDTH, HEIGHT] = [80, 20];

/** Where it begins, in rows and columns, and over how many it reaches. */
type Cell = readonly [text: string, row: number, column: number, rows?: number, columns?: number];

/** In the middle of its cell. */
const drawn = ([text, row, column, rows = 1, columns = 1]: Cell): Piece => {
  // “First” in GROUPS begins in row 1 and spans three rows, so its y is 20 * 2.5 + 3 = 53, the
  // same as that of “B” in row 2.
  const [middle, y] = [WIDTH * (column + columns / 2), HEIGHT * (row + rows / 2) + 3];
  const [left, right] = [middle - 2.5 * text.length, middle + 2.5 * text.length];
  return { placed: { text, left, right, y, lastY: y, lineCount: 1, fontSize: 10 }, endsLine: false };
};

const frameOf = ([, row, column, rows = 1, columns = 1]: Cell): PaintedBox => ({
  left: WIDTH * column,
  right: WIDTH * (column + columns),
  top: HEIGHT * row,
  bottom: HEIGHT * (row + rows),
});

/** As the lines of a frame, each by itself. */
const linesOf = (cell: Cell): PaintedBox[] => {
  const { left, right, top, bottom } = frameOf(cell);
  // A line is a box without height or without width: the upper one of a cell in row 1 has both top
  // and bottom at 20.
  return [
    { left, right, top, bottom: top },
    { left, right, top: bottom, bottom },
    { left, right: left, top, bottom },
    { left: right, right, top, bottom },
  ];
};

/**
 * A cell with an empty text gives no piece, but its boxes are still passed on, so only its frame
 * tells that it is there.
 */
const read = (cells: readonly Cell[], boxes: readonly PaintedBox[] = []): string[] =>
  pageText(withGridCells(cells.filter(([text]) => text).map(drawn), boxes), undefined).text.split("\n");

/**
 * `column` is where the texts start: four texts from column 1 fill columns 1 to 4 and leave column
 * 0 to a merged cell.
 */
const row = (at: number, texts: readonly string[], column = 0): Cell[] =>
  texts.map((text, index) => [text, at, column + index]);

const GROUPS: readonly Cell[] = [
  ...row(0, ["Year", "Class", "Lined", "Plain", "Squared"]),
  ["First", 1, 0, 3],
  ...row(1, ["A", "45", "", "45"], 1),
  ...row(2, ["B", "", "43", ""], 1),
  ...row(3, ["C", "44", "", ""], 1),
  ["Second", 4, 0, 2],
  ...row(4, ["A", "", "50", "50"], 1),
  ...row(5, ["B", "48", "", "48"], 1),
];
/**
 * A merged cell is written once, in the first of its rows, and leaves the others empty: “First”
 * stands beside A although it is drawn level with B.
 */
const GROUPS_READ = [
  "| Year | Class | Lined | Plain | Squared |",
  "| --- | --- | --- | --- | --- |",
  "| First | A | 45 |  | 45 |",
  "|  | B |  | 43 |  |",
  "|  | C | 44 |  |  |",
  "| Second | A |  | 50 | 50 |",
  "|  | B | 48 |  | 48 |",
];
const TWO_HEADS: readonly Cell[] = [
  ["Goods", 0, 0, 2],
  ["Count", 0, 1, 1, 2],
  ["Sum", 0, 3, 2],
  ...row(1, ["Ordered", "Free"], 1),
  ...row(2, ["Pens", "240", "", "384"]),
  ...row(3, ["Glue", "15", "5", "75"]),
];
const TWO_HEADS_READ = [
  "| Goods | Count |  | Sum |",
  "| --- | --- | --- | --- |",
  "|  | Ordered | Free |  |",
  "| Pens | 240 |  | 384 |",
  "| Glue | 15 | 5 | 75 |",
];
const isFigure = ([text]: Cell) => /^\d/.test(text);
const byColumn = (cells: readonly Cell[]) => cells.toSorted(([, , one], [, , other]) => one - other);

test.each([
  ["names of groups beside their rows", GROUPS, GROUPS_READ],
  ["headings in two levels", TWO_HEADS, TWO_HEADS_READ],
])(
  "drawn lines keep %s and each empty cell in place, in whichever order the page draws",
  (_, cells, table) => {
    // Row by row, column by column, and figures before all else. With two ways to draw the boxes,
    // each table is read six times and must come out the same.
    const orders = [
      cells,
      byColumn(cells),
      [...cells.filter(isFigure), ...cells.filter((cell) => !isFigure(cell))],
    ];
    for (const order of orders)
      for (const boxes of [cells.flatMap(linesOf), cells.map(frameOf)])
        expect(read(order, boxes)).toEqual(table);
  },
);

test("headings and sums without lines around them belong to the table, and a line of particulars does not", () => {
  const rows = [...row(2, ["Pens", "A4", "240", "384"]), ...row(3, ["Glue", "", "15", "75"])];
  // The four headings come first and the two cells of the sum last, so a cut at 4 lets the framed
  // rows be drawn between them.
  const around = [...row(1, ["Goods", "Size", "Count", "Sum"]), ["Total", 4, 0], ["459", 4, 3]] as Cell[];
  const particulars: Cell[] = [
    ["For: school office", 0, 0, 1, 2],
    ["Date: 5 January", 0, 2, 1, 2],
  ];
  // Only the two inner rows have boxes. “For: school office” reaches from 35 to 125, over the edge
  // between two columns at 80, so it fits no single cell.
  expect(
    read([...particulars, ...around.slice(0, 4), ...rows, ...around.slice(4)], rows.flatMap(linesOf)),
  ).toEqual([
    "For: school office Date: 5 January",
    "",
    "| Goods | Size | Count | Sum |",
    "| --- | --- | --- | --- |",
    "| Pens | A4 | 240 | 384 |",
    "| Glue |  | 15 | 75 |",
    "| Total |  |  | 459 |",
  ]);
});

test("rows without standing lines are no merged cells, though the headings have frames", () => {
  const cells = [
    ...row(0, ["Goods", "Size", "Sum"]),
    ...[1, 2, 3].flatMap((at) => row(at, ["Pens", "A4", `${at}5`])),
  ];
  // Lying lines only, at 40, 60 and 80, across the whole width. All three rows hold “Pens” and
  // “A4”, so each must keep its own copy.
  const lines = [1, 2, 3].map((at) => ({
    left: 0,
    right: 3 * WIDTH,
    top: HEIGHT * (at + 1),
    bottom: HEIGHT * (at + 1),
  }));
  expect(read(cells, [...cells.slice(0, 3).flatMap(linesOf), ...lines]).slice(2)).toEqual([
    "| Pens | A4 | 15 |",
    "| Pens | A4 | 25 |",
    "| Pens | A4 | 35 |",
  ]);
});

test("without lines, the table of a list with groups comes with a note on how to see where they end", () => {
  const text = read(GROUPS).join("\n");
  expect(text).toMatch(/look at the page itself: render_document\.cjs/);
  // With no lines to tell how far “First” reaches, it lands in the row of B, whose y it shares,
  // and the row of A begins empty.
  for (const line of ["|  | A | 45 |  | 45 |", "| First | B |  | 43 |  |", "|  | A |  | 50 | 50 |"])
    expect(text).toContain(line);
});

test("without lines, the first product of a list that is drawn column by column is no part of the headings", () => {
  const list = [
    ["Goods", "Size", "Count", "Sum"],
    ["Pens", "0.5", "240", "384"],
    ["Glue", "", "15", "75"],
    ["Chalk", "", "12", "18"],
  ].flatMap((texts, at) => row(at, texts));
  expect(read(byColumn(list)).slice(-5)).toEqual([
    "| Goods | Size | Count | Sum |",
    "| --- | --- | --- | --- |",
    "| Pens | 0.5 | 240 | 384 |",
    "| Glue |  | 15 | 75 |",
    "| Chalk |  | 12 | 18 |",
  ]);
});

test("a line above a table that begins with a short text glues no number to a name", () => {
  // Each text with its left and right edge. The long name begins at 30, far left of its heading at
  // 80, and “For: office” reaches from 0 to 70, over both the number and the start of the name.
  // Even so, “1” must keep a cell of its own.
  const texts = [
    [
      ["For: office", 0, 70],
      ["Date: 5 May", 230, 290],
    ],
    [
      ["No", 0, 10],
      ["Goods", 80, 105],
      ["Size", 180, 200],
      ["Sum", 240, 255],
    ],
    [
      ["1", 2, 8],
      ["Pens with thin black tips", 30, 155],
      ["A4", 185, 195],
      ["12", 240, 250],
    ],
    [
      ["2", 2, 8],
      ["Glue", 82, 102],
      ["A5", 185, 195],
      ["15", 240, 250],
    ],
  ] as const;
  const pieces = texts.flatMap((line, at) =>
    line.map(([text, left, right]): Piece => {
      const y = 18 * at;
      return { placed: { text, left, right, y, lastY: y, lineCount: 1, fontSize: 10 }, endsLine: false };
    }),
  );
  expect(pageText(pieces, undefined).text).toContain("| 1 | Pens with thin black tips | A4 | 12 |");
});
