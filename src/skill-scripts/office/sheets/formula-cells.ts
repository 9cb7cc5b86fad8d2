import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { sheetParts } from "./sheet-text.ts";

/** The cells of all sheets. */
export async function cellsOfWorkbook(workbook: OfficePackage): Promise<Element[]> {
  const parts = [...(await sheetParts(workbook)).values()].map((part) => workbook.part(part));
  return (await Promise.all(parts)).flatMap((part) => elementsIn(part, "c"));
}

const hasFormula = (cell: Element) => elementsIn(cell, "f").length > 0;

/** A program that opens the workbook shows a stored result as it is, also when the inputs have changed since. */
export function forgetResults(cells: readonly Element[]): void {
  for (const cell of cells.filter(hasFormula)) remove(...elementsIn(cell, "v"));
}
