/* A total that adds the subtotals of a bill's sections one by one knows nothing of that of a new section. */
import type { OfficePackage } from "../office-package.ts";
import { SheetFormulas } from "./formulas.ts";
import { type CellsFound, type IsNew, isWithin } from "./growing-ranges.ts";
import { type Area, areasIn } from "./moved-cells.ts";
import type { Change } from "./sheet-changes.ts";
import { cellName, type SheetCell, scanSheet } from "./sheet-text.ts";

/** A cover shows a summary, which shows the bill. Nobody goes much further. */
const MAX_STEPS = 6;
/** More cells than that show no subtotals, but have each row's share of one. */
const MAX_READERS = 2000;
/** Thousands of sums over a list with a thousand subtotals would take minutes. */
const MAX_LOOKED_AT = 1_000_000;

/** An average, a lookup, or a reading that goes on from the row above adds up no rows. */
const ADDING = /\bSUM\(|\bSUBTOTAL\(\s*(?:10)?9\b|\b([a-z]{1,3})\$?\d+\s*\+\s*\$?\1\$?\d/i;
/** A total may be rounded or adds up cells of several sheets. What looks something up in them lacks nothing. */
const TOTAL = /\b(?:SUM\w*|SUBTOTAL|AGGREGATE)\(|\+/i;
const ONE_CELL = /^=?\$?[a-z]{1,3}\$?\d+$/i;

type Place = Pick<SheetCell, "column" | "row">;

class Formula implements Place {
  readonly sheet: string;
  readonly column: number;
  readonly row: number;
  readonly text: string;
  #reads: readonly Area[] | undefined;

  constructor(sheet: string, { column, row }: Place, text: string) {
    this.sheet = sheet;
    this.column = column;
    this.row = row;
    this.text = text;
  }

  /** A large workbook has a million formulas that are never asked. */
  get reads(): readonly Area[] {
    this.#reads ??= areasIn(this.text, this.sheet);
    return this.#reads;
  }
}

/** The subtotals that lie behind a cell, by sheets in small letters and the cells' names. */
type Behind = Map<string, Map<string, Place & { readonly subtotals: ReadonlySet<Formula> }>>;

/** The totals that lack one, on any sheet. They are found by what they read, not by where they stand. */
export async function totalsLackingSubtotals(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changes: ReadonlyMap<string, readonly Change[]>,
  isWritten: IsNew,
): Promise<CellsFound> {
  const found: CellsFound = new Map();
  const columns = new Set<string>();
  for (const [sheet, ofSheet] of changes)
    for (const { column, row, value } of ofSheet) {
      const isFormula = typeof value === "string" && value.startsWith("=");
      if (!isFormula || columns.has(`${sheet}!${column}`) || !isWritten(sheet, column, row)) continue;
      if (isSubtotal(new Formula(sheet, { column, row }, value))) columns.add(`${sheet}!${column}`);
    }
  if (!columns.size) return found;
  const formulas: Formula[] = [];
  for (const [sheet, part] of parts)
    for (const one of formulasOf(await workbook.text(part), sheet)) formulas.push(one);
  const isNew = ({ sheet, column, row }: Formula) => isWritten(sheet, column, row);
  for (const [old, added] of sectionsIn(formulas, columns, isNew)) {
    const subtotals = new Set([...old, ...added]);
    const behind = followed(formulas, subtotals);
    for (const one of formulas) {
      if (subtotals.has(one) || !behindOf(behind, one) || isNew(one) || !TOTAL.test(one.text)) continue;
      const pieces = piecesOf(behind, one);
      const all = new Set(pieces.flatMap((piece) => [...piece]));
      // What builds on one total, such as the tax, has all that it needs from there.
      const isAdding = all.size > 1 && pieces.every(({ size }) => size < all.size);
      if (!isAdding || added.every((subtotal) => all.has(subtotal))) continue;
      const ofSheet = found.get(one.sheet) ?? [];
      if (!ofSheet.includes(one)) found.set(one.sheet, [...ofSheet, one]);
    }
  }
  return found;
}

function formulasOf(xml: string, sheet: string): Formula[] {
  const withFormula: SheetCell[] = [];
  scanSheet(xml, { cell: (cell) => cell.formula && withFormula.push(cell) });
  const formulas = new SheetFormulas(withFormula);
  return withFormula.map((cell) => new Formula(sheet, cell, formulas.textOf(cell) ?? ""));
}

/** An item's amount is worked out from its own row, and a subtotal from others. That of a single item may just show it. */
const isSubtotal = ({ sheet, column, row, text, reads }: Formula): boolean =>
  (ADDING.test(text) || (ONE_CELL.test(text) && reads.every(({ fromColumn }) => fromColumn === column))) &&
  reads.length > 0 &&
  reads.every((one) => one.sheet === sheet.toLowerCase() && (one.fromRow > row || one.toRow < row));

/** For each column that got new subtotals: those that it had, and the new ones. */
function sectionsIn(
  formulas: readonly Formula[],
  columns: ReadonlySet<string>,
  isNew: (one: Formula) => boolean,
) {
  const byColumn = new Map<string, Formula[]>();
  for (const one of formulas) {
    const key = `${one.sheet}!${one.column}`;
    if (!columns.has(key) || !isSubtotal(one)) continue;
    const ofColumn = byColumn.get(key);
    if (ofColumn) ofColumn.push(one);
    else byColumn.set(key, [one]);
  }
  return [...byColumn.values()].flatMap((ofColumn) => {
    const added = ofColumn.filter(isNew);
    if (!added.length) return [];
    const rows = ofColumn.map(({ row }) => row).sort((one, other) => one - other);
    // What reads another one is a total of them.
    const isLowest = ({ column, reads }: Formula) =>
      !reads.some(
        (area) =>
          area.fromColumn <= column &&
          area.toColumn >= column &&
          (firstFrom(rows, area.fromRow) ?? Number.POSITIVE_INFINITY) <= area.toRow,
      );
    const old = ofColumn.filter((one) => !isNew(one) && isLowest(one));
    // An average of rows that are added up already is no section.
    const isOfOwnRows = ({ reads }: Formula) =>
      !old.some((one) =>
        one.reads.some((area) =>
          reads.some(({ fromRow, toRow }) => fromRow <= area.toRow && toRow >= area.fromRow),
        ),
      );
    const sections = added.filter((one) => isLowest(one) && isOfOwnRows(one));
    // Cells that each show one above them may be anything.
    const isAdded = [...old, ...sections].some(({ text }) => ADDING.test(text));
    return old.length > 1 && sections.length && isAdded ? [[old, sections] as const] : [];
  });
}

/** A long list has too many to look through for each. */
function firstFrom(rows: readonly number[], least: number): number | undefined {
  let [from, to] = [0, rows.length];
  while (from < to) {
    const middle = (from + to) >> 1;
    if ((rows[middle] ?? 0) < least) from = middle + 1;
    else to = middle;
  }
  return rows[from];
}

const behindOf = (behind: Behind, { sheet, column, row }: Formula) =>
  behind.get(sheet.toLowerCase())?.get(cellName(column, row));

/** What lies behind each of the cells that a formula reads. */
const piecesOf = (behind: Behind, { reads }: Formula): ReadonlySet<Formula>[] =>
  reads.flatMap((area) => {
    const cells = behind.get(area.sheet);
    if (!cells) return [];
    if (area.fromRow === area.toRow && area.fromColumn === area.toColumn)
      return cells.get(cellName(area.fromColumn, area.fromRow))?.subtotals ?? [];
    const pieces: ReadonlySet<Formula>[] = [];
    for (const { column, row, subtotals } of cells.values())
      if (isWithin(area, column, row)) pieces.push(subtotals);
    return pieces;
  });

/** From the subtotals to the cells that show them, and to what reads those. */
function followed(formulas: readonly Formula[], subtotals: ReadonlySet<Formula>): Behind {
  const behind: Behind = new Map();
  let count = 0;
  let rows = new Set<number>();
  const note = (one: Formula, all: ReadonlySet<Formula>) => {
    const sheet = one.sheet.toLowerCase();
    const cells = behind.get(sheet) ?? new Map();
    behind.set(sheet, cells.set(cellName(one.column, one.row), { ...one, subtotals: all }));
    count += 1;
    rows.add(one.row);
  };
  for (const one of subtotals) note(one, new Set([one]));
  let lookedAt = 0;
  for (let step = 0; step < MAX_STEPS && count < MAX_READERS; step += 1) {
    const hint = new RegExp(`[a-z]\\$?(?:${[...rows].join("|")})(?!\\d)|:`, "i");
    rows = new Set();
    const next: [Formula, ReadonlySet<Formula>][] = [];
    for (const one of formulas) {
      if (subtotals.has(one) || !hint.test(one.text)) continue;
      // A lookup in a whole list shows one of its cells, and nobody knows which.
      if (one.text.includes(":") && !TOTAL.test(one.text)) continue;
      const pieces = piecesOf(behind, one);
      for (const { size } of pieces) lookedAt += size;
      // Half a step would name totals that lack nothing.
      if (lookedAt > MAX_LOOKED_AT) return behind;
      const all = new Set(pieces.flatMap((piece) => [...piece]));
      if (all.size > (behindOf(behind, one)?.subtotals.size ?? 0)) next.push([one, all]);
    }
    if (!next.length) break;
    for (const [one, all] of next) note(one, all);
  }
  return behind;
}
