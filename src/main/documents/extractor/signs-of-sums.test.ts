/*
 * Draws a sign between two figures as dark ink on a grey picture and checks what withSignsOfSums
 * makes of a given reading of it. Picture and reading are set apart from each other, so that a
 * wrong text can lie over known ink. Both tests go through `read`, which builds the two from one
 * entry of SIGNS and a text.
 */
import type { Line } from "tesseract.js";
import { expect, test } from "vitest";
import { withSignsOfSums } from "./signs-of-sums.ts";

const [LEFT, TOP, SIZE] = [40, 10, 20];
/** Of the sign between two figures, each row and column twice. */
const SIGNS = {
  "-": ["", "", "", "", "##########", "  ######"],
  aslant: ["", "", "", "", "####", "##########"],
  "÷": ["    ##", "    ##", "", "", "##########", "", "", "    ##", "    ##"],
  "+": ["    ##", "    ##", "    ##", "##########", "    ##", "    ##", "    ##"],
  "=": ["", "", "", "##########", "", "", "##########"],
  "±": ["    ##", "    ##", "##########", "    ##", "    ##", "", "##########"],
  "≠": ["       ##", "      ##", "##########", "     ##", "    ##", "##########", "  ##", " ##"],
  smudge: ["##########", "    ##", "##########", "##", "    ##", "##########"],
} as const;

/**
 * Ten characters of a row fill 20 pixels, which leaves 4 blank ones on either side. Without these
 * the sign would be cut off together with the halves of the digits.
 */
function read(printed: keyof typeof SIGNS, text: string, next = "9") {
  const width = 120;
  const data = new Uint8Array(width * 40).fill(240);
  const ink = (x0: number, y0: number, x1: number, y1: number) => {
    for (let y = y0; y < y1; y++) data.fill(20, y * width + x0, y * width + x1);
  };
  ink(LEFT - 16, TOP, LEFT - 4, TOP + SIZE);
  for (const [y, row] of SIGNS[printed].entries())
    for (const [x, sign] of Array.from(row).entries())
      if (sign === "#") ink(LEFT + 2 * x, TOP + 2 * y, LEFT + 2 * x + 2, TOP + 2 * y + 2);
  ink(LEFT + 24, TOP, LEFT + 36, TOP + SIZE);
  const places = [
    // The recogniser gives some signs the rest of the line.
    ["2", LEFT - 16, width],
    [text, LEFT, LEFT + 20],
    [next, LEFT + 24, LEFT + 36],
  ] as const;
  const words = places.map(([sign, x0, x1]) => {
    const bbox = { x0, x1, y0: TOP, y1: TOP + SIZE };
    return { text: sign, symbols: [{ text: sign, bbox }], bbox };
  });
  const [line] = withSignsOfSums([{ words } as unknown as Line], { data, width, height: 40 });
  return line?.words[1]?.text;
}

// A dash is 4 pixels high here, within 0.22 of a digit's 20, so `aslant` is flat too. The smudge
// has no known shape: "-" becomes unread, while 年 passes for no sign and stays.
test.each([
  ["÷", "-", "÷"],
  ["÷", "一", "÷"],
  ["÷", "+", "÷"],
  ["±", "士", "±"],
  ["≠", "+", "≠"],
  ["=", "二", "="],
  ["+", "十", "+"],
  ["-", "-", "-"],
  ["-", "—", "—"],
  ["aslant", "-", "-"],
  ["smudge", "-", "[?]"],
  ["smudge", "年", "年"],
] as const)("%s behind a figure that was read as %s comes out as %s", (printed, text, told) => {
  expect(read(printed, text)).toBe(told);
});

test("a Chinese word behind a figure stays, whatever its first sign looks like", () => {
  // The Chinese sign behind 二 ends the check before the ink is looked at.
  expect(read("=", "二", "楼")).toBe("二");
});
