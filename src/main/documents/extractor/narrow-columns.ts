/* Cells of narrow columns stand as near as words, or nearer. That they stand below each other tells them apart. */

import { linesOf, MAX_ROW_DISTANCE } from "./pdf-tables.ts";
import { gapBetween, joined, overlap, type PlacedText, type Span } from "./placed-text.ts";

type Line = readonly PlacedText[];

const LEAST_LINES = 3;
const LEAST_CELLS = 6;

/** Of texts that a page draws one by one, those in lines that fall into the same columns, or into `known` ones of the page before. */
export const cellsInColumns = (texts: readonly PlacedText[], known: readonly Span[]): Set<PlacedText> =>
  new Set([...tablesIn(texts), linesOf(texts).filter((line) => isRowOf(line, known))].flat(2));

/** The last row of a table may stand alone on its page. */
function isRowOf(line: Line, columns: readonly Span[]): boolean {
  const met = line.map((text) => columns.filter((column) => overlap(column, text)));
  return (
    line.length >= LEAST_LINES &&
    met.every(({ length }) => length === 1) &&
    new Set(met.flat()).size === line.length
  );
}

/**
 * The words of a table's head, which some programs draw one by one, as one text for each column below them. Between two
 * cells there may be no more room than between two words.
 */
export function withHeadsJoined(texts: readonly PlacedText[]): readonly PlacedText[] {
  const lines = linesOf(texts);
  const heads = new Map<PlacedText, PlacedText | null>();
  for (const table of tablesIn(texts)) {
    const first = lines.findIndex((line) => line[0] === table[0]?.[0]);
    const head = lines[first - 1];
    const distance = (table[0]?.[0]?.y ?? 0) - (head?.[0]?.y ?? 0);
    if (!head || distance > MAX_ROW_DISTANCE * (head[0]?.fontSize ?? 0)) continue;
    const cells = headCells(head, spansOf(table));
    for (const words of cells ?? []) {
      const [start, ...further] = words;
      if (start)
        heads.set(
          start,
          further.reduce((cell, word) => joined(cell, word, " "), start),
        );
      for (const word of further) heads.set(word, null);
    }
  }
  return texts.flatMap((text) => (heads.has(text) ? (heads.get(text) ?? []) : text));
}

/** Null where the words do not fill each column. */
function headCells(words: Line, columns: readonly Span[]): PlacedText[][] | null {
  const cells: PlacedText[][] = [];
  let [last, column] = [-1, -1];
  for (const [index, word] of words.entries()) {
    const own = columns.findIndex((span) => overlap(span, word));
    const [before, next] = [words[index - 1], words[index + 1]];
    const isNearerBefore = !next || gapBetween(word, before) <= gapBetween(word, next);
    column = own >= 0 ? own : before && isNearerBefore ? last : last + 1;
    if (column === last) cells.at(-1)?.push(word);
    else if (column === last + 1) cells.push([word]);
    else return null;
    last = column;
  }
  return cells.length === columns.length ? cells : null;
}

/** From the left. */
function spansOf(table: readonly Line[]): Span[] {
  const spans: { left: number; right: number }[] = [];
  for (const { left, right } of table.flat().sort((one, other) => one.left - other.left)) {
    const span = spans.at(-1);
    if (span && left <= span.right) span.right = Math.max(span.right, right);
    else spans.push({ left, right });
  }
  return spans;
}

function tablesIn(texts: readonly PlacedText[]): Line[][] {
  const found: Line[][] = [];
  let run: Line[] = [];
  for (const line of linesOf(texts)) {
    const [last, fontSize] = [run.at(-1)?.[0], line[0]?.fontSize ?? 0];
    const isFar = last && (line[0]?.y ?? 0) - last.y > MAX_ROW_DISTANCE * fontSize;
    // A row is as high as its longest text, which may stand on the next page.
    if (isFar && columnsOf([...run, line]).length !== columnsOf(run).length) run = [];
    run.push(line);
    while (!standsInColumns(run)) run = run.slice(1);
    if (!isTable(run)) continue;
    // It has grown by a line.
    if (found.at(-1)?.[0] === run[0]) found.pop();
    found.push(run.slice());
  }
  return found;
}

/** No column holds two texts of one line. */
const standsInColumns = (run: readonly Line[]): boolean =>
  columnsOf(run).every((lines) => new Set(lines).size === lines.length);

/** The line of each text in a column. */
function columnsOf(run: readonly Line[]): Line[][] {
  const columns: Line[][] = [];
  let right = Number.NEGATIVE_INFINITY;
  const texts = run.flatMap((line) => line.map((text) => ({ text, line })));
  for (const { text, line } of texts.sort((one, other) => one.text.left - other.text.left)) {
    if (text.left > right) columns.push([]);
    columns.at(-1)?.push(line);
    right = Math.max(right, text.right);
  }
  return columns;
}

/** Two lines of running text may fall into columns by chance, yet hardly with as many words in each. */
function isTable(run: readonly Line[]): boolean {
  const rows = run.filter((line) => line.length > 1);
  const columns = columnsOf(run).length;
  const isFull = rows.length > 1 && rows.every((row) => row.length === columns);
  return columns > 1 && rows.flat().length >= LEAST_CELLS && (rows.length >= LEAST_LINES || isFull);
}
