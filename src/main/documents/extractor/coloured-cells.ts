/*
 * People mark days off, paid rows and open points by a colour alone. Headings, stripes and whole tables are coloured too,
 * which says nothing. What tells them apart is how a colour comes and goes below a table's head.
 */

import { cellName } from "../../../shared/sheet-cells/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { colourName } from "./colours.ts";
import { ourWords } from "./markdown.ts";
import { HEAD_ROWS, headRowsIn } from "./table-head.ts";

export interface ColouredRow {
  /** From 1. A table ends where one is missing. */
  readonly number: number;
  readonly texts: readonly (string | undefined)[];
  /** With the text of a merged cell in each of its places. */
  readonly names?: readonly (string | undefined)[];
  /** Behind its cells, as "FFFF00". */
  readonly colours: readonly (string | undefined)[];
  readonly isBold?: boolean;
}

interface Table {
  readonly rows: readonly ColouredRow[];
  /** Those that name the columns. */
  readonly heads: readonly ColouredRow[];
  /** What stands below them, without a total. */
  readonly body: readonly ColouredRow[];
  /** Whose texts name the rows, from 0. */
  readonly names: number;
}

/** Cells of one colour, with columns from 0. */
interface Place {
  readonly table: Table;
  first: ColouredRow;
  last: ColouredRow;
  readonly from: number;
  to: number;
  /** Without the cells that have a colour named before. */
  readonly isRest?: boolean;
}

/** Of a column, whether its cells have a colour. Undefined where another one may have been put over it. */
type States = readonly (boolean | undefined)[];

/** Of each colour, in the order in which they are named. */
type Places = Map<string, readonly Place[]>;

/** In characters. The list grows with the table: in a planner the colours are most of what there is. */
const LEAST_ROOM = 2000;
const MOST_ROOM = 16_000;
const MAX_NAME = 30;
/** A map or a picture may be painted with cells. */
const MAX_COLOURS = 24;
/** Of a column. Else "the rest" would be hard to find between the others. */
const LEAST_REST = 0.66;
/** Of the rows. Two people may have the same name. */
const LEAST_NAMES = 0.8;
/** Fewer may be chance. */
const LEAST_STRIPES = 4;
/** Of the coloured rows. Those that were sorted or put in later disturb the stripes. */
const UNEVEN_SHARE = 0.1;

/** Lines for the reader, below a table's text of that length. Empty when no colour tells anything. */
export function colouredCells(rows: readonly ColouredRow[], tableLength: number): string {
  const tables = tablesIn(rows).map((table) => ({ table, places: placesIn(table) }));
  const counts = new Map<string, number>();
  for (const { places } of tables)
    for (const [colour, { length }] of places) counts.set(colour, (counts.get(colour) ?? 0) + length);
  if (counts.size > MAX_COLOURS) return ourWords(`[The cells have ${counts.size} colours.]`);
  const told: Places = new Map();
  // What was marked by hand stands in fewer places than the look that it was put over.
  for (const [colour] of [...counts].sort(([, one], [, other]) => one - other)) {
    const findings = tables.map(({ table, places }) => judge(table, colour, places.get(colour) ?? [], told));
    if (findings.some(({ tells }) => tells))
      told.set(
        colour,
        findings.flatMap(({ places }) => places),
      );
  }
  return told.size > 0 ? ourWords(listOf(told, tableLength)) : "";
}

function tablesIn(rows: readonly ColouredRow[]): Table[] {
  const parts: ColouredRow[][] = [];
  let before = Number.NaN;
  for (const row of rows) {
    if (!row.texts.some((text) => text?.trim()) && !row.colours.some(Boolean)) continue;
    if (row.number === before + 1) parts.at(-1)?.push(row);
    else parts.push([row]);
    before = row.number;
  }
  return parts.map((part) => {
    const heads = headRowsIn(part.slice(0, HEAD_ROWS).map(({ texts }) => texts));
    const body = part.slice((heads.at(-1) ?? -1) + 1);
    const hasTotal = body.length > 1 && body.at(-1)?.isBold && !body.at(-2)?.isBold;
    return {
      rows: part,
      heads: heads.flatMap((index) => part[index] ?? []),
      body: hasTotal ? body.slice(0, -1) : body,
      names: columnOfNames(body),
    };
  });
}

/** Before names there may be numbers. What stands there again and again, such as a shift beside its date, names no row. */
function columnOfNames(body: readonly ColouredRow[]): number {
  const width = body.reduce((most, { texts }) => Math.max(most, texts.length), 0);
  let first: number | undefined;
  for (let column = 0; column < width; column += 1) {
    const texts = body.flatMap(({ texts, names = texts }) => names[column]?.trim() || []);
    if (!texts.length) continue;
    const areWords = texts.filter((text) => /\p{L}/u.test(text)).length * 2 > texts.length;
    if (areWords && (first === undefined || new Set(texts).size > LEAST_NAMES * body.length)) return column;
    first ??= column;
  }
  return first ?? 0;
}

/** Each as large as it has its colour throughout. */
function placesIn(table: Table): Map<string, Place[]> {
  const places = new Map<string, Place[]>();
  let above = new Map<string, Place>();
  for (const row of table.rows) {
    const here = new Map<string, Place>();
    for (let from = 0; from < row.colours.length; from += 1) {
      const colour = row.colours[from];
      if (!colour) continue;
      let to = from;
      while (row.colours[to + 1] === colour) to += 1;
      const key = `${colour} ${from} ${to}`;
      const known = above.get(key);
      const place = known ?? { table, first: row, last: row, from, to };
      place.last = row;
      here.set(key, place);
      if (!known) addTo(places, colour, place);
      from = to;
    }
    above = here;
  }
  return places;
}

/** A copy each time would take minutes for half a million cells. */
function addTo<Value>(lists: Map<string, Value[]>, name: string, value: Value): void {
  const list = lists.get(name);
  if (list) list.push(value);
  else lists.set(name, [value]);
}

/** What there is to say of a colour in a table. `tells` is false if that is worth no word by itself. */
function judge(
  table: Table,
  colour: string,
  places: readonly Place[],
  told: Places,
): { tells: boolean; places: readonly Place[] } {
  const { rows, heads, body } = table;
  const [first, last] = [body[0], body.at(-1)];
  if (!first || !last) return { tells: false, places };
  const columns = new Set<number>();
  for (const place of places)
    if (place.last.number >= first.number && place.first.number <= last.number)
      for (let column = place.from; column <= place.to; column += 1) columns.add(column);
  const width = rows.reduce((most, { texts }) => Math.max(most, texts.length), 0);
  const whole: Place[] = [];
  const striped: States[] = [];
  let hasBlank = false;
  for (const column of [...columns].sort((one, other) => one - other)) {
    const states: States = body.map(({ colours: { [column]: own } }) =>
      own === colour ? true : own && told.has(own) ? undefined : false,
    );
    if (states.includes(false)) {
      if (!areStripes(states)) return { tells: true, places };
      striped.push(states);
      continue;
    }
    const isRest = states.includes(undefined);
    if (states.filter(Boolean).length < LEAST_REST * states.length) return { tells: true, places };
    const before = whole.at(-1);
    if (before?.to === column - 1 && before.isRest === isRest) before.to = column;
    else whole.push({ table, first, last, from: column, to: column, isRest });
    hasBlank ||= body.filter(({ texts }) => texts[column]?.trim()).length * 2 <= body.length;
  }
  if (striped.length > 0 && width > 1 && !goAcross(striped)) return { tells: true, places };
  const isOneLook = whole[0]?.from === 0 && whole[0].to >= width - 1;
  // Names often have a look of their own, and so has all that stands beside them.
  const areSome = whole.some(
    ({ from, to }) => from > table.names && (from > table.names + 1 || to < width - 1),
  );
  // Where nothing is written, the colour is all that a cell says.
  if (whole.some(({ isRest }) => isRest) || (hasBlank && !isOneLook) || areSome)
    return { tells: true, places: withHeads(table, whole, colour) };
  return { tells: heads.some((row) => isInFewHeads(row, colour, columns)), places };
}

/** Whoever makes next month's table of this one has to change the colours of its headings too. */
function withHeads(table: Table, columns: readonly Place[], colour: string): Place[] {
  const above = table.rows.filter(({ number }) => number < (table.body[0]?.number ?? 0));
  for (const place of columns)
    for (const row of above.toReversed()) {
      const own = row.colours.slice(place.from, place.to + 1).filter((other) => other === colour);
      if (own.length <= place.to - place.from) break;
      place.first = row;
    }
  const rows = above.map((row) => {
    const isListed = (column: number) =>
      columns.some(({ first, from, to }) => first.number <= row.number && from <= column && column <= to);
    return { ...row, colours: row.colours.map((own, column) => (isListed(column) ? undefined : own)) };
  });
  return [...(placesIn({ ...table, rows }).get(colour) ?? []), ...columns];
}

/** As a bank holiday may be. The columns below `others` have that colour too. */
function isInFewHeads({ texts, colours }: ColouredRow, colour: string, others: ReadonlySet<number>): boolean {
  const filled = texts.flatMap((text, column) => (text?.trim() ? column : []));
  const own = filled.filter((column) => colours[column] === colour && !others.has(column));
  return own.length > 0 && own.length * 2 < filled.length;
}

/** All the way down, as many rows have the colour as lack it. One that comes back each week marks a day. */
function areStripes(states: States): boolean {
  const starts = states.flatMap((isThere, row) => (isThere && !states[row - 1] ? row : []));
  if (starts.length < LEAST_STRIPES) return false;
  const steps = starts.slice(1).map((start, index) => start - (starts[index] ?? 0));
  const usual = steps.sort((one, other) => one - other)[Math.floor(steps.length / 2)] ?? 0;
  const half = Math.round(usual / 2);
  return areAlike(
    states,
    states.map((_, row) => opposite(states[row - half])),
  );
}

const opposite = (isThere: boolean | undefined) => (isThere === undefined ? undefined : !isThere);

/** The days off of two who take turns come in even steps too, but not in the same rows. */
const goAcross = ([first = [], ...others]: readonly States[]) =>
  others.length > 0 && others.every((states) => areAlike(states, first));

function areAlike(states: States, others: States): boolean {
  const uneven = states.filter((isThere, row) => {
    const other = others[row];
    return isThere !== undefined && other !== undefined && isThere !== other;
  });
  return uneven.length <= UNEVEN_SHARE * states.filter(Boolean).length;
}

function listOf(told: Places, tableLength: number): string {
  const names = [...told.keys()].map(colourName);
  const legend = [...told.keys()].map((colour, index) => `${names[index]} (${colour})`).join(", ");
  const lines = [`[Cells set apart by their colour: ${legend}.]`];
  let room = Math.min(MOST_ROOM, Math.max(LEAST_ROOM, tableLength));
  for (const [colour, places] of told) {
    const name = colourName(colour);
    const isOnly = names.indexOf(name) === names.lastIndexOf(name);
    const own = linesOf(isOnly ? name : `${name} ${colour}`, places);
    const fitting = own.findIndex((line) => {
      room -= line.length;
      return room < 0;
    });
    lines.push(...own.slice(0, fitting < 0 ? own.length : fitting));
    if (fitting >= 0) lines.push(`- ${name}: ${own.length - fitting} further lines are left out`);
  }
  return lines.join("\n");
}

/** With the names of its rows and columns, since nobody counts thirty empty cells right. */
function linesOf(colour: string, places: readonly Place[]): string[] {
  const byRows = new Map<string, string[]>();
  for (const place of places) {
    const rows = fromTo(rowName(place.table, place.first), rowName(place.table, place.last));
    const columns = columnNames(place);
    addTo(
      byRows,
      `- ${[colour, rows].filter(Boolean).join(", ")}`,
      columns ? `${columns} (${cellsOf(place)})` : cellsOf(place),
    );
  }
  return Array.from(byRows, ([rows, cells]) => `${rows}: ${cells.join(", ")}`);
}

function cellsOf({ first, last, from, to, isRest }: Place): string {
  const [start, end] = [cellName(from + 1, first.number), cellName(to + 1, last.number)];
  return `${isRest ? "the rest of " : ""}${start === end ? start : `${start}:${end}`}`;
}

const fromTo = (first: string, last: string) =>
  first === last || !first || !last ? first || last : `${first} to ${last}`;

const rowName = ({ names: column }: Table, { texts, names = texts }: ColouredRow): string =>
  shorten(names[column]?.trim() || (names.find((text) => text?.trim()) ?? ""), MAX_NAME);

/** Empty for whole rows. */
function columnNames({ table: { heads, body }, from, to }: Place): string {
  const width = heads.reduce((most, { texts }) => Math.max(most, texts.length), 0);
  if (body.length === 0 || (from === 0 && to >= width - 1)) return "";
  const [first = "", last = ""] = [from, to].map((column) =>
    shorten(heads.map(({ texts, names = texts }) => names[column] ?? "").join(" "), MAX_NAME),
  );
  // Some write a week only above its first day.
  return first && !last ? `from ${first}` : fromTo(first, last);
}
