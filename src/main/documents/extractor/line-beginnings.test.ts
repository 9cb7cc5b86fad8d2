/*
 * Checks how beginnings lost at the left of a line are found and put back, on made-up boxes and a
 * drawn grey picture instead of a recogniser's output. Rows start at 20 and repeat every STEP in
 * the boxes as in the ink, so both must change together. The first test follows the whole path: a
 * standing column is noticed, its ink measured, and the lines replaced or marked.
 */
import type { Line } from "tesseract.js";
import { expect, test } from "vitest";
import {
  isColumnOfBeginnings,
  lostBeginnings,
  lostNumbers,
  withBeginnings,
  withSpeakers,
} from "./line-beginnings.ts";
import type { TextLine } from "./second-reading.ts";

const [WIDTH, HEIGHT, SIGN, STEP] = [400, 300, 30, 50];
const TEXTS = ["没有异议。", "真实性认可。", "休庭。"];

const lineAt = (x0: number, row: number, text: string, confidence = 93): Line => {
  const bbox = { x0, x1: x0 + text.length * SIGN, y0: 20 + row * STEP, y1: 20 + row * STEP + SIGN };
  return { words: [{ text, confidence, symbols: [], bbox }], bbox, confidence } as unknown as Line;
};
const saidLines = TEXTS.map((text, row) => lineAt(100, row, text));
/** The recogniser takes the speakers for one line, from the first to the last. */
const standing = {
  ...lineAt(40, 0, "河党河"),
  confidence: 20,
  bbox: { x0: 40, x1: 90, y0: 20, y1: 20 + 2 * STEP + SIGN },
} as Line;

function page(isInk: (x: number, y: number) => boolean) {
  const data = new Uint8Array(WIDTH * HEIGHT).fill(240);
  for (let y = 0; y < HEIGHT; y++)
    for (let x = 0; x < WIDTH; x++) {
      const isText = x >= 100 && x < 190 && y >= 20 && (y - 20) % STEP < SIGN && x % 4 < 2;
      if (isText || isInk(x, y)) data[y * WIDTH + x] = 30;
    }
  return { data, width: WIDTH, height: HEIGHT };
}
/**
 * Leaves 32 blank pixels before the text, fewer than the 36 (1.2 heights of 30) that the search
 * may cross. It stops with each row, so blank stays above and below.
 */
const isSpeaker = (x: number, y: number) => x >= 40 && x < 68 && y >= 20 && (y - 20) % STEP < SIGN;

const textsOf = (lines: readonly TextLine[]) =>
  lines.map(({ words }) => words.map(({ text }) => text).join(" "));

test("lines whose speakers were taken for one standing line are read again, and marked where that fails", () => {
  const seen = [standing, ...saidLines];
  expect(seen.filter((line) => isColumnOfBeginnings(line, seen))).toEqual([standing]);
  const lost = lostBeginnings(saidLines, [standing], page(isSpeaker));
  expect(lost.map(({ ink }) => ink.x0)).toEqual([40, 40, 40]);
  // The second is too unsure to be used and the third row has none, so both get the mark.
  const again = [lineAt(40, 0, "被：没有异议。"), lineAt(40, 1, "七一认", 12)];
  expect(textsOf(withBeginnings(saidLines, lost, again))).toEqual([
    "被：没有异议。",
    "[?] 真实性认可。",
    "[?] 休庭。",
  ]);
});

// The rule and the seal reach far enough from the text to count as ink, and fall out only because
// they run on above or below the row.
test.each([
  ["nothing", () => false, 0],
  ["the line of a table", (x: number) => x === 90 || x === 91, 0],
  ["a seal", (x: number, y: number) => Math.hypot(x - 50, y - 80) < 45, 0],
  ["a sign that no line tells", isSpeaker, 3],
])("beside a line, %s is taken for what it is", (_, isInk, count) => {
  expect(lostBeginnings(saidLines, [], page(isInk))).toHaveLength(count);
});

test("a clause lacks its number only where one stands in the margin that the other numbers share", () => {
  const clauses = [lineAt(10, 0, "4"), ...["Term", "Rent", "Law"].map((text, row) => lineAt(100, row, text))];
  // A digit beside the second, and a speck beside the third.
  const isInk = (x: number, y: number) =>
    (x >= 12 && x < 24 && y >= 74 && y < 96) || (x >= 12 && x < 16 && y >= 130 && y < 134);
  // The digit inks 22 rows where 15 are needed, the speck only 4.
  expect(lostNumbers(clauses, page(isInk)).map(({ line }) => textsOf([line]))).toEqual([["Rent"]]);
  // Without the 4, no margin is known to search in.
  expect(lostNumbers(clauses.slice(1), page(isInk))).toEqual([]);
  expect(textsOf(withSpeakers(clauses))).toEqual(["4 Term", "Rent", "Law"]);
  // The end of a sentence, beside the next column of a page.
  const columns = [lineAt(10, 0, "24."), lineAt(390, 0, "Next")];
  // The gap of 290 is wider than 7 heights of 30, which is 210.
  expect(textsOf(withSpeakers(columns))).toEqual(["24.", "Next"]);
});

test("text that really stands has no lines beside it", () => {
  // Taller than wide, so it does not count as a lying line.
  const other = { ...standing, bbox: { ...standing.bbox, x0: 100, x1: 150 } };
  expect(isColumnOfBeginnings(standing, [standing, other])).toBe(false);
});

test("speakers that were read as a column come before what they say, also two in one row", () => {
  const form = [
    lineAt(10, 0, "姓名："),
    lineAt(10, 1, "住址："),
    lineAt(110, 0, "男性："),
    lineAt(210, 0, "是"),
  ];
  // 是 takes 男性：, which has itself taken 姓名：, and the joined row keeps the place of 是, behind 住址：.
  expect(textsOf(withSpeakers(form))).toEqual(["住址：", "姓名： 男性： 是"]);
});
