import path from "node:path";
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";

/** Each sheet's cells, by the sheet's name and in the workbook's order. */
export async function cellsBySheet(workbook: OfficePackage): Promise<Map<string, Element[]>> {
  const links = elementsIn(await workbook.part("xl/_rels/workbook.xml.rels"), "Relationship");
  const sheets = new Map<string, Element[]>();
  for (const sheet of elementsIn(await workbook.part("xl/workbook.xml"), "sheet")) {
    const link = links.find((one) => one.getAttribute("Id") === sheet.getAttribute("r:id"));
    const part = path.posix.resolve("/xl", link?.getAttribute("Target") ?? "").slice(1);
    sheets.set(sheet.getAttribute("name") ?? "", elementsIn(await workbook.part(part), "c"));
  }
  return sheets;
}

export const hasFormula = (cell: Element) => elementsIn(cell, "f").length > 0;

/** A program that opens the workbook shows a stored result as it is, also when the inputs have changed since. */
export function forgetResults(cells: readonly Element[]): void {
  for (const cell of cells.filter(hasFormula)) remove(...elementsIn(cell, "v"));
}
