/*
 * Lays out small pages as lists of texts with positions, reads them in order, and compares the
 * Markdown that comes out where later pages hold further columns of an earlier table. Pages pass
 * through pageText and one follower, and the table given back for a page is the starting point for
 * the next, so their order matters. Half of the tests expect columns to be joined to their rows,
 * or a note where that is uncertain. The others expect a page that merely resembles such columns
 * to be read alone.
 */
import { expect, test } from "vitest";
import { cellsInColumns } from "./narrow-columns.ts";
import { pageText } from "./page-text.ts";
import type { Table } from "./pdf-tables.ts";
import { followWideSheets } from "./wide-sheets.ts";

type Cell = readonly [text: string, left: number, y: number];

const pageOf = (cells: readonly Cell[]) =>
  cells.map(([text, left, y]) => {
    // Each character is 5 wide, so "Violin case" at 50 ends at 105. Every text is a single line,
    // and a wrapped cell is given as two texts.
    const placed = { text, left, right: left + 5 * text.length, y, lastY: y, lineCount: 1, fontSize: 10 };
    return { placed, endsLine: false };
  });

/** The text of each page. */
function textsOfPages(...pages: (readonly Cell[])[]): string[] {
  // The follower keeps the pages it has seen, so each call needs its own, or one case would go on
  // with the tables of another.
  const readOn = followWideSheets();
  let before: Table | undefined;
  return pages.map((cells, index) => {
    const pieces = pageOf(cells);
    const { text, lastTable } = pageText(pieces, before);
    // Three quarters of the height of 140 is 105, where the last row of the first page in the
    // first test stands.
    const page = readOn({ number: index + 1, pieces, width: 240, height: 140, text, table: lastTable });
    // Beside a table this is the table of the last page of rows, not the one found on the page
    // itself.
    before = page.table;
    return page.text;
  });
}

/**
 * The same text at the same place on every page, so it is dropped as a header and not taken for a
 * title.
 */
const HEADER: Cell = ["Lost property", 200, 0];
/**
 * A height is the distance to the next row: 30, 15, 15, 15 from 45 puts rows at 45, 75, 90 and
 * 105. The 30 leaves room for a second line at 60.
 */
const rowsOf = (first: number, top: number, heights: readonly number[]) => {
  let y = top;
  return heights.flatMap((height, row): Cell[] => {
    const cells: Cell[] = [
      [`${first + row}`, 50, y],
      [`0${row + 1}/12`, 90, y],
      [`14${first}${row}`, 140, y],
    ];
    y += height;
    return cells;
  });
};
const HEADS: Cell[] = [
  ["No", 50, 30],
  ["Found", 90, 30],
  ["Bus", 140, 30],
];

// Pages 3 and 4 belong to pages 1 and 2 in turn. Their texts are listed out of order, so only the
// height can bring them to their rows, and nothing stands at 90 for row 3.
test("a column that was too wide for its page stands beside its rows, over several pages and with an empty cell", () => {
  const told = textsOfPages(
    [HEADER, ...HEADS, ...rowsOf(1, 45, [30, 15, 15, 15])],
    [HEADER, ...rowsOf(5, 30, [15, 30, 15])],
    [
      ...[HEADER, ["What", 50, 30], ["Walking stick", 50, 75], ["Violin case", 50, 105]],
      ...[["Glasses, found below", 50, 45] as const, ["a seat", 50, 60] as const],
    ] as Cell[],
    [
      ...[HEADER, ["Keys", 50, 30], ["Hat", 50, 75]],
      ...[["Umbrella, left on the", 50, 45] as const, ["upper deck", 50, 60] as const],
    ] as Cell[],
  );
  expect(told.slice(2).map((text) => text.split("\n").filter((line) => /^\| [\dN]/.test(line)))).toEqual([
    [
      "| No | Found | Bus | What |",
      "| 1 | 01/12 | 1410 | Glasses, found below a seat |",
      "| 2 | 02/12 | 1411 | Walking stick |",
      "| 3 | 03/12 | 1412 |  |",
      "| 4 | 04/12 | 1413 | Violin case |",
    ],
    [
      "| 5 | 01/12 | 1450 | Keys |",
      "| 6 | 02/12 | 1451 | Umbrella, left on the upper deck |",
      "| 7 | 03/12 | 1452 | Hat |",
    ],
  ]);
  expect(told[3]).toContain("the table on page 2");
});

/**
 * Columns are 60 apart and rows 15, and an empty string places no text. "Gate opens at 7", the
 * fourth entry of the second column, lands at 110 and 75, as high as "Pier".
 */
const sheet = (columns: readonly (readonly string[])[], left = 50): Cell[] =>
  columns.flatMap((cells, column) =>
    cells.flatMap((text, row): Cell[] => (text ? [[text, left + 60 * column, 30 + 15 * row]] : [])),
  );
const STOPS = sheet([
  ["Stop", "Mill", "Park", "Pier", "Dock", "Zoo"],
  ["Out", "7:00", "7:05", "7:10", "7:15", "7:20"],
  ["Back", "13:00", "13:05", "13:10", "13:15", "13:20"],
]);

test("several columns on a later page stand beside their rows, also where most of these are empty", () => {
  const [, text] = textsOfPages(
    STOPS,
    sheet([
      ["Driver", "Tom", "", "", "Ann", ""],
      ["Remark", "", "", "Gate opens at 7", "", "Ring"],
    ]),
  );
  expect(text).toContain("rows of the table on page 1");
  expect(text?.split("\n").filter((line) => /^\| [A-Z]/.test(line))).toEqual([
    "| Stop | Out | Back | Driver | Remark |",
    "| Mill | 7:00 | 13:00 | Tom |  |",
    "| Park | 7:05 | 13:05 |  |  |",
    "| Pier | 7:10 | 13:10 |  | Gate opens at 7 |",
    "| Dock | 7:15 | 13:15 | Ann |  |",
    "| Zoo | 7:20 | 13:20 |  | Ring |",
  ]);
});

test("the last row of a table is one also where it stands alone on its page, with an empty cell", () => {
  // The spans touch, 48 to 108 and 108 to 168, and the fourth has no text, so its empty cell can
  // only come from the columns known before.
  const columns = [0, 1, 2, 3].map((column) => ({ left: 48 + 60 * column, right: 108 + 60 * column }));
  const before = { columns, head: ["Stop", "Out", "Back", "Driver"], rows: [], isArabic: false };
  const row = pageOf(sheet([["Quay"], ["7:25"], ["13:25"]]));
  expect(pageText(row, before).text).toContain("| Quay | 7:25 | 13:25 |  |");
  // The library would join what stands near each other.
  const texts = row.map(({ placed }) => placed);
  expect([cellsInColumns(texts, columns).size, cellsInColumns(texts, []).size]).toEqual([3, 0]);
});

test("where heights don't tell the rows of further columns, the text says that some are missing", () => {
  // "Gate" moves from 75 to 79, between two rows. The other six of the seven texts still stand as
  // high as a row, more than the three quarters needed for the note.
  const further = sheet([
    ["Driver", "Tom", "", "", "Ann", ""],
    ["Remark", "", "Key", "Gate", "", "Ring"],
  ]).map(([text, left, y]): Cell => [text, left, text === "Gate" ? y + 4 : y]);
  const [, text] = textsOfPages(STOPS, further);
  expect(text).toContain("rows without an entry are missing");
  expect(text).toContain("Gate");
});

test.each<[string, Cell[]]>([
  [
    "with a title of its own",
    [
      ["Sunday", 50, 10],
      ...sheet([
        ["Boat", "A", "B", "C"],
        ["At", "8", "9", "10"],
      ]),
    ],
  ],
  [
    "whose rows have names",
    sheet([
      ["Stop", "Mill", "Park", "Pier", "Dock", "Zoo"],
      ["Sun", "8", "", "9", "", "10"],
    ]),
  ],
  [
    "that ends earlier",
    sheet([
      ["Boat", "Ada", "Eve", "Kim"],
      ["Seats", "8", "", "9"],
    ]),
  ],
])("a table %s is read as it stands, though its rows are as high", (_, table) => {
  // "Monday" stands exactly where "Sunday" does in the first case. Different letters at one place
  // make a title, where equal ones would make a header.
  const [, text] = textsOfPages([["Monday", 50, 10], ...STOPS], table);
  expect(text).toBe(pageText(pageOf(table), undefined).text);
});

test.each<[string, Cell[]]>([
  ["a short line", [["See the letter.", 50, 30]]],
  [
    "a text with lines at other heights",
    [0, 1, 2, 3, 4, 5, 6].map((at): Cell => ["As we said", 50, 33 + 19 * at]),
  ],
])("%s behind a table is no column of it", (_, text) => {
  // The short line has fewer than the three texts needed. Of the lines at 33, 52, 71, 90 and so
  // on, only the one at 90 has exactly the height of a row.
  const [, told] = textsOfPages([...HEADS, ...rowsOf(1, 45, [15, 15, 15, 15])], text);
  expect(told).toBe(pageText(pageOf(text), undefined).text);
});
