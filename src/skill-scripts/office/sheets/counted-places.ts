/* Formulas that find a cell by counting, or by a place in a text. Neither follows when lines before that cell come or go. */
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { formulasByPlace, isShared, SheetFormulas } from "./formulas.ts";
import { readRange, sheetsOfTables } from "./growing-ranges.ts";
import { cellName, columnNumber, type Insertion, type SheetCell, scanSheet } from "./sheet-text.ts";

/** Which arguments are the cells, the row and column that are counted in them, and the height and width of the result. */
interface Counting {
  readonly cells: number;
  /** The number of the first row or column. */
  readonly first: 0 | 1;
  readonly row?: number;
  readonly column?: number;
  readonly height?: number;
  readonly width?: number;
}

export const COUNTING: Readonly<Record<string, Counting>> = {
  VLOOKUP: { cells: 1, first: 1, column: 2 },
  HLOOKUP: { cells: 1, first: 1, row: 2 },
  INDEX: { cells: 0, first: 1, row: 1, column: 2 },
  OFFSET: { cells: 0, first: 0, row: 1, column: 2, height: 3, width: 4 },
};
const CALL = /\b([VH]LOOKUP|INDEX|OFFSET|INDIRECT)\(/i;
const CELLS = /^(?:(.*)!)?\$?([a-z]{1,3})?\$?(\d+)?(?::\$?([a-z]{1,3})?\$?(\d+)?)?$/i;

/** By their names in small letters. */
type Areas = ReadonlyMap<string, string>;

/**
 * Those that read another cell since. What stands in the new lines was written for them. Where lines were taken out, none
 * is left: their `count` is 0.
 */
export async function formulasReadingElsewhere(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  insertions: readonly Insertion[],
): Promise<[place: string, formula: string][]> {
  if (!insertions.length) return [];
  const areas = await namedAreas(workbook, parts);
  const found: [string, string][] = [];
  for (const [sheet, part] of parts)
    for (const one of formulasIn(await workbook.text(part), sheet, insertions, areas)) found.push(one);
  return found;
}

/** Also of the columns of tables, as `sales[fee]`. */
export async function namedAreas(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
): Promise<Areas> {
  const areas = new Map<string, string>();
  for (const name of elementsIn(await workbook.part("xl/workbook.xml"), "definedName"))
    areas.set(name.getAttribute("name")?.toLowerCase() ?? "", name.textContent ?? "");
  for (const [part, sheet] of await sheetsOfTables(workbook, parts)) {
    const [table] = part.startsWith("xl/tables/") ? elementsIn(await workbook.part(part), "table") : [];
    const range = readRange(table?.getAttribute("ref") ?? "");
    if (!table || !range) continue;
    const { fromColumn, toColumn, fromRow, toRow } = range;
    // Its name means the rows below its header.
    const first = fromRow + Number(table.getAttribute("headerRowCount") ?? 1);
    const name = table.getAttribute("displayName")?.toLowerCase() ?? "";
    const cells = (from: number, to: number) =>
      `'${sheet.replaceAll("'", "''")}'!${cellName(from, first)}:${cellName(to, toRow)}`;
    areas.set(name, cells(fromColumn, toColumn));
    for (const [index, one] of elementsIn(table, "tableColumn").entries())
      areas.set(
        `${name}[${one.getAttribute("name")?.toLowerCase()}]`,
        cells(fromColumn + index, fromColumn + index),
      );
  }
  return areas;
}

function formulasIn(
  xml: string,
  sheet: string,
  insertions: readonly Insertion[],
  areas: Areas,
): [place: string, formula: string][] {
  if (!CALL.test(xml)) return [];
  const withFormula: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => (CALL.test(cell.formula) || isShared(cell)) && withFormula.push(cell),
  });
  const formulas = new SheetFormulas(withFormula);
  const isNew = ({ column, row }: SheetCell) =>
    insertions.some(({ sheet: changed, isColumn, at, count }) => {
      const line = isColumn ? column : row;
      return changed === sheet && line >= at && line < at + count;
    });
  const found = withFormula.flatMap((cell) => {
    const text = (!isNew(cell) && formulas.textOf(cell)) || "";
    return isReadingElsewhere(text, { ...cell, sheet }, insertions, areas)
      ? [{ column: cell.column, row: cell.row, text }]
      : [];
  });
  return formulasByPlace(sheet, found);
}

/** Where the formula stands. */
interface Own {
  readonly sheet: string;
  readonly column: number;
  readonly row: number;
}

const isReadingElsewhere = (
  formula: string,
  own: Own,
  insertions: readonly Insertion[],
  areas: Areas,
): boolean =>
  [...formula.matchAll(new RegExp(CALL, "gi"))].some(({ 0: call, 1: name = "", index }) => {
    const given = argumentsIn(formula.slice(index + call.length));
    const counting = COUNTING[name.toUpperCase()];
    if (counting) return isCountingPast(given, counting, own, insertions, areas);
    const texts = given[0]?.match(/"[^"]*"/g) ?? [];
    return texts.some((text) =>
      insertions.some((insertion) => isPlaceBehind(text.slice(1, -1), own.sheet, insertion)),
    );
  });

function isCountingPast(
  given: readonly string[],
  counting: Counting,
  own: Own,
  insertions: readonly Insertion[],
  areas: Areas,
): boolean {
  const cells = given[counting.cells] ?? "";
  const [, sheet = own.sheet, left, top, , bottom] =
    CELLS.exec(areas.get(cells.toLowerCase()) ?? cells) ?? [];
  if (!(left || top)) return false;
  const number = (place = -1) => (/^-?\d+$/.test(given[place] ?? "") ? Number(given[place]) : null);
  // Within one row, `INDEX` counts the columns.
  const isAlong = counting === COUNTING.INDEX && given.length < 3 && top !== undefined && top === bottom;
  const { row, column, height, width } = isAlong ? { column: counting.row } : (counting as Partial<Counting>);
  return insertions.some((insertion) => {
    const { isColumn, at, count } = insertion;
    const counted = number(isColumn ? column : row);
    // `INDEX` takes 0 for all of them.
    if (counted === null || (counting.first && counted < 1) || !isSheet(sheet, insertion)) return false;
    const start = isColumn ? columnNumber(left?.toUpperCase() ?? "A") : Number(top ?? 1);
    // Counted from where it stands, the row above means the new one too, as in `SUM(B2:OFFSET(B9,-1,0))`.
    const ownLine = isColumn ? own.column : own.row;
    if (!counting.first && own.sheet === insertion.sheet && ownLine === start) return false;
    const startBefore = start > at ? start - count : start;
    // Cells that begin with new lines have taken them in. Those that begin where some went have only moved.
    const isBehind = count ? start > at : start >= at;
    const from = counted - counting.first;
    const to = from + (number(isColumn ? width : height) ?? 1) - 1;
    return [from, to].some((distance) => startBefore + distance >= at !== isBehind);
  });
}

/** Of a text such as `Sales!H5`, or a piece of one. */
function isPlaceBehind(text: string, own: string, { isColumn, at, sheet }: Insertion): boolean {
  const [, named = own, left, top, right, bottom] = CELLS.exec(text) ?? [];
  const lines = isColumn
    ? [left, right].map((letters) => columnNumber(letters?.toUpperCase() ?? ""))
    : [top, bottom].map(Number);
  // The name may stand in a cell, and is that of another sheet then.
  const isOther = /^'?$/.test(named) && own !== sheet;
  return (isOther || isSheet(named, { sheet })) && lines.some((line) => line >= at);
}

const isSheet = (written: string, { sheet }: Pick<Insertion, "sheet">): boolean =>
  written.replace(/^'|'$/g, "").replaceAll("''", "'").toLowerCase() === sheet.toLowerCase();

/** Up to the bracket that ends the call. */
export function argumentsIn(text: string): string[] {
  const found = [""];
  let depth = 0;
  for (const [token] of text.matchAll(/"[^"]*"|'[^']*'|./gs)) {
    if (/^[)}\]]$/.test(token) && depth-- === 0) break;
    if (/^[({[]$/.test(token)) depth += 1;
    if (token === "," && depth === 0) found.push("");
    else found[found.length - 1] += token;
  }
  return found.map((one) => one.trim());
}
