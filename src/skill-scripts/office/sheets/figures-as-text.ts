/* A sum passes over a figure that is stored as text, and then shows a total that looks right. */
import { withPlainDigits, writtenNumber } from "../../../shared/values/index.ts";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { RANGES, readRange } from "./growing-ranges.ts";
import { attributeOf, cellName, scanSheet, sheetParts } from "./sheet-text.ts";

/** As in `SUM(D:D)`. */
const WHOLE_COLUMNS = /(?<![\p{L}\p{N}_$.])(?<from>\$?[A-Z]{1,3}):(?<to>\$?[A-Z]{1,3})(?![\p{L}\p{N}_$(])/gu;
const LAST_ROW = 1_048_576;

interface Column {
  from: number;
  to: number;
  hasNumbers: boolean;
  readonly figures: string[];
}

/** Null for a text that says more, or is a number of something: a long or a padded one. */
export function figureIn(text: string): number | null {
  const number = writtenNumber(text);
  const isName = /^0\d/.test(withPlainDigits(text)) || Math.abs(number ?? 0) > Number.MAX_SAFE_INTEGER;
  return isName ? null : number;
}

/** The cells with a figure as text in a column of numbers that a formula reads. */
export async function figuresAsText(workbook: OfficePackage): Promise<string[]> {
  const found: string[] = [];
  const sheets = new Map<string, string>();
  for (const [name, part] of await sheetParts(workbook)) sheets.set(name, await workbook.text(part));
  const columns = columnsRead(sheets);
  const [shared] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const isFigure = shared
    ? [...sharedTexts(await workbook.text(shared))].map((text) => figureIn(text) !== null)
    : [];
  for (const [name, xml] of sheets) {
    const ofSheet = columns.get(name);
    if (!ofSheet) continue;
    scanSheet(xml, {
      cell: (cell) => {
        const column = ofSheet.get(cell.column);
        if (!column || cell.row < column.from || cell.row > column.to || cell.formula || cell.isBlank) return;
        const type = attributeOf(cell, "t") ?? "n";
        if (type === "n") column.hasNumbers = true;
        const isText =
          (type === "s" && isFigure[Number(cell.value)]) ||
          (type === "inlineStr" && figureIn(wordsOf(xml.slice(cell.contentStart, cell.end))) !== null);
        if (isText) column.figures.push(`${name}!${cellName(cell.column, cell.row)}`);
      },
    });
    for (const { hasNumbers, figures } of ofSheet.values()) if (hasNumbers) found.push(...figures);
  }
  return found;
}

/** Which rows of each column formulas read, by sheet. */
function columnsRead(sheets: ReadonlyMap<string, string>) {
  const read = new Map<string, Map<number, Column>>();
  const note = (sheet: string, reference: string) => {
    const range = readRange(reference);
    if (!range || range.fromRow === range.toRow) return;
    const name = range.name || sheet;
    const columns = read.get(name) ?? new Map<number, Column>();
    read.set(name, columns);
    for (let number = range.fromColumn; number <= range.toColumn; number += 1) {
      const column = columns.get(number) ?? { from: range.fromRow, to: 0, hasNumbers: false, figures: [] };
      column.from = Math.min(column.from, range.fromRow);
      column.to = Math.max(column.to, range.toRow);
      columns.set(number, column);
    }
  };
  for (const [sheet, xml] of sheets)
    scanSheet(xml, {
      cell: ({ formula }) => {
        if (!formula) return;
        // A header, such as a year, is no amount.
        const text = wordsOf(formula).replace(WHOLE_COLUMNS, `$<from>2:$<to>${LAST_ROW}`);
        for (const reference of text.match(RANGES) ?? []) note(sheet, reference);
      },
    });
  return read;
}

/** Without its tags. */
const wordsOf = (xml: string) => decodeXml(xml.replace(/<[^>]*>/g, ""));

function* sharedTexts(xml: string): Generator<string> {
  for (const [text] of xml.matchAll(/<(?:\w+:)?si(?:\/>|[ >].*?<\/(?:\w+:)?si>)/gs)) yield wordsOf(text);
}
