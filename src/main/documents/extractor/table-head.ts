/** Above their heads, tables often have a title. */
export const HEAD_ROWS = 10;
/** Of the cells of a widest row. Some columns have no heading. */
const HEAD_SHARE = 0.6;

type Cells = readonly (string | undefined)[];

/** Which of a table's first rows names its columns. */
export function headIn(first: readonly Cells[]): number {
  const wide = wideRows(first);
  const head = wide.indexOf(true);
  if (!holdsAmounts(first[head] ?? [])) return head;
  const next = first.findIndex((cells, index) => index > head && wide[index] && holdsNames(cells));
  return next < 0 ? head : next;
}

/** Days may have a row for their numbers and one for their names, above rows that are mostly empty. */
export function headRowsIn(first: readonly Cells[]): number[] {
  const wide = wideRows(first);
  const head = headIn(first);
  const isDouble = wide[head + 1] && wide.length > head + 3 && !wide.includes(true, head + 2);
  return isDouble ? [head, head + 1] : [head];
}

function wideRows(first: readonly Cells[]): boolean[] {
  const sizes = first.map((cells) => filledIn(cells).length);
  return sizes.map((size) => size >= HEAD_SHARE * Math.max(...sizes));
}

const filledIn = (cells: Cells) => cells.flatMap((cell) => cell?.trim() || []);
const isNumber = (text: string) => /^[\d.,]+ ?%?$/.test(text);
const areDifferent = (texts: readonly string[]) => new Set(texts).size === texts.length;

/**
 * Weights of tests, or their most points, may stand above the headings, and so may rates, each behind its name. Days and years
 * are headings themselves.
 */
function holdsAmounts(cells: Cells): boolean {
  const filled = filledIn(cells);
  const numbers = filled.filter(isNumber);
  const areNamed = filled.length > 2 && filled.every((text, index) => isNumber(text) === (index % 2 === 1));
  if (areNamed) return true;
  const areNames = numbers.every((text) => /^\d+$/.test(text)) && areDifferent(numbers);
  return numbers.length > filled.length / 2 && !areNames;
}

const holdsNames = (cells: Cells): boolean =>
  areDifferent(filledIn(cells)) && !filledIn(cells).some(isNumber);
