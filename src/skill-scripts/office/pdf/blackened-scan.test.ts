/*
 * Runs the blacken command on small PDFs and judges the result by its pixels as well as by the
 * answer. Signs on the scans are plain rectangles, so it is known to the point where ink lies. A
 * script named in TOVIX_EXTRACT_SCRIPT plays the recogniser and prints words with their boxes. The
 * file that the answer names is then painted, and dark pixels where no ink was drawn show the
 * black. Boxes and painted pixels count from the top of the page, but pdf-lib from its foot, hence
 * the many subtractions from the page height.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { PDFDocument } from "pdf-lib";
import sharp from "sharp";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { editPdf } from "./edit-pdf.ts";
import { openPdf } from "./shown-pages.ts";

test("a Chinese name on a scan is black from its first to its last stroke, and one that is still read is named", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  // Signs stand 12 points apart, so 张一鸣, at index 2 to 4, takes up 124 to 160 across.
  const [text, left, size, top] = ["原告张一鸣与被告因", 100, 12, 100];
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([300, 180]);
  for (const [index, sign] of [...text].entries()) {
    const x = left + index * size + 0.6;
    // 一 is a bar one point high, from 105.5 to 106.5 below the top of the page, while the others
    // reach from 100.6 to 111.4. A black as low as that bar would fail the count below.
    const [y, height] = sign === "一" ? [180 - top - 6.5, 1] : [180 - top - 11.4, 10.8];
    // Two strokes with a gap, as in 川.
    for (const [from, width] of sign === "一"
      ? [[0, 10.8]]
      : [
          [0, 4],
          [5, 5.8],
        ])
      page.drawRectangle({ x: x + (from ?? 0), y, width: width ?? 0, height });
  }
  writeFileSync(at("scan.pdf"), await pdf.save());
  // The recogniser's boxes are too narrow, and lie too far to the right.
  const words = [...text].map((sign, index) => {
    // For 张 this gives a box from 133 to 138, while its ink runs from 124.6 to 135.4. A black laid
    // on the box alone would leave the first stroke open.
    const x = left + index * size + (index % 2 ? 4 : 9);
    const [above, below] = sign === "一" ? [top + 5, top + 7] : [top, top + size];
    // Boxes are told in pixels, three to the point.
    const box = { left: 3 * x, right: 3 * (x + 5), top: 3 * above, bottom: 3 * below };
    return { text: sign, confidence: 93, ...box };
  });
  // Stringified twice: once for the JSON that is printed, once more to make it a string literal in
  // the script. The same words come out at every run, so the name is still read after it is black.
  writeFileSync(at("reader.cjs"), `console.log(${JSON.stringify(JSON.stringify(words))})`);
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs") };
  const { stdout } = await runCommand(editPdf, {
    cwd,
    args: ["blacken", "scan.pdf", "张一鸣", "b.pdf"],
    env,
  });
  const answer = JSON.parse(stdout);
  expect(answer).toMatchObject({
    blackened: { 张一鸣: 1 },
    stillReadable: expect.arrayContaining([expect.objectContaining({ text: "张一鸣" })]),
  });

  // As the name is still read, the file is found under unfinishedCopy.
  const made = await openPdf(readFileSync(answer.unfinishedCopy));
  const { context, scale } = await made.paint(await made.document.getPage(1), 2);
  await made.document.destroy();
  // The share of dark pixels in the cell of one sign. It leaves out a point above and below, so
  // that the edge of the black does not count. The data has four values a pixel, and only the
  // first, red, is looked at.
  const darkShare = (index: number) => {
    const [x, y] = [left + index * size, top + 1].map((one) => Math.round(one * scale));
    const { data } = context.getImageData(x ?? 0, y ?? 0, size * scale, (size - 2) * scale);
    return data.filter((value, place) => place % 4 === 0 && value < 100).length / (data.length / 4);
  };
  // Ink alone stays well below this: 9.8 of 12 points across make about 0.82, and the thin 一 about
  // 0.09.
  const isBlack = [...text].map((_sign, index) => darkShare(index) > 0.97);
  expect(isBlack).toEqual([...text].map((sign) => "张一鸣".includes(sign)));
});

test("the black over a name on a scan is straight, and as high whether its letters hang below the line or not", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  // Letters are 5 wide with a gap of 2, and 10 high, or 13 where they hang below the line.
  const [left, step, high, hanging] = [60, 7, 10, 3];
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([300, 180]);
  const lines = ["Peggy Young", "Ann Moore", "a jug"].map((text, index) => ({ text, top: 40 + 30 * index }));
  const words = lines.flatMap(({ text, top }) => {
    for (const [index, letter] of [...text].entries()) {
      const height = high + (/[gyj]/.test(letter) ? hanging : 0);
      if (letter !== " ")
        page.drawRectangle({ x: left + index * step, y: 180 - top - height, width: 5, height });
    }
    return Array.from(text.matchAll(/\S+/g), ({ 0: word, index }) => {
      // The 2 taken off is the gap behind the last letter: "Peggy" runs from 60 to 60 + 35 - 2 =
      // 93.
      const [from, to] = [left + index * step, left + (index + word.length) * step - 2];
      // Only the last line was read with all that hangs there.
      const bottom = top + high + (word === "jug" ? hanging : 0);
      return { text: word, confidence: 95, left: 3 * from, right: 3 * to, top: 3 * top, bottom: 3 * bottom };
    });
  });
  writeFileSync(at("scan.pdf"), await pdf.save());
  writeFileSync(at("reader.cjs"), `console.log(${JSON.stringify(JSON.stringify(words))})`);
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs") };
  const args = ["blacken", "scan.pdf", "Peggy Young", "Ann Moore", "b.pdf"];
  const answer = JSON.parse((await runCommand(editPdf, { cwd, args, env })).stdout);
  const made = await openPdf(readFileSync(answer.output ?? answer.unfinishedCopy));
  const { context } = await made.paint(await made.document.getPage(1), 4);
  await made.document.destroy();
  const heights = lines.slice(0, 2).map(({ text, top }) => {
    // One strip a pixel wide for each point along the name, at four pixels to the point. Strips
    // between letters have no ink, so a black with holes or steps shows in the smallest and
    // largest count. The 25 points looked at end before the next line, which begins 30 further
    // down.
    const columns = Array.from({ length: text.length * step - 4 }, (_, index) => {
      const { data } = context.getImageData(4 * (left + 1 + index), 4 * (top - 5), 1, 4 * 25);
      return data.filter((shade, place) => place % 4 === 0 && shade < 128).length;
    });
    return [Math.min(...columns), Math.max(...columns)];
  });
  const [[least = 0] = []] = heights;
  // 52 pixels, asked of both names, though no letter of "Ann Moore" hangs.
  expect(least).toBeGreaterThanOrEqual(4 * (high + hanging));
  // Three pixels are less than a point, while a black without the hanging part would be 12 pixels
  // lower.
  for (const height of heights.flat()) expect(Math.abs(height - least)).toBeLessThanOrEqual(3);
});

test("a digit that stays readable beside its black goes with the number under which it is told", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const [number, left, step, top] = ["13509163482", 100, 7, 100];
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([300, 180]);
  // The last digit stands a little apart.
  const lastAt = left + 10 * step + 4;
  for (const index of [...number].keys())
    page.drawRectangle({
      x: index === 10 ? lastAt : left + index * step,
      y: 180 - top - 11,
      width: 5,
      height: 10,
    });
  writeFileSync(at("scan.pdf"), await pdf.save());
  // Takes positions in steps, the end not included: 0 to 10 covers the first ten digits, from 100
  // to 168, and 9 to 10 only the tenth, from 163 to 168.
  const wordAt = (text: string, from: number, to: number) => ({
    text,
    // Another number may differ by one digit, and is not black where it was read with certainty.
    confidence: 70,
    left: 3 * (left + from * step),
    right: 3 * (left + to * step - 2),
    top: 3 * top,
    bottom: 3 * (top + 12),
  });
  // The first reading passes over the last digit, and the second one places it on the black before it.
  const readings = [[wordAt(number.slice(0, -1), 0, 10)], [wordAt("2", 9, 10)], []];
  // The length of the count file tells how many readings were given before, and so which comes
  // next. It is not set back between the two calls of `run` below, so their order matters.
  writeFileSync(
    at("reader.cjs"),
    `const fs = require("fs"), count = ${JSON.stringify(at("count"))};
    const run = fs.existsSync(count) ? fs.readFileSync(count, "utf8").length : 0;
    fs.writeFileSync(count, "x".repeat(run + 1));
    console.log(JSON.stringify(${JSON.stringify(readings)}[run]));`,
  );
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs") };
  const run = async (...options: string[]) => {
    const args = ["blacken", "scan.pdf", number, "b.pdf", ...options];
    const answer = JSON.parse((await runCommand(editPdf, { cwd, args, env })).stdout);
    const made = await openPdf(readFileSync(answer.output ?? answer.unfinishedCopy));
    const { context } = await made.paint(await made.document.getPage(1), 2);
    await made.document.destroy();
    // Below the last digit's ink only a black is dark.
    const [shade] = context.getImageData(2 * (lastAt + 2), 2 * (top + 11) + 1, 1, 1).data;
    // The ink ends at 111 points, which is pixel 222, and the one looked at lies in row 223.
    return { answer, isLastBlack: (shade ?? 255) < 100 };
  };
  const first = await run();
  expect(first.answer.stillReadable).toEqual([{ number: expect.any(String), text: "2" }]);
  expect(first.isLastBlack).toBe(false);
  // The number comes from the first answer, so this run cannot go before that one.
  const second = await run("--black", first.answer.stillReadable[0].number);
  expect(second.answer).not.toHaveProperty("stillReadable");
  expect(second.isLastBlack).toBe(true);
});

test("a long number on a photo that was held askew is black at both ends, and the lines beside it stay", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const [number, left, step, slope, tops] = [
    "GB29SVSB60161331926819004417380042",
    100,
    8,
    0.03,
    [90, 110, 130],
  ];
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([500, 220]);
  // Each sign lies a little lower than the one before. The last of the 34 is at 364, so it has
  // dropped by 0.03 * 264 = 7.92 points, most of its own height of 10.
  const signs = [...number].map((_sign, index) => {
    const x = left + index * step;
    return { x, drop: slope * (x - left) };
  });
  for (const top of tops)
    for (const { x, drop } of signs)
      page.drawRectangle({ x, y: 220 - top - drop - 10, width: 5, height: 10 });
  writeFileSync(at("scan.pdf"), await pdf.save());
  // The boxes are upright though the lines slope, so each is about 18 points high for signs of 10.
  const words = tops.map((top, index) => ({
    text: index === 1 ? number : "Severnside".repeat(3),
    confidence: 95,
    left: 3 * left,
    right: 3 * (left + number.length * step),
    top: 3 * top,
    bottom: 3 * (top + slope * number.length * step + 10),
  }));
  writeFileSync(at("reader.cjs"), `console.log(${JSON.stringify(JSON.stringify(words))})`);
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs") };
  const args = ["blacken", "scan.pdf", number, "b.pdf"];
  const answer = JSON.parse((await runCommand(editPdf, { cwd, args, env })).stdout);

  const made = await openPdf(readFileSync(answer.output ?? answer.unfinishedCopy));
  const { context } = await made.paint(await made.document.getPage(1), 2);
  await made.document.destroy();
  // Looks at a single pixel, with the place given in points and painted at two pixels to the
  // point.
  const isDark = (x: number, y: number) =>
    (context.getImageData(Math.round(2 * x), Math.round(2 * y), 1, 1).data[0] ?? 255) < 100;
  // Between two signs only a black is dark.
  const blackLines = tops.map((top) =>
    signs.slice(1).map(({ x, drop }) => [1, 9].map((by) => isDark(x - 1.5, top + drop + by))),
  );
  // Gaps are 3 wide, and x - 1.5 is their middle. Each is looked at near the upper and the lower
  // edge of the sloping line, and one that differs would put a second value into the set.
  expect(blackLines.map((line) => new Set(line.flat()))).toEqual([
    new Set([false]),
    new Set([true]),
    new Set([false]),
  ]);
});

test("a name in a photo that lies on its side among typed text is black where it stands", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  // As it is held upright, in pixels.
  const name = { left: 300, top: 200, width: 240, height: 40 };
  // Two bars of 110 by 40 stand for the names, with a gap of 20 between them, from 410 to 430.
  const photo = `<svg xmlns="http://www.w3.org/2000/svg" width="900" height="1200"><rect width="900" height="1200" fill="#ddd"/><path d="M${name.left} ${name.top}h110v40h-110z m130 0h110v40h-110z"/></svg>`;
  const lying = await sharp(Buffer.from(photo)).rotate(90).jpeg().toBuffer();
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([600, 800]);
  for (let line = 0; line < 10; line += 1)
    page.drawText("The tenant has written to us, and Jane Whitcombe has answered.", {
      x: 50,
      y: 760 - 20 * line,
      size: 12,
    });
  const place = { x: 100, y: 100, width: 400, height: 300 };
  page.drawImage(await pdf.embedJpg(lying), place);
  writeFileSync(at("note.pdf"), await pdf.save());
  // These boxes are in pixels of the upright photo itself, so nothing is multiplied by three here.
  const words = ["Jane", "Whitcombe"].map((text, index) => ({
    ...{ text, confidence: 95, top: name.top, bottom: name.top + name.height },
    ...{ left: name.left + 130 * index, right: name.left + 130 * index + 110 },
  }));
  // The first run prints a turn instead of words: 270 and the 90 from above make a full circle.
  // Then come the words, and then nothing, so the name is no longer read and the answer is ok.
  writeFileSync(
    at("reader.cjs"),
    `const fs = require("fs"), count = ${JSON.stringify(at("count"))};
    const run = fs.existsSync(count) ? fs.readFileSync(count, "utf8").length : 0;
    fs.writeFileSync(count, "x".repeat(run + 1));
    console.log(JSON.stringify([270, ${JSON.stringify(words)}, []][run]));`,
  );
  const env = { ...process.env, TOVIX_EXTRACT_SCRIPT: at("reader.cjs") };
  const args = ["blacken", "note.pdf", "Jane Whitcombe", "b.pdf"];
  const answer = JSON.parse((await runCommand(editPdf, { cwd, args, env })).stdout);
  // Ten typed lines and the one place in the photo.
  expect(answer).toMatchObject({ ok: true, pages: 1, blackened: { "Jane Whitcombe": 11 } });
  expect(answer).not.toHaveProperty("turnedUpright");

  const made = await openPdf(readFileSync(answer.output));
  const { context } = await made.paint(await made.document.getPage(1), 1);
  await made.document.destroy();
  const scale = place.width / 1200;
  // Takes a place in the upright photo to the page: turned by 90 degrees, x runs down and y runs
  // from right to left. The middle of the gap, 420 and 220, comes to about 427 across and 540
  // down.
  const shadeAt = (x: number, y: number) => {
    const [across, down] = [place.x + scale * (1200 - y), 800 - place.y - place.height + scale * x];
    return context.getImageData(Math.round(across), Math.round(down), 1, 1).data[0] ?? 0;
  };
  // The gap between both names is black, and the paper above them is not.
  const middle = name.left + name.width / 2;
  expect(shadeAt(middle, name.top + 20)).toBeLessThan(100);
  expect(shadeAt(middle, name.top - 60)).toBeGreaterThan(200);
});
