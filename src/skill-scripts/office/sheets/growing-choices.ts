import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { type IsNew, lastRowOf, readRange } from "./growing-ranges.ts";

export const LISTS = /<(?:\w+:)?dataValidation\b[^>]*\stype="list".*?<\/(?:\w+:)?dataValidation>/gs;
export const CELLS = /\bsqref(?:="|>)([^"<]*)/;
export const OFFERED = /(?<=formula1>(?:<(?:\w+:)?f>)?)[^<]+/;

/**
 * What is written right below the entries that cells offer for a choice, on whatever sheet, can be chosen too. Answers the
 * lists that have grown, since it may have been a note.
 */
export async function growChoices(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  isNew: IsNew,
): Promise<[cells: string, offered: string][]> {
  const lists: [string, string][] = [];
  for (const [sheet, part] of parts) {
    const xml = await workbook.text(part);
    if (!xml.includes("dataValidation")) continue;
    const grown = xml.replace(LISTS, (list) =>
      list.replace(OFFERED, (written) => {
        const range = readRange(decodeXml(written));
        if (!range || range.fromColumn !== range.toColumn) return written;
        const last = lastRowOf(range, range.name || sheet, isNew);
        if (last === range.toRow) return written;
        const offered = decodeXml(written).replace(/\d+\s*$/, String(last));
        lists.push([`${sheet}!${CELLS.exec(list)?.[1] ?? ""}`, offered]);
        return escapeXml(offered);
      }),
    );
    if (grown !== xml) workbook.write(part, grown);
  }
  return lists;
}
