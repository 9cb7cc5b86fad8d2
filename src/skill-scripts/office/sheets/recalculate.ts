import { readFile } from "node:fs/promises";
import { convertWithLibreOffice } from "../libre-office.ts";
import { extensionOf, officeCommand, refusal, writeOutput } from "../office-call.ts";
import { OfficePackage } from "../office-package.ts";
import { figuresAsText } from "./figures-as-text.ts";
import { askToCompute } from "./set-cells.ts";
import {
  attributeOf,
  cellName,
  cellText,
  type Edit,
  edited,
  type SheetCell,
  scanSheet,
  sheetParts,
  valueText,
  withoutResults,
} from "./sheet-text.ts";

const MAX_LISTED_ERRORS = 50;
/** LibreOffice writes a function or a cell of another workbook in small letters when it doesn't know it. */
const UNKNOWN = /\b_xlfn\.(?:_xlws\.)?[a-z]|\[\d+\][^!]*!\$?[a-z]{1,3}\$?\d/;

/**
 * Libraries write formulas without results, which previews and readers show as empty cells. LibreOffice computes a
 * copy, and only the results go back: its own saving would change styles and drop what it does not know.
 */
export const recalculate = officeCommand(["FILE.xlsx"], async (call) => {
  const file = call.input(".xlsx", ".xlsm");
  const content = await readFile(file);
  const workbook = await OfficePackage.open(content, file);
  const parts = await sheetParts(workbook);
  const sheets = new Map<string, { part: string; xml: string; cells: SheetCell[] }>();
  for (const [name, part] of parts) {
    const xml = withoutResults(await workbook.text(part));
    sheets.set(name, { part, xml, cells: formulaCells(xml) });
    workbook.write(part, xml);
  }
  const formulas = [...sheets.values()].reduce((sum, { cells }) => sum + cells.length, 0);
  if (!formulas) return { output: file, formulas, errors: [] };

  const copy = await convertWithLibreOffice(
    await workbook.save(),
    { from: extensionOf(file), to: ".xlsx" },
    call.env,
  );
  const computed = await OfficePackage.open(copy, file);
  const computedParts = await sheetParts(computed);
  const leftToExcel = await unknownFormulas(computed, computedParts);
  if (leftToExcel.length) {
    // What builds on such a cell is wrong too, and `IFERROR` hides it. So the file keeps the results that it has.
    const asBefore = await OfficePackage.open(content, file);
    await askToCompute(asBefore);
    const message = `${leftToExcel.length} formulas use functions or files that LibreOffice does not know. No result was changed: Excel computes them when it opens the file. Tell the user that they were not checked.`;
    const written = await writeOutput(file, await asBefore.save(), content);
    return { ...written, formulas, message, leftToExcel: leftToExcel.slice(0, MAX_LISTED_ERRORS) };
  }
  const errors: { cell: string; value: string }[] = [];
  for (const [name, { part, xml, cells }] of sheets) {
    if (!cells.length) continue;
    const computedPart = computedParts.get(name);
    const results = new Map(
      computedPart
        ? formulaCells(await computed.text(computedPart)).map((cell) => [placeOf(cell), cell])
        : [],
    );
    const edits: Edit[] = [];
    for (const cell of cells) {
      const result = results.get(placeOf(cell));
      const type = (result && attributeOf(result, "t")) ?? "n";
      if (!result || type === "e")
        errors.push({ cell: `${name}!${placeOf(cell)}`, value: result?.value ?? "" });
      // A shared text is a number in the copy's own list. The cell is computed when the workbook is opened.
      if (!result || type === "s") continue;
      const text = cellText(cell, type, cell.formula + valueText(cell, result.value));
      edits.push({ start: cell.start, end: cell.end, text });
    }
    workbook.write(part, edited(xml, edits));
  }
  await writeOutput(file, await workbook.save(), content);
  const asText = await figuresAsText(workbook);
  const passedOver = asText.length ? { figuresAsText: asText.slice(0, MAX_LISTED_ERRORS) } : {};
  if (!errors.length) return { output: file, formulas, errors, ...passedOver };
  const message = `${errors.length} of ${formulas} formulas in ${file} give an error.`;
  throw refusal("FORMULA_ERRORS", message, { errors: errors.slice(0, MAX_LISTED_ERRORS), ...passedOver });
});

async function unknownFormulas(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
): Promise<string[]> {
  const found: string[] = [];
  for (const [name, part] of parts)
    for (const cell of formulaCells(await workbook.text(part)))
      if (UNKNOWN.test(cell.formula)) found.push(`${name}!${placeOf(cell)}`);
  return found;
}

const placeOf = ({ column, row }: SheetCell) => cellName(column, row);

function formulaCells(xml: string): SheetCell[] {
  const cells: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.formula) cells.push(cell);
    },
  });
  return cells;
}
