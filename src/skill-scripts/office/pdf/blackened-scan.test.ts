import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { PDFDocument } from "pdf-lib";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { editPdf } from "./edit-pdf.ts";
import { openPdf } from "./shown-pages.ts";

test("a Chinese name on a scan is black from its first to its last stroke, and one that is still read is named", async () => {
  const cwd = scratchFolder();
  const at = (name: string) => path.join(cwd, name);
  const [text, left, size, top] = ["原告张一鸣与被告因", 100, 12, 100];
  const pdf = await PDFDocument.create();
  const page = pdf.addPage([300, 180]);
  for (const [index, sign] of [...text].entries()) {
    const x = left + index * size + 0.6;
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
    const x = left + index * size + (index % 2 ? 4 : 9);
    const [above, below] = sign === "一" ? [top + 5, top + 7] : [top, top + size];
    const box = { left: 3 * x, right: 3 * (x + 5), top: 3 * above, bottom: 3 * below };
    return { text: sign, confidence: 93, ...box };
  });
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

  const made = await openPdf(readFileSync(answer.unfinishedCopy));
  const { context, scale } = await made.paint(await made.document.getPage(1), 2);
  await made.document.destroy();
  const darkShare = (index: number) => {
    const [x, y] = [left + index * size, top + 1].map((one) => Math.round(one * scale));
    const { data } = context.getImageData(x ?? 0, y ?? 0, size * scale, (size - 2) * scale);
    return data.filter((value, place) => place % 4 === 0 && value < 100).length / (data.length / 4);
  };
  const isBlack = [...text].map((_sign, index) => darkShare(index) > 0.97);
  expect(isBlack).toEqual([...text].map((sign) => "张一鸣".includes(sign)));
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
    return { answer, isLastBlack: (shade ?? 255) < 100 };
  };
  const first = await run();
  expect(first.answer.stillReadable).toEqual([{ number: expect.any(String), text: "2" }]);
  expect(first.isLastBlack).toBe(false);
  const second = await run("--black", first.answer.stillReadable[0].number);
  expect(second.answer).not.toHaveProperty("stillReadable");
  expect(second.isLastBlack).toBe(true);
});
