/*
 * Packs small workbooks from handwritten XML, with the digits exactly as listed, and checks what
 * the model is told after a command has written them.
 */
import { randomBytes } from "node:crypto";
import JSZip from "jszip";
import { expect, test } from "vitest";
import { tellingCommands } from "./folder-fixture.ts";

/** With these columns, each a list of numbers as a program writes them. */
async function workbook(columns: Record<string, readonly string[]>, extra = 0): Promise<Buffer> {
  const cells = Object.entries(columns).flatMap(([column, values]) =>
    values.map((value, row) => {
      // The stored result has 19 digits, so column F shows that long results of formulas are not
      // told.
      const content = value.startsWith("=")
        ? `<f>${value.slice(1)}</f><v>1234567890123456789</v>`
        : `<v>${value}</v>`;
      // Values start in row 2. Each cell has a row element of its own, so row 2 occurs once for
      // each column.
      return `<row r="${row + 2}"><c r="${column}${row + 2}">${content}</c></row>`;
    }),
  );
  const zip = new JSZip();
  const links = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
  zip.file("xl/workbook.xml", '<workbook><sheets><sheet name="订单" r:id="a"/></sheets></workbook>');
  zip.file(
    "xl/_rels/workbook.xml.rels",
    `<Relationships><Relationship Id="a" Type="${links}/worksheet" Target="/xl/worksheets/sheet1.xml"/></Relationships>`,
  );
  zip.file("xl/worksheets/sheet1.xml", `<worksheet><sheetData>${cells.join("")}</sheetData></worksheet>`);
  // Random bytes hardly shrink in a zip, so extra sets how large the file gets at least.
  zip.file("xl/media/photo.png", randomBytes(extra));
  return zip.generateAsync({ type: "nodebuffer" });
}

test("the model is told at once which columns of a workbook that its command wrote hold more digits than Excel keeps", async () => {
  const told = await tellingCommands();
  const names = {
    A: ["2.027010012345679e+17", "2.02701001234568e+17"],
    B: ["202701001234567900", "12"],
    C: ["6.22202123456789E+18"],
  };
  // None of these may be told, though some are long: 2 ** 50 in column G has 16 digits.
  const results = {
    D: ["0.30000000000000004", "0.3333333333333333", "123456789012.34567"],
    E: ["2.5e+20", "6.02214076e+23"],
    F: ["=A2*10"],
    G: [...Array.from({ length: 52 }, (_, power) => String(2 ** power))],
    H: ["13800001111", "999999999999999"],
  };
  const small = await told({ "orders.xlsx": await workbook({ ...names, ...results }) });
  expect(small).toMatch(
    /"orders.xlsx", column A of "订单" \(2\.027.*\), B of .*, C of [^)]*\)\. .*again as texts/,
  );
  // Nothing was written this time, so the earlier workbook is not told again.
  expect(await told({})).toBe("");
  const large = { "orders.xlsx": await workbook(names), "large.xlsx": await workbook(names, 2 ** 20) };
  expect(await told(large)).toMatch(/orders.xlsx.*large.xlsx|large.xlsx.*orders.xlsx/);
  expect(await told({ "orders.xlsx": await workbook(results) })).toBe("");
});
