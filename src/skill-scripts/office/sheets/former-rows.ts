/* Whoever counts the rows of a table wrong writes over a neighbour's, and "set: 3" says nothing of it. */
import type { SheetArea, Span } from "../../../shared/engine-plugins/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import type { OfficePackage } from "../office-package.ts";
import { areasNamed } from "./asked-cells.ts";
import { CellStyles } from "./cell-styles.ts";
import { scanSheet, sharedTexts } from "./sheet-text.ts";
import { EMPTY_ROW, shownPlace, shownRows } from "./shown-rows.ts";

const MOST_ROWS = 10;
const MOST_CHARS = 300;
/** To know a row by: a name often stands behind a number and a department. */
const FIRST_CELLS = 4;
/** To know a column by. */
const FIRST_ROWS = 2;

/**
 * The rows that the agent names by their places, as they were: how each begins, and what stood in the named cells. Of many
 * the first ones and the last, and of a whole column those in which it begins.
 */
export async function formerRows(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  asked: Parameters<typeof areasNamed>[0],
): Promise<{ rowsBefore?: Record<string, string> }> {
  const [list] = workbook.names(/^xl\/sharedStrings\.xml$/);
  const shared = list ? [...sharedTexts(await workbook.text(list))] : [];
  const styles = await CellStyles.of(workbook);
  const areas = areasNamed(asked, [...parts.keys()]);
  const found: (readonly [place: string, text: string])[] = [];
  for (const sheet of new Set(areas.map((area) => area.sheet))) {
    const xml = await workbook.text(parts.get(sheet) ?? "");
    const named = new Map<number, Span[]>();
    for (const area of areas.filter((one) => one.sheet === sheet))
      for (const row of rowsOf(area, xml)) named.set(row, [...(named.get(row) ?? []), area.columns]);
    const isNamed = (row: number, column: number) =>
      named.get(row)?.some(([first, last]) => first <= column && column <= last) === true;
    const rows = [...named.keys()].sort((one, other) => one - other);
    const texts = shownRows(
      xml,
      rows,
      { shared, styles },
      ({ row, column }, before) => before < FIRST_CELLS || isNamed(row, column),
    );
    for (const [row, text] of texts)
      if (text !== EMPTY_ROW) found.push([shownPlace(sheet, row), shorten(text, MOST_CHARS)]);
  }
  const shown = found.length > MOST_ROWS ? [...found.slice(0, MOST_ROWS - 1), ...found.slice(-1)] : found;
  return shown.length ? { rowsBefore: Object.fromEntries(shown) } : {};
}

function rowsOf({ rows: [first, last], columns }: SheetArea, xml: string): number[] {
  if (last < Number.POSITIVE_INFINITY)
    return [...Array.from({ length: Math.min(last - first, MOST_ROWS) }, (_, index) => first + index), last];
  const filled: number[] = [];
  scanSheet(xml, {
    cell: ({ row, column, isBlank }) => {
      if (column === columns[0] && !isBlank && filled.length < FIRST_ROWS) filled.push(row);
    },
  });
  return filled;
}
