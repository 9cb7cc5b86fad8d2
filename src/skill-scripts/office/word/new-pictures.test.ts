/*
 * Fills a Word form and a workbook with answers that hold an image tag, and checks what becomes of
 * the picture in each. Both tests start from `desk`, which lays the picture file and the answers
 * into one scratch folder, because the tag names its file by a relative path.
 */
import { readFileSync, writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, Table, TableCell, TableRow } from "docx";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { elementsIn, OfficePackage } from "../office-package.ts";
import { fillTemplate } from "../templates/fill-template.ts";

const SIGNATURE = '<img src="a.svg" width="4cm">';

/**
 * One answer has words before its picture and the other is the picture alone. "Signature 2" is
 * meant for the second of two rows with the same label.
 */
function desk() {
  const cwd = scratchFolder();
  writeFileSync(
    path.join(cwd, "a.svg"),
    '<svg xmlns="http://www.w3.org/2000/svg" width="900" height="300"/>',
  );
  const answers = { Signature: `12 May\n${SIGNATURE}`, "Signature 2": SIGNATURE };
  writeFileSync(path.join(cwd, "d.json"), JSON.stringify(answers));
  const fill = async (form: string, output: string) =>
    JSON.parse((await runCommand(fillTemplate, { cwd, args: [form, "d.json", output] })).stdout);
  return { cwd, fill };
}

test("a form is signed with a picture in its answers, which a line of a fixed height does not cut off", async () => {
  const { cwd, fill } = desk();
  // An exact line of 280 twentieths of a point is 14 points high, too low for a picture 4 cm wide.
  const line = { spacing: { line: 280, lineRule: "exact" } } as const;
  const row = () => {
    const texts = ["Signature", ""].map((text) => new Paragraph({ ...line, text }));
    return new TableRow({ children: texts.map((one) => new TableCell({ children: [one] })) });
  };
  const children = [new Table({ rows: [row(), row()] })];
  const form = await Packer.toBuffer(new Document({ sections: [{ children }] }));
  writeFileSync(path.join(cwd, "t.docx"), form);
  expect(await fill("t.docx", "o.docx")).toMatchObject({ ok: true, filled: 2 });
  const file = await OfficePackage.open(readFileSync(path.join(cwd, "o.docx")), "o.docx");
  // The cells come row by row as label, field, label, field, so the labels are skipped.
  const [, first, , second] = elementsIn(await file.part("word/document.xml"), "tc");
  for (const [cell, text] of [
    [first, "12 May"],
    [second, ""],
  ] as const) {
    // One value in each list also proves that the cell has a single picture and a single spacing,
    // though the first answer has two lines. The width counts 360,000 units to a centimetre, so 4
    // cm are 1,440,000.
    const valuesOf = (name: string, attribute: string) =>
      cell && elementsIn(cell, name).map((one) => one.getAttribute(attribute));
    // An exact match, so a placeholder letter left beside the picture would fail here.
    expect(cell?.textContent).toBe(text);
    expect(valuesOf("extent", "cx")).toEqual([String(4 * 360_000)]);
    expect(valuesOf("spacing", "w:lineRule")).toEqual(["atLeast"]);
  }
});

test("a workbook shows such a picture as words, and says so", async () => {
  const { cwd, fill } = desk();
  const workbook = new ExcelJS.Workbook();
  // Only one of the two answers has a place here, hence one filled.
  workbook.addWorksheet("A").addRow(["{{Signature}}"]);
  await workbook.xlsx.writeFile(path.join(cwd, "t.xlsx"));
  expect(await fill("t.xlsx", "o.xlsx")).toMatchObject({ filled: 1, picturesShownAsText: [SIGNATURE] });
});
