/*
 * Paints signs as pixel patterns on a grey page and pairs them with symbols misread on purpose, so
 * that `withSignsOfFigures` has to find the truth in distances and ink. The line under test comes
 * fourth: the three before it are read correctly and give the usual step between digits and
 * samples of S and 5 to compare with.
 */
import type { Line } from "tesseract.js";
import { expect, test } from "vitest";
import { withSignsOfFigures } from "./figure-signs.ts";

/**
 * Digits start 12 apart, and a narrow sign adds 6: the step across a comma is 18, above the limit
 * of 1.3 × 12 = 15.6.
 */
const [WIDTH, ROW, STEP, DIGIT, HEIGHT] = [300, 40, 12, 10, 16];
const NARROW = new Set([",", ".", " "]);

/** Each sign has a pattern of its own. In `read`, "_" stands for one that was passed over. */
function page(texts: readonly (readonly [printed: string, read: string])[]) {
  const data = new Uint8Array(WIDTH * ROW * texts.length).fill(240);
  const lines = texts.map(([printed, read], row) => {
    let x = 10;
    const symbols = Array.from(printed, (sign, index) => {
      const isMark = NARROW.has(sign);
      // A comma ends 4 below the digits' foot, more than 0.09 × 16 = 1.44, while a point ends
      // level with it.
      const [x0, y1] = [x, row * ROW + 20 + (sign === "," ? 4 : 0)];
      const [x1, y0] = [x0 + (isMark ? 3 : DIGIT), isMark ? row * ROW + 16 : y1 - HEIGHT];
      for (let y = y0; y < y1 && sign !== " "; y++)
        for (let at = x0; at < x1; at++) {
          // Blocks of two by two pixels, five to a row, so equal signs get equal patterns wherever
          // they stand.
          const place = ((at - x0) >> 1) + 5 * ((y - y0) >> 1);
          const isInk = isMark || Math.sin(sign.charCodeAt(0) * (place + 1)) > 0;
          if (isInk) data[y * WIDTH + at] = 20;
        }
      x += isMark ? STEP / 2 : STEP;
      // Paired by index, so both strings need the same length.
      return { text: read[index] ?? "", bbox: { x0, x1, y0, y1 } };
    }).filter(({ text, bbox }, index, signs) => {
      const before = signs[index - 1];
      // The box of the digit before it has taken it in.
      if (text === "<" && before) before.bbox = { ...before.bbox, x1: bbox.x1, y1: bbox.y1 };
      return text !== "_" && text !== "<";
    });
    const bbox = { x0: 10, x1: x, y0: row * ROW + 4, y1: row * ROW + 20 };
    return { words: [{ text: symbols.map(({ text }) => text).join(""), symbols, bbox }], bbox };
  });
  return [lines as unknown as Line[], { data, width: WIDTH, height: ROW * texts.length }] as const;
}

test.each([
  ["a comma that was passed over", "44,88", "44_88", "44,88"],
  ["a comma that was taken in with a digit", "5,55", "5<55", "5,55"],
  ["a point that was passed over", "4.95", "4_95", "4.95"],
  ["a comma that was taken for a digit", "29,56", "29756", "29,56"],
  ["a 1 that was taken for a bracket", "2011", "20]1", "2011"],
  ["a blank between thousands", "1 234,50", "1_234,50", "1 234,50"],
  ["a letter behind an amount", "72,10 S", "72,10_5", "72,10 S"],
  ["a digit behind an amount", "72,10 5", "72,10_5", "72,10 5"],
  ["a sign in a cell of its own, which may be a digit", "S", "5", "5"],
])("the page itself tells of %s", (_, printed, read, text) => {
  const others = ["SUMS", "2595", "60356"].map((same) => [same, same] as const);
  const [, , , line] = withSignsOfFigures(...page([...others, [printed, read]]));
  expect(line?.words.map((word) => word.text).join(" ")).toBe(text);
});

test("the comma behind an Arabic figure, on its left, parts no digit from the others", () => {
  const [lines, picture] = page(["SUMS", "2595", "60356", "15090"].map((same) => [same, same] as const));
  // The steps from this box are 17 by left edges and 15 by right ones. Their mean of 16 would pass
  // for a comma, and the smaller one does not.
  const [first] = lines[3]?.words[0]?.symbols ?? [];
  // A 1 is narrower than the others.
  if (first) first.bbox = { ...first.bbox, x0: first.bbox.x0 - 5, x1: first.bbox.x1 - 3 };
  for (let y = 3 * ROW; y < 4 * ROW; y++) picture.data.fill(240, y * WIDTH + 17, y * WIDTH + 20);
  const [, , , line] = withSignsOfFigures(lines, picture);
  expect(line?.words.map((word) => word.text)).toEqual(["15090"]);
});
