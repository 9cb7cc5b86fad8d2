/*
 * Sheets that repeat a list row by row, as one for the pay does with `=Hours!A2` and `=Hours!B2*Staff!B2`. A new row of that list is
 * read by nothing there, and the totals lack it.
 */
import type { OfficePackage } from "../office-package.ts";
import { SheetFormulas } from "./formulas.ts";
import { isRepeating } from "./lines-elsewhere.ts";
import { type Area, areasIn } from "./moved-cells.ts";
import { type Change, isFormula } from "./sheet-changes.ts";
import {
  cellName,
  type Insertion,
  isText,
  type SheetCell,
  scanSheet,
  textOfCell,
  textsInCommon,
} from "./sheet-text.ts";

/** One is enough to know that a sheet goes along. */
const MOST_PLACES = 20;

interface NewRows extends Pick<Insertion, "sheet" | "at" | "count"> {
  /** By which their first one is known. */
  readonly name: string;
  /** The cells around them that hold words. */
  readonly words: ReadonlySet<string>;
}

/** `before` has the sheets with the new rows, still empty. Answers where a row belongs, and for which one. */
export async function listsWithoutNewRows(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  before: ReadonlyMap<string, string>,
  changes: ReadonlyMap<string, readonly Change[]>,
): Promise<[place: string, newRows: string][]> {
  const newRows = [...changes]
    .flatMap(([sheet, ofSheet]) => newRowsIn(before.get(sheet) ?? "", sheet, ofSheet))
    .slice(0, MOST_PLACES);
  const found = new Map<string, string>();
  const shared = newRows.length ? await textsInCommon(workbook) : [];
  for (const [sheet, part] of newRows.length ? parts : []) {
    const xml = await workbook.text(part);
    const others = xml.includes("!") ? newRows.filter((one) => one.sheet !== sheet) : [];
    if (!others.length) continue;
    const cells: SheetCell[] = [];
    scanSheet(xml, { cell: (cell) => !cell.isBlank && cells.push(cell) });
    const typed = cells.filter(({ formula }) => !formula);
    const texts = new Set(typed.map((cell) => textOfCell(cell, xml, shared)));
    const withFigures = new Set(typed.flatMap((cell) => (isText(cell) ? [] : cell.row)));
    const readings = readingsIn(cells, sheet, others);
    for (const rows of others) {
      const row = texts.has(rows.name) ? null : rowLacking(readings, withFigures, rows);
      if (!row) continue;
      const place = `${sheet}!A${row}`;
      const lines = `${rows.sheet}!${rows.at}:${rows.at + rows.count - 1}`;
      found.set(place, [found.get(place) ?? [], lines].flat().join(", "));
    }
  }
  return [...found];
}

/** Those with a name of their own. */
function newRowsIn(xml: string, sheet: string, changes: readonly Change[]): NewRows[] {
  const names = new Map<number, string>();
  for (const { row, value } of changes)
    if (typeof value === "string" && value && !isFormula(value) && !names.has(row)) names.set(row, value);
  if (!names.size) return [];
  const near = new Set([...names.keys()].flatMap((row) => [row - 2, row - 1, row, row + 1, row + 2]));
  const words = new Set<string>();
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank) return;
      names.delete(cell.row);
      if (near.has(cell.row) && isText(cell)) words.add(cellName(cell.column, cell.row));
    },
  });
  const found: (NewRows & { count: number })[] = [];
  for (const [row, name] of [...names].sort(([one], [other]) => one - other)) {
    const above = found.at(-1);
    if (above && above.at + above.count === row) above.count += 1;
    else found.push({ sheet, at: row, count: 1, name, words });
  }
  return found;
}

/** A formula that reads single rows of other sheets. */
interface Reading {
  readonly row: number;
  /** The same for those that go on from row to row. */
  readonly kind: string;
  /** It only repeats what stands there, as `IF(Hours!A2="","",Hours!A2)` does. */
  readonly isRepeating: boolean;
  readonly areas: readonly Area[];
}

function readingsIn(cells: readonly SheetCell[], sheet: string, newRows: readonly NewRows[]): Reading[] {
  const formulas = new SheetFormulas(cells.filter(({ formula }) => formula));
  const near = new Set(newRows.flatMap(({ at, count }) => rowsFrom(at - 2, count + 4)));
  return cells.flatMap((cell): Reading[] => {
    const text = (cell.formula && formulas.textOf(cell)) || "";
    // A long sheet has hundreds of thousands that read other rows.
    if (!text.includes("!") || !text.match(/\d+/g)?.some((number) => near.has(Number(number)))) return [];
    return [
      {
        row: cell.row,
        kind: `${cell.column} ${text.replace(/\d+/g, "")}`,
        isRepeating: isRepeating(text),
        areas: areasIn(text, sheet).filter(({ fromRow, toRow }) => fromRow === toRow),
      },
    ];
  });
}

const rowsFrom = (first: number, count: number) => Array.from({ length: count }, (_, index) => first + index);

interface Reader {
  readonly row: number;
  readonly read: number;
}

/** Where formulas below each other read the rows above and below the new ones, or the last two before them. */
function rowLacking(
  readings: readonly Reading[],
  withFigures: ReadonlySet<number>,
  { sheet, at, count, words }: NewRows,
): number | null {
  const readers = new Map<string, Reader[]>();
  const withNames = new Set<number>();
  for (const { row, kind, isRepeating, areas } of readings)
    for (const { sheet: read, fromRow, fromColumn } of areas) {
      if (read !== sheet.toLowerCase() || fromRow < at - 2 || fromRow > at + count + 1) continue;
      if (fromRow >= at && fromRow < at + count) return null;
      readers.set(kind, [...(readers.get(kind) ?? []), { row, read: fromRow }]);
      if (isRepeating && words.has(cellName(fromColumn, fromRow))) withNames.add(row);
    }
  const rowsWithWords = new Set([...words].map((name) => Number(/\d+$/.exec(name)?.[0])));
  // A sheet may show the first or the last rows only. A heading or a total may stand at the ends.
  const [isFirst, isLast] = [!rowsWithWords.has(at - 2), !rowsWithWords.has(at + count + 1)];
  // One with figures of its own is another list, which reads this one for some of its people.
  const isList = ({ row }: Reader) => withNames.has(row) || !withFigures.has(row);
  for (const ofKind of readers.values())
    for (const [index, one] of ofKind.entries()) {
      const next = ofKind[index + 1];
      if (next?.row !== one.row + 1 || !isList(one) || !isList(next)) continue;
      if (one.read === at - 1 && next.read === at + count) return next.row;
      if (isLast && one.read === at - 2 && next.read === at - 1) return next.row + 1;
      if (isFirst && one.read === at + count && next.read === at + count + 1) return one.row;
    }
  return null;
}
