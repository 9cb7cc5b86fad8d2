/*
 * Draws pages in memory, has their ruling lines taken out and counts the lying and standing rules
 * that come back.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { withoutRulingLines } from "./ruling-lines.ts";

test("the lines of a table go, also between rows that are as low as the digits of a column", async () => {
  const [lefts, tops] = [
    [150, 467, 783, 1100],
    [200, 252, 304, 356, 408],
  ];
  const paths = [...lefts.map((x) => `M${x} 200V408`), ...tops.map((y) => `M150 ${y}H1100`)].join("");
  // Turned by 0.45 degrees, a line of 950 pixels climbs by about 7, more than its thickness, so
  // its slope has to be followed.
  for (const angle of [0, -0.3, -0.45]) {
    const svg = `<svg width="1240" height="1754"><rect width="1240" height="1754" fill="#f8f8f4"/>
      <path d="${paths}" transform="rotate(${angle} 620 877)" stroke="#222" stroke-width="3.5"/></svg>`;
    const picture = await sharp(Buffer.from(svg)).blur(0.5).jpeg({ quality: 75 }).toBuffer();
    const { rules } = await withoutRulingLines(picture);
    expect([angle, ...rules.map((some) => some.length)]).toEqual([angle, tops.length, lefts.length]);
  }
});

test("the grain of the paper is no line, or a list would be read as a table", async () => {
  const [width, height] = [1240, 900];
  let seed = 1;
  const data = Uint8Array.from({ length: width * height }, (_, at) => {
    // A fixed seed gives the same grain on each run.
    seed = (seed * 48271) % 2147483647;
    const isLine = Math.floor(at / width) % 100 < 3 && at % width > 50 && at % width < width - 50;
    return (isLine ? 60 : 230) + 24 * (seed / 2147483647);
  });
  const grain = sharp(data, { raw: { width, height, channels: 1 } }).resize(1800);
  const { rules } = await withoutRulingLines(await grain.png().toBuffer());
  // Only the standing ones must be none.
  expect(rules.map((some) => some.length)).toEqual([expect.any(Number), 0]);
});
