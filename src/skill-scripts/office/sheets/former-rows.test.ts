/*
 * Runs the command that sets cells on a small workbook and checks what its answer says of the
 * former content: the rows that were named, and the formulas that values replaced. Each call of
 * `answerTo` builds its workbook in a scratch folder, with a title in row 1, headers in row 3 and
 * tenants in rows 4 to 43.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

/**
 * Row 5 up to its fourth cell, which is shown whichever cell is named. The phone in E follows only
 * where the change names it.
 */
const PATEL = "A: 2 | B: Mill Lane | C: 4B | D: Ajay Patel";
/**
 * F4 to F43, one cell in each tenant's row.
 */
const many = Object.fromEntries(Array.from({ length: 40 }, (_, index) => [`Tenants!F${index + 4}`, "paid"]));

// A whole column shows just the first two rows that it fills, here 3 and 4. Row 44 held nothing
// before, so it leaves no `rowsBefore` at all.
test.each([
  {
    what: "a cell of another row is written over",
    data: { "Tenants!E5": "0341 555-0199", "Tenants!D4": "Kieron Doyle" },
    rowsBefore: {
      "Tenants!A4": "A: 1 | B: Mill Lane | C: 3A | D: Joan Whitcombe",
      "Tenants!A5": `${PATEL} | E: 0341 555-0177`,
    },
  },
  { what: "an empty one is filled", data: { "Tenants!F5": "paid" }, rowsBefore: { "Tenants!A5": PATEL } },
  {
    what: "a row gets a colour",
    data: { "Tenants!A5:B5": { fill: "FFFF00" } },
    rowsBefore: { "Tenants!A5": PATEL },
  },
  {
    what: "a row is taken out",
    data: { "Tenants!A5": { remove: "row" } },
    rowsBefore: { "Tenants!A5": `${PATEL} | E: 0341 555-0177` },
  },
  {
    what: "a column is taken out",
    data: { "Tenants!E1": { remove: "column" } },
    rowsBefore: {
      "Tenants!A3": "A: No. | B: House | C: Flat | D: Name | E: Phone",
      "Tenants!A4": expect.any(String),
    },
  },
  {
    what: "new rows follow the last one",
    data: { "Tenants!A44": [[41, "Mill Lane", "9C", "Bo"]] },
    rowsBefore: undefined,
  },
])("the answer shows whose row it was when $what", async ({ data, rowsBefore }) => {
  expect((await answerTo(data)).rowsBefore).toEqual(rowsBefore);
});

test("of many rows, the answer shows the first ones and the last", async () => {
  const places = Object.keys((await answerTo(many)).rowsBefore);
  // Nine from the start, A4 to A12, and then the last.
  expect([places.length, places[0], places.at(-1)]).toEqual([10, "Tenants!A4", "Tenants!A43"]);
});

test("the formulas that values took the place of can be written back as the answer gives them", async () => {
  const data = { "Tenants!F4": 60, "Tenants!F5": 70, "Tenants!G5": "=F5", "Tenants!E5": "0341" };
  const formulas = { F4: "LEN(D4)", F5: "LEN(D5)", G5: "LEN(C5)" };
  const { formulasReplaced } = await answerTo(data, formulas);
  // F4 and F5 make one entry, since LEN(D4) moved down a row is LEN(D5). G5 is missing because it
  // gets another formula, and E5 because it had none.
  expect(formulasReplaced).toEqual({ "Tenants!F4:F5": "=LEN(D4)" });
});

async function answerTo(data: object, formulas: Record<string, string> = {}) {
  const [cwd, workbook] = [scratchFolder(), new ExcelJS.Workbook()];
  const sheet = workbook.addWorksheet("Tenants");
  sheet.addRows([
    ["Tenants"],
    [],
    ["No.", "House", "Flat", "Name", "Phone", "January"],
    [1, "Mill Lane", "3A", "Joan Whitcombe", "0341 555-0123"],
    [2, "Mill Lane", "4B", "Ajay Patel", "0341 555-0177"],
    ...Array.from({ length: 38 }, (_, index) => [index + 3, "Mill Lane", `5-${index}`, "vacant"]),
  ]);
  for (const [cell, formula] of Object.entries(formulas)) sheet.getCell(cell).value = { formula };
  await workbook.xlsx.writeFile(path.join(cwd, "a.xlsx"));
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify(data));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  return JSON.parse(stdout);
}
