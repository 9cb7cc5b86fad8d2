/*
 * Whether new rows that begin with words only are a section of their own. An entry whose price is still open has words only
 * too, and what stands below it would be lost if the sum above left it out.
 */
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { changesOf, type SheetRequest } from "./asked-cells.ts";
import { RANGES, readRange } from "./growing-ranges.ts";
import { rowsReadBy } from "./moved-cells.ts";
import { ADDING, type HeadedRows, type Rows } from "./new-subtotals.ts";
import { type Change, isFigure, isFormula, isWordsOnly } from "./sheet-changes.ts";
import { attributeOf, type SheetCell, scanSheet, textsInCommon, wordsOf } from "./sheet-text.ts";

/** Of a code: "A.12" is like "B.3", and unlike "C". */
const formOf = (column: number, text: string) =>
  `${column} ${text
    .trim()
    .replace(/\p{L}/gu, "a")
    .replace(/\p{Nd}+/gu, "0")}`;

/** A new section belongs to the sum of all sections, and not to that of the one above it. */
export async function leaveSectionsApart(
  workbook: OfficePackage,
  xml: string,
  insertion: SheetRequest["insertions"][number],
): Promise<void> {
  const { at, start, column, values, isPart } = insertion;
  const rows = values
    .map((row, index) => changesOf([row], column, start + index).filter(({ value }) => value !== null))
    .filter((row) => row.length > 0);
  const [heading, next] = rows.map((row) => row.every(({ value }) => isWordsOnly(value)));
  if (!heading || next !== false) return;
  const changes = rows.flat();
  const totals = totalsIn(xml);
  const isApart =
    hasSubtotal(changes, { first: start, last: start + values.length - 1 }) ||
    (totals.size > 1 && (await headingsIn(workbook, xml)).isHeading(changes));
  if (!isApart) return;
  insertion.isPart = (from, to, across) =>
    isPart?.(from, to, across) || (to < at && ![...totals].some((row) => row >= from && row <= to));
}

/** Which of the new rows that look like sections are certain to be some. */
export async function judgedSections(
  workbook: OfficePackage,
  xml: string,
  found: readonly Rows[],
  changes: readonly Change[],
): Promise<HeadedRows[]> {
  const { isHeading } = await headingsIn(workbook, xml);
  return found.map((rows) => {
    const own = changes.filter(({ row, value }) => row >= rows.first && row <= rows.last && value !== null);
    return { ...rows, isCertain: hasSubtotal(own, rows) || isHeading(own) };
  });
}

/** One that adds up new rows, or shows the only one below it. Prices and discounts may read others too. */
const hasSubtotal = (changes: readonly Change[], { first, last }: Rows): boolean =>
  changes.some(({ row, value }) => {
    const read = isFormula(value) ? [...rowsReadBy(value)] : [];
    const isOfSection = read.length > 0 && read.every((one) => one !== row && first <= one && one <= last);
    return isOfSection && (ADDING.test(String(value)) || read.every((one) => one > row));
  });

/** The rows that add up others. */
function totalsIn(xml: string): ReadonlySet<number> {
  const totals = new Set<number>();
  scanSheet(xml, {
    cell: ({ row, formula }) => {
      if (!formula.includes(":")) return;
      const isOfOthers = (decodeXml(formula).match(RANGES) ?? []).some((one) => {
        const { fromRow = 0, toRow = 0 } = readRange(one) ?? {};
        return fromRow > row || toRow < row;
      });
      if (isOfOthers) totals.add(row);
    },
  });
  return totals;
}

/** A heading's code has the form of other headings' codes, and no entry has such a one. */
async function headingsIn(workbook: OfficePackage, xml: string) {
  const shared = await textsInCommon(workbook);
  const [headings, entries] = [new Map<string, number>(), new Set<string>()];
  let [code, hasFigures]: [SheetCell | undefined, boolean] = [undefined, false];
  scanSheet(xml, {
    cell: (cell) => {
      if (!cell.isBlank) code ??= cell;
      hasFigures ||= isFigure(cell);
    },
    row: () => {
      if (code) {
        const type = attributeOf(code, "t");
        const words = type === "inlineStr" ? wordsOf(xml.slice(code.contentStart, code.end)) : code.value;
        const form = formOf(code.column, type === "s" ? (shared[Number(words)] ?? "") : words);
        if (hasFigures) entries.add(form);
        else headings.set(form, (headings.get(form) ?? 0) + 1);
      }
      [code, hasFigures] = [undefined, false];
    },
  });
  return {
    isHeading: (section: readonly Change[]): boolean => {
      const first = Math.min(...section.map(({ row }) => row));
      const [code] = section
        .filter(({ row, value }) => row === first && value !== "")
        .sort((one, other) => one.column - other.column);
      const form = code ? formOf(code.column, String(code.value)) : "";
      return (headings.get(form) ?? 0) > 1 && !entries.has(form);
    },
  };
}
