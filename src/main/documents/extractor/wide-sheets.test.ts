import { expect, test } from "vitest";
import { pageText } from "./page-text.ts";
import { followWideSheets } from "./wide-sheets.ts";

type Cell = readonly [text: string, left: number, y: number];

const pageOf = (cells: readonly Cell[]) =>
  cells.map(([text, left, y]) => {
    const placed = { text, left, right: left + 5 * text.length, y, lastY: y, lineCount: 1, fontSize: 10 };
    return { placed, endsLine: false };
  });

/** What is told beside the text of each page. */
function besidePages(...pages: (readonly Cell[])[]): string[] {
  const tableBeside = followWideSheets();
  let before: ReturnType<typeof pageText>["lastTable"];
  return pages.map((cells, index) => {
    const pieces = pageOf(cells);
    before = pageText(pieces, before).lastTable;
    return tableBeside({ number: index + 1, pieces }, before);
  });
}

const HEADER: Cell = ["Lost property", 200, 0];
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

test("a column that was too wide for its page stands beside its rows, over several pages and with an empty cell", () => {
  const told = besidePages(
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
  expect(told.map((text) => text.split("\n").filter((line) => /^\| [\dN]/.test(line)))).toEqual([
    [],
    [],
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

test.each<[string, Cell[]]>([
  ["a short line", [["See the letter.", 50, 30]]],
  [
    "a text with lines at other heights",
    [0, 1, 2, 3, 4, 5, 6].map((at): Cell => ["As we said", 50, 33 + 19 * at]),
  ],
])("%s behind a table is no column of it", (_, text) => {
  expect(besidePages([...HEADS, ...rowsOf(1, 45, [15, 15, 15, 15])], text)).toEqual(["", ""]);
});
