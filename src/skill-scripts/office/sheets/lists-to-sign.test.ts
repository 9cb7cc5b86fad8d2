import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makeWorkbook } from "./make-workbook.ts";

const NAMES = ["No.", "Pupil"];
const TO_SIGN = [...NAMES, "Signature", "Telephone"];

test("a list to sign keeps to one page where it can be read, and leaves the rest of its width to hands", async () => {
  const cwd = scratchFolder();
  const list = (name: string, heads: readonly string[], count: number) => ({
    ...{ name, heading: name, columns: heads.map((header) => ({ header })) },
    rows: Array.from({ length: count }, (_, index) =>
      heads.map((head) => (head === "No." ? index + 1 : head === "Pupil" ? "Ann Lee" : null)),
    ),
  });
  const sheets = [
    list("A little too long", TO_SIGN, 44),
    list("Short", TO_SIGN, 20),
    list("Two pages", TO_SIGN, 60),
    list("For the door", NAMES, 40),
    list("Two blocks", [...NAMES, ...NAMES], 20),
  ];
  writeFileSync(path.join(cwd, "a.json"), JSON.stringify({ sheets }));
  await runCommand(makeWorkbook, { cwd, args: ["a.json", "a.xlsx"] });
  const made = await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"));
  const seen = made.worksheets.map(({ pageSetup, autoFilter, columns }) => ({
    scale: pageSetup.fitToPage ? "as wide as the page" : pageSetup.scale,
    hasFilter: Boolean(autoFilter),
    hasRoom: (columns[2]?.width ?? 0) > 20,
  }));
  const fitted = "as wide as the page";
  expect(seen).toEqual([
    { scale: 82, hasFilter: false, hasRoom: true },
    { scale: fitted, hasFilter: false, hasRoom: true },
    { scale: fitted, hasFilter: false, hasRoom: true },
    { scale: 87, hasFilter: true, hasRoom: false },
    { scale: fitted, hasFilter: false, hasRoom: false },
  ]);
});
