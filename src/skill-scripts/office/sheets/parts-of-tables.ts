/* Whether a range beside new lines covers all figures of its table, or only some, such as those of the last three months. */
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import type { CellStyles } from "./cell-styles.ts";
import { RANGES, readRange } from "./growing-ranges.ts";
import { isFigure } from "./sheet-changes.ts";
import { attributeOf, type Insertion, type SheetCell, scanSheet } from "./sheet-text.ts";

export const YEAR = /^(?:19|20)\d\d$/;

/** The figures of one column, or with `isColumn` of one row, that stand before a place without another text between them. */
interface Run {
  first: number;
  count: number;
  readonly kind: string;
  readonly isYear: boolean;
}

export function partsBeside(
  xml: string,
  { isColumn = false, at }: Pick<Insertion, "isColumn" | "at">,
  styles: CellStyles,
): NonNullable<Insertion["isPart"]> {
  const before = new Map<number, Run>();
  const lastBehind = new Map<number, number>();
  const firstWord = new Map<number, number>();
  const lastWord = new Map<number, number>();
  const ended = new Set<number>();
  const totalColumns = new Set<number>();
  let filled: SheetCell[] = [];
  let [lastRow, isTableOver, areWordsOver] = [0, false, false];
  const take = (cell: SheetCell, isOfTable: boolean) => {
    const [line, across] = isColumn ? [cell.column, cell.row] : [cell.row, cell.column];
    if (line >= at) {
      if (!isOfTable || isTableOver) ended.add(across);
      else if (!ended.has(across)) lastBehind.set(across, line);
      return;
    }
    const run = before.get(across);
    const kind = styles.kindOf(attributeOf(cell, "s"));
    const isYear = YEAR.test(cell.value);
    // Below a title, the first row is not the header.
    const isBelowHeader = run?.count === 1 && (run.kind !== kind || (run.isYear && !isYear));
    if (!isOfTable) before.delete(across);
    else if (run && !isBelowHeader) run.count += 1;
    else before.set(across, { first: line, count: 1, kind, isYear });
  };
  /** Those of a header have no figures beside them. */
  const noteWords = (row: number) => {
    for (const cell of filled) {
      if (isFigure(cell)) continue;
      if (row < at && !firstWord.has(cell.column)) firstWord.set(cell.column, row);
      if (row >= at && !isTableOver && !areWordsOver) lastWord.set(cell.column, row);
    }
  };
  scanSheet(xml, {
    cell: (cell) => !cell.isBlank && filled.push(cell),
    row: ({ row }) => {
      if (!filled.length) return;
      const isFirstRow = row > lastRow + 1 || lastRow === 0;
      if (!isColumn && isFirstRow && row < at) {
        before.clear();
        firstWord.clear();
      } else if (!isColumn && isFirstRow) isTableOver = true;
      lastRow = row;
      const totals = filled.filter((cell) => isTotalOf(cell, isColumn));
      if (isColumn) for (const { column } of totals) totalColumns.add(column);
      for (const cell of filled) {
        // Numbers of clients name their rows, and days or years their columns.
        const isName = isColumn ? cell === filled[0] : isFirstRow && row < at;
        const isTotal = isColumn ? totalColumns.has(cell.column) : totals.length > 0;
        take(cell, isFigure(cell) && attributeOf(cell, "t") !== "str" && !isName && !isTotal);
      }
      if (!isColumn && totals.length) {
        if (row < at) firstWord.clear();
        else areWordsOver = true;
      } else if (!isColumn && before.size > 0) noteWords(row);
      filled = [];
    },
  });
  const firsts = new Map([...firstWord, ...[...before].map(([line, { first }]) => [line, first] as const)]);
  const lasts = new Map([...lastWord, ...lastBehind]);
  const [beginnings, ends] = [new Set(firsts.values()), new Set(lasts.values())];
  return (from, to, lines) =>
    lines.some((line) => {
      const leftOut = to < at ? from - (firsts.get(line) ?? from) : (lasts.get(line) ?? to) - to;
      // A row that others have nothing in, such as an opening balance, is no entry.
      const isEntry = !(to < at ? beginnings.has(from) : ends.has(to));
      return leftOut > 1 || (leftOut === 1 && isEntry);
    });
}

export type Range = NonNullable<ReturnType<typeof readRange>>;
/** Whether a range leaves out figures before it. With `isAcross` they stand on its left, else above it. */
export type IsPartOfTable = (range: Range, isAcross: boolean) => Promise<boolean>;

/** The same for ranges anywhere in a workbook, each asked about the lines behind it. */
export function partFinder(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  styles: CellStyles,
): IsPartOfTable {
  const known = new Map<string, ReturnType<typeof partsBeside>>();
  return async (range, isColumn) => {
    const { name, fromColumn, toColumn, fromRow, toRow } = range;
    const part = parts.get(name);
    if (!part) return false;
    const [from, to] = isColumn ? [fromColumn, toColumn] : [fromRow, toRow];
    const key = `${name}!${isColumn} ${to}`;
    const isPart = known.get(key) ?? partsBeside(await workbook.text(part), { isColumn, at: to + 1 }, styles);
    known.set(key, isPart);
    return isPart(from, to, isColumn ? [fromRow, toRow] : [fromColumn, toColumn]);
  };
}

/** Whether a cell works out those above it in its column, or with `isAcross` those on its left. */
export const isTotalOf = ({ column, row, formula }: SheetCell, isAcross: boolean) =>
  formula.includes(":") &&
  (decodeXml(formula).match(RANGES) ?? []).some((reference) => {
    const range = readRange(reference);
    if (!range || range.name) return false;
    const { fromColumn, toColumn, fromRow, toRow } = range;
    return isAcross
      ? fromRow === row && toRow === row && toColumn < column
      : fromColumn === column && toColumn === column && toRow < row;
  });
