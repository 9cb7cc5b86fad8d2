/*
 * Paints a small grey picture of a printed figure, makes up what a recogniser read there, and
 * checks whether withoutDamagedFigures keeps the figure or puts "[?]" in its place. In page, the
 * printed and the read string share one grid of places, so a difference between them stands for a
 * sign that was missed or misread. A Shade then alters single pixels, as a stain, a fold or faded
 * ink would. The first tests expect the figure to be withheld, the last one that harmless shading
 * leaves it alone.
 */
import type { Line } from "tesseract.js";
import { expect, test } from "vitest";
import { withoutDamagedFigures } from "./damaged-figures.ts";

const [WIDTH, HEIGHT, TOP, FOOT, STEP] = [400, 60, 20, 40, 16];
const [PAPER, INK] = [230, 40];

type Shade = (x: number, y: number, shade: number) => number;

/**
 * Each sign but a blank is a ring with a bar, as an 8 is, and the recogniser sees those in `read`. Of an "l" there it gives only the
 * edge, beside the next sign.
 */
function page(
  printed: string,
  read: string,
  more: Shade = (_x, _y, shade) => shade,
  others: readonly object[] = [],
) {
  const data = new Uint8Array(WIDTH * HEIGHT);
  for (let y = 0; y < HEIGHT; y++)
    for (let x = 0; x < WIDTH; x++) {
      // A sign fills 12 of its 16 columns, so 4 columns of paper part it from the next.
      const [sign, across, down] = [printed[Math.floor(x / STEP)] ?? " ", x % STEP, y - TOP];
      const isWithin = across < 12 && down >= 0 && down < FOOT - TOP;
      const isStroke = across < 3 || across > 8 || [0, 1, 9, 10, 18, 19].includes(down);
      const isDash = sign === "-" && (down === 9 || down === 10);
      const isInk = isWithin && (sign === "-" ? isDash : sign !== " " && isStroke);
      data[y * WIDTH + x] = more(x, y, isInk ? INK : PAPER);
    }
  // A blank or "_" ends a word but still takes up a place: "162_8" gives the words "162" and "8",
  // with a gap where the missed digit is printed.
  const words = Array.from(read.matchAll(/[^ _]+/g), ({ 0: text, index }) => {
    const symbols = Array.from(text, (sign, at) => {
      // An "l" in place 3 gets a box one pixel wide at x 64, where place 4 begins, instead of 48
      // to 60. Its text becomes "1".
      const x0 = (index + at + (sign === "l" ? 1 : 0)) * STEP;
      const x1 = x0 + (sign === "l" ? 1 : 12);
      return { text: sign.replace("l", "1"), bbox: { x0, x1, y0: TOP, y1: FOOT } };
    });
    const bbox = { x0: symbols[0]?.bbox.x0 ?? 0, x1: (index + text.length) * STEP - 4, y0: TOP, y1: FOOT };
    return { text: text.replace("l", "1"), symbols, bbox };
  });
  // The cast hides that these lines have words alone; any other field of a Line would be undefined
  // here.
  const [line] = withoutDamagedFigures([{ words: [...words, ...others] } as unknown as Line], {
    data,
    width: WIDTH,
    height: HEIGHT,
  });
  // The words from `others` come last, and are left out of the result.
  return line?.words
    .slice(0, words.length)
    .map(({ text }) => text)
    .join(" ");
}

const isSign = (x: number, at: number) => Math.floor(x / STEP) === at;
/** What is printed in that place has nearly gone. */
const faded =
  (at: number): Shade =>
  (x, _y, shade) =>
    isSign(x, at) ? PAPER - (PAPER - shade) / 8 : shade;

// Fading leaves an eighth of the contrast: ink of 40 becomes 206 on paper of 230.
test.each([
  [
    "has a stain",
    "   7822",
    "   7822",
    (x, y, shade) => (isSign(x, 4) && y > 15 && y < 45 ? shade / 2 : shade),
  ],
  ["has lost its faded first digit", "   6160", "   _160", faded(3)],
  ["has lost its faded last digit", "   6160", "   616_", faded(6)],
  ["has lost a faded digit within", "   16258", "   162_8", faded(6)],
  ["has a faded digit that may be another one", "   6160", "   6160", faded(4)],
  ["has a faded first digit that is hardly seen", "   1160", "   l160", faded(3)],
  ["has lost a clear digit", "   6160", "   616_"],
  ["has lost clear digits before a comma that stands alone", "   616, 60", "   ___, 60"],
] satisfies [string, string, string, Shade?][])(
  "a figure that %s is not told",
  (_, printed, read, more?: Shade) => {
    // A missed digit within a figure leaves two words, hence the second "[?]"; the comma that
    // stands alone is kept before the first.
    expect(page(printed, read, more)).toMatch(/^(, )?\[\?\]( \[\?\])?$/);
  },
);

test("a figure whose first digits a ring of coffee covers is not told, also when the ring is read as a letter", () => {
  // The dark band lies 16 to 32 pixels from the centre at x 60, so it reaches from about 28 to 92,
  // as the letter's box does below.
  const ring: Shade = (x, y, shade) => (Math.abs(Math.hypot(x - 60, y - 30) - 24) < 8 ? shade / 2 : shade);
  const letter = { text: "a", symbols: [], bbox: { x0: 28, x1: 92, y0: 0, y1: HEIGHT } };
  expect(page("    13850", "     _3850", ring)).toBe("[?]");
  expect(page("    13850", "     _3850", ring, [letter])).toBe("[?]");
});

test("the ink beside a first digit of which only the edge was seen is its own", () => {
  // The "1" is printed at x 64 to 76 but its box starts at 80, so its own ink lies outside the
  // box. In the second case the 6 at 48 is still unaccounted for.
  expect(page("    1822", "    l822")).toBe("1822");
  expect(page("   61822", "   _l822")).toBe("[?]");
});

test.each([
  ["on clean paper", "   7822"],
  ["in a shadow", "   7822", (x, _y, shade) => shade * (1 - x / 1000)],
  ["on a fold", "   7822", (x, _y, shade) => (x > 5 * STEP ? 0.88 * shade : shade)],
  ["below a marker", "   7822", (x, _y, shade) => (x > 3 * STEP - 4 && x < 7 * STEP ? 0.7 * shade : shade)],
  ["on a dark field", "   7822", (_x, _y, shade) => 255 - shade],
  ["behind a dash and before a word", "  -7822 EUR"],
  ["beside the line of a table", "   7822", (x, _y, shade) => (x === 7 * STEP + 2 ? INK : shade)],
] satisfies [string, string, Shade?][])("a clear figure %s stays", (_, printed, more?: Shade) => {
  // The dash is painted but not read, so ink of its shape before a figure must not count as a lost
  // digit.
  expect(page(printed, printed.replace("-", " "), more)).toBe(printed.replace("-", " ").trim());
});
