/*
 * Writes small Word, workbook and mail files with Arabic text, reads them back through
 * readDocument and compares the order of the numbers in them. Where the order is unclear, the
 * tests also look for the note that names both readings.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import { Document, Packer, Paragraph, TextRun } from "docx";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { folderForFile } from "../../../shared/testing/folders.ts";
import { readDocument } from "./read-document.ts";

const folder = folderForFile();

test("a Word file gives each number as its readers see it, by the side that Word sets its run from", async () => {
  // Each text goes with whether its run is set from the right. The second paragraph parts one
  // number between two runs: turned as a whole, it is cut again at the old lengths, so "9920 331 "
  // becomes "050 331 9" and "050" becomes "920".
  const runs = [
    [["المنسقة: 4471-882-055، تحويلة 204", true]],
    [
      ["الجوال: ", true],
      ["9920 331 ", true],
      ["050", true],
    ],
    [
      ["الرمز: ", true],
      ["2027-11", false],
    ],
    [["المبنى 3-2", true]],
  ] as const;
  const children = runs.map(
    (texts) =>
      new Paragraph({
        bidirectional: true,
        children: texts.map(([text, rightToLeft]) => new TextRun({ text, rightToLeft })),
      }),
  );
  const file = path.join(folder, "a.docx");
  writeFileSync(file, await Packer.toBuffer(new Document({ sections: [{ children }] })));
  const [note, ...lines] = (await readDocument(file)).text.split("\n\n");
  expect(lines).toEqual([
    ...["المنسقة: 055-882-4471، تحويلة 204", "الجوال: 050 331 9920", "الرمز: 2027-11", "المبنى 2-3"],
  ]);
  expect(note).toMatch(/is meant here: 2-3 or 3-2\. /);
});

test("a cell with a number of which nothing tells its order stays as formulas find it", async () => {
  const workbook = new ExcelJS.Workbook();
  workbook.addWorksheet("A").addRows([["هاتف 4567890-011"], ["المبنى 3-2"], ["من الغرفة 3-2 إلى 2-3"]]);
  const file = path.join(folder, "a.xlsx");
  await workbook.xlsx.writeFile(file);
  const { text } = await readDocument(file);
  // The stored 3-2 comes first in this note, while the Word text's note begins with the 2-3 that
  // it shows. The dots must also match line ends, since the cells stand in different rows.
  expect(text).toMatch(/is meant here: 3-2 or 2-3; .*A1: \| هاتف 011-4567890 \|.*A2: \| المبنى 3-2 \|/s);
  expect(text).toContain("| من الغرفة 3-2 إلى 2-3 |");
});

test("a mail's numbers stand as its page shows them, which keeps some in order", async () => {
  // Both parts of the mail share this sentence. Only the page marks the last number as set from
  // the left.
  const words = (code: string) => `هاتف 4567890-011 أو 055-882-4471، رقم ${code}`;
  const html = `<div dir="rtl">${words('<bdi dir="ltr">11-2027</bdi>')}</div>`;
  const part = (type: string, text: string) =>
    `--b\nContent-Type: text/${type}; charset=utf-8\nContent-Transfer-Encoding: 8bit\n\n${text}\n`;
  const file = path.join(folder, "a.eml");
  writeFileSync(
    file,
    `Subject: A\nMIME-Version: 1.0\nContent-Type: multipart/alternative; boundary=b\n\n${part("plain", words("11-2027"))}${part("html", html)}--b--\n`,
  );
  expect((await readDocument(file)).text).toBe("Subject: A\n\nهاتف 011-4567890 أو 055-882-4471، رقم 11-2027");
});
