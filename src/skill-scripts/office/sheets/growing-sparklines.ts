/* The small lines and bars within cells grow like charts. They stand in the sheet's own text. */
import { decodeXml, escapeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { growthOf, isRow } from "./growing-charts.ts";
import { type IsNew, isBehindNew, readRange } from "./growing-ranges.ts";
import type { IsPartOfTable, Range } from "./parts-of-tables.ts";
import { cellName } from "./sheet-text.ts";

const GROUP = /<(?:[\w.-]+:)?sparklineGroup\b.*?<\/(?:[\w.-]+:)?sparklineGroup>/gs;
const CELLS = /(<(?:[\w.-]+:)?f>)([^<]+)/g;
const LINE = /<(?:[\w.-]+:)?f>([^<]+)<\/[^>]*>\s*<(?:[\w.-]+:)?sqref>([^<]+)/g;

const endOf = (range: Range) =>
  isRow(range) ? `${range.name}!${range.toColumn}` : `${range.name}!:${range.toRow}`;

/** Answers where those stand that may be meant to stay, to grow or to move on. `parts` names each sheet's part. */
export async function growSparklines(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  isNew: IsNew,
  isPart: IsPartOfTable,
): Promise<[place: string, cells: string][]> {
  const left: [string, string][] = [];
  for (const [sheet, part] of parts) {
    const xml = await workbook.text(part);
    const changed = new Map<string, string>();
    for (const [group] of xml.includes("sparklineGroup") ? xml.matchAll(GROUP) : []) {
      const growths = growthsIn(group, isNew);
      const growing = rangesIn(group).find((range) => growths.get(endOf(range)));
      const isBehind = rangesIn(group).some((range) => isBehindNew(range, isNew));
      if (isBehind || (growing && (await isPart(growing, isRow(growing)))))
        for (const [, cells = "", place] of group.matchAll(LINE))
          left.push([`${sheet}!${place}`, decodeXml(cells)]);
      else if (growing) changed.set(group, lengthened(group, growths));
    }
    if (changed.size)
      workbook.write(
        part,
        xml.replace(GROUP, (group) => changed.get(group) ?? group),
      );
  }
  return left;
}

const rangesIn = (group: string): Range[] =>
  Array.from(group.matchAll(CELLS), ([, , text = ""]) => readRange(decodeXml(text)) ?? []).flat();

/** Those of one table grow together, also that of a client without a figure in the new month. */
function growthsIn(group: string, isNew: IsNew): ReadonlyMap<string, number> {
  const growths = new Map<string, number>();
  for (const range of rangesIn(group))
    growths.set(endOf(range), Math.max(growths.get(endOf(range)) ?? 0, growthOf(range, isNew)));
  return growths;
}

const lengthened = (group: string, growths: ReadonlyMap<string, number>): string =>
  group.replace(CELLS, (whole, head: string, text: string) => {
    const range = readRange(decodeXml(text));
    const by = range && growths.get(endOf(range));
    if (!by) return whole;
    const { prefix, fromColumn, fromRow, toColumn, toRow } = range;
    const last = isRow(range) ? cellName(toColumn + by, toRow) : cellName(toColumn, toRow + by);
    return head + escapeXml(`${prefix}!${cellName(fromColumn, fromRow)}:${last}`);
  });
