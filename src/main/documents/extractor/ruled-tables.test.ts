/*
 * Checks how a page with ruled lines is parted into cells, drawn row by row for reading, and how
 * the words read are put back, with no real picture or recogniser. `pageOf` paints a grey page in
 * memory and gives the places of its lines to `ruledCells`; `wordAt` makes up what a recogniser
 * would return. The expected places follow from the sizes below, so a change to one of these moves
 * numbers written out in the tests. The last test compares two readings and needs no page.
 */
import type { Line } from "tesseract.js";
import { expect, test } from "vitest";
import {
  linesOfCells,
  pictureOfRow,
  rowsOfCells,
  ruledCells,
  tablesOfCells,
  unreadCells,
  withFiguresOfCells,
} from "./ruled-tables.ts";

/**
 * In pixels. A page has room for four columns and four rows, and a sign fills x 40 to 60 and y 15
 * to 35 of its cell.
 */
const [WIDTH, HEIGHT, COLUMN, ROW, SIGN] = [400, 200, 100, 50, 20];

/** Each letter is a dark square in the middle of its cell. Lines were taken out, and their places are known. */
function pageOf(rows: readonly string[], hiddenFrom = WIDTH) {
  const data = new Uint8Array(WIDTH * HEIGHT).fill(240);
  const fill = (x0: number, x1: number, y0: number, y1: number) => {
    for (let y = y0; y < y1; y++) data.fill(20, y * WIDTH + x0, y * WIDTH + x1);
  };
  for (const [row, signs] of rows.entries())
    for (const [column, sign] of [...signs].entries())
      if (sign !== " ")
        fill(column * COLUMN + 40, column * COLUMN + 40 + SIGN, row * ROW + 15, row * ROW + 15 + SIGN);
  // The first row alone sets the width, so shorter rows must be filled up with spaces, as in "de
  // ".
  const [right, foot] = [(rows[0]?.length ?? 0) * COLUMN, rows.length * ROW];
  const lying = Array.from({ length: rows.length + 1 }, (_, row) => {
    const isHidden = row === 1 && hiddenFrom < right;
    // What a stamp keeps from being seen as a line is still on the page.
    if (isHidden) fill(hiddenFrom, right, ROW - 1, ROW + 1);
    return { x0: 0, x1: isHidden ? hiddenFrom : right, y0: row * ROW, y1: row * ROW };
  });
  const standing = Array.from({ length: (rows[0]?.length ?? 0) + 1 }, (_, column) => ({
    ...{ x0: column * COLUMN, x1: column * COLUMN },
    ...{ y0: 0, y1: foot },
  }));
  const page = { data, width: WIDTH, height: HEIGHT };
  return { page, cells: ruledCells(page, [lying, standing], 0) };
}

/**
 * By default as high as a sign of the first row, so x 40 to 60 is exactly the square in its first
 * cell. The whole text counts as one symbol, however long it is.
 */
const wordAt = (text: string, x0: number, x1: number, y0 = 15, y1 = 35) => {
  const bbox = { x0, x1, y0, y1 };
  return { text, confidence: 90, bbox, symbols: [{ text, confidence: 90, bbox }] };
};

test("a word as high as several rows leaves their cells unread, and the table keeps its columns", () => {
  const { cells } = pageOf(["abc", "de ", "fgh"]);
  // From y 10 to 140 it crosses all three rows, but only within the third column, x 200 to 300.
  const nonsense = wordAt("|", 250, 255, 10, 140);
  const read = [wordAt("a", 40, 60), wordAt("b", 140, 160), nonsense];
  const unread = unreadCells(cells, [{ words: read, bbox: nonsense.bbox }]).flatMap(({ words }) => words);
  // The nonsense itself is dropped, and the marks for unread cells take its place. The third cell
  // of the second row has no square, so it is expected to stay empty instead of getting a mark.
  const words = [...read.slice(0, 2), ...unread];
  const [table] = tablesOfCells(cells, (cell) =>
    words
      .filter(({ bbox }) => bbox.x0 > cell.x0 && bbox.x1 < cell.x1 && bbox.y0 > cell.y0 && bbox.y1 < cell.y1)
      .map(({ text }) => text)
      .join(),
  );
  expect(table?.rows).toEqual([
    ["a", "b", "[?]"],
    ["[?]", "[?]", ""],
    ["[?]", "[?]", "[?]"],
  ]);
});

test("a lying line that a stamp hides from some place on still parts the rows", () => {
  // The line under the first row is known only up to x 130, inside the second column. From there
  // to 300 it is just dark pixels.
  const { cells } = pageOf(["abc", "def"], 130);
  expect(rowsOfCells(cells).map((row) => row.length)).toEqual([3, 3]);
});

test("a row is drawn with its signs near each other, and what is read there goes back to its cells", () => {
  const { page, cells } = pageOf(["a bc", "defg"]);
  const [row = []] = rowsOfCells(cells);
  const { picture, placeOf } = pictureOfRow(page, row, 0.5);
  // The blank cell takes no room: three signs of 20 and four gaps of 10, at both ends and between
  // signs, make 100.
  expect(picture.width).toBe(3 * SIGN + 4 * (SIGN / 2));
  // One word over three cells, with a mark that was taken from a blank.
  const symbols = ["a", "b", "c"].map((text, index) => {
    // Signs begin at 10, 40 and 70 in the picture. `placeOf` takes them back to 40, 240 and 340 on
    // the page.
    const x0 = 10 + 30 * index;
    return { text, confidence: 90, bbox: placeOf({ x0, x1: x0 + SIGN, y0: 15, y1: 35 }) };
  });
  // Lies in the second cell, which is blank, so it must not turn up in the result.
  const mark = { text: "”", confidence: 90, bbox: { x0: 140, x1: 160, y0: 15, y1: 35 } };
  // Without symbols, only its own box can tell its cell. It joins "c" in the fourth.
  const unread = { ...wordAt("[?]", 350, 360), symbols: [] };
  const words = [{ ...wordAt("abc", 0, 400), symbols: [...symbols, mark] }, unread];
  const line = { words } as unknown as Line;
  expect(
    linesOfCells(line, row).map(({ words, bbox }) => [words.map(({ text }) => text).join(), bbox.x0]),
  ).toEqual([
    ["a", 40],
    ["b", 240],
    ["c,[?]", 340],
  ]);
});

test("a shadow on a part of a row goes, and light letters on a colour stay", () => {
  const { page, cells } = pageOf(["abc", "def"]);
  const shadeCell = (column: number, shade: (before: number) => number) => {
    for (let y = 0; y < ROW; y++)
      for (let x = column * COLUMN; x < (column + 1) * COLUMN; x++)
        page.data[y * WIDTH + x] = shade(page.data[y * WIDTH + x] ?? 0);
  };
  // Paper falls from 240 to 120 and the sign from 20 to 10. The expected 130 and 240 are both 120
  // lighter, so the contrast of 110 stays as it was.
  shadeCell(1, (shade) => shade / 2);
  // Turns the shades round: the sign becomes 240 on a ground of 20, and is expected to come out
  // just so.
  shadeCell(2, (shade) => 260 - shade);
  const [row = []] = rowsOfCells(cells);
  const { picture } = pictureOfRow(page, row, 0.5);
  const shadesAt = (sign: number) => {
    // The middle of a sign, and a point two pixels before its left edge.
    const [middle, beside] = [20 + 30 * sign, 8 + 30 * sign];
    return [middle, beside].map((x) => picture.data[25 * picture.width + x]);
  };
  expect([0, 1, 2].map(shadesAt)).toEqual([
    [20, 240],
    [130, 240],
    [240, 20],
  ]);
});

// Where the Chinese text is kept against a surer English one, 70 is expected, whether the two had
// 64 and 73 or 60 and 80. An English text that wins keeps its own 90. Agreement at 30 and 45
// raises nothing.
test.each([
  ["a point that English has lost", ["43.20", 64], ["4320", 73], ["43.20", 70]],
  ["a unit that English takes for another sign", ["5号", 60], ["5%", 80], ["5号", 70]],
  ["a figure that was taken for a Chinese sign", ["了", 40], ["7", 90], ["7", 90]],
  ["two guesses that agree by chance", ["3", 30], ["3", 45], ["3", 30]],
] as const)("among Chinese cells: %s", (_, chinese, english, expected) => {
  const lineOf = ([text, confidence]: readonly [string, number]) => {
    const word = { ...wordAt(text, 40, 60), confidence };
    return { words: [word], bbox: word.bbox } as unknown as Line;
  };
  const read = withFiguresOfCells([lineOf(chinese)], [lineOf(english)]);
  expect(read.flatMap(({ words }) => words.map(({ text, confidence }) => [text, confidence]))).toEqual([
    expected,
  ]);
});
