/*
 * Writes a small workbook with a heading and two days below it, lets the `setCells` command add a
 * row that holds "2026-11-05", and reads the file back. The new cell must take the writing of the
 * texts above it or become a real date. Where `told` is given, the command's JSON answer must also
 * name one of those texts under the new cell's place.
 */
import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import { expect, test } from "vitest";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { setCells } from "./set-cells.ts";

/**
 * A text with only a date is read as midnight UTC, whatever time zone the machine has.
 */
const day = (text: string) => new Date(text);

test.each([
  { others: ["14.09.2026", "15.09.2026"], written: "05.11.2026" },
  { others: ["4.9.26", "15.9.26"], written: "5.11.26" },
  { others: ["09/14/2026", "09/15/2026"], written: "11/05/2026" },
  { others: ["2026年9月14日", "2026年9月15日"], written: "2026年11月5日" },
  { others: ["١٤/٠٩/٢٠٢٦", "١٥/٠٩/٢٠٢٦"], written: "٠٥/١١/٢٠٢٦" },
  { others: ["2026-09-14T08:30", "2026-09-15T09:00"], written: "2026-11-05" },
  // A heading may mention a day.
  { others: ["As of 14.09.2026", day("2026-09-14")], written: day("2026-11-05") },
  // Nobody can tell which number is the month.
  { others: ["03/04/2026", "05/04/2026"], written: day("2026-11-05"), told: "05/04/2026" },
  { others: ["14 May 2026", "15 May 2026"], written: day("2026-11-05"), told: "15 May 2026" },
  { others: ["14.09.2026", day("2026-09-15")], written: day("2026-11-05"), told: "14.09.2026" },
])("a new day among $others is one of their kind, or is told", async ({ others, written, told }) => {
  const cwd = scratchFolder();
  const [file, workbook] = [path.join(cwd, "a.xlsx"), new ExcelJS.Workbook()];
  workbook.addWorksheet("S").addRows([["Site", "Day"], ...others.map((one) => ["Hill", one])]);
  await workbook.xlsx.writeFile(file);
  // The heading and the two others fill rows 1 to 3, so the day lands in B4.
  writeFileSync(path.join(cwd, "c.json"), JSON.stringify({ "S!A4": [["Lake", "2026-11-05"]] }));
  const { stdout } = await runCommand(setCells, { cwd, args: ["a.xlsx", "c.json"] });
  const made = (await new ExcelJS.Workbook().xlsx.readFile(file)).getWorksheet("S");
  expect(made?.getCell("B4").value).toEqual(written);
  // Without `told` this expects undefined, so the answer must lack the key.
  expect(JSON.parse(stdout).datesAmongTexts).toEqual(told && { "S!B4": told });
});
