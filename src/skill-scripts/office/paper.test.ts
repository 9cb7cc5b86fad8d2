/*
 * Runs the three programs that make Word, PDF and Excel files on one paper setting and reads the
 * paper back out of what they wrote. Word and PDF must hold the asked sides to the millimetre,
 * while Excel holds only a code. Paper that can't be understood must be refused by all three with
 * the same hint.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import JSZip from "jszip";
import { PDFDocument } from "pdf-lib";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../base/testing/index.ts";
import { makePdf } from "./pdf/make-pdf.ts";
import { makeWorkbook } from "./sheets/make-workbook.ts";
import { makeWordDocument } from "./word/make-document.ts";

// The columns are the setting, its sides in mm, Excel's code and whether the answer tells of a
// different paper. 260 × 368 has no code, so B4 (257 × 364, code 12) is the largest that fits.
// Nothing fits on 54 × 90, which falls back to A6, code 70.
test.each([
  ["8K", [260, 368], 12, true],
  ["b5", [182, 257], 13, false],
  ["270 × 390 mm", [270, 390], 12, true],
  ["54x90", [54, 90], 70, true],
  ["390x270", null, null, false],
  ["21x29.7", null, null, false],
])(
  "Word, PDF and Excel files take paper called %s, and Excel the largest that it can name",
  async (paper, sides, code, isTold) => {
    const cwd = scratchFolder();
    const sheets = [{ name: "S", columns: [{ header: "A" }], rows: [[1]] }];
    writeFileSync(path.join(cwd, "a.md"), `---\npaper: ${paper}\n---\nText`);
    writeFileSync(path.join(cwd, "a.json"), JSON.stringify({ paper, sheets }));
    const answers = [];
    for (const [program, source, made] of [
      [makeWordDocument, "a.md", "a.docx"],
      [makePdf, "a.md", "a.pdf"],
      [makeWorkbook, "a.json", "a.xlsx"],
    ] as const)
      answers.push(JSON.parse((await runCommand(program, { cwd, args: [source, made] })).stdout));
    if (!sides) {
      for (const { message } of answers) expect(message).toContain("the short one first, such as 270x390");
      return;
    }
    const part = async (file: string, name: string) =>
      (await JSZip.loadAsync(readFileSync(path.join(cwd, file)))).file(name)?.async("string");
    // Word counts 1440 units to the inch and PDF 72. Rounding to whole mm absorbs what was lost
    // when the sides were rounded to those units.
    const inMm = (lengths: readonly number[], unit: number) =>
      lengths.map((one) => Math.round((one / unit) * 25.4));
    const [, width, height] =
      /<w:pgSz w:w="(\d+)" w:h="(\d+)"/.exec((await part("a.docx", "word/document.xml")) ?? "") ?? [];
    expect(inMm([Number(width), Number(height)], 1440)).toEqual(sides);
    const page = (await PDFDocument.load(readFileSync(path.join(cwd, "a.pdf")))).getPage(0).getSize();
    expect(inMm([page.width, page.height], 72)).toEqual(sides);
    expect(await part("a.xlsx", "xl/worksheets/sheet1.xml")).toContain(`paperSize="${code}"`);
    expect("paperSet" in answers[2]).toBe(isTold);
  },
);
