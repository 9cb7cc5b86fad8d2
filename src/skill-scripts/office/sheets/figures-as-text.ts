/* A sum passes over a figure that is stored as text, and a test for a number finds none: both results look right. */
import { withPlainDigits, writtenNumber } from "../../../shared/values/index.ts";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { RANGES, readRange } from "./growing-ranges.ts";
import { attributeOf, cellName, columnNumber, scanSheet, sheetParts } from "./sheet-text.ts";

/** As in `SUM(D:D)`. */
const WHOLE_COLUMNS = /(?<![\p{L}\p{N}_$.])(?<from>\$?[A-Z]{1,3}):(?<to>\$?[A-Z]{1,3})(?![\p{L}\p{N}_$(])/gu;
const LAST_ROW = 1_048_576;
const CELL = /(?<![\p{L}\p{N}_$.:!])\$?([A-Z]{1,3})(\d+)(?![\p{L}\p{N}_(:!])/gu;
const SUMS = /\b(?:SUM|SUBTOTAL|AVERAGE)\(([^()]*)\)/gi;
/** Excel stores a formula that was filled down once, with the cells that have it. */
const LAST_SHARED_ROW = /^<[^>]* ref="\w+:[A-Z]+(\d+)"/;

interface Column {
  from: number;
  to: number;
  hasNumbers: boolean;
  /** A formula reads several of its cells at once, such as `SUMIFS`, and not each row for itself. */
  isTakenTogether: boolean;
  /** So that it has amounts, even if all of them are text. */
  isSummed: boolean;
  readonly figures: string[];
}

const NOTHING_KNOWN = { hasNumbers: false, isTakenTogether: false, isSummed: false };

/** As in "1.234,50", "34,9" and "1.250.000", which most of Europe writes. */
const DECIMAL_COMMA = /^-?(?:\d{1,3}(?:[. '’]\d{3})+,\d+|\d+,\d{1,2}|\d{1,3}(?:\.\d{3}){2,})(?:\s*%)?$/;
const DECIMAL_POINT = /^-?(?:\d{1,3}(?:[,'’]\d{3})+|\d*)\.\d+(?:\s*%)?$/;
/** A thousand and more, or little more than one. */
const UNCLEAR = /^-?[1-9]\d{0,2}\.\d{3}$/;
const WHOLE = /^-?[1-9]\d{0,2}(?:[.,]\d{3})+$/;
/** Beside such figures. There "1,234" is little more than one. */
const AMONG_COMMAS = /^-?(?:[1-9]\d{0,2}(?:[. '’]\d{3})+(?:,\d+)?|\d+,\d+)$/;

/** Print has a real minus or a dash before a figure, and a plus before a rise. A long number behind a plus is a phone's. */
const asTyped = (text: string): string =>
  withPlainDigits(text)
    .replace(/^[\u2012\u2013\u2212] ?(?=[\d.])/, "-")
    .replace(/^\+(?=[\d.])(?!\d{7})/, "");

/** Only its neighbours tell what "1.720" and "1,5" mean. Undefined where they do not either. */
export function areWithComma(column: readonly unknown[]): boolean | undefined {
  const texts = column.flatMap((one) => (typeof one === "string" ? asTyped(one) : []));
  const hasComma = texts.some((one) => DECIMAL_COMMA.test(one));
  const hasPoint = texts.some((one) => DECIMAL_POINT.test(one) && !UNCLEAR.test(one));
  return hasComma || hasPoint ? !hasPoint : undefined;
}

export const isUnclear = (text: string) => UNCLEAR.test(asTyped(text));

/** Where only whole numbers stand, each mark is one between thousands. */
export const wholeFigureIn = (text: string) =>
  WHOLE.test(asTyped(text)) ? Number(asTyped(text).replace(/[.,]/g, "")) : null;

/** Null for a text that says more, or is a number of something: a long or a padded one. */
export function figureIn(text: string, isAmongCommas = false): number | null {
  const [written = "", share] = asTyped(text).split(/\s*[%٪]$/);
  const isWithComma = isAmongCommas && AMONG_COMMAS.test(written);
  const number = writtenNumber(isWithComma ? written.replace(/[. '’]/g, "").replace(",", ".") : written);
  const isName = /^0\d/.test(written) || Math.abs(number ?? 0) > Number.MAX_SAFE_INTEGER;
  if (isName || number === null) return null;
  return share === undefined ? number : number / 100;
}

/** Such as "元", "km" or "EUR", and whatever else stands behind a figure. */
const UNIT = /^(?:\p{L}\.?){1,3}\s*(?=\d)|(?<=\d)[^\d%٪]+$/u;

/** Also one with its currency or unit. */
function isAmount(text: string): boolean {
  const written = withPlainDigits(text)
    .replace(/\p{Sc}/gu, "")
    .trim();
  return [true, false].some((isAmongCommas) => figureIn(written.replace(UNIT, ""), isAmongCommas) !== null);
}

const DIGIT = /\p{Nd}/u;
const kindOf = (text: string) => (isAmount(text) ? "amount" : DIGIT.test(text) ? "digits" : undefined);

/** The cells with a figure as text in a column of numbers that a formula reads. */
export async function figuresAsText(workbook: OfficePackage): Promise<string[]> {
  const found: string[] = [];
  const sheets = new Map<string, string>();
  for (const [name, part] of await sheetParts(workbook)) sheets.set(name, await workbook.text(part));
  const columns = columnsRead(sheets);
  const [shared] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const kinds = shared ? [...sharedTexts(await workbook.text(shared))].map(kindOf) : [];
  for (const [name, xml] of sheets) {
    const ofSheet = columns.get(name);
    if (!ofSheet) continue;
    scanSheet(xml, {
      cell: (cell) => {
        const column = ofSheet.get(cell.column);
        if (!column || cell.row < column.from || cell.row > column.to || cell.formula || cell.isBlank) return;
        const type = attributeOf(cell, "t") ?? "n";
        if (type === "n") column.hasNumbers = true;
        const kind =
          type === "s"
            ? kinds[Number(cell.value)]
            : type === "inlineStr" && kindOf(wordsOf(xml.slice(cell.contentStart, cell.end)));
        // Among figures that are taken together, any digits may be one. Those of a header stand above them.
        if (kind === "amount" || (kind && column.isTakenTogether && column.hasNumbers))
          column.figures.push(`${name}!${cellName(cell.column, cell.row)}`);
      },
    });
    for (const { hasNumbers, isSummed, figures } of ofSheet.values())
      if (hasNumbers || isSummed) for (const place of figures) found.push(place);
  }
  return found;
}

/** Which rows of each column formulas read, by sheet. */
export function columnsRead(sheets: ReadonlyMap<string, string>) {
  const read = new Map<string, Map<number, Column>>();
  const columnAt = (sheet: string, number: number, from: number, to: number): Column => {
    const columns = read.get(sheet) ?? new Map<number, Column>();
    read.set(sheet, columns);
    const column = columns.get(number) ?? { from, to, ...NOTHING_KNOWN, figures: [] };
    column.from = Math.min(column.from, from);
    column.to = Math.max(column.to, to);
    columns.set(number, column);
    return column;
  };
  for (const [sheet, xml] of sheets)
    scanSheet(xml, {
      cell: ({ formula, row }) => {
        if (!formula) return;
        // A header, such as a year, is no amount.
        const text = wordsOf(formula).replace(WHOLE_COLUMNS, `$<from>2:$<to>${LAST_ROW}`);
        const summed = [...text.matchAll(SUMS)].flatMap(([, cells = ""]) => cells.match(RANGES) ?? []);
        // A column of formulas reads the others row by row.
        const last = Number(LAST_SHARED_ROW.exec(formula)?.[1] ?? row);
        for (const reference of text.match(RANGES) ?? []) {
          const range = readRange(reference);
          const isSummed = summed.includes(reference);
          if (!range || (range.fromRow === range.toRow && !isSummed)) continue;
          const to = range.toRow === row ? last : range.toRow;
          for (let number = range.fromColumn; number <= range.toColumn; number += 1) {
            const column = columnAt(range.name || sheet, number, range.fromRow, to);
            column.isTakenTogether = true;
            column.isSummed ||= isSummed;
          }
        }
        for (const [, letters = "", digits] of text.matchAll(CELL))
          if (Number(digits) === row) columnAt(sheet, columnNumber(letters), row, last);
      },
    });
  return read;
}

/** Without its tags. */
export const wordsOf = (xml: string) => decodeXml(xml.replace(/<[^>]*>/g, ""));

export function* sharedTexts(xml: string): Generator<string> {
  for (const [text] of xml.matchAll(/<(?:\w+:)?si(?:\/>|[ >].*?<\/(?:\w+:)?si>)/gs)) yield wordsOf(text);
}
