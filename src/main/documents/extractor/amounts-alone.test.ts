/*
 * Runs `withAmountsReadAlone` on small drawn pictures, with a callback in place of the recogniser.
 * `amountOf` draws what is printed, claims that something else was read there, and returns the
 * first line's text with the number of second looks. The ink has to agree with the boxes, since
 * both decide whether a look is taken.
 */
import type { Line } from "tesseract.js";
import { expect, test } from "vitest";
import { withAmountsReadAlone } from "./amounts-alone.ts";
import { UNREAD_FIGURE } from "./reading.ts";

/**
 * Digits are 16 high with gaps of 2, below the 0.35 * 16 = 5.6 at which signs no longer belong
 * together.
 */
const [WIDTH, HEIGHT, TOP, FOOT, STEP] = [400, 80, 10, 26, 12];

/** Each sign has a pattern of its own. In `read`, "_" goes on with the sign before it. Chinese ones are printed higher. */
async function amountOf(printed: string, read: string, alone: string, confidence = 92, sure = 75) {
  const data = new Uint8Array(WIDTH * HEIGHT).fill(240);
  const draw = (text: string, row: number) =>
    Array.from(text, (sign, index) => {
      // Makes it 20 high, 4 off a digit's edges in all, where 0.09 * 16 = 1.44 is allowed.
      const isHigh = /\p{sc=Han}/u.test(sign);
      const box = { x0: 10 + index * STEP, x1: 20 + index * STEP, y0: row + TOP, y1: row + FOOT };
      const bbox = isHigh ? { ...box, y0: box.y0 - 2, y1: box.y1 + 2 } : box;
      for (let y = bbox.y0; y < bbox.y1; y++)
        for (let x = bbox.x0; x < bbox.x1; x++) {
          const place = ((x - bbox.x0) >> 1) + 5 * ((y - bbox.y0) >> 1);
          // Solid top and bottom rows keep each sign one run of ink at its full height, whatever
          // its pattern.
          const isEdge = y === bbox.y0 || y === bbox.y1 - 1;
          if (isEdge || Math.sin(sign.charCodeAt(0) * (place + 1)) > 0) data[y * WIDTH + x] = 20;
        }
      return bbox;
    });
  const wordOf = (text: string, boxes: ReturnType<typeof draw>, sure = 92) => {
    const symbols = Array.from(text, (sign, index) => {
      const next = text[index + 1] === "_" ? boxes[index + 1] : undefined;
      return { text: sign, bbox: { ...boxes[index], ...(next && { x1: next.x1 }) } };
    }).filter((sign) => sign.text !== "_");
    // The box is that of the first sign alone, so the rest of an amount has to be found by its
    // ink.
    return { text: symbols.map((sign) => sign.text).join(""), symbols, bbox: boxes[0], confidence: sure };
  };
  // Has all ten digits to compare with. The 1 stands twice because a word's first digit is left
  // out of `inner`.
  const others = [wordOf("11620835749", draw("11620835749", 40))];
  const words = [wordOf(read, draw(printed, 0), sure)];
  const picture = { data, width: WIDTH, height: HEIGHT };
  let looks = 0;
  const [line] = await withAmountsReadAlone(
    [{ words }, { words: others }] as unknown as Line[],
    picture,
    async () => {
      looks += 1;
      // Drawing also adds this ink to the picture, for whatever looks at it afterwards.
      return [wordOf(alone, draw(alone, 0), confidence)] as unknown as Line["words"];
    },
  );
  return [line?.words.map(({ text }) => text).join(" "), looks];
}

test.each([
  ["a 1 that was taken for one sign with the currency's", "¥180", "翌_80", "¥180", "¥180"],
  ["a currency's sign that was taken for a digit", "€200", "6200", "€200", "€200"],
  ["a single digit that is left", "¥15", "翌_5", "¥15", "¥15"],
])("an amount is read again by itself for %s", async (_, printed, read, alone, text) => {
  expect(await amountOf(printed, read, alone)).toEqual([text, 1]);
});

test("an amount is not told where the second look is unsure of other digits, or leaves out what stood before them", async () => {
  expect((await amountOf("¥180", "翌_80", "¥130", 40))[0]).toBe("[?]");
  // Sure as it is, this begins with a digit where the first reading had another sign, which may
  // have hidden one.
  expect((await amountOf("¥180", "翌_80", "80"))[0]).toBe("[?]");
  expect((await amountOf("620", "420", "20", 96))[0]).toBe("[?]");
  // An unsure look that tells the same digits, 280, leaves the first reading as it was.
  expect(await amountOf("¥280", "圣280", "¥280", 40)).toEqual(["圣280", 1]);
});

test("an amount of which only a part was read is read again as far as its ink goes", async () => {
  expect(await amountOf("¥1,800.50", "__,800.50", "¥1,800.50", 92, 40)).toEqual(["¥1,800.50", 1]);
  // 60 is below `SURE_ALONE`, so ",800.50" stays, and is broken.
  expect((await amountOf("¥1,800.50", "__,800.50", "¥1,800.50", 60, 40))[0]).toBe("[?]");
});

test("a whole figure that was taken for a Chinese sign is told by the page's other digits, and never by half", async () => {
  expect((await amountOf("835", "隐__", "", 60, 0))[0]).toBe("835");
  // The X is like none of the page's digits, and one sign without a match leaves the word alone.
  expect((await amountOf("8X5", "隐__", "", 60, 0))[0]).toBe("隐");
});

test("figures behind a real Chinese sign, or with a first digit like the page's others, take no second look", async () => {
  expect(await amountOf("约620", "约620", "")).toEqual(["约620", 0]);
  expect(await amountOf("620", "620", "")).toEqual(["620", 0]);
});

test("a comma among uneven signs is taken for no amount that ends before it begins", async () => {
  const picture = { data: new Uint8Array(WIDTH * HEIGHT).fill(240), width: WIDTH, height: HEIGHT };
  // The middle top is 14 and the middle foot 28. The tall signs are 12, 5 and 4 off these, where 2
  // is allowed, so only the comma passes. An end taken from the sign before it would give a box
  // from 70 to 60.
  const signs = [
    { x0: 10, x1: 20, y0: 10, y1: 20 },
    { x0: 30, x1: 40, y0: 14, y1: 33 },
    { x0: 50, x1: 60, y0: 18, y1: 28 },
    { x0: 70, x1: 73, y0: 24, y1: 30 },
  ];
  for (const { x0, x1, y0, y1 } of signs)
    for (let y = y0; y < y1; y++) picture.data.fill(20, y * WIDTH + x0, y * WIDTH + x1);
  const word = { text: UNREAD_FIGURE, symbols: [], bbox: { x0: 10, x1: 73, y0: 10, y1: 28 }, confidence: 40 };
  const places: { x0: number; x1: number }[] = [];
  await withAmountsReadAlone([{ words: [word] }] as unknown as Line[], picture, async (bbox) => {
    places.push(bbox);
    return [];
  });
  expect(places).toMatchObject([{ x0: 70, x1: 73 }]);
});
