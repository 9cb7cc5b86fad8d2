/* Cells of narrow columns stand as near as words, or nearer. That they stand below each other tells them apart. */

import { linesOf, MAX_ROW_DISTANCE } from "./pdf-tables.ts";
import type { PlacedText } from "./placed-text.ts";

type Line = readonly PlacedText[];

const LEAST_LINES = 3;
const LEAST_CELLS = 6;

/** Of texts that a page draws one by one, those in lines that fall into the same columns. */
export function cellsInColumns(texts: readonly PlacedText[]): Set<PlacedText> {
  const found = new Set<PlacedText>();
  let run: Line[] = [];
  for (const line of linesOf(texts)) {
    const [last, fontSize] = [run.at(-1)?.[0], line[0]?.fontSize ?? 0];
    if (last && (line[0]?.y ?? 0) - last.y > MAX_ROW_DISTANCE * fontSize) run = [];
    run.push(line);
    while (!standsInColumns(run)) run = run.slice(1);
    if (isTable(run)) for (const text of run.flat()) found.add(text);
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
