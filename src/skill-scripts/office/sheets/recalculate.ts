import { readFile } from "node:fs/promises";
import { convertWithLibreOffice } from "../libre-office.ts";
import { officeCommand, refusal, writeOutput } from "../office-call.ts";
import { elementLike, elementsIn, OfficePackage } from "../office-package.ts";
import { cellsBySheet, forgetResults, hasFormula } from "./formula-cells.ts";

const MAX_LISTED_ERRORS = 50;

/**
 * Libraries write formulas without results, which previews and readers show as empty cells. LibreOffice computes a
 * copy, and only the results go back: its own saving would change styles and drop what it does not know.
 */
export const recalculate = officeCommand(["FILE.xlsx"], async (call) => {
  const file = call.input(".xlsx");
  const workbook = await OfficePackage.open(await readFile(file), file);
  const sheets = await cellsBySheet(workbook);
  const cells = [...sheets.values()].flat();
  const formulas = cells.filter(hasFormula).length;
  if (!formulas) return { output: file, formulas, errors: [] };

  forgetResults(cells);
  const copy = await convertWithLibreOffice(await workbook.save(), { from: ".xlsx", to: ".xlsx" }, call.env);
  const computed = await cellsBySheet(await OfficePackage.open(copy, file));
  const errors: { cell: string; value: string }[] = [];
  for (const [sheet, own] of sheets) {
    const results = new Map(computed.get(sheet)?.map((cell) => [cell.getAttribute("r"), cell]));
    for (const cell of own.filter(hasFormula)) {
      const result = results.get(cell.getAttribute("r"));
      const type = result?.getAttribute("t") ?? "n";
      const value = (result && elementsIn(result, "v")[0]?.textContent) ?? "";
      if (!result || type === "e") errors.push({ cell: `${sheet}!${cell.getAttribute("r")}`, value });
      // A shared text is a number in the copy's own list. The cell is computed when the workbook is opened.
      if (!result || type === "s") continue;
      cell.setAttribute("t", type);
      cell.appendChild(elementLike(cell, "v", value));
    }
  }
  await writeOutput(file, await workbook.save());
  if (!errors.length) return { output: file, formulas, errors };
  const message = `${errors.length} of ${formulas} formulas in ${file} give an error.`;
  throw refusal("FORMULA_ERRORS", message, { errors: errors.slice(0, MAX_LISTED_ERRORS) });
});
