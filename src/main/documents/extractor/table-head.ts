/** Above their heads, tables often have a title. */
export const HEAD_ROWS = 10;
/** Of the cells of a widest row. Some columns have no heading. */
const HEAD_SHARE = 0.6;

type Cells = readonly (string | undefined)[];

/** Which of a table's first rows names its columns. */
export function headIn(first: readonly Cells[]): number {
  return wideRows(first).indexOf(true);
}

/** Days may have a row for their numbers and one for their names, above rows that are mostly empty. */
export function headRowsIn(first: readonly Cells[]): number[] {
  const wide = wideRows(first);
  const head = wide.indexOf(true);
  const isDouble = wide[head + 1] && wide.length > head + 3 && !wide.includes(true, head + 2);
  return isDouble ? [head, head + 1] : [head];
}

function wideRows(first: readonly Cells[]): boolean[] {
  const sizes = first.map((cells) => cells.filter((cell) => cell?.trim()).length);
  return sizes.map((size) => size >= HEAD_SHARE * Math.max(...sizes));
}
