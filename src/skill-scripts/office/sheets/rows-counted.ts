/*
 * Formulas that take a row of another list by counting, as `INDEX(Staff!B2:B9,ROW()-1)`, `OFFSET(Staff!B1,ROW()-1,0)` and
 * `B2*Staff!B:B` do. They do not follow once the rows of one list have moved, and everybody below gets somebody else's rate.
 * Whether they do, only computing tells: what has merely moved, still without its new values, gives what it gave before.
 */
import type { Environment } from "../../base/index.ts";
import { OfficePackage } from "../office-package.ts";
import { isAlike, OF_THE_MOMENT, resultsInEach, type State, shownChange } from "./compared-results.ts";
import { argumentsIn, COUNTING, namedAreas } from "./counted-places.ts";
import { formulasByPlace, isShared, SheetFormulas } from "./formulas.ts";
import { readRange } from "./growing-ranges.ts";
import { isGone, lineAfter, type Removal, TOKENS } from "./moved-cells.ts";
import { rowsBeside } from "./rows-beside.ts";
import { cellName, type Insertion, type SheetCell, scanSheet, sheetParts } from "./sheet-text.ts";
import { areaReader } from "./unknown-results.ts";

export interface Place {
  readonly sheet: string;
  readonly column: number;
  readonly row: number;
}

type AreaReader = Awaited<ReturnType<typeof areaReader>>;

const OWN_ROW = /\b(?:ROWS?|CELL|ADDRESS|SEQUENCE)\(/i;
const OWN_COLUMN = /\b(?:COLUMNS?|CELL|ADDRESS|SEQUENCE)\(/i;
const TAKING = /\b(INDEX|OFFSET|INDIRECT|[VH]LOOKUP)\(/gi;
const MAY_COUNT = /:|\b(?:OFFSET|INDIRECT)\(/i;
const SIGN = /^[-+*/^&=<>@]$/;
const OF_TABLE = /^\[(?:[^[\]]|\[[^[\]]*\])*\]/;

/** Like ones below each other, of which a long column needs a few only. */
interface Group {
  readonly sheet: string;
  /** The other sheets that they read. */
  readonly others: readonly string[];
  /** Which row they take depends on where they stand. Others may count to the row that `MATCH` finds. */
  readonly isOfOwnRow: boolean;
  readonly cells: readonly Place[];
}
const CELLS_OF_GROUP = 20;
const MOST_SHOWN = 3;

/** `changed` are the sheets in which rows, or else columns, will move. */
export async function formulasThatCount(
  workbook: OfficePackage,
  changed: readonly { readonly sheet: string; readonly isColumn?: boolean }[],
  isAsked: (place: Place) => boolean = () => true,
): Promise<Group[]> {
  if (!changed.length) return [];
  const parts = await sheetParts(workbook);
  const areasIn = await areaReader(workbook, parts);
  const names = new Set(changed.map(({ sheet }) => sheet.toLowerCase()));
  const patterns = [true, false].flatMap((isColumn) =>
    changed.some((one) => Boolean(one.isColumn) === isColumn) ? (isColumn ? OWN_COLUMN : OWN_ROW) : [],
  );
  const isPlace = (text: string) => patterns.some((pattern) => pattern.test(text));
  const hasNames = [...(await namedAreas(workbook, parts)).keys()].some((name) => !name.startsWith("_xlnm."));
  const groups: Group[] = [];
  for (const [sheet, part] of parts) {
    const withFormula: SheetCell[] = [];
    // A long sheet has hundreds of thousands that read single cells.
    const mayCount = (cell: SheetCell) => hasNames || MAY_COUNT.test(cell.formula) || isShared(cell);
    scanSheet(await workbook.text(part), {
      cell: (cell) => cell.formula && mayCount(cell) && withFormula.push(cell),
    });
    const formulas = new SheetFormulas(withFormula);
    /** A long column has one kind. */
    const kinds = new Map<string, boolean>();
    const found = withFormula.flatMap(({ column, row }) => {
      const own = { sheet, column, row };
      const text = (isAsked(own) && formulas.textOf(own)) || "";
      const kind = text.replace(/\d+/g, "");
      const isOfKind =
        kinds.get(kind) ?? (isCounting(text, own, areasIn, isPlace) && !OF_THE_MOMENT.test(text));
      kinds.set(kind, isOfKind);
      if (!isOfKind) return [];
      const areas = areasIn(text, sheet);
      const isConcerned =
        !areas || names.has(sheet.toLowerCase()) || areas.some((one) => names.has(one.sheet));
      return isConcerned ? [{ column, row, text }] : [];
    });
    for (const [place, formula] of formulasByPlace(sheet, found)) {
      const areas = areasIn(formula.slice(1), sheet);
      const others = [...parts.keys()].filter((other) => {
        const name = other.toLowerCase();
        const isRead = areas?.some((one) => one.sheet === name) ?? formula.toLowerCase().includes(name);
        return isRead && other !== sheet;
      });
      const isOfOwnRow = isPlace(formula) || !/\b(?:OFFSET|INDIRECT)\(/i.test(formula);
      groups.push({ sheet, others, isOfOwnRow, cells: someOf(place.slice(sheet.length + 1), sheet) });
    }
  }
  return groups;
}

/** The first, the last, and others between them. */
export function someOf(place: string, sheet: string): Place[] {
  const {
    fromColumn: column = 0,
    fromRow = 0,
    toRow = 0,
  } = readRange(place.includes(":") ? place : `${place}:${place}`) ?? {};
  const step = Math.max(1, (toRow - fromRow) / (CELLS_OF_GROUP - 1));
  const count = Math.floor((toRow - fromRow) / step + 1e-6) + 1;
  return Array.from({ length: count }, (_, index) => ({
    ...{ sheet, column },
    row: Math.round(fromRow + index * step),
  }));
}

/** Those that find a name, or read the row above them in their own list, do not. */
function isCounting(
  formula: string,
  { sheet, row }: Place,
  areasIn: AreaReader,
  isPlace: (text: string) => boolean,
): boolean {
  const isElsewhere = (cells: string) =>
    areasIn(cells, sheet)?.some(
      ({ sheet: other, rows: [from, to] }) =>
        other !== sheet.toLowerCase() || (to > from && (row < from || row > to)),
    ) ?? true;
  const isCalled = [...formula.matchAll(TAKING)].some(({ 0: call, 1: name = "", index }) => {
    const given = argumentsIn(formula.slice(index + call.length));
    const kind = name.toUpperCase();
    // One without a sheet's name counts from where it stands.
    if (kind === "INDIRECT") return !isPlace(formula) || given[0]?.includes("!") === true;
    return (kind === "OFFSET" || isPlace(formula)) && isElsewhere(given[COUNTING[kind]?.cells ?? 0] ?? "");
  });
  return isCalled || (!/\bSUMPRODUCT\(/i.test(formula) && readsOwnRowOf(formula, isElsewhere));
}

/** Of a whole list, a formula that needs one value takes the one in its own row. */
const readsOwnRowOf = (formula: string, isElsewhere: (cells: string) => boolean): boolean =>
  [...formula.matchAll(TOKENS)].some(({ 0: token, 2: cells, index }) => {
    if (!/^['\p{L}_$]/u.test(token) || (cells && !cells.includes(":"))) return false;
    const rest = formula.slice(index + token.length);
    const column = cells ? "" : (OF_TABLE.exec(rest)?.[0] ?? "");
    if (/@|#This Row|#Headers|#Totals/i.test(column)) return false;
    const before = formula.slice(0, index).trimEnd().slice(-1);
    const after = rest.slice(column.length).trimStart().slice(0, 1);
    const isAlone = SIGN.test(before) || SIGN.test(after) || !(before || after);
    return isAlone && after !== "(" && isElsewhere(token);
  });

/** Null for what is gone. */
type PlaceFinder = (place: Place) => Place | null;

/** Once rows or columns were put in or taken out, one after the other. */
export const placesAfter =
  (changes: readonly (Insertion | Removal)[]): PlaceFinder =>
  ({ sheet, ...place }) => {
    for (const change of changes) {
      const line = change.isColumn ? "column" : "row";
      if (change.sheet !== sheet) continue;
      if ("gone" in change && isGone(change, place[line])) return null;
      place[line] = lineAfter(change, place[line]);
    }
    return { sheet, ...place };
  };

interface Moved {
  /** The workbook before anything has moved. */
  readonly content: Uint8Array;
  readonly placeAfter: PlaceFinder;
}

/** `workbook` has no new values yet. */
export async function rowsTakenFromOthers(
  groups: readonly Group[],
  { content, placeAfter }: Moved,
  workbook: OfficePackage,
  env: Environment,
): Promise<[place: string, change: string][]> {
  const moves = groups.map(({ cells }) =>
    cells.flatMap((from) => {
      const to = placeAfter(from);
      return to ? [{ from, to }] : [];
    }),
  );
  if (!moves.some(({ length }) => length)) return [];
  const changes = await changedResults(moves, { content, placeAfter }, workbook, env);
  if (changes && !changes.some(Boolean)) return [];
  const besideBefore = await rowsBeside(await OfficePackage.open(content, "copy"));
  const besideNow = await rowsBeside(workbook);
  const found: [string, string][] = [];
  for (const [index, { sheet, others, isOfOwnRow }] of groups.entries()) {
    const distances = others.map((other) =>
      [besideBefore, besideNow].map((beside) => beside.distances(sheet, other)),
    );
    // The other list has got the same rows as this one before, and now they stand beside each other again. So do totals.
    const isMended = distances.some(([was = 0, is = 0]) => is < was && is <= 2);
    const isParted = isOfOwnRow && distances.some(([was = 0, is = 0]) => is > was);
    const told = changes ? changes[index] : isParted && OTHERS_BESIDE;
    // All count, also the ones above the change and those that are filled into new rows between them.
    const rows = (moves[index] ?? []).map(({ to }) => to).sort((one, other) => one.row - other.row);
    const [first, last] = [rows[0], rows.at(-1)];
    if (!told || isMended || !first || !last) continue;
    const place = [...new Set([nameOf(first), nameOf(last)])].join(":");
    found.push([`${sheet}!${place}`, `=${await formulaAt(workbook, first)}: ${told}`]);
  }
  return found;
}

const OTHERS_BESIDE = "other names stand beside these rows now";
/** Of all sheets together. It takes about two seconds to compute so many twice. */
const MOST_CHARS = 4_000_000;

export async function isQuicklyComputed(workbook: OfficePackage): Promise<boolean> {
  let size = 0;
  for (const part of (await sheetParts(workbook)).values()) size += (await workbook.text(part)).length;
  return size <= MOST_CHARS;
}

type Moves = readonly (readonly { readonly from: Place; readonly to: Place }[])[];

/** For each group, some that differ. Null without LibreOffice, and for a large workbook, which would take it too long. */
async function changedResults(
  moves: Moves,
  { content, placeAfter }: Moved,
  workbook: OfficePackage,
  env: Environment,
): Promise<string[] | null> {
  if (!(await isQuicklyComputed(workbook))) return null;
  const [before, after] = [new Map<string, Set<string>>(), new Map<string, Set<string>>()];
  const add = (asked: typeof before, { sheet, column, row }: Place) =>
    asked.set(sheet, (asked.get(sheet) ?? new Set<string>()).add(cellName(column, row)));
  for (const { from, to } of moves.flat()) {
    add(before, from);
    add(after, to);
  }
  const isEmptied: State["isEmptied"] = (sheet, { column, row }) => !placeAfter({ sheet, column, row });
  const moved = await workbook.save({ isPacked: false });
  const states = [
    { content, asked: before, isEmptied },
    { content: moved, asked: after },
  ] as const;
  const [former, present] = (await resultsInEach(states, env)) ?? [];
  if (!former || !present) return null;
  return moves.map((ofGroup) =>
    ofGroup
      .flatMap(({ from, to }) => {
        const [was, is] = [former(from.sheet, nameOf(from)), present(to.sheet, nameOf(to))];
        const isSame = was === undefined || is === undefined || isAlike(was, is);
        return isSame ? [] : `${nameOf(to)} ${shownChange(was, is)}`;
      })
      .slice(0, MOST_SHOWN)
      .join(", "),
  );
}

const nameOf = ({ column, row }: Place) => cellName(column, row);

async function formulaAt(workbook: OfficePackage, { sheet, ...place }: Place): Promise<string> {
  const withFormula: SheetCell[] = [];
  const part = (await sheetParts(workbook)).get(sheet) ?? "";
  scanSheet(await workbook.text(part), { cell: (cell) => cell.formula && withFormula.push(cell) });
  return new SheetFormulas(withFormula).textOf(place) ?? "";
}

/** Those among formulas that were filled into new rows that take somebody else's row of the other list, or nobody's. */
export async function newRowsCounted(workbook: OfficePackage, filled: readonly string[]): Promise<string[]> {
  const places = filled.flatMap((name) => {
    const at = name.lastIndexOf("!");
    return someOf(name.slice(at + 1), name.slice(0, at));
  });
  const names = new Set(places.map((place) => `${place.sheet}!${nameOf(place)}`));
  const isFilled = (place: Place) => names.has(`${place.sheet}!${nameOf(place)}`);
  const groups = await formulasThatCount(workbook, places, isFilled);
  if (!groups.length) return [];
  const { isParted } = await rowsBeside(workbook);
  return groups.flatMap(({ sheet, others, isOfOwnRow, cells }) =>
    cells.flatMap((cell) =>
      isOfOwnRow && others.some((other) => isParted(sheet, cell.row, other))
        ? `${sheet}!${nameOf(cell)}`
        : [],
    ),
  );
}
