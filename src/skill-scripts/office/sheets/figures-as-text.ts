/* A sum passes over a figure that is stored as text, and a test for a number finds none: both results look right. */
import { withPlainDigits, writtenNumber } from "../../../shared/values/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { RANGES, readRange } from "./growing-ranges.ts";
import {
  attributeOf,
  cellName,
  columnNumber,
  scanSheet,
  sharedTexts,
  sheetParts,
  wordsOf,
} from "./sheet-text.ts";

/** As in `SUM(D:D)`. */
const WHOLE_COLUMNS = /(?<![\p{L}\p{N}_$.])(?<from>\$?[A-Z]{1,3}):(?<to>\$?[A-Z]{1,3})(?![\p{L}\p{N}_$(])/gu;
const LAST_ROW = 1_048_576;
const CELL = /(?<![\p{L}\p{N}_$.:!])\$?([A-Z]{1,3})(\d+)(?![\p{L}\p{N}_(:!])/gu;
const SUMS = /\b(?:SUM|SUBTOTAL|AVERAGE)\([^()]*\)/gi;
/** `SUMIFS` names first what it sums, and `SUMIF` last. */
const SUMS_IF = /\b(?:SUM|AVERAGE)(?:IFS\([^(),]*(?=,)|IF\((?:[^()]|\([^()]*\))*,(?<last>[^(),]*)\))/gi;
/** As in `A2:A9,">="&DATE(2026,1,1)` and `A2:A9<5`. */
const BY_SIZE = new RegExp(`${RANGES.source}(?=\\s*(?:,\\s*")?(?:>|<(?!>)))`, "gu");
/** Excel stores a formula that was filled down once, with the cells that have it. */
const LAST_SHARED_ROW = /^<[^>]* ref="\w+:[A-Z]+(\d+)"/;

interface Column {
  from: number;
  to: number;
  hasNumbers: boolean;
  /** A formula reads several of its cells at once, such as `SUMIFS`, and not each row for itself. */
  isTakenTogether: boolean;
  isSummed: boolean;
  /** Summed, or compared by size: it has amounts or dates, even if all of them are text. */
  isMeasured: boolean;
  /** The first row that formulas name, where they do not take the whole column with its header. */
  takenFrom: number;
  /** From here on stands no header. */
  valuesFrom: number;
  readonly figures: string[];
  readonly words: TextInSum[];
}

interface TextInSum {
  readonly cell: string;
  readonly text: string;
}

const NOTHING_KNOWN = {
  hasNumbers: false,
  isTakenTogether: false,
  isSummed: false,
  isMeasured: false,
  takenFrom: Number.POSITIVE_INFINITY,
  valuesFrom: Number.POSITIVE_INFINITY,
};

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

/**
 * Whether such points stand between thousands, as in 1.200, 35 and 12: a program that writes decimals gives each figure as
 * many of them, or leaves out a last 0.
 */
export function areWithThousands(column: readonly string[]): boolean {
  const figures = column.map(asTyped);
  return (
    figures.some((one) => UNCLEAR.test(one) && one.endsWith("0")) &&
    figures.some((one) => /^-?[1-9]\d{0,2}$/.test(one)) &&
    !figures.some((one) => /^-?\d{4,}$/.test(one))
  );
}

/** Where only whole numbers stand, each mark is one between thousands. */
export const wholeFigureIn = (text: string) =>
  WHOLE.test(asTyped(text)) ? Number(asTyped(text).replace(/[.,]/g, "")) : null;

/** Excel sets the digits behind the 15th to 0. */
const LONGEST_FIGURE = 1e15;

/** Null for a text that says more, or is a number of something: a long or a padded one. */
export function figureIn(text: string, isAmongCommas = false): number | null {
  const [written = "", share] = asTyped(text).split(/\s*[%٪]$/);
  const isWithComma = isAmongCommas && AMONG_COMMAS.test(written);
  const number = writtenNumber(isWithComma ? written.replace(/[. '’]/g, "").replace(",", ".") : written);
  const isName = /^0\d/.test(written) || Math.abs(number ?? 0) >= LONGEST_FIGURE;
  if (isName || number === null) return null;
  return share === undefined ? number : number / 100;
}

/** Such as "元", "km" or "EUR", and whatever else stands behind a figure. */
const UNIT = /^(?:\p{L}\.?){1,3}\s*(?=\d)|(?<=\d)[^\d%٪]+$/u;

/** Also one with its currency or unit. */
export function isAmount(text: string): boolean {
  const written = withPlainDigits(text)
    .replace(/\p{Sc}/gu, "")
    .trim();
  return [true, false].some((isAmongCommas) => figureIn(written.replace(UNIT, ""), isAmongCommas) !== null);
}

const DIGIT = /\p{Nd}/u;
/** Such as that of line "N3" among others with a number. What only looks for it finds it as it is. */
const BEGINS_AS_NAME = /^\s*\p{L}/u;
/** A dash alone stands for nothing. */
const SAYS_SOMETHING = /[\p{L}\p{N}]/u;

function readText(text: string) {
  const kind = isAmount(text)
    ? "amount"
    : DIGIT.test(text)
      ? "digits"
      : SAYS_SOMETHING.test(text)
        ? "words"
        : undefined;
  return { text, kind };
}

/**
 * The cells with a figure as text in a column of numbers that a formula reads, and those with other words that a sum passes
 * over. Whether these say an amount, as "a dozen" does, is for their reader to tell.
 */
export async function textsPassedOver(
  workbook: OfficePackage,
): Promise<{ figures: string[]; words: TextInSum[] }> {
  const [figures, words]: [string[], TextInSum[]] = [[], []];
  const sheets = new Map<string, string>();
  for (const [name, part] of await sheetParts(workbook)) sheets.set(name, await workbook.text(part));
  const columns = columnsRead(sheets);
  const [shared] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const texts = shared ? [...sharedTexts(await workbook.text(shared))].map(readText) : [];
  for (const [name, xml] of sheets) {
    const ofSheet = columns.get(name);
    if (!ofSheet) continue;
    // A heading such as "11题" stays in sight, and may stand below a title.
    const [pane = ""] = /<pane\b[^>]*\bstate="frozen[^>]*>/.exec(xml) ?? [];
    const rowsOnTop = Number(/\bySplit="(\d+)"/.exec(pane)?.[1] ?? 0);
    const row = { number: 0, hasNumbers: false, texts: [] as (() => void)[] };
    scanSheet(xml, {
      cell: (cell) => {
        const column = ofSheet.get(cell.column);
        if (!column || cell.isBlank) return;
        // The header stands above what formulas take.
        if (cell.row === column.takenFrom - 1) column.valuesFrom = column.takenFrom;
        if (cell.row < column.from || cell.row > column.to || cell.formula) return;
        if (cell.row <= rowsOnTop && cell.row < column.takenFrom) return;
        const type = attributeOf(cell, "t") ?? "n";
        if (cell.row !== row.number) Object.assign(row, { number: cell.row, hasNumbers: false, texts: [] });
        if (type === "n") {
          column.hasNumbers = true;
          row.hasNumbers = true;
          for (const take of row.texts.splice(0)) take();
        }
        const read =
          type === "s"
            ? texts[Number(cell.value)]
            : type === "inlineStr"
              ? readText(wordsOf(xml.slice(cell.contentStart, cell.end)))
              : undefined;
        if (!read?.kind || (!column.isMeasured && BEGINS_AS_NAME.test(read.text))) return;
        const place = `${name}!${cellName(cell.column, cell.row)}`;
        const { kind, text } = read;
        const take = () => {
          if (kind !== "words") column.figures.push(place);
          else if (column.isSummed) column.words.push({ cell: place, text: text.trim() });
        };
        // A header stands above the figures, and has none beside it.
        const isAmongFigures = column.hasNumbers || row.hasNumbers || cell.row >= column.valuesFrom;
        if (kind === "amount" || (column.isTakenTogether && isAmongFigures)) take();
        else if (column.isTakenTogether) row.texts.push(take);
      },
    });
    for (const column of ofSheet.values()) {
      if (column.hasNumbers || column.isMeasured) for (const place of column.figures) figures.push(place);
      if (column.hasNumbers) for (const one of column.words) words.push(one);
    }
  }
  return { figures, words };
}

/** Which rows of each column formulas read, by sheet. */
export function columnsRead(sheets: ReadonlyMap<string, string>) {
  const read = new Map<string, Map<number, Column>>();
  const columnAt = (sheet: string, number: number, from: number, to: number): Column => {
    const columns = read.get(sheet) ?? new Map<number, Column>();
    read.set(sheet, columns);
    const column = columns.get(number) ?? { from, to, ...NOTHING_KNOWN, figures: [], words: [] };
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
        const rangesIn = (sums: RegExp) =>
          [...text.matchAll(sums)].flatMap(({ 0: all, groups }) => (groups?.last ?? all).match(RANGES) ?? []);
        const [summed, summedIf, compared] = [rangesIn(SUMS), rangesIn(SUMS_IF), rangesIn(BY_SIZE)];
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
            column.isSummed ||= isSummed || summedIf.includes(reference);
            column.isMeasured ||= column.isSummed || compared.includes(reference);
            if (range.toRow === LAST_ROW) continue;
            column.takenFrom = Math.min(column.takenFrom, range.fromRow);
            if (isSummed) column.valuesFrom = Math.min(column.valuesFrom, range.fromRow);
          }
        }
        for (const [, letters = "", digits] of text.matchAll(CELL))
          if (Number(digits) === row) columnAt(sheet, columnNumber(letters), row, last);
      },
    });
  return read;
}

/** Without its tags. */
