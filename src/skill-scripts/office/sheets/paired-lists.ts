/*
 * Formulas that take two lists together row by row, as `SUMPRODUCT((Depots!B2:B9="North")*Costs!C2:C9)` does. Once the rows
 * of one have moved and those of the other have not, each cost is counted for another depot, and no error shows it.
 */
import { decodeXml } from "../../../shared/xml-text/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { COUNTING, namedAreas } from "./counted-places.ts";
import { formulasByPlace, SheetFormulas } from "./formulas.ts";
import { type Area, areasIn, TOKENS } from "./moved-cells.ts";
import { type Insertion, type SheetCell, scanSheet } from "./sheet-text.ts";

/** What a part of a formula gives. */
interface Reading {
  /** It has a value for each row of these. */
  readonly along: readonly Area[];
  /** It is the place of a row in these, as `MATCH` gives it. */
  readonly placesIn: readonly Area[];
  /** As written, without spaces. */
  readonly text: string;
}

type Pair = readonly [one: Area, other: Area];

/** By their names in small letters. */
type Names = ReadonlyMap<string, string>;

/** They read each of their lists by itself, and give one value. */
const EACH_BY_ITSELF =
  /^(?:SUM(?:SQ)?|PRODUCT|COUNT(?:A|BLANK)?|AVERAGEA?|AVEDEV|DEVSQ|(?:MIN|MAX)A?|MEDIAN|MODE.*|STDEV.*|VAR.*|(?:GEO|HAR|TRIM)MEAN|SKEW.*|KURT|LARGE|SMALL|PERCENT.*|QUARTILE.*|RANK.*|SUBTOTAL|AGGREGATE|AND|X?OR|ROWS|COLUMNS|CONCAT|TEXTJOIN|NPV|M?IRR|FREQUENCY|TRANSPOSE|MMULT|UNIQUE|[VH]STACK|TO(?:COL|ROW))$/;
/** They give one value too. */
const ALL_TOGETHER =
  /^(?:SUMPRODUCT|SUMX.*|CORREL|PEARSON|COVAR.*|SLOPE|INTERCEPT|RSQ|STEYX|FORECAST.*|XNPV|XIRR)$/;
const CONDITIONAL = /^(?:SUM|AVERAGE|COUNT|MAX|MIN)IFS?$/;
const CHOOSING = /^(?:IF|IFS|IFERROR|IFNA|CHOOSE|SWITCH)$/;
const PIECES = new RegExp(`${TOKENS.source}|\\S`, "giu");

const NOTHING: Reading = { along: [], placesIn: [], text: "" };

/** Of rows, or else of columns. */
function pairsIn(formula: string, own: string, names: Names, isColumn: boolean): Pair[] {
  const pieces = [...formula.matchAll(PIECES)];
  const pairs: Pair[] = [];
  let at = 0;
  const isList = (area: Area) => (isColumn ? area.toColumn > area.fromColumn : area.toRow > area.fromRow);
  const listsIn = (cells: string) => areasIn(cells, own).filter(isList);
  const pair = (some: readonly Area[], others: readonly Area[]) => {
    for (const one of some) for (const other of others) pairs.push([one, other]);
  };
  const united = (parts: readonly Reading[]): Reading => ({
    along: parts.flatMap(({ along }) => along),
    placesIn: parts.flatMap(({ placesIn }) => placesIn),
    text: parts.map(({ text }) => text).join(""),
  });
  const together = (parts: readonly Reading[]): Reading => {
    for (const [index, { along }] of parts.entries()) pair(united(parts.slice(0, index)).along, along);
    return united(parts);
  };
  const oneValue = (parts: readonly Reading[]): Reading => ({ ...united(parts), along: [] });

  const called = (name: string, given: readonly Reading[]): Reading => {
    const [first = NOTHING, second = NOTHING, third = NOTHING] = given;
    const counting = COUNTING[name];
    if (counting) {
      const cells = given[counting.cells] ?? NOTHING;
      const isAlong = isColumn && name === "INDEX" && given.length < 3;
      const place = given[(isColumn && !isAlong ? counting.column : counting.row) ?? -1];
      pair(cells.along, place?.placesIn ?? []);
      const isWhole = name === "INDEX" && /^0?$/.test(place?.text ?? "");
      return { ...united(given.filter((one) => one !== cells)), along: isWhole ? cells.along : [] };
    }
    if (name === "ROW" || name === "COLUMN") return { ...first, placesIn: first.along };
    if (/^X?MATCH$/.test(name)) return { ...first, placesIn: second.along };
    if (/^X?LOOKUP$/.test(name)) {
      pair(second.along, third.along);
      return first;
    }
    if (CONDITIONAL.test(name)) {
      const isSumFirst = /^(?!COUNT).*IFS$/.test(name);
      const isCondition = (index: number) => index % 2 === (isSumFirst ? 0 : 1) && index > 0;
      together(given.filter((_, index) => !isCondition(index)));
      return together(given.filter((_, index) => isCondition(index)));
    }
    if (EACH_BY_ITSELF.test(name)) return oneValue(given);
    if (ALL_TOGETHER.test(name)) return oneValue([together(given)]);
    // Either list is read then, not one with the other.
    return CHOOSING.test(name) && !first.along.length ? united(given) : together(given);
  };
  /** Up to the comma or bracket that ends it. */
  const expression = (): Reading => {
    const parts: Reading[] = [];
    for (let piece = pieces[at]; piece && !/^[,;)}]$/.test(piece[0]); piece = pieces[at]) {
      const [text, , cells] = piece;
      at += 1;
      const next = pieces[at]?.[0] ?? "";
      if (cells) parts.push({ along: listsIn(text), placesIn: [], text });
      else if (/^[({]$/.test(text)) parts.push(united(listed()));
      else if (next === "(" && /^[\p{L}_]/u.test(text)) {
        at += 1;
        parts.push(called(text.toUpperCase().replace(/^(?:_XLFN\.|_XLWS\.)+/, ""), listed()));
      } else if (next.startsWith("[") && /^[\p{L}_]/u.test(text)) {
        at += 1;
        parts.push({ along: listsIn(columnOfTable(text, next, names)), placesIn: [], text });
      } else parts.push({ along: listsIn(names.get(text.toLowerCase()) ?? ""), placesIn: [], text });
    }
    return together(parts);
  };
  const listed = (): Reading[] => {
    const given = [expression()];
    while (/^[,;]$/.test(pieces[at]?.[0] ?? "")) {
      at += 1;
      given.push(expression());
    }
    at += 1;
    return given;
  };
  expression();
  return pairs;
}

/** Without a list for `Sales[@Fee]`, which is one cell. */
function columnOfTable(table: string, written: string, names: Names): string {
  if (/@|#This Row|#Headers|#Totals/i.test(written)) return "";
  const column = /\[([^[\]#]+)\]+$/.exec(written)?.[1] ?? "";
  const name = table.toLowerCase();
  return names.get(`${name}[${column.replace(/'(.)/g, "$1").toLowerCase()}]`) ?? names.get(name) ?? "";
}

/** Whether the rows, or columns, of two lists no longer stand beside each other as they did. */
type IsParted = (one: Area, other: Area) => boolean;

type Span = readonly [from: number, to: number];

const spanOf = (area: Area, isColumn = false): Span =>
  isColumn ? [area.fromColumn, area.toColumn] : [area.fromRow, area.toRow];

const isCrossing = ([from, to]: Span, [otherFrom, otherTo]: Span) => from <= otherTo && otherFrom <= to;

/** What stands in the same lines of a sheet belongs together there, also where one begins further up. */
const isBeside = (one: Area, other: Area, isColumn = false) =>
  one.sheet === other.sheet && isCrossing(spanOf(one, isColumn), spanOf(other, isColumn));

/** Rows that were sorted, with their new places. */
export interface SortedRows extends Area {
  readonly newRows: ReadonlyMap<number, number>;
}

export function partedBySorting(sorted: readonly SortedRows[]): IsParted {
  const orders = sorted.map(({ fromRow, newRows }) =>
    [...newRows]
      .filter(([row, place]) => row !== place)
      .sort(([one], [other]) => one - other)
      .map(([row, place]) => `${row - fromRow}>${place - fromRow}`)
      .join(),
  );
  // A long list's is a long text, which many formulas would ask for.
  const numbers = orders.map((order) => order && orders.indexOf(order) + 1);
  const orderOf = (area: Area, first: number) =>
    sorted
      .flatMap((rows, index) => {
        const isIn = isBeside(area, rows) && isBeside(area, rows, true);
        return isIn && numbers[index] ? `${rows.fromRow - first}: ${numbers[index]}` : [];
      })
      .join();
  return (one, other) =>
    isBeside(one, other)
      ? orderOf(one, 0) !== orderOf(other, 0)
      : orderOf(one, one.fromRow) !== orderOf(other, other.fromRow);
}

/** Where lines were taken out, none is left: their `count` is 0. */
function partedByLines(changed: readonly Insertion[], isColumn: boolean): IsParted {
  const placesOf = (area: Area) => {
    const [from, to] = spanOf(area, isColumn);
    return changed
      .flatMap(({ sheet, at, count }) => {
        const isIn = count ? at <= to && at + count > from : at >= from && at <= to + 1;
        return sheet.toLowerCase() === area.sheet && isIn ? `${at - from}+${count}` : [];
      })
      .join();
  };
  const isWhole = (to: number) => to === (isColumn ? LAST_COLUMN : Number.POSITIVE_INFINITY);
  return (one, other) => {
    const [places, others] = [placesOf(one), placesOf(other)];
    if (places === others || isBeside(one, other, isColumn)) return false;
    const [[from, to], [otherFrom, otherTo]] = [spanOf(one, isColumn), spanOf(other, isColumn)];
    // What was put into one list before has now come into the other.
    const isEven = to - from === otherTo - otherFrom && !isWhole(to);
    return !isEven || (places !== "" && others !== "");
  };
}
const LAST_COLUMN = 16384;

/** Answers those formulas for rows and columns that were put in, or taken out. */
export async function formulasPartedByLines(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  changed: readonly Insertion[],
): Promise<[place: string, formula: string][]> {
  const found: [string, string][] = [];
  for (const isColumn of [false, true]) {
    const lines = changed.filter((one) => Boolean(one.isColumn) === isColumn);
    if (!lines.length) continue;
    const isParted = partedByLines(lines, isColumn);
    for (const one of await formulasOnPartedLists(workbook, parts, isParted, isColumn)) found.push(one);
  }
  return found;
}

/** Answers the formulas with lists that a change has parted. */
export async function formulasOnPartedLists(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  isParted: IsParted,
  isColumn = false,
): Promise<[place: string, formula: string][]> {
  const names = await namedAreas(workbook, parts);
  const hasNames = [...names.keys()].some((name) => !name.startsWith("_xlnm."));
  // A long sheet has hundreds of thousands of formulas with one list at most.
  const mayPair = (text: string) => hasNames || /:.*:/s.test(text);
  const found: [string, string][] = [];
  for (const [sheet, part] of parts) {
    const withFormula: SheetCell[] = [];
    scanSheet(await workbook.text(part), { cell: (cell) => cell.formula && withFormula.push(cell) });
    const formulas = new SheetFormulas(withFormula);
    const ofSheet = withFormula.flatMap((cell) => {
      const text = formulas.textOf(cell) ?? decodeXml(cell.formula.replace(/<[^>]*>/g, ""));
      const pairs = mayPair(text) ? pairsIn(text, sheet.toLowerCase(), names, isColumn) : [];
      return pairs.some(([one, other]) => isParted(one, other)) ? [{ ...cell, text }] : [];
    });
    for (const one of formulasByPlace(sheet, ofSheet)) found.push(one);
  }
  return found;
}
