/*
 * Draws a sheet as SVG, adds grain to its grey pixels and asks isBlank whether anything is written
 * on it. An empty sheet must pass for blank despite light and grain, and one narrow mark must be
 * enough to refuse it.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { isBlank } from "./blank-picture.ts";

/** A sheet that is scanned in uneven light, with the grain of its paper. */
async function scanOf(ink: string, more = ""): Promise<Buffer> {
  // `more` lies over the paper but under the mark, so a black ground leaves a white mark visible.
  const drawing = `<svg width="600" height="800"><linearGradient id="l"><stop stop-color="#eee"/><stop offset="1" stop-color="#bbb"/></linearGradient><rect width="600" height="800" fill="url(#l)"/>${more}<rect x="300" y="700" width="3" height="22" fill="${ink}"/></svg>`;
  const { data, info } = await sharp(Buffer.from(drawing))
    .greyscale()
    .raw()
    .toBuffer({ resolveWithObject: true });
  // A fixed start gives the same grain in each run. It adds less than 12 either way, below the 20
  // that counts as contrast.
  let seed = 47515;
  for (const [at, shade] of data.entries()) {
    seed = (seed * 48271) % 2147483647;
    data[at] = Math.min(255, shade + (seed / 2147483647 - 0.5) * 24);
  }
  return sharp(data, { raw: info }).jpeg().toBuffer();
}

test.each([
  ["an empty sheet", "none", "", true],
  ["a sheet with nothing but a 1", "#444", "", false],
  ["faded print", "#aaa", "", false],
  ["white on black", "#fff", `<rect width="600" height="800"/>`, false],
])("%s", async (_, ink, more, blank) => {
  expect(await isBlank(await scanOf(ink, more))).toBe(blank);
});
