/* A total that adds the subtotals of a bill's sections one by one knows nothing of that of a new section. */
import type { OfficePackage } from "../office-package.ts";
import { SheetFormulas } from "./formulas.ts";
import { type CellsFound, type IsNew, isWithin } from "./growing-ranges.ts";
import { type Area, areasIn } from "./moved-cells.ts";
import type { Summary } from "./new-codes.ts";
import type { Change } from "./sheet-changes.ts";
import { cellName, type SheetCell, scanSheet } from "./sheet-text.ts";

/** A cover shows a summary, which shows the bill. Nobody goes much further. */
const MAX_STEPS = 6;
/** More cells than that show no subtotals, but have each row's share of one. */
const MAX_READERS = 2000;
/** Thousands of sums over a list with a thousand subtotals would take minutes. */
const MAX_LOOKED_AT = 1_000_000;

/** An average, a lookup, or a reading that goes on from the row above adds up no rows. */
export const ADDING = /\bSUM\(|\bSUBTOTAL\(\s*(?:10)?9\b|\b([a-z]{1,3})\$?\d+\s*\+\s*\$?\1\$?\d/i;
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

export interface Rows {
  readonly first: number;
  readonly last: number;
}

/** They begin with words only. Else an entry whose price is open may be taken for a heading. */
export interface HeadedRows extends Rows {
  readonly isCertain: boolean;
}

export interface NewSections {
  /** The totals that lack one, on any sheet. They are found by what they read, not by where they stand. */
  readonly lacking: CellsFound;
  /** Whether a cell adds up the section right before a new one. */
  readonly isComplete: (sheet: string, column: number, row: number) => boolean;
}

export async function newSections(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changes: ReadonlyMap<string, readonly Change[]>,
  isWritten: IsNew,
  /** The rows of those that begin with a heading. */
  headed: ReadonlyMap<string, readonly HeadedRows[]>,
  summaries: readonly Summary[],
): Promise<NewSections> {
  const lacking: CellsFound = new Map();
  const columns = new Set<string>();
  for (const [sheet, ofSheet] of changes)
    for (const { column, row, value } of ofSheet) {
      const isFormula = typeof value === "string" && value.startsWith("=");
      if (!isFormula || columns.has(`${sheet}!${column}`) || !isWritten(sheet, column, row)) continue;
      if (isSubtotal(new Formula(sheet, { column, row }, value))) columns.add(`${sheet}!${column}`);
    }
  if (!columns.size && !headed.size && !summaries.length) return { lacking, isComplete: () => false };
  const formulas: Formula[] = [];
  for (const [sheet, part] of parts)
    for (const one of formulasOf(await workbook.text(part), sheet)) formulas.push(one);
  const isNew = ({ sheet, column, row }: Formula) => isWritten(sheet, column, row);
  const ofColumns = sectionsIn(formulas, columns, isNew, headed);
  for (const [old, added] of [...ofColumns, ...linesIn(formulas, summaries, isNew)]) {
    const subtotals = new Set([...old, ...added]);
    const behind = followed(formulas, subtotals);
    for (const one of formulas) {
      if (subtotals.has(one) || !behindOf(behind, one) || isNew(one) || !TOTAL.test(one.text)) continue;
      const pieces = piecesOf(behind, one);
      const all = new Set(pieces.flatMap((piece) => [...piece]));
      // What builds on one total, such as the tax, has all that it needs from there.
      const isAdding = all.size > 1 && pieces.every(({ size }) => size < all.size);
      // It passes over subtotals, and counts the rows themselves.
      const hasRows = ({ reads }: Formula) =>
        /\bSUBTOTAL\(/i.test(one.text) &&
        reads.some((area) => one.reads.some((whole) => whole.sheet === area.sheet && isAround(whole, area)));
      if (!isAdding || added.every((subtotal) => all.has(subtotal) || hasRows(subtotal))) continue;
      const ofSheet = lacking.get(one.sheet) ?? [];
      if (!ofSheet.includes(one)) lacking.set(one.sheet, [...ofSheet, one]);
    }
  }
  const isComplete: NewSections["isComplete"] = (sheet, column, row) =>
    ofColumns.some(([old, added]) => {
      const own = old.find((one) => one.sheet === sheet && one.column === column && one.row === row);
      const isCertain = ({ row }: Formula) =>
        !headed.get(sheet)?.some((section) => section.first === row && !section.isCertain);
      const starts = added
        .filter(isCertain)
        .map((one) => Math.min(one.row, ...one.reads.map(({ fromRow }) => fromRow)));
      return own?.reads.every((area) => {
        const start = Math.min(...starts.filter((first) => first > area.toRow));
        const isOfAll = old.some((one) => one !== own && one.reads.every((other) => isAround(area, other)));
        if (start === Number.POSITIVE_INFINITY || isOfAll) return false;
        // An item of its own may stand before the new heading.
        for (let next = area.toRow + 1; next < start; next += 1)
          if (isWritten(sheet, area.fromColumn, next)) return false;
        return true;
      });
    });
  return { lacking, isComplete };
}

const isAround = (area: Area, other: Area): boolean =>
  isWithin(area, other.fromColumn, other.fromRow) && isWithin(area, other.toColumn, other.toRow);

/** A line for each code that has none yet stands nowhere, so that every total lacks it. */
function linesIn(
  formulas: readonly Formula[],
  summaries: readonly Summary[],
  isNew: (one: Formula) => boolean,
) {
  const byPlace = new Map(
    summaries.length ? formulas.map((one) => [`${one.sheet}!${cellName(one.column, one.row)}`, one]) : [],
  );
  return summaries.flatMap(({ sheet, lines, lacking }) =>
    lines.flatMap((run) => {
      const all = run.flatMap(({ column, row }) => byPlace.get(`${sheet}!${cellName(column, row)}`) ?? []);
      const old = all.filter((one) => !isNew(one));
      const added = [
        ...all.filter(isNew),
        ...lacking.map((code) => new Formula("", { column: 0, row: 0 }, code)),
      ];
      return old.length > 1 && added.length ? [[old, added] as const] : [];
    }),
  );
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

/** For each column that got new subtotals, or should have: those that it had, and the new ones. */
function sectionsIn(
  formulas: readonly Formula[],
  columns: ReadonlySet<string>,
  isNew: (one: Formula) => boolean,
  headed: ReadonlyMap<string, readonly Rows[]>,
) {
  const byColumn = new Map<string, Formula[]>();
  for (const one of formulas) {
    const key = `${one.sheet}!${one.column}`;
    if (!(columns.has(key) || headed.has(one.sheet)) || !isSubtotal(one)) continue;
    const ofColumn = byColumn.get(key);
    if (ofColumn) ofColumn.push(one);
    else byColumn.set(key, [one]);
  }
  return [...byColumn.values()].flatMap((ofColumn) => {
    const added = ofColumn.filter(isNew);
    const ofSheet = headed.get(ofColumn[0]?.sheet ?? "") ?? [];
    if (!added.length && !ofSheet.length) return [];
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
    const withSubtotal = added.filter((one) => isLowest(one) && isOfOwnRows(one));
    const sections = [...withSubtotal, ...sectionsWithout(ofSheet, old, withSubtotal)];
    // Cells that each show one above them may be anything.
    const isAdded = [...old, ...sections].some(({ text }) => ADDING.test(text));
    return old.length > 1 && sections.length && isAdded ? [[old, sections] as const] : [];
  });
}

/** Beside its heading a subtotal has its place, which is named as empty. Elsewhere it stands nowhere, and totals lack it. */
function sectionsWithout(
  headed: readonly Rows[],
  old: readonly Formula[],
  added: readonly Formula[],
): Formula[] {
  const [like] = old;
  const [column] = like?.reads.map(({ fromColumn }) => fromColumn) ?? [];
  if (!like || !column) return [];
  const isAdded = ({ first, last }: Rows) =>
    [...old, ...added].some(({ reads }) => reads.some((area) => area.fromRow <= last && area.toRow >= first));
  return headed
    .filter((section) => !isAdded(section))
    .map(({ first, last }) => {
      const place = { column: like.column === column ? 0 : like.column, row: first };
      return new Formula(like.sheet, place, `SUM(${cellName(column, first)}:${cellName(column, last)})`);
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
