/* A filter hides rows once, when somebody applies it. `SUBTOTAL` goes by what shows, and so counts a new row that does not pass. */
import type { OfficePackage } from "../office-package.ts";
import { type IsNew, readRange, sheetsOfTables } from "./growing-ranges.ts";
import type { Change } from "./sheet-changes.ts";

const FILTERS =
  /<(?:[\w.-]+:)?autoFilter\s[^>]*?\bref="([^"]+)"[^>]*(?<!\/)>(.*?)<\/(?:[\w.-]+:)?autoFilter>/gs;
/** One without a content only has no button. */
const COLUMN = /<(?:[\w.-]+:)?filterColumn\s[^>]*?\bcolId="(\d+)"[^>]*(?<!\/)>/g;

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
