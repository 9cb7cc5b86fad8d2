/* Excel leaves a gap in a line for an empty cell, and draws any text as 0, also the "" of a formula. */
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { readRange } from "./growing-ranges.ts";
import { listedCells } from "./listed-cells.ts";
import { rangesOf } from "./sheet-changes.ts";
import { isText, type SheetCell, scanSheet } from "./sheet-text.ts";

/**
 * One match anywhere counts for the whole chart, so where bars and a line are mixed, the values of
 * the bars are looked at too.
 */
const WITH_POINTS = /<(?:\w+:)?(?:line|area|scatter|radar)(?:3D)?Chart\b/;
/**
 * Takes the reference of each series, with or without a namespace prefix. It is still escaped as
 * XML, so a sheet named R&D stands there as R&amp;D and has to be decoded before it is compared
 * with the keys of `parts`.
 */
const VALUES = /<(?:\w+:)?(?:val|yVal)>\s*<(?:\w+:)?numRef>\s*<(?:\w+:)?f>([^<]*)</g;

/** `parts` names each sheet's part. */
export async function textsInCharts(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
): Promise<{ drawnAsZero?: string }> {
  const charts = await Promise.all(
    workbook.names(/^xl\/charts\/chart\d*\.xml$/).map((name) => workbook.text(name)),
  );
  const drawn = charts
    .filter((xml) => WITH_POINTS.test(xml))
    .flatMap((xml) => [...xml.matchAll(VALUES)].map(([, range = ""]) => readRange(decodeXml(range))));
  const places: string[] = [];
  for (const [sheet, part] of parts) {
    const ranges = drawn.filter((range) => range?.name === sheet);
    const texts: SheetCell[] = [];
    // Both distances are 0 or more only inside the range, its ends included. For columns 2 to 4,
    // column 4 gives min(2, 0) = 0 and is in, column 5 gives min(3, -1) = -1 and is out.
    const isDrawn = ({ column, row }: SheetCell) =>
      ranges.some(
        (range) =>
          range !== null &&
          Math.min(column - range.fromColumn, range.toColumn - column) >= 0 &&
          Math.min(row - range.fromRow, range.toRow - row) >= 0,
      );
    // The part of a sheet is read only if one of these charts draws from it.
    if (ranges.length)
      scanSheet(await workbook.text(part), {
        cell: (cell) => {
          if (isText(cell) && isDrawn(cell)) texts.push(cell);
        },
      });
    for (const range of rangesOf(texts)) places.push(`${sheet}!${range}`);
  }
  if (!places.length) return {};
  return {
    drawnAsZero: `The chart draws text as 0: ${listedCells(places, 20).join(", ")}. For a gap, leave the cell empty, or write NA() in its formula in place of "".`,
  };
}
