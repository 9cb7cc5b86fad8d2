/* A filter hides rows once, when somebody applies it. `SUBTOTAL` goes by what shows, and so counts a new row that does not pass. */
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { type IsNew, readRange, sheetsOfTables } from "./growing-ranges.ts";
import type { Change } from "./sheet-changes.ts";
import { columnLetters } from "./sheet-text.ts";

/** A shorter list is seen as a whole. */
export const MIN_ROWS_TO_FILTER = 15;

const FILTERS =
  /<(?:[\w.-]+:)?autoFilter\s[^>]*?\bref="([^"]+)"[^>]*(?<!\/)>(.*?)<\/(?:[\w.-]+:)?autoFilter>/gs;
/** One without a content only has no button. */
const COLUMN = /<(?:[\w.-]+:)?filterColumn\s[^>]*?\bcolId="(\d+)"[^>]*(?<!\/)>/g;

const SHEET_FILTER = /(<(?:[\w.-]+:)?autoFilter\s[^>]*?\bref=")([^"]+)/;

/** A column that is begun right beside a sheet's filter, with a header, gets its button. */
export async function widenFilter(
  workbook: OfficePackage,
  part: string,
  sheet: string,
  /** Those that were empty until now, as in "Sales!7". */
  begun: ReadonlySet<string>,
  isWritten: IsNew,
): Promise<void> {
  const xml = await workbook.text(part);
  const range = readRange(SHEET_FILTER.exec(xml)?.[2] ?? "");
  if (!range) return;
  let last = range.toColumn;
  while (begun.has(`${sheet}!${last + 1}`) && isWritten(sheet, last + 1, range.fromRow)) last += 1;
  if (last === range.toColumn) return;
  const wider = (cells: string) => cells.replace(/(:\$?)[A-Z]+/, `$1${columnLetters(last)}`);
  workbook.write(
    part,
    xml.replace(SHEET_FILTER, (_, head: string, cells: string) => head + wider(cells)),
  );
  // Excel keeps it under a hidden name, too.
  for (const name of elementsIn(await workbook.part("xl/workbook.xml"), "definedName")) {
    const named = readRange(name.textContent ?? "");
    if (name.getAttribute("name") === "_xlnm._FilterDatabase" && named?.name === sheet)
      name.textContent = wider(name.textContent ?? "");
  }
}

/** The filters that are on, and may hide other rows after these changes. `parts` names each sheet's part. */
export async function filtersToApply(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changes: ReadonlyMap<string, readonly Change[]>,
  isNew: IsNew,
): Promise<string[]> {
  const tables = [...(await sheetsOfTables(workbook, parts))].filter(([part]) => /^xl\/tables\//.test(part));
  const places = [...[...parts].map(([sheet, part]) => [part, sheet] as const), ...tables];
  const found: string[] = [];
  for (const [part, sheet] of places) {
    const ofSheet = changes.get(sheet) ?? [];
    const text = ofSheet.length ? await workbook.text(part) : "";
    for (const [, cells = "", content = ""] of text.includes("filterColumn") ? text.matchAll(FILTERS) : []) {
      const range = readRange(cells);
      if (!range) continue;
      const filtered = Array.from(content.matchAll(COLUMN), ([, place]) => range.fromColumn + Number(place));
      const isAmong = ({ column, row }: Change) =>
        filtered.includes(column) && row > range.fromRow && (row <= range.toRow || isNew(sheet, column, row));
      if (ofSheet.some(isAmong)) found.push(`${sheet}!${cells}`);
    }
  }
  return found;
}
