/*
 * Takes a drawn page through merging, laying words over it and blackening, with a small script in
 * place of the recogniser. `run` writes that script from the words it is given and passes its path
 * in the environment. The steps build on each other's files: scan.pdf, then found.pdf, which is
 * inspected and blackened.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { editPdf } from "./edit-pdf.ts";
import { openPdf } from "./shown-pages.ts";

/** Of the picture that the recogniser gets of an A4 page. */
const PIXELS_PER_POINT = 2400 / 841.9;

test("a scan can be searched where its words stand, and is still read as a scan when names go", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const run = async (line: string, words: readonly string[]) => {
    const found = words.map((text, index) => {
      const [x, y] = [100 + 66 * (index % 6), 100 + 20 * Math.floor(index / 6)];
      const box = { left: x, top: y, right: x + 60, bottom: y + 10 };
      const pixels = Object.entries(box).map(([side, points]) => [side, points * PIXELS_PER_POINT]);
      return { text, confidence: 93, ...Object.fromEntries(pixels) };
    });
    // Stringified twice: the inner JSON is the line that the script prints for the page, the outer
    // makes it a literal in the script.
    writeFileSync(at(`${words[0]}.cjs`), `console.log(${JSON.stringify(JSON.stringify(found))})`);
    const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at(`${words[0]}.cjs`) };
    return JSON.parse((await runCommand(editPdf, { cwd, args: line.split(" "), env })).stdout);
  };
  // At two pixels a point, each bar lies inside the box of its word: the first from 102.5 to 108.5
  // points down, in a box from 100 to 110.
  const lines = Array.from(
    { length: 60 },
    (_, index) => `<path d="M${200 + 132 * (index % 6)} ${205 + 40 * Math.floor(index / 6)}h120v12h-120z"/>`,
  );
  const page = `<svg xmlns="http://www.w3.org/2000/svg" width="1190" height="1684"><rect width="1190" height="1684" fill="white"/>${lines.join("")}</svg>`;
  writeFileSync(at("scan.png"), await sharp(Buffer.from(page)).png().toBuffer());
  const others = new Map([
    [6, "Holidays"],
    [9, "القاهرة"],
    [10, "\u{1f574}"],
  ]);
  const words = Array.from({ length: 60 }, (_, index) => others.get(index) ?? "ordered");
  await run("merge scan.png scan.pdf", words);
  expect(await run("searchable scan.pdf found.pdf", words)).toMatchObject({
    ...{ ok: true, pages: 1 },
    leftOut: { words: { 1: ["القاهرة", "\u{1f574}"] }, note: expect.stringContaining("tell the user") },
  });
  // The invisible glyphs in found.pdf now count as the page's words.
  expect(await run("searchable found.pdf again.pdf", words)).toMatchObject({ error: "NO_SCAN" });

  const { document } = await openPdf(readFileSync(at("found.pdf")));
  const { items } = await (await document.getPage(1)).getTextContent();
  await document.destroy();
  const place = items.flatMap((item) => ("str" in item && item.str.includes("Holidays") ? [item] : []))[0];
  // Word 6 begins the second row, where the bar ends at (245 + 12) / 2 = 128.5 points down and the
  // recognised box at 130: the baseline follows the ink. PDF counts y from below.
  expect([place?.transform[4], 841.9 - place?.transform[5]].map(Math.round)).toEqual([100, 129]);
  // Its own words may be misread, and so are not taken for those of a typed page.
  expect(await run("blacken found.pdf Whitcombe black.pdf", ["Whitcombe", "pays"])).toMatchObject({
    blackened: { Whitcombe: 1 },
  });
});
