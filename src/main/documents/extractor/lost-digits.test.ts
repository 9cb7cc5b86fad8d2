/*
 * Checks that figures told in part are completed, kept or marked [?], on pictures drawn as rows of
 * blocks instead of real scans. Words and ink share one grid of cells, so a test sets apart what
 * the recogniser told from what is printed, and a stub stands in for the second reading.
 */
import type { Bbox, Line, Word } from "tesseract.js";
import { expect, test } from "vitest";
import { withLostDigits } from "./lost-digits.ts";

const [WIDTH, HEIGHT, TOP, FOOT, STEP] = [400, 60, 20, 40, 16];

/** Each sign is a block as high as a digit, and a comma a low one. */
const picture = (printed: string) => {
  const data = new Uint8Array(WIDTH * HEIGHT).fill(230);
  for (const [at, sign] of [...printed].entries())
    for (let y = sign === "," ? FOOT - 4 : TOP; y < FOOT && sign !== " "; y++)
      data.fill(40, y * WIDTH + at * STEP, y * WIDTH + at * STEP + 12);
  return { data, width: WIDTH, height: HEIGHT };
};

/**
 * Covers the cells from `from` up to but not including `to`; the 4 taken off are the gap behind
 * the last block.
 */
const wordAt = (text: string, from: number, to: number, confidence = 95) => {
  const bbox: Bbox = { x0: from * STEP, x1: to * STEP - 4, y0: TOP, y1: FOOT };
  return { text, confidence, bbox, symbols: [] as unknown } as Word;
};

// The ink holds five high signs, 1 8 6 0 0, as the comma is too low to count. So 86,00 with four
// is refused.
test.each([
  ["told as one digit in a wide box", wordAt("0", 5, 11), "186,00", 95, "186,00"],
  ["told by its last digit", wordAt("0", 10, 11), "186,00", 95, "186,00"],
  ["not sure when it is read alone", wordAt("0", 5, 11), "186,00", 60, "[?]"],
  ["cut when it is read alone too", wordAt("0", 5, 11), "86,00", 95, "[?]"],
  ["not read again for want of time", wordAt("0", 5, 11), "", 95, "[?]"],
  ["told whole", wordAt("186,00", 5, 11), "never asked", 95, "186,00"],
])("a figure that is %s", async (_, word, alone, confidence, told) => {
  const other = wordAt("درهم", 1, 4);
  const line = { words: [word, other], bbox: word.bbox } as Line;
  const readAlone = async ({ x0, x1 }: Bbox) => {
    // The 888 further left must stay outside the box, since a blank cell parts it from the figure.
    expect([x0, x1]).toEqual([5 * STEP, 11 * STEP - 4]);
    return alone ? [wordAt(alone, 5, 11, confidence)] : [];
  };
  const [read] = await withLostDigits([line], picture(" 888 186,00"), readAlone);
  expect(read?.words.map(({ text }) => text)).toEqual([told, "درهم"]);
});

test("two numbers that were read as one are not told", async () => {
  // The box is 76 wide, but the first number's ink only 28. That is more than one digit height
  // (20) beyond it, so the word counts as joined.
  const word = wordAt("3017", 5, 10);
  const line = { words: [word], bbox: word.bbox } as Line;
  const [read] = await withLostDigits([line], picture("     17 30"), async () => []);
  expect(read?.words.map(({ text }) => text)).toEqual(["[?]"]);
});

test("a figure is told as it was read where the ink beside it is that of a word", async () => {
  const word = wordAt("00", 9, 11);
  const readAlone = async () => [wordAt("LJ", 5, 8, 48), wordAt("00", 9, 11, 94)];
  const [read] = await withLostDigits(
    [{ words: [word], bbox: word.bbox } as Line],
    picture(" 888 186,00"),
    readAlone,
  );
  expect(read?.words).toEqual([word]);
});

test.each([
  ["%30", "30%"],
  ["9630", "9630"],
  ["%38", "[?]"],
])("a percentage that was read as 9630, and alone as %s, is told as %s", async (alone, told) => {
  const word = wordAt("9630", 1, 5);
  // The first two boxes overlap by 3 (31 against 28), above the limit of a tenth of the height, 2.
  const places = [16, 28, 48, 64];
  const symbols = places.map((x0) => ({ bbox: { x0, x1: x0 + 15, y0: TOP, y1: FOOT } }));
  const line = { words: [{ ...word, symbols }], bbox: word.bbox } as unknown as Line;
  const [read] = await withLostDigits([line], picture(" 8888"), async () => [wordAt(alone, 1, 5)]);
  expect(read?.words.map(({ text }) => text)).toEqual([told]);
});
