import type { Document } from "@xmldom/xmldom";
import { refusal } from "../office-call.ts";
import { elementLike, elementsIn, type OfficePackage } from "../office-package.ts";
import { shortList } from "../short-list.ts";
import { namedAreas } from "./counted-places.ts";
import { continuedFormula, formulasByPlace, isShared, SheetFormulas, shiftedFormula } from "./formulas.ts";
import { type CellsFound, RANGES, readRange, sheetsOfTables } from "./growing-ranges.ts";
import { type Entries, readsAnotherEntry } from "./lines-elsewhere.ts";
import { areasIn, formulaAfter } from "./moved-cells.ts";
import { type Change, isFigure, isFormula } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  columnLetters,
  type Insertion,
  type SheetCell,
  scanSheet,
  textOfCell,
  textsInCommon,
} from "./sheet-text.ts";

const WIDTH = /<(?:[\w.-]+:)?col\s[^>]*>/g;

/** The new column has no width of its own yet, since that depends on what it is given. */
export function widthsWithColumn(xml: string, { at, count }: Insertion): string {
  return xml.replace(WIDTH, (element) => {
    const [min = 0, max = 0] = ["min", "max"].map((name) =>
      Number(new RegExp(`\\s${name}="(\\d+)"`).exec(element)?.[1]),
    );
    const part = (first: number, last: number) =>
      first > last ? "" : element.replace(/(\smin=")\d+/, `$1${first}`).replace(/(\smax=")\d+/, `$1${last}`);
    return part(min, Math.min(max, at - 1)) + part(Math.max(min, at) + count, max + count);
  });
}

/** A sum over `Sales[[Jan]:[Feb]]`. */
const NAMED_COLUMNS =
  /(([\p{L}\p{N}_.\\]+)\[(?:\[#[^\]]*\],\s*)*)\[((?:'.|[^'[\]])*)\]:\[((?:'.|[^'[\]])*)\]\]/gu;

/**
 * A column within a table is one of the table's own, and has its header's name. Answers what becomes of a formula that
 * names several of the columns: like a range of cells, they take in the new one at their end.
 */
export function tableWithColumn(
  part: Document,
  { sheet, at, count, isFirst, isPart }: Insertion,
  textIn: (row: number) => string,
): (formula: string) => string {
  const [table] = elementsIn(part, "table");
  const range = readRange(table?.getAttribute("ref") ?? "");
  const [columns] = elementsIn(part, "tableColumns");
  if (!table || !range || !columns || at <= range.fromColumn || at > range.toColumn)
    return (formula) => formula;
  const present = elementsIn(columns, "tableColumn");
  const name = textIn(range.fromRow);
  if (!name || present.some((one) => one.getAttribute("name")?.toLowerCase() === name.toLowerCase()))
    throw refusal(
      "NO_HEADER",
      `${sheet} has a table there: give the new column a header of its own in row ${range.fromRow}.`,
    );
  const column = elementLike(columns, "tableColumn");
  const ids = present.map((one) => Number(one.getAttribute("id")));
  column.setAttribute("id", String(Math.max(...ids) + 1));
  column.setAttribute("name", name);
  const total = Number(table.getAttribute("totalsRowCount")) ? textIn(range.toRow) : "";
  if (total.startsWith("=")) {
    column.setAttribute("totalsRowFunction", "custom");
    column.appendChild(elementLike(column, "totalsRowFormula", total.slice(1)));
  }
  columns.insertBefore(column, present[at - range.fromColumn] ?? null);
  columns.setAttribute("count", String(present.length + count));
  for (const filter of elementsIn(part, "filterColumn")) {
    const place = Number(filter.getAttribute("colId"));
    if (place >= at - range.fromColumn) filter.setAttribute("colId", String(place + count));
  }
  const names = present.map((one) => written(one.getAttribute("name")));
  const beside = names[at - range.fromColumn - (isFirst ? 0 : 1)];
  const tableName = table.getAttribute("displayName")?.toLowerCase();
  return (formula) =>
    formula.replace(NAMED_COLUMNS, (whole, head, named: string, first: string, last: string) => {
      if (named.toLowerCase() !== tableName || first === last || (isFirst ? first : last) !== beside)
        return whole;
      const from = range.fromColumn + names.indexOf(first);
      if (!isFirst && isPart?.(from, at - 1, [range.fromRow + 1])) return whole;
      return isFirst ? `${head}[${written(name)}]:[${last}]]` : `${head}[${first}]:[${written(name)}]]`;
    });
}

const written = (column: string | null | undefined) => (column ?? "").replace(/['#[\]]/g, "'$&");

/** The formulas that still name the columns of a table up to the one before a new one. */
export async function formulasNamingBeside(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  { sheet, start }: { readonly sheet: string; readonly start: number },
): Promise<CellsFound> {
  const found: CellsFound = new Map();
  for (const [part, of] of await sheetsOfTables(workbook, parts)) {
    const [table] =
      of === sheet && /^xl\/tables\//.test(part) ? elementsIn(await workbook.part(part), "table") : [];
    const range = readRange(table?.getAttribute("ref") ?? "");
    const column = table && range && elementsIn(table, "tableColumn")[start - 1 - range.fromColumn];
    if (!column) continue;
    const isMeant = (text: string) =>
      [...text.matchAll(NAMED_COLUMNS)].some(
        ([, , name, first, last]) =>
          name?.toLowerCase() === table.getAttribute("displayName")?.toLowerCase() &&
          first !== last &&
          last === written(column.getAttribute("name")),
      );
    for (const [name, one] of parts) {
      const withFormula: SheetCell[] = [];
      scanSheet(await workbook.text(one), { cell: (cell) => cell.formula && withFormula.push(cell) });
      const formulas = new SheetFormulas(withFormula);
      const cells = withFormula.flatMap((cell) => {
        const text = formulas.textOf(cell) ?? "";
        return isMeant(text) ? { column: cell.column, row: cell.row, text } : [];
      });
      if (cells.length) found.set(name, [...(found.get(name) ?? []), ...cells]);
    }
  }
  return found;
}

const MERGED = /<((?:[\w.-]+:)?mergeCell)\s[^>]*?\bref="([^"]+)"[^>]*?(?:\/>|>\s*<\/\1>)/g;
const COUNT = /(<(?:[\w.-]+:)?mergeCells\b[^>]*?)\scount="\d+"/;

/** A heading spans the rows of the one beside it, unless something stands below it. `filled` are the column's own rows. */
export function withHeadsMerged(
  xml: string,
  { start, isFirst }: { readonly start: number; readonly isFirst?: boolean },
  filled: ReadonlySet<number>,
): string {
  const beside = isFirst ? start + 1 : start - 1;
  const merged = xml.replace(MERGED, (element, _name, cells: string) => {
    const { fromColumn = 0, toColumn = 0, fromRow = 0, toRow = 0 } = readRange(cells) ?? {};
    const isHead = fromColumn === beside && toColumn === beside && filled.has(fromRow);
    const isFree = [...filled].every((row) => row <= fromRow || row > toRow);
    if (!isHead || !isFree) return element;
    return element + element.replace(cells, `${cellName(start, fromRow)}:${cellName(start, toRow)}`);
  });
  return merged === xml ? xml : merged.replace(COUNT, "$1");
}

/** A title stands alone in its row, over all of its table, and so over a `column` that has come behind it. */
export function withTitleOver(xml: string, column: number): string {
  const [lengths, filled] = [new Map<number, number>(), new Set<number>()];
  scanSheet(xml, {
    cell: ({ row, isBlank, ...cell }) => {
      if (isBlank) return;
      lengths.set(row, (lengths.get(row) ?? 0) + 1);
      if (cell.column === column) filled.add(row);
    },
  });
  const isInTableBelow = (title: number) => {
    let row = title + 1;
    while (lengths.has(row) && !filled.has(row)) row += 1;
    return filled.has(row);
  };
  return xml.replace(MERGED, (element, _name, cells: string) => {
    const { fromColumn = 0, toColumn = 0, fromRow = 0, toRow = 0 } = readRange(cells) ?? {};
    const isBeside = fromColumn < toColumn && toColumn === column - 1;
    const isTitle = isBeside && lengths.get(fromRow) === 1 && isInTableBelow(toRow);
    return isTitle
      ? element.replace(cells, `${cellName(fromColumn, fromRow)}:${cellName(column, toRow)}`)
      : element;
  });
}

/** The nearest column before a new one whose formulas read the same cells from where they stand. */
export function columnOfItsKind(
  xml: string,
  { at, start }: { readonly at: number; readonly start: number },
  given: readonly Change[],
): number | undefined {
  const wanted = given.flatMap(({ row, value }) =>
    isFormula(value) ? [[row, value.slice(1)] as const] : [],
  );
  if (!wanted.length) return undefined;
  const rows = new Set(wanted.map(([row]) => row));
  const withFormula: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => cell.formula && (rows.has(cell.row) || isShared(cell)) && withFormula.push(cell),
  });
  const formulas = new SheetFormulas(withFormula);
  const isAlike = (column: number) =>
    wanted.every(([row, formula]) => {
      const own = formulas.textOf({ column, row });
      return own !== null && shiftedFormula(own, start - column, 0) === formula.trim();
    });
  for (let column = at - 1; column > 0; column -= 1) if (isAlike(column)) return column;
  return undefined;
}

/** Whether a new column there is the first after a table's names. */
export function isBesideNames(xml: string, at: number): boolean {
  let [before, after] = [false, false];
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.column === at - 1) before ||= isFigure(cell);
      else if (cell.column === at) after ||= isFigure(cell);
    },
  });
  return after && !before;
}

/**
 * What a new column has beside the given cells: the formats of its neighbour, and the formulas where those go on from
 * column to column. One that names its month in its own words does not, and a copy of it would count another month.
 */
export function columnContinued(
  xml: string,
  sheet: string,
  { at, isFirst }: Insertion,
  /** Null for a place that was left empty. */
  given: ReadonlyMap<number, Change["value"]>,
  /** The columns of all sheets. */
  entries: Entries,
) {
  const [model, further] = isFirst ? [at + 1, at + 2] : [at - 1, at - 2];
  const around = [...new Set([model, further, at + 1, at + 2])];
  const [beside, withFormula, merged]: [SheetCell[], SheetCell[], string[]] = [[], [], []];
  const filledRows = new Set<number>();
  scanSheet(xml, {
    cell: (cell) => {
      if (!cell.isBlank) filledRows.add(cell.row);
      if (cell.column === model) beside.push(cell);
      if (cell.formula && (around.includes(cell.column) || isShared(cell))) withFormula.push(cell);
    },
    other: (kind, element) => kind === "mergeCell" && merged.push(attributeOf(element, "ref") ?? ""),
  });
  const formulas = new SheetFormulas(withFormula);
  const hidden = merged.flatMap((range) => readRange(range) ?? []);
  const unlike: Record<string, string> = {};
  const goingOn = (row: number) =>
    shiftedFormula(formulas.textOf({ column: model, row }) ?? "", at - model, 0);
  const isOfAnother = (formula: string, row: number) => {
    const neighbours = around.flatMap((column) => {
      const text = formulas.textOf({ column, row });
      return text ? { line: column, formula: text } : [];
    });
    return readsAnotherEntry(formula, { sheet, line: at }, neighbours, entries, goingOn);
  };
  // Right behind the names, the next column tells what is worked out.
  const like = beside.some(isFigure) ? model : at + 1;
  /** What sums up other sheets and gets no formula, as where that would read somebody else's column there. */
  const unclear: Change[] = [];
  const continued = beside.flatMap(({ row }): Change[] => {
    const isHidden = hidden.some(
      ({ fromColumn, toColumn, fromRow, toRow }) =>
        fromColumn <= at && at <= toColumn && fromRow <= row && row <= toRow,
    );
    if ((given.get(row) ?? null) !== null || isHidden || !filledRows.has(row)) return [];
    const [last, before] = [model, further].map((column) => formulas.textOf({ column, row }));
    const next = last && before && continuedFormula([before, last], model - further, at - model, true);
    if (last && before && !next && !given.has(row)) unlike[cellName(model, row)] = `=${last}`;
    if (next && !isOfAnother(next, row)) return [{ column: at, row, value: `=${next}` }];
    const change = { column: at, row, value: null };
    // A client's number beside the names has no total.
    const isSummary = formulas.textOf({ column: like, row })?.includes("!");
    if (next || (given.has(row) && isSummary)) unclear.push(change);
    return [change];
  });
  const places = Object.keys(unlike);
  if (places.length)
    throw refusal(
      "FORMULAS_DIFFER",
      `The formulas beside the new column of ${sheet} differ by more than their place. Give its own in "insertColumn", written for where it will stand: column ${columnLetters(at)}, rows ${shortList(
        places.map((place) => place.replace(/\D/g, "")),
        MAX_LISTED,
      ).join(", ")}. Nothing was written.`,
      { beside: Object.fromEntries(Object.entries(unlike).slice(0, MAX_LISTED)) },
    );
  return { continued, unclear };
}

/**
 * The places of a new column that are still empty, and get their look from the one that it is like. Beyond an empty row
 * stands another table.
 */
export function placesLike(xml: string, column: number, like: number, given: readonly Change[]): Change[] {
  const [tables, merged]: [{ last: number; isMeant: boolean; rows: number[] }[], string[]] = [[], []];
  const meant = new Set(given.map(({ row }) => row));
  const taken = new Set(meant);
  let hasFigures = false;
  let [isFilled, hasLook] = [false, false];
  scanSheet(xml, {
    cell: (cell) => {
      isFilled ||= !cell.isBlank;
      if (cell.column === like) hasLook = attributeOf(cell, "s") !== undefined;
      if (cell.column !== column) return;
      taken.add(cell.row);
      hasFigures ||= isFigure(cell);
    },
    row: ({ row }) => {
      if (isFilled) {
        if (tables.at(-1)?.last !== row - 1) tables.push({ last: row, isMeant: false, rows: [] });
        const table = tables.at(-1) as (typeof tables)[number];
        table.last = row;
        table.isMeant ||= meant.has(row);
        if (hasLook) table.rows.push(row);
      }
      [isFilled, hasLook] = [false, false];
    },
    other: (kind, element) => kind === "mergeCell" && merged.push(attributeOf(element, "ref") ?? ""),
  });
  if (hasFigures) return [];
  for (const { fromColumn, toColumn, fromRow, toRow } of merged.flatMap((one) => readRange(one) ?? []))
    for (let row = fromRow; row <= toRow; row += 1)
      if (column >= fromColumn && column <= toColumn) taken.add(row);
  return tables
    .flatMap(({ isMeant, rows }) => (isMeant ? rows : []))
    .filter((row) => !taken.has(row))
    .map((row) => ({ column, row, value: null }));
}

/** Those whose figures go on from the ones on their left, as a further month's do. */
export function columnsGoingOnRight(xml: string, columns: readonly number[]): number[] {
  if (!columns.length) return [];
  const figures = new Map(
    columns.flatMap((column) => [column - 1, column]).map((one) => [one, new Set<number>()]),
  );
  const withFormula: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      const ofColumn = figures.get(cell.column);
      if (ofColumn && isFigure(cell)) ofColumn.add(cell.row);
      if (cell.formula && (ofColumn || isShared(cell))) withFormula.push(cell);
    },
  });
  const formulas = new SheetFormulas(withFormula);
  return columns.filter((column) => {
    const rows = [...(figures.get(column) ?? [])];
    const isContinued = (row: number) => {
      const before = formulas.textOf({ column: column - 1, row });
      const isThere = figures.get(column - 1)?.has(row);
      return isThere && (before && shiftedFormula(before, 1, 0)) === formulas.textOf({ column, row });
    };
    return rows.length > 0 && rows.every(isContinued);
  });
}

const MAX_LISTED = 20;

/** The formulas that show the column which was the latest one until now, by its place, by a name, or by its heading. */
export async function formulasOnColumnBeside(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  { sheet: changed, at, isFirst }: Insertion,
  /** Cells such as a summary's own column of that month. The new one stands beside them. */
  goingOn: ReadonlySet<string>,
): Promise<[place: string, formula: string][]> {
  const latest = isFirst ? at + 1 : at - 1;
  const areas = await namedAreas(workbook, parts);
  const table = await workbook.text(parts.get(changed) ?? "");
  const [heading, newHeading] = headingsOf(table, [latest, at], await textsInCommon(workbook));
  const isNaming = (text: string, sheet: string, place: number) => {
    const [own, after] = [place, place + 1].map((one) =>
      formulaAfter(text, sheet, { sheet: changed, isColumn: true, at: one, count: 1 }),
    );
    return own !== after;
  };
  const isOnLatest = (formula: string, sheet: string) => {
    const text = formula
      .replace(OF_ITS_ROW, "$1")
      .replace(NAMED, (name) => areas.get(name.toLowerCase()) ?? name);
    const quoted = (one = "") => one !== "" && text.toLowerCase().includes(`"${one}"`);
    if (quoted(heading) && !quoted(newHeading))
      return areasIn(text, sheet).some(
        (area) =>
          area.sheet === changed.toLowerCase() && area.fromColumn <= latest && latest <= area.toColumn,
      );
    if (!text.includes(columnLetters(latest))) return false;
    // A range over several columns takes the new one in.
    const single = text.replace(RANGES, (reference) => {
      const range = readRange(reference);
      return range?.fromColumn === range?.toColumn ? reference : "";
    });
    return isNaming(single, sheet, latest) && !isNaming(single, sheet, at);
  };
  const found: [string, string][] = [];
  for (const [sheet, part] of parts) {
    const withFormula: SheetCell[] = [];
    scanSheet(await workbook.text(part), { cell: (cell) => cell.formula && withFormula.push(cell) });
    const formulas = new SheetFormulas(withFormula);
    const cells = withFormula.flatMap((cell) => {
      const { column, row } = cell;
      const isBeside = sheet === changed && (column === at || column === latest);
      if (isBeside || goingOn.has(`${sheet}!${cellName(column, row)}`)) return [];
      const text = formulas.textOf(cell) ?? "";
      return isOnLatest(text, sheet) ? { column, row, text } : [];
    });
    for (const group of formulasByPlace(sheet, cells)) found.push(group);
  }
  return found;
}

/** Such as `Sales[[#This Row],[Nov]]`. */
const OF_ITS_ROW = /\[\[#[^\]]*\],\s*(\[[^[\]]*\])\]/g;
/** A name, or a column of a table. */
const NAMED = /[\p{L}_][\p{L}\p{N}_.]*(?:\[[^[\]]*\])?(?![\p{L}\p{N}_.!(])/gu;

/** The last text above the figures of each column, in small letters. */
function headingsOf(xml: string, columns: readonly number[], shared: readonly string[]): string[] {
  const headings = columns.map(() => "");
  const begun = new Set<number>();
  scanSheet(xml, {
    cell: (cell) => {
      const index = columns.indexOf(cell.column);
      if (index < 0 || cell.isBlank || begun.has(index)) return;
      if (isFigure(cell)) begun.add(index);
      else headings[index] = textOfCell(cell, xml, shared).toLowerCase();
    },
  });
  return headings;
}
