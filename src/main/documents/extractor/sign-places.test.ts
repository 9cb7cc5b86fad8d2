/*
 * Draws a line of dark blocks on light paper, gives every sign the same wrong box from 40 to 390,
 * and compares the words that come back with where the blocks were drawn.
 */
import type { Line } from "tesseract.js";
import { expect, test } from "vitest";
import { withPlacesOfSigns } from "./sign-places.ts";

const [HEIGHT, TOP] = [30, 5];
const WIDTHS = new Map([
  [" ", 12],
  ["1", 8],
  [".", 5],
]);
/**
 * Close to the widths expected in heights of the line: 27 / 30 = 0.9 for a Chinese sign, 14 / 30 =
 * 0.47 for a digit.
 */
const widthOf = (sign: string) => WIDTHS.get(sign) ?? (/\d/.test(sign) ? 14 : 27);

/** Each sign is printed as a block, and the recogniser puts it a sign further to the right. */
function read(printed: string, text: string, gapAt = (_: number) => 3) {
  const data = new Uint8Array(400 * (HEIGHT + 2 * TOP)).fill(240);
  const places: [number, number][] = [];
  let x = 10;
  for (const [index, sign] of Array.from(printed).entries()) {
    const end = x + widthOf(sign);
    if (sign !== " ") {
      const top = sign === "." ? TOP + HEIGHT - 5 : TOP;
      for (let y = top; y < TOP + HEIGHT; y++) data.fill(20, y * 400 + x, y * 400 + end);
      places.push([x, end]);
    }
    x = end + gapAt(index);
  }
  const bbox = { x0: 5, x1: x, y0: TOP, y1: TOP + HEIGHT };
  const words = text.split(" ").map((word) => ({
    text: word,
    symbols: Array.from(word, (sign) => ({ text: sign, bbox: { ...bbox, x0: 40, x1: 390 } })),
    bbox: { ...bbox, x0: 40, x1: 390 },
  }));
  const picture = { data, width: 400, height: HEIGHT + 2 * TOP };
  const [line] = withPlacesOfSigns([{ words, bbox } as unknown as Line], picture);
  const found = line?.words.map((word) => [word.text, word.bbox.x0, word.bbox.x1]) ?? [];
  return { found, places };
}

test("figures among Chinese signs stand where their ink is, whatever the recogniser says", () => {
  const { found, places } = read("共25箱 每箱12件", "共 25 箱 每 箱 12 件");
  expect(found[1]).toEqual(["25", places[1]?.[0], places[2]?.[1]]);
  expect(found[5]).toEqual(["12", places[6]?.[0], places[7]?.[1]]);
});

test.each([
  ["stands apart", () => 3, "28"],
  // It may belong to either figure.
  ["touches the sign between two figures", (index: number) => (index === 2 ? 0 : 3), "[?]"],
])("a figure that has lost a digit is not told, also when that %s", (_, gapAt, next) => {
  const { found } = read("年11月28日", "年 1 月 28 日", gapAt);
  // Without a gap, the second 1 and 月 form one run of 8 + 27 = 35 pixels, wider than 1.15 * 30 =
  // 34.5. Both figures stand 3 pixels from it, within 0.18 * 30 = 5.4, so neither is told.
  expect(found.map(([text]) => text)).toEqual(["年", "[?]", "月", next, "日"]);
});

test("a figure that was read with one digit too many is not told", () => {
  // Six digits were read before the point but five printed, so one comes to lie on the point,
  // whose 5 pixels are less than half of 30.
  const { found } = read("金40000.00整", "金 440000.00 整");
  expect(found.map(([text]) => text)).toEqual(["金", "[?]", "整"]);
});

test("a text that is not that of the ink keeps its places", () => {
  // Seven blocks don't fit three signs at a cost of 0.06 each, so the line is returned as it was.
  const { found } = read("年11月28日", "共 3 箱");
  expect(found).toEqual(["共", "3", "箱"].map((text) => [text, 40, 390]));
});
