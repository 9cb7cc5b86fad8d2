/* A chart or a table that ended just before new cells takes them in, as it does when they are typed in. */
import path from "node:path";
import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage, remove } from "../office-package.ts";
import { cellName, columnNumber } from "./sheet-text.ts";

/** Whether a cell was empty and has a value now. */
type IsNew = (sheet: string, column: number, row: number) => boolean;

const RANGE = /^(?:(.+)!)?\$?([A-Z]+)\$?(\d+):\$?([A-Z]+)\$?(\d+)$/;

function readRange(reference: string) {
  const [, sheet = "", left = "", top, right = "", bottom] = RANGE.exec(reference.trim()) ?? [];
  if (!top) return null;
  const name = sheet.replace(/^'(.*)'$/, "$1").replaceAll("''", "'");
  const [fromColumn, toColumn] = [left, right].map(columnNumber) as [number, number];
  return { prefix: sheet, name, fromColumn, toColumn, fromRow: Number(top), toRow: Number(bottom) };
}

/** By how many cells a single column or row of values has grown at its end. */
function growthOf(reference: string, isNew: IsNew) {
  const range = readRange(reference);
  if (!range) return null;
  const isColumn = range.fromColumn === range.toColumn && range.toRow > range.fromRow;
  if (!isColumn && !(range.fromRow === range.toRow && range.toColumn > range.fromColumn)) return null;
  const [across, down] = isColumn ? [0, 1] : [1, 0];
  let [column, row] = [range.toColumn, range.toRow];
  while (isNew(range.name, column + across, row + down)) {
    column += across;
    row += down;
  }
  const fixed = (one: number, other: number) => cellName(one, other).replace(/([A-Z]+)(\d+)/, "$$$1$$$2");
  return {
    by: row - range.toRow + column - range.toColumn,
    reference: `${range.prefix}!${fixed(range.fromColumn, range.fromRow)}:${fixed(column, row)}`,
  };
}

/** A series grows only when its labels and its values do. Answers how many charts have grown. */
export async function growCharts(workbook: OfficePackage, isNew: IsNew): Promise<number> {
  let grown = 0;
  for (const name of workbook.names(/^xl\/charts\/chart\d*\.xml$/)) {
    if (!(await workbook.text(name)).includes("!$")) continue;
    const series = elementsIn(await workbook.part(name), "ser");
    const hasGrown = series.map((one) => growSeries(one, isNew));
    if (hasGrown.some(Boolean)) grown += 1;
  }
  return grown;
}

function growSeries(series: Element, isNew: IsNew): boolean {
  const references = elementsIn(series, "f").filter((one) => one.parentNode?.parentNode?.localName !== "tx");
  const growths = references.map((one) => growthOf(one.textContent ?? "", isNew));
  const least = Math.min(...growths.map((growth) => growth?.by ?? 0));
  if (!growths.length || least < 1 || growths.some((growth) => growth?.by !== least)) return false;
  references.forEach((reference, index) => {
    reference.textContent = growths[index]?.reference ?? "";
    // It counts the old cells. The program that opens the workbook reads the new ones.
    const parent = reference.parentNode as Element;
    remove(...elementsIn(parent, "numCache"), ...elementsIn(parent, "strCache"));
  });
  return true;
}

/** `parts` names each sheet's part. */
export async function growTables(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  isNew: IsNew,
): Promise<void> {
  const sheets = await sheetsOfTables(workbook, parts);
  for (const name of workbook.names(/^xl\/tables\/[^/]+\.xml$/)) {
    const [table] = elementsIn(await workbook.part(name), "table");
    const range = readRange(table?.getAttribute("ref") ?? "");
    const sheet = sheets.get(name);
    if (!table || !range || !sheet || Number(table.getAttribute("totalsRowCount"))) continue;
    const columns = Array.from(
      { length: range.toColumn - range.fromColumn + 1 },
      (_, index) => range.fromColumn + index,
    );
    let last = range.toRow;
    while (columns.some((column) => isNew(sheet, column, last + 1))) last += 1;
    const reference = `${cellName(range.fromColumn, range.fromRow)}:${cellName(range.toColumn, last)}`;
    for (const element of [table, ...elementsIn(table, "autoFilter")]) element.setAttribute("ref", reference);
  }
}

async function sheetsOfTables(workbook: OfficePackage, parts: ReadonlyMap<string, string>) {
  const sheets = new Map<string, string>();
  for (const [sheet, part] of parts) {
    const links = `xl/worksheets/_rels/${path.posix.basename(part)}.rels`;
    if (!workbook.has(links)) continue;
    for (const link of elementsIn(await workbook.part(links), "Relationship"))
      sheets.set(path.posix.resolve("/xl/worksheets", link.getAttribute("Target") ?? "").slice(1), sheet);
  }
  return sheets;
}
