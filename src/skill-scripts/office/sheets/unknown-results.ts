/* What reads a cell that LibreOffice cannot compute has no right result there either, and `IFERROR` hides it. */
import { decodeXml } from "../../../shared/xml-text/index.ts";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { SheetFormulas } from "./formulas.ts";
import { readRange, sheetsOfTables } from "./growing-ranges.ts";
import { TOKENS } from "./moved-cells.ts";
import { attributeOf, cellName, columnNumber, type SheetCell } from "./sheet-text.ts";

type Span = readonly [first: number, last: number];
/** Null for a formula whose cells cannot be told from its text. */
type Areas = readonly { readonly sheet: string; readonly columns: Span; readonly rows: Span }[] | null;

/** They read cells that the formula does not name. */
const READS_ELSEWHERE = /^(?:INDIRECT|OFFSET)$/i;
const ERROR = /#[A-Z/0]+[!?]?/g;
const ALL: Span = [1, Number.POSITIVE_INFINITY];

/** Answers the places of these formulas, as in "Sales!B4", whose result is unknown with that of the given ones. */
export async function unknownResults(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  sheets: ReadonlyMap<string, readonly SheetCell[]>,
  given: ReadonlySet<string>,
): Promise<ReadonlySet<string>> {
  const areasIn = await areaReader(workbook, parts);
  const unknown = new Set<string>();
  /** Their rows by sheet and column. */
  const columns = new Map<string, Map<number, Set<number>>>();
  const add = (sheet: string, cell: SheetCell) => {
    unknown.add(`${sheet}!${cellName(cell.column, cell.row)}`);
    const ofSheet = columns.get(sheet.toLowerCase()) ?? new Map<number, Set<number>>();
    columns.set(sheet.toLowerCase(), ofSheet);
    const { fromColumn, toColumn, fromRow, toRow } = cellsFilledBy(cell);
    for (let column = fromColumn; column <= toColumn; column += 1) {
      const rows = ofSheet.get(column) ?? new Set();
      ofSheet.set(column, rows);
      for (let row = fromRow; row <= toRow; row += 1) rows.add(row);
    }
  };
  const isIn = (rows: ReadonlySet<number>, [first, last]: Span) => {
    if (last - first < rows.size) {
      for (let row = first; row <= last; row += 1) if (rows.has(row)) return true;
    } else for (const row of rows) if (first <= row && row <= last) return true;
    return false;
  };
  const isUnknown = (areas: Areas) =>
    !areas ||
    areas.some(({ sheet, columns: [from, to], rows }) =>
      [...(columns.get(sheet) ?? [])].some(
        ([column, unknownRows]) => from <= column && column <= to && isIn(unknownRows, rows),
      ),
    );

  let open: { sheet: string; cell: SheetCell; areas: Areas }[] = [];
  for (const [sheet, cells] of sheets) {
    const formulas = new SheetFormulas(cells);
    for (const cell of cells)
      if (given.has(`${sheet}!${cellName(cell.column, cell.row)}`)) add(sheet, cell);
      else {
        const text = formulas.textOf(cell) ?? decodeXml(cell.formula.replace(/<[^>]*>/g, ""));
        open.push({ sheet, cell, areas: areasIn(text, sheet) });
      }
  }
  // In turns from above and from below, since a balance may build on thousands of rows before it.
  for (let before = -1; before !== open.length; open.reverse()) {
    before = open.length;
    open = open.filter(({ sheet, cell, areas }) => {
      const isLeft = isUnknown(areas);
      if (isLeft) add(sheet, cell);
      return !isLeft;
    });
  }
  return unknown;
}

/** One formula may fill several. */
function cellsFilledBy({ column, row, formula }: SheetCell) {
  const head = /^<[^>]*/.exec(formula)?.[0] ?? "";
  const isArray = attributeOf({ head }, "t") === "array";
  return (
    (isArray && readRange(attributeOf({ head }, "ref") ?? "")) || {
      ...{ fromColumn: column, toColumn: column, fromRow: row, toRow: row },
    }
  );
}

export async function areaReader(workbook: OfficePackage, parts: ReadonlyMap<string, string>) {
  const sheets = new Set([...parts.keys()].map((sheet) => sheet.toLowerCase()));
  const names = new Map<string, string>();
  for (const name of elementsIn(await workbook.part("xl/workbook.xml"), "definedName")) {
    const key = (name.getAttribute("name") ?? "").toLowerCase();
    // A name may mean something else on each sheet.
    names.set(key, [names.get(key), name.textContent].filter(Boolean).join());
  }
  for (const [part, sheet] of await sheetsOfTables(workbook, parts)) {
    if (!part.startsWith("xl/tables/")) continue;
    const [table] = elementsIn(await workbook.part(part), "table");
    const cells = `'${sheet.replaceAll("'", "''")}'!${table?.getAttribute("ref")}`;
    names.set((table?.getAttribute("displayName") ?? "").toLowerCase(), cells);
  }
  const areasIn = (formula: string, own: string, within: readonly string[] = []): Areas => {
    const text = formula.replace(ERROR, "0");
    const areas: NonNullable<Areas>[number][] = [];
    for (const { 0: token, 1: written, 2: cells, index } of text.matchAll(TOKENS)) {
      if (cells) {
        const sheet = (written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'") ?? own).toLowerCase();
        if (!sheets.has(sheet)) return null;
        const ends = cells.replaceAll("$", "").split(":");
        const span = (pattern: RegExp, numberOf: (text: string) => number): Span => {
          const numbers = ends.flatMap((end) => pattern.exec(end) ?? []).map(numberOf);
          return numbers.length ? [Math.min(...numbers), Math.max(...numbers)] : ALL;
        };
        areas.push({ sheet, columns: span(/[a-z]+/i, columnNumber), rows: span(/\d+/, Number) });
        continue;
      }
      // The first of several sheets.
      if (READS_ELSEWHERE.test(token) || text[index + token.length] === ":") return null;
      // A name that nobody has given is an error, whatever the cells hold.
      const meant = names.get(token.toLowerCase());
      if (meant === undefined || within.includes(token)) continue;
      const ofName = areasIn(meant, own, [...within, token]);
      if (!ofName) return null;
      areas.push(...ofName);
    }
    return areas;
  };
  return areasIn;
}
