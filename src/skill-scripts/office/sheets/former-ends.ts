/*
 * What shows the end of a list, such as a closing balance, still reads the row that was its end before new ones came. So does
 * what builds on a total that a discount now follows.
 */
import type { OfficePackage } from "../office-package.ts";
import { isShared, SheetFormulas, shiftedFormula } from "./formulas.ts";
import type { CellsFound, IsNew } from "./growing-ranges.ts";
import { isReading, rowsReadBy, TOKENS } from "./moved-cells.ts";
import { isFigure } from "./sheet-changes.ts";
import { cellName, columnNumber, type SheetCell, scanSheet } from "./sheet-text.ts";

type Place = Pick<SheetCell, "column" | "row">;

/** In small letters, each with the new cell that follows a total, and else with none. */
type Ends = ReadonlyMap<string, string>;

/** `parts` names each sheet's part. */
export async function formerEndsIn(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changed: Iterable<string>,
  newRows: ReadonlySet<number>,
  isNew: IsNew,
): Promise<Ends> {
  const ends = new Map<string, string>();
  for (const sheet of newRows.size ? changed : []) {
    const xml = await workbook.text(parts.get(sheet) ?? "");
    for (const [cell, next] of formerEnds(xml, newRows, ({ column, row }) => isNew(sheet, column, row)))
      ends.set(`${sheet}!${cell}`.toLowerCase(), next && `${sheet}!${next}`.toLowerCase());
  }
  return ends;
}

/** The first of the new rows below each list that had its end above them. */
export function rowsBelowEnds(ends: Ends, sheets: Iterable<string>, isNew: IsNew) {
  const found = new Map<string, { readonly sheet: string; readonly at: number }>();
  for (const sheet of sheets)
    for (const [end, next] of ends) {
      const [, letters = "", row] = /!([a-z]+)(\d+)$/.exec(end) ?? [];
      const at = Number(row) + 1;
      if (next || !end.startsWith(`${sheet.toLowerCase()}!`) || !isNew(sheet, columnNumber(letters), at))
        continue;
      found.set(`${sheet}!${at}`, { sheet, at });
    }
  return [...found.values()];
}

/** The cells with a formula that reads one of them. */
export async function formulasOnFormerEnds(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  ends: Ends,
  isNew: IsNew,
): Promise<CellsFound> {
  const rows = [...new Set([...ends.keys()].map((end) => Number(/\d+$/.exec(end)?.[0])))];
  const reading = (some: readonly number[]) => new RegExp(`[a-z]\\$?(?:${some.join("|")})(?!\\d)`, "i");
  const hint = reading(rows);
  // With the neighbours that `isRepeated` asks for. A large sheet has a million other formulas.
  const hintNearby = reading([...new Set(rows.flatMap((row) => [row - 1, row, row + 1]))]);
  const found: CellsFound = new Map();
  for (const [sheet, part] of ends.size ? parts : []) {
    const withFormula: SheetCell[] = [];
    scanSheet(await workbook.text(part), {
      cell: (cell) => {
        if (cell.formula && (hintNearby.test(cell.formula) || isShared(cell))) withFormula.push(cell);
      },
    });
    const formulas = new SheetFormulas(withFormula);
    const cells = withFormula.flatMap((cell) => {
      const { column, row } = cell;
      const text = formulas.textOf(cell);
      if (!text || !hint.test(text) || isNew(sheet, column, row)) return [];
      const read = [...text.matchAll(TOKENS)].map(([token, written, cells = ""]) => {
        const name = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'") ?? sheet;
        const place = cells.replaceAll("$", "");
        const isOfItsRow = name === sheet && place.replace(/\D+/, "") === String(row);
        const isMeant = isOfItsRow || isHeldInCopies(formulas, cell, token);
        return { place: `${name}!${place}`.toLowerCase(), isMeant };
      });
      const isOnEnd = read.some(({ place, isMeant }) => {
        const next = ends.get(place);
        return next !== undefined && !isMeant && !read.some((one) => one.place === next);
      });
      return isOnEnd && !isRepeated(formulas, cell) ? { column, row, text } : [];
    });
    if (cells.length) found.set(sheet, cells);
  }
  return found;
}

/** Such as in a column that shows the whole list once more. */
export const isRepeated = (formulas: SheetFormulas, { column, row }: Place): boolean =>
  [-1, 1].some((by) => {
    const near = formulas.textOf({ column, row: row + by });
    return near !== null && shiftedFormula(near, 0, -by) === formulas.textOf({ column, row });
  });

/** A rate or a start month that "$" keeps in the copies of a formula is meant itself, whatever follows it. */
function isHeldInCopies(formulas: SheetFormulas, { column, row }: Place, token: string): boolean {
  if (!/\$\d/.test(token)) return false;
  const beside = [-1, 1].flatMap((by) => [
    { column, row: row + by },
    { column: column + by, row },
  ]);
  return beside.some((place) => formulas.textOf(place)?.match(TOKENS)?.includes(token));
}

/** The figures that new ones of their kind now follow, above or below, and the words beside them, such as a month's name. */
function formerEnds(xml: string, newRows: ReadonlySet<number>, isNew: (place: Place) => boolean) {
  const cells = new Map<string, SheetCell>();
  const withFormula: SheetCell[] = [];
  const words: SheetCell[] = [];
  const rowsBefore = new Set<number>();
  scanSheet(xml, {
    cell: (cell) => {
      const isNear = [-1, 0, 1].some((by) => newRows.has(cell.row + by));
      if (isNear && !cell.isBlank && !isNew(cell)) rowsBefore.add(cell.row);
      if (isNear && isFigure(cell)) cells.set(cellName(cell.column, cell.row), cell);
      else if (isNear && !cell.isBlank && !isNew(cell)) words.push(cell);
      if (cell.formula && (isNear || isShared(cell))) withFormula.push(cell);
    },
  });
  const formulas = new SheetFormulas(withFormula);
  const isAlike = (one: SheetCell, other: SheetCell | undefined) => {
    const text = formulas.textOf(one);
    if (!other || text === null) return other?.formula === "" && one.formula === "";
    return shiftedFormula(text, 0, other.row - one.row) === formulas.textOf(other);
  };
  const ends = new Map<string, number>();
  const totals: [name: string, next: string][] = [];
  for (const [name, cell] of cells)
    for (const by of isNew(cell) ? [] : [-1, 1]) {
      const at = (distance: number) => cells.get(cellName(cell.column, cell.row + distance * by));
      const [text, following] = [formulas.textOf(cell) ?? "", at(1)];
      const isTotal = by > 0 && text !== "" && !rowsReadBy(text).has(cell.row);
      if (isTotal && following && isNew(following) && !rowsBefore.has(following.row)) {
        const own = formulas.textOf(following);
        // A discount, and not an average of the same rows.
        if (own === null || isReading(own, cell.column, cell.row))
          totals.push([name, cellName(following.column, following.row)]);
      }
      let distance = 1;
      for (let next = at(1); next && isNew(next) && isAlike(cell, next); next = at(distance)) distance += 1;
      if (distance === 1 || isAlike(cell, at(distance))) continue;
      // A balance that goes on from the new one is its end still.
      if (isReading(text, cell.column, cell.row + by)) continue;
      const isRunning = isReading(text, cell.column, cell.row - by);
      // An empty place of a form that is filled in continues no list.
      if (isRunning || !rowsBefore.has(cell.row + by)) ends.set(name, cell.row);
    }
  const rows = new Set(ends.values());
  const beside = words.filter(({ row }) => rows.has(row)).map(({ column, row }) => cellName(column, row));
  return [...totals, ...[...ends.keys(), ...beside].map((name) => [name, ""] as const)];
}
