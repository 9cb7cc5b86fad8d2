/*
 * Whoever knows a workbook by its rows and columns names another cell once somebody has put one in. So what it holds is held
 * against what it held when the model was last shown it.
 */

import {
  haveCellInCommon,
  type SheetArea,
  type Span,
  type UnseenWorkbook,
} from "../../shared/engine-plugins/index.ts";
import { cellName, columnLetters } from "../../shared/sheet-cells/index.ts";
import { firstNames } from "../../shared/values/index.ts";
import { FORMULA, sheetsOf } from "../file-lines.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { type Lines, placesChanged, type Run, runsBetween } from "./moved-lines.ts";

/** Those that `set_cells` takes. */
const WORKBOOK = /\.xls[xm]$/i;
const MAX_RUNS = 5;
const MAX_AREAS = 200;
export const MAY_HAVE_MOVED: UnseenWorkbook = { moved: "rows and columns may have moved", areas: null };
const ALL_ROWS: Span = [1, 1_048_576];
const ALL_COLUMNS: Span = [1, 16_384];
const DAY_MS = 86_400_000;

/** By both digests, since each request to the model asks anew. */
const compared = new RecentlyUsed<{ changes?: Promise<UnseenWorkbook> }>(64, () => ({}));

/** Null for what is no workbook. `was` and `is` are the digests of what it held and holds. */
export async function changesOfWorkbook(
  file: string,
  was: string,
  is: string,
): Promise<UnseenWorkbook | null> {
  if (!WORKBOOK.test(file)) return null;
  const known = compared.use(`${was} ${is}`);
  known.changes ??= compare(was, is);
  return await known.changes;
}

async function compare(was: string, is: string): Promise<UnseenWorkbook> {
  const [before, now] = await Promise.all([was, is].map(sheetsOf));
  if (!before || !now) return MAY_HAVE_MOVED;
  const [moved, areas]: [string[], SheetArea[]] = [[], []];
  for (const [sheet, rows] of now) {
    // Under a new name the model has never seen it.
    const earlier = before.get(sheet);
    if (!earlier) continue;
    const [earlierColumns, columns] = [turned(earlier), turned(rows)];
    const runs = runsBetween(earlier, rows);
    const runsAcross = runsBetween(earlierColumns, columns);
    moved.push(
      ...describe(sheet, runs, "row", String),
      ...describe(sheet, runsAcross, "column", columnLetters),
      ...newEnd(sheet, lastOf(earlier), lastOf(rows), runs.at(-1)?.by),
    );
    const others = [
      ...placesChanged(runs, ALL_ROWS[1]).map((span) => ({ sheet, rows: span, columns: ALL_COLUMNS })),
      ...placesChanged(runsAcross, ALL_COLUMNS[1]).map((span) => ({ sheet, rows: ALL_ROWS, columns: span })),
    ];
    const hasStayed = (cell: SheetArea) => !others.some((area) => haveCellInCommon(area, cell));
    for (const area of [...others, ...cellsChanged(sheet, earlierColumns, columns, hasStayed)])
      areas.push(area);
  }
  return { moved: moved.join(", and "), areas: areas.length > MAX_AREAS ? null : areas };
}

export function areInSamePlaces(one: UnseenWorkbook, other: UnseenWorkbook | null): boolean {
  const [areas, others] = [one.areas, other?.areas];
  return !areas || !others || areas.some((area) => others.some((each) => haveCellInCommon(area, each)));
}

/**
 * Of what others have changed, what a call has not written over since. Rows that had moved count as a whole. Undefined for
 * nothing, and where nobody can tell.
 */
export function leftOf(unseen: UnseenWorkbook, written: UnseenWorkbook | null): UnseenWorkbook | undefined {
  let areas = written?.areas ? (unseen.areas ?? []) : [];
  for (const own of written?.areas ?? [])
    areas = areas.flatMap((area) => {
      if (!haveCellInCommon(area, own)) return area;
      const isOneColumn = area.columns[0] === area.columns[1];
      const aboveAndBelow: Span[] = [
        [area.rows[0], own.rows[0] - 1],
        [own.rows[1] + 1, area.rows[1]],
      ];
      return aboveAndBelow.flatMap((rows) => (isOneColumn && rows[0] <= rows[1] ? { ...area, rows } : []));
    });
  return areas.length > 0 ? { ...unseen, areas } : undefined;
}

/** Of changes that follow each other. */
export function joined(
  first: UnseenWorkbook | undefined,
  next: UnseenWorkbook | null,
): UnseenWorkbook | undefined {
  if (!first || !next) return next ?? first;
  const areas = first.areas && next.areas && [...first.areas, ...next.areas];
  if (!areas || areas.length > MAX_AREAS) return MAY_HAVE_MOVED;
  return { moved: [first.moved, next.moved].filter(Boolean).join(", and then "), areas };
}

/** Empty for none. */
function describe(
  sheet: string,
  runs: readonly Run[],
  line: string,
  nameOf: (line: number) => string,
): string[] {
  const moved = runs.filter(({ by }) => by !== 0);
  const name = JSON.stringify(sheet);
  if (moved.length > MAX_RUNS) return [`many ${line}s of ${name} have changed places`];
  return moved.map(({ from, to, by }) => {
    const [old, now] = [
      [from, to],
      [from + by, to + by],
    ].map((ends) => ends.map(nameOf).join(" to "));
    return from === to
      ? `${line} ${nameOf(from)} of ${name} is now ${line} ${nameOf(from + by)}`
      : `${line}s ${old} of ${name} are now ${line}s ${now}`;
  });
}

/** Whoever adds a row by its number would write over those that others have added. */
const newEnd = (sheet: string, was: number, is: number, by = 0): string[] =>
  is === was + by ? [] : [`${JSON.stringify(sheet)} now ends with row ${is}`];

const lastOf = (lines: Lines): number => [...lines.keys()].reduce((last, line) => Math.max(last, line), 0);

/** Those that hold something else, as far as they are meant. */
function cellsChanged(
  sheet: string,
  was: Lines,
  is: Lines,
  isMeant: (cell: SheetArea, before: string | undefined) => boolean,
): SheetArea[] {
  const found: SheetArea[] = [];
  for (const column of new Set([...was.keys(), ...is.keys()])) {
    const [before, now] = [was.get(column), is.get(column)];
    let [first, last] = [0, 0];
    const close = () => first && found.push({ sheet, rows: [first, last], columns: [column, column] });
    const rows = [...new Set([...(before?.keys() ?? []), ...(now?.keys() ?? [])])];
    for (const row of rows.sort((one, other) => one - other)) {
      if (before?.get(row) === now?.get(row)) continue;
      const cell: SheetArea = { sheet, rows: [row, row], columns: [column, column] };
      if (!isMeant(cell, before?.get(row))) continue;
      if (first === 0 || row !== last + 1) {
        close();
        first = row;
      }
      last = row;
    }
    close();
  }
  return found;
}

/** The cells that were changed from the first of three states to the second, and are in the third as in the first. Empty for none. */
export async function cellsSetBack(states: readonly [string, string, string]): Promise<string> {
  const [before, own, now] = await Promise.all(states.map(sheetsOf));
  const areas = [...(own ?? [])].flatMap(([sheet, rows]) => {
    const [was, written, present] = [before?.get(sheet), rows, now?.get(sheet)].map(
      (one) => one && turned(one),
    );
    const isAsBefore = ({ rows: [row], columns: [column] }: SheetArea, text: string | undefined) =>
      present?.get(column)?.get(row) === text;
    return was && written && present ? cellsChanged(sheet, was, written, isAsBefore) : [];
  });
  const names = areas.map(({ sheet, rows: [first, last], columns: [column] }) => {
    const [start, end] = [first, last].map((row) => cellName(column, row));
    return `${start === end ? start : `${start} to ${end}`} of ${JSON.stringify(sheet)}`;
  });
  return firstNames(names);
}

/**
 * Whether a call has shown something of these areas: a copy of the file, or a change to other places of it, says nothing of
 * them.
 */
export async function showsAreas(
  output: string,
  content: string,
  areas: readonly SheetArea[] | null,
): Promise<boolean> {
  const sheets = await sheetsOf(content);
  if (!sheets) return true;
  const isShown = (sheet: string, row: number, texts: readonly string[]) => {
    const whole: SheetArea = { sheet, rows: [row, row], columns: ALL_COLUMNS };
    if (areas?.every((area) => !haveCellInCommon(area, whole))) return false;
    // A program may print a date or an amount in another form than the file has it in.
    const words = texts.filter((text) => Number.isNaN(Number(text)));
    const isPrinted = (text: string) => formsOf(text).some((form) => output.includes(form));
    return [texts, words].some((all) => all.length > 1 && all.every(isPrinted));
  };
  return [...sheets].some(([sheet, rows]) =>
    [...rows].some(([row, line]) =>
      isShown(
        sheet,
        row,
        [...line.values()].filter((text) => text !== FORMULA),
      ),
    ),
  );
}

/** A number may also be shown as a day, as our own scripts print it. */
function formsOf(text: string): readonly string[] {
  const days = Number(text);
  return days >= 1 && days < 100_000
    ? [text, new Date(Date.UTC(1899, 11, 30) + Math.floor(days) * DAY_MS).toISOString().slice(0, 10)]
    : [text];
}

function turned(lines: Lines): Lines {
  const across = new Map<number, Map<number, string>>();
  for (const [number, line] of lines)
    for (const [place, text] of line) {
      const other = across.get(place) ?? new Map<number, string>();
      across.set(place, other.set(number, text));
    }
  return across;
}
