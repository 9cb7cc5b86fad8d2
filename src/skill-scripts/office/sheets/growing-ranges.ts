/* A table or a rule that ended just above new rows takes them in, as it does when they are typed in. */
import path from "node:path";
import { FORMULA_TOKENS } from "../../../shared/sheet-cells/index.ts";
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { isShared, SheetFormulas } from "./formulas.ts";
import { FORMULAS } from "./renamed-sheet.ts";
import { cellName, columnNumber, type Insertion, type SheetCell, scanSheet } from "./sheet-text.ts";

/**
 * Whether a cell was empty and has a value now that belongs to those above it, or with `isAcross` to those on its left.
 * A total of them does not, unless such totals stand among those that begin at the column `from`.
 */
export type IsNew = (
  sheet: string,
  column: number,
  row: number,
  isAcross?: boolean,
  from?: number,
) => boolean;

/** In a formula, with the sheet's name. */
export const RANGES = /(?:(?:'(?:[^']|'')+'|[\p{L}\p{N}_.]+)!)?\$?[A-Z]{1,3}\$?\d+:\$?[A-Z]{1,3}\$?\d+/gu;
const RANGE = /^(?:(.+)!)?\$?([A-Z]+)\$?(\d+):\$?([A-Z]+)\$?(\d+)$/;

export function readRange(reference: string) {
  const [, sheet = "", left = "", top, right = "", bottom] = RANGE.exec(reference.trim()) ?? [];
  if (!top) return null;
  const name = sheet.replace(/^'(.*)'$/, "$1").replaceAll("''", "'");
  const [fromColumn, toColumn] = [left, right].map(columnNumber) as [number, number];
  return { prefix: sheet, name, fromColumn, toColumn, fromRow: Number(top), toRow: Number(bottom) };
}

/** The rows and columns among new cells that work out a total of those before them. */
export function totalLines(
  changes: readonly { readonly column: number; readonly row: number; readonly value: unknown }[],
): { readonly rows: ReadonlySet<number>; readonly columns: ReadonlySet<number> } {
  const [rows, columns] = [new Set<number>(), new Set<number>()];
  for (const { column, row, value } of changes)
    for (const reference of typeof value === "string" && value.startsWith("=")
      ? (value.match(RANGES) ?? [])
      : []) {
      const range = readRange(reference);
      if (!range || range.name) continue;
      const { fromColumn, toColumn, fromRow, toRow } = range;
      if (fromColumn === column && toColumn === column && fromRow < toRow && toRow < row) rows.add(row);
      if (fromRow === row && toRow === row && fromColumn < toColumn && toColumn < column) columns.add(column);
    }
  return { rows, columns };
}

/** `parts` names each sheet's part. */
export async function growTables(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  isNew: IsNew,
): Promise<void> {
  const sheets = await sheetsOfTables(workbook, parts);
  for (const name of workbook.names(/^xl\/tables\/[^/]+\.xml$/)) {
    const [table] = elementsIn(await workbook.part(name), "table");
    const range = readRange(table?.getAttribute("ref") ?? "");
    const sheet = sheets.get(name);
    if (!table || !range || !sheet || Number(table.getAttribute("totalsRowCount"))) continue;
    const reference = withNewRows(range, sheet, isNew);
    for (const element of [table, ...elementsIn(table, "autoFilter")]) element.setAttribute("ref", reference);
  }
}

const RULE_CELLS = /(\bsqref(?:="|>))([A-Z\d: ]+)/g;
const CHOICES = /(<(?:\w+:)?dataValidations\b.*?<\/(?:\w+:)?dataValidations>)/s;

/** What colours certain values, or offers a choice, names its cells as in `sqref="D2:D25 F2:F25"`. */
export function growRules(xml: string, sheet: string, isNew: IsNew): string {
  const parts = xml.split(CHOICES);
  const isOfChoices = (index: number) => index % 2 === 1;
  const taken = [
    ...parts
      .filter((_, index) => isOfChoices(index))
      .join("")
      .matchAll(RULE_CELLS),
  ]
    .flatMap(([, , cells = ""]) => cells.split(" "))
    .flatMap((cell) => readRange(cell.includes(":") ? cell : `${cell}:${cell}`) ?? []);
  // A cell has many colours, but one choice.
  const isFree: IsNew = (name, column, row) =>
    isNew(name, column, row) && !taken.some((range) => isWithin(range, column, row));
  const grown = (reference: string, isOwn: IsNew) => {
    const range = readRange(reference);
    return range && range.toRow > range.fromRow ? withNewRows(range, sheet, isOwn) : reference;
  };
  return parts
    .map((part, index) =>
      part.replace(RULE_CELLS, (_, before: string, cells: string) => {
        const isOwn = isOfChoices(index) ? isFree : isNew;
        return before + cells.replace(/\S+/g, (reference) => grown(reference, isOwn));
      }),
    )
    .join("");
}

const COLOURED = /<((?:\w+:)?conditionalFormatting)\b[^>]*[^/>]>.*?<\/\1>/gs;

/** A colour that one column gives whole rows, as `$D2="due"` does, goes on into the columns that were begun behind the last one. */
export const growColoursOfRows = (xml: string, isBegun: (column: number) => boolean): string =>
  xml.replace(COLOURED, (rule) => {
    const cells = [...rule.matchAll(FORMULAS)].flatMap(([, , formula = ""]) =>
      [...decodeXml(formula).matchAll(FORMULA_TOKENS)].filter(([, , letters]) => letters),
    );
    if (!cells.length || cells.some(([, dollar]) => !dollar)) return rule;
    return rule.replace(RULE_CELLS, (_, before: string, areas: string) => {
      const grown = areas.replace(/\S+/g, (reference) => {
        const range = readRange(reference);
        if (!range || range.toColumn === range.fromColumn) return reference;
        let last = range.toColumn;
        while (isBegun(last + 1)) last += 1;
        return `${cellName(range.fromColumn, range.fromRow)}:${cellName(last, range.toRow)}`;
      });
      return before + grown;
    });
  });

export const isWithin = (
  { fromColumn, toColumn, fromRow, toRow }: Omit<Range, "prefix" | "name">,
  column: number,
  row: number,
): boolean => column >= fromColumn && column <= toColumn && row >= fromRow && row <= toRow;

type Range = NonNullable<ReturnType<typeof readRange>>;

const withNewRows = (range: Range, sheet: string, isNew: IsNew): string =>
  `${cellName(range.fromColumn, range.fromRow)}:${cellName(range.toColumn, lastRowOf(range, sheet, isNew))}`;

/** With the new rows right below it. */
export function lastRowOf(range: Range, sheet: string, isNew: IsNew): number {
  let last = range.toRow;
  while (hasNewCells(range, sheet, last + 1, isNew)) last += 1;
  return last;
}

function hasNewCells({ fromColumn, toColumn }: Range, sheet: string, row: number, isNew: IsNew): boolean {
  for (let column = fromColumn; column <= toColumn; column += 1) if (isNew(sheet, column, row)) return true;
  return false;
}

/** By their sheets, each with its formula. */
export type CellsFound = Map<
  string,
  { readonly column: number; readonly row: number; readonly text: string }[]
>;

/** The cells whose formula reads a table down to its former end. Excel leaves them so, and a sum lacks the new rows. */
export async function formulasEndingAbove(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  { hint, isFollowed }: TablesGoingOn,
  isNew: IsNew,
): Promise<CellsFound> {
  return await formulasWith(workbook, parts, hint, (range, of, cell) => {
    if (isOneRow(range) || (of === cell.sheet && isWhole(range, cell.row))) return false;
    const isAtEnd = hasNewCells(range, of, range.toRow + 1, isNew);
    // A new formula that ends among new rows was written for them.
    return isNew(cell.sheet, cell.column, cell.row)
      ? isAtEnd && !hasNewCells(range, of, range.toRow, isNew)
      : isAtEnd || isFollowed(range, of);
  });
}

const isOneRow = ({ fromRow, toRow, fromColumn, toColumn }: Range): boolean =>
  fromRow === toRow && fromColumn !== toColumn;

/** A row of totals stands right below what it adds up, and a sum that grows with each row ends in its own. */
const isWhole = ({ toRow }: Range, ownRow: number): boolean => [0, 1].includes(ownRow - toRow);

const RANGE_CELLS = /([A-Z]+)\$?(\d+):\$?([A-Z]+)\$?(\d+)/g;

export interface TablesGoingOn {
  /** Finds the formulas that may end above a new row. */
  readonly hint: Pick<RegExp, "test">;
  /** Whether its table goes on below it down to a new cell, also over rows that the user has typed there. */
  readonly isFollowed: (range: Range, sheet: string) => boolean;
}

export async function tablesGoingOn(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changed: Iterable<string>,
  isNew: IsNew,
): Promise<TablesGoingOn> {
  const stretches = new Map<string, Stretch[]>();
  for (const sheet of changed)
    stretches.set(sheet, stretchesToNew(await workbook.text(parts.get(sheet) ?? ""), sheet, isNew));
  const first = Math.min(...[...stretches.values()].flat().map(({ from }) => from));
  const hint = {
    test: (text: string) => {
      for (const [, left, top, right, bottom] of text.matchAll(RANGE_CELLS))
        if (Number(bottom) + 1 >= first && (left === right || top !== bottom)) return true;
      return false;
    },
  };
  const stretchesOf = ({ fromColumn, toColumn }: Range, of: string) =>
    (stretches.get(of) ?? []).filter(({ column }) => column >= fromColumn && column <= toColumn);
  // Where another one begins further down, such as that of the next quarter, those above it end where they should.
  const endThoseAbove = (range: Range, of: string) => {
    for (const stretch of stretchesOf(range, of))
      if (range.fromRow > stretch.from && range.fromRow <= stretch.to) stretch.from = range.fromRow + 1;
  };
  await formulasWith(workbook, parts, hint, (range, of, { sheet, row }) => {
    if (!isOneRow(range) && !(of === sheet && isWhole(range, row))) endThoseAbove(range, of);
    return false;
  });
  for (const name of elementsIn(await workbook.part("xl/workbook.xml"), "definedName"))
    for (const reference of name.textContent?.match(RANGES) ?? []) {
      const range = readRange(reference);
      if (range && !isOneRow(range)) endThoseAbove(range, range.name);
    }
  return {
    hint,
    isFollowed: (range, of) =>
      !isOneRow(range) &&
      stretchesOf(range, of).some(({ from, to }) => range.toRow + 1 >= from && range.toRow < to),
  };
}

/** The rows of a column from the top of its table to the last new cell there. */
interface Stretch {
  readonly column: number;
  from: number;
  readonly to: number;
}

/** A row of totals ends a table. */
function stretchesToNew(xml: string, sheet: string, isNew: IsNew): Stretch[] {
  const stretches = new Map<string, Stretch>();
  let cells: SheetCell[] = [];
  let [firstRow, lastRow] = [0, 0];
  scanSheet(xml, {
    cell: (cell) => !cell.isBlank && cells.push(cell),
    row: ({ row }) => {
      if (!cells.length) return;
      if (row > lastRow + 1) firstRow = row;
      lastRow = row;
      for (const { column } of cells)
        if (isNew(sheet, column, row))
          stretches.set(`${column} ${firstRow}`, { column, from: firstRow, to: row });
      const formulas = cells.flatMap(({ column, formula }) =>
        formula ? { column, row, value: `=${formula.replace(/<[^>]*>/g, "")}` } : [],
      );
      if (totalLines(formulas).rows.size) firstRow = row + 1;
      cells = [];
    },
  });
  return [...stretches.values()];
}

/** Whether new cells stand right before it, such as the latest month above those of the last three. */
export function isBehindNew({ name, fromColumn, fromRow, toRow }: Range, isNew: IsNew): boolean {
  const isAcross = fromRow === toRow;
  const [column, row] = isAcross ? [fromColumn - 1, fromRow] : [fromColumn, fromRow - 1];
  return isNew(name, column, row, isAcross) && !isNew(name, fromColumn, fromRow, isAcross);
}

/** The same for those that begin just below rows that were put in. Excel leaves them so, too. */
export async function formulasBeginningBelow(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  insertions: readonly { readonly start: number; readonly values: readonly unknown[] }[],
  isNew: IsNew,
): Promise<CellsFound> {
  const begins = insertions.map(({ start, values }) => start + values.length);
  if (!begins.length) return new Map();
  const begin = new RegExp(`[A-Z]\\$?(?:${begins.join("|")}):`);
  return await formulasWith(workbook, parts, begin, (range, of, { sheet, row }) => {
    const { fromRow, toRow, fromColumn, toColumn } = range;
    // What adds up the rest of a list begins in its own row.
    if (of === sheet && row === fromRow) return false;
    const isOneRow = fromRow === toRow && fromColumn !== toColumn;
    return begins.includes(fromRow) && !isOneRow && hasNewCells(range, of, fromRow - 1, isNew);
  });
}

/**
 * The sums on other sheets that took in new lines behind their end. Whether one is of all, or of a quarter that is over,
 * only its label tells. Where several lists are compared, their texts decide what counts.
 */
export async function sumsGrownElsewhere(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  insertions: readonly Insertion[],
): Promise<CellsFound> {
  if (!insertions.length) return new Map();
  // A sheet is one long line, and must not be read to its end from each of its formulas.
  const found = await formulasWith(workbook, parts, /![^!<]*:/, (range, of, { sheet }) =>
    insertions.some(({ sheet: changed, isColumn = false, at, count }) => {
      const { fromColumn, toColumn, fromRow, toRow } = range;
      const [first, last] = isColumn ? [fromColumn, toColumn] : [fromRow, toRow];
      const isOneLine = isColumn ? fromRow === toRow : fromColumn === toColumn;
      return sheet !== of && of === changed && isOneLine && first < at && last === at + count - 1;
    }),
  );
  for (const [sheet, cells] of found)
    found.set(
      sheet,
      cells.filter(({ text }) => text.match(RANGES)?.length === 1),
    );
  return found;
}

/**
 * The empty places of a table between its last figure in a column and a new one further down, such as those of expenses
 * beside the income: what stops above them lacks the new figure too.
 */
export function placesPassedOver(xml: string, sheet: string, isNew: IsNew): string[] {
  const places: string[] = [];
  const lastFilled = new Map<number, number>();
  let filled: number[] = [];
  let [firstRow, lastRow] = [0, 0];
  scanSheet(xml, {
    cell: ({ column, isBlank }) => !isBlank && filled.push(column),
    row: ({ row }) => {
      if (!filled.length) return;
      if (row > lastRow + 1) firstRow = row;
      lastRow = row;
      for (const column of filled) {
        const last = lastFilled.get(column) ?? 0;
        if (last >= firstRow && last < row - 1 && isNew(sheet, column, row))
          for (let empty = last + 1; empty < row; empty += 1) places.push(cellName(column, empty));
        lastFilled.set(column, row);
      }
      filled = [];
    },
  });
  return places;
}

/**
 * The places that a new row leaves empty in the columns of its table, such as the shifts of a colleague's second week: what
 * stops above them will lack whatever is entered there later.
 */
export function placesLeftOpen(xml: string, sheet: string, isNew: IsNew): string[] {
  const places = new Set<string>();
  let ofTable = new Set<number>();
  let filled = new Set<number>();
  let lastRow = 0;
  scanSheet(xml, {
    cell: ({ column, isBlank }) => !isBlank && filled.add(column),
    row: ({ row }) => {
      if (!filled.size) return;
      if (row > lastRow + 1) ofTable = new Set();
      lastRow = row;
      for (const column of [...filled].filter((column) => isNew(sheet, column, row)))
        for (const by of [-1, 1])
          for (let next = column + by; ofTable.has(next) && !isNew(sheet, next, row); next += by)
            if (!filled.has(next)) places.add(cellName(next, row));
      for (const column of filled) ofTable.add(column);
      filled = new Set();
    },
  });
  return [...places];
}

/** Those that were empty until now. */
export function columnsBegun(xml: string, sheet: string, isNew: IsNew): number[] {
  const isWhollyNew = new Map<number, boolean>();
  scanSheet(xml, {
    cell: ({ column, row, isBlank }) => {
      if (!isBlank && isWhollyNew.get(column) !== false)
        isWhollyNew.set(column, isNew(sheet, column, row, true));
    },
  });
  return [...isWhollyNew].flatMap(([column, isWhole]) => (isWhole ? column : []));
}

/**
 * The same for a column that was empty, such as a new month behind the last one where the year's sum stands before them
 * all. `isNew` is asked about cells of the row.
 */
export async function formulasEndingBeside(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changed: Iterable<string>,
  isNew: IsNew,
): Promise<CellsFound> {
  const ends = new Set<string>();
  for (const sheet of changed)
    for (const end of endsBesideNew(await workbook.text(parts.get(sheet) ?? ""), sheet, isNew))
      ends.add(`${sheet}!${end}`);
  if (!ends.size) return new Map();
  return await formulasWith(workbook, parts, /:/, (range, of, { sheet, column, row: ownRow }) => {
    const isWhole =
      isNew(sheet, column, ownRow, true) || (of === sheet && [0, 1].includes(column - range.toColumn));
    const isOneColumn = range.fromColumn === range.toColumn;
    return (
      !isWhole &&
      !isOneColumn &&
      [range.fromRow, range.toRow].some((row) => ends.has(`${of}!${cellName(range.toColumn, row)}`))
    );
  });
}

/** The cells behind which a new column goes on in their row, also after months without a figure there. */
function endsBesideNew(xml: string, sheet: string, isNew: IsNew): string[] {
  const begun = new Set(columnsBegun(xml, sheet, isNew));
  if (!begun.size) return [];
  const filled = new Set<number>();
  const added: [row: number, last: number, column: number][] = [];
  let [ofRow, last] = [0, 0];
  scanSheet(xml, {
    cell: ({ column, row, isBlank }) => {
      if (isBlank) return;
      if (row !== ofRow) [ofRow, last] = [row, 0];
      if (begun.has(column)) added.push([row, last, column]);
      filled.add(column);
      last = column;
    },
  });
  const ends: string[] = [];
  for (const [row, last, column] of added)
    for (let end = column - 1; end > 0 && end >= last; end -= 1) {
      // Beyond an empty column stands another table.
      if (end < column - 1 && !filled.has(end + 1)) break;
      ends.push(cellName(end, row));
    }
  return ends;
}

export const ONLY_SUBTOTAL = /^=?SUBTOTAL\([^()]*\)$/i;

/** The sums that reach over a new line which is to be left out, such as a subtotal between the rows. */
export const formulasReachingOver = (
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  left: readonly {
    readonly sheet: string;
    readonly isColumn: boolean;
    readonly at: number;
    /** Whether its totals are such as `SUBTOTAL` passes over. */
    readonly isSubtotal?: boolean;
  }[],
): Promise<CellsFound> =>
  formulasWith(workbook, parts, /:/, ({ fromColumn, toColumn, fromRow, toRow }, of, { text }) =>
    left.some(({ sheet, isColumn, at, isSubtotal }) => {
      if (isSubtotal && ONLY_SUBTOTAL.test(text)) return false;
      const [first, last] = isColumn ? [fromColumn, toColumn] : [fromRow, toRow];
      const isOneLine = isColumn ? fromRow === toRow : fromColumn === toColumn;
      return sheet === of && isOneLine && first < last && first <= at && at <= last;
    }),
  );

async function formulasWith(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  /** What such a formula has in its text. */
  hint: Pick<RegExp, "test">,
  isMeant: (
    range: Range,
    of: string,
    cell: { sheet: string; column: number; row: number; text: string },
  ) => boolean,
): Promise<CellsFound> {
  const found: CellsFound = new Map();
  for (const [sheet, part] of parts) {
    const xml = await workbook.text(part);
    if (!hint.test(xml)) continue;
    const withFormula: SheetCell[] = [];
    // A large sheet has a million formulas that are not meant.
    const mayBeMeant = (cell: SheetCell) => hint.test(cell.formula) || isShared(cell);
    scanSheet(xml, { cell: (cell) => cell.formula && mayBeMeant(cell) && withFormula.push(cell) });
    const formulas = new SheetFormulas(withFormula);
    const cells = withFormula.flatMap((cell) => {
      const { column, row, formula } = cell;
      const text = formulas.textOf(cell) ?? decodeXml(formula.replace(/<[^>]*>/g, ""));
      const isFound =
        hint.test(text) &&
        (text.match(RANGES) ?? []).some((reference) => {
          const range = readRange(reference);
          return range && isMeant(range, range.name || sheet, { sheet, column, row, text });
        });
      return isFound ? { column, row, text } : [];
    });
    if (cells.length) found.set(sheet, cells);
  }
  return found;
}

/**
 * A pivot table shows what it was made from until it is refreshed. Excel does so at the next opening. Answers how many
 * there are; those of a database stay as they are, since it would ask for a login.
 */
export async function refreshPivots(workbook: OfficePackage, isNew: IsNew): Promise<number> {
  let refreshed = 0;
  for (const name of workbook.names(/^xl\/pivotCache\/pivotCacheDefinition\d*\.xml$/)) {
    const part = await workbook.part(name);
    const [source] = elementsIn(part, "worksheetSource");
    if (!source || source.hasAttribute("r:id")) continue;
    part.documentElement?.setAttribute("refreshOnLoad", "1");
    refreshed += 1;
    const range = readRange(source.getAttribute("ref") ?? "");
    if (range) source.setAttribute("ref", withNewRows(range, source.getAttribute("sheet") ?? "", isNew));
  }
  return refreshed;
}

/** By their parts. */
export async function sheetsOfTables(workbook: OfficePackage, parts: ReadonlyMap<string, string>) {
  const sheets = new Map<string, string>();
  for (const [sheet, part] of parts) {
    const links = `xl/worksheets/_rels/${path.posix.basename(part)}.rels`;
    if (!workbook.has(links)) continue;
    for (const link of elementsIn(await workbook.part(links), "Relationship"))
      sheets.set(path.posix.resolve("/xl/worksheets", link.getAttribute("Target") ?? "").slice(1), sheet);
  }
  return sheets;
}
