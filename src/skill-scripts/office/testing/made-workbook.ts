import { writeFileSync } from "node:fs";
import path from "node:path";
import ExcelJS from "exceljs";
import type { Environment } from "../../base/index.ts";
import { runCommand, scratchFolder } from "../../base/testing/index.ts";
import { makeWorkbook } from "../sheets/make-workbook.ts";

/** What the agent gets when it asks for these sheets: "a.xlsx" in a folder of its own, and what it is told. */
export async function madeWorkbook(sheets: readonly object[], env: Environment = {}, more: object = {}) {
  const cwd = scratchFolder();
  writeFileSync(path.join(cwd, "a.json"), JSON.stringify({ ...more, sheets }));
  const { stdout } = await runCommand(makeWorkbook, { cwd, args: ["a.json", "a.xlsx"], env });
  const workbook = await new ExcelJS.Workbook().xlsx.readFile(path.join(cwd, "a.xlsx"));
  return { cwd, told: JSON.parse(stdout), workbook };
}
