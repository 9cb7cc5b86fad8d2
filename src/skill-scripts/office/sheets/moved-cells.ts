/* Where cells stand once rows or columns were put into their sheet or taken out of it. */
import { cellName, columnLetters, columnNumber, type Insertion } from "./sheet-text.ts";

/** All rows or all columns that go from a sheet at once: a large one would be read anew for each of them. */
export interface Removal extends Pick<Insertion, "sheet" | "isColumn"> {
  /** In order, each once. */
  readonly gone: readonly number[];
}

/** For a cell that is gone, as Excel writes it. */
export const GONE = "#REF!";

/**
 * Quoted texts, cells of other files, columns of tables in brackets, references with their sheet, and names. Only the
 * references are in groups.
 */
export const TOKENS =
  /"(?:[^"]|"")*"|'[^']*\[(?:[^']|'')*'![$\w:]+|\[\d+\][^!\s]*![$\w:]+|\[(?:'.|[^'[\]]|\[(?:'.|[^'[\]])*\])*\]|(?<![\p{L}\p{N}_.\\$])(?:('(?:[^']|'')*'|[\p{L}\p{N}_.]+)!)?(\$?[a-z]{1,3}\$?\d{1,7}(?::\$?[a-z]{1,3}\$?\d{1,7})?|\$?[a-z]{1,3}:\$?[a-z]{1,3}|\$?\d{1,7}:\$?\d{1,7})(?![\p{L}\p{N}_.(\\!])|[\p{L}\p{N}_.\\]+/giu;
const END = /^(\$?[a-z]+)?(\$?\d+)?$/i;

/** How many go before that one. Each cell of the sheet asks, so it halves the list instead of walking it. */
function goneBefore({ gone }: Removal, line: number): number {
  let [from, to] = [0, gone.length];
  while (from < to) {
    const middle = Math.floor((from + to) / 2);
    if ((gone[middle] ?? line) < line) from = middle + 1;
    else to = middle;
  }
  return from;
}

export const isGone = (removal: Removal, line: number) => removal.gone[goneBefore(removal, line)] === line;

/** Where a row or column stands then, or else what stands in the place of one that is gone. */
export function lineAfter(change: Insertion | Removal, line: number): number {
  if ("gone" in change) return line - goneBefore(change, line);
  return line < change.at ? line : line + change.count;
}

interface Span {
  /** Its first and last row, or column where columns are put in. */
  readonly from: number;
  readonly to: number;
  /** The columns or rows of its ends. */
  readonly across: readonly number[];
}

const endsOf = (written: string) => written.split(":").map((end) => END.exec(end)?.slice(1) ?? []);

function spanOf(written: string, isColumn: boolean): Span {
  const places = endsOf(written).map(([column = "", row]) => {
    const place = [columnNumber(column.replace("$", "")), Number(row?.replace("$", ""))] as const;
    return isColumn ? place : ([place[1], place[0]] as const);
  });
  const [from = 0, to = from] = places.map(([line]) => line);
  return { from, to, across: places.map(([, across]) => across) };
}

/** `isIncluded` says of a range that ends just before new lines, or of a single cell behind them, whether it takes them in. */
export function cellsAfter(
  written: string,
  change: Insertion | Removal,
  isIncluded: (line: number) => boolean = () => false,
  /** Whether it covers all figures of its table. */
  isWhole: (span: Span) => boolean = () => true,
): string {
  const { isColumn = false } = change;
  const ends = endsOf(written);
  const span = spanOf(written, isColumn);
  const { from, to } = span;
  // Whole columns have no rows.
  if (!from || !to) return written;
  let [first, last] = [lineAfter(change, from), lineAfter(change, to)];
  if ("gone" in change) {
    if (isGone(change, to)) last -= 1;
    if (first > last) return GONE;
  } else if (ends.length > 1) {
    const { at, count, isFirst = false, isLeftOut = false } = change;
    const [left, right] = ends.map(([column]) => column?.replace("$", ""));
    // Figures side by side in one row have nothing to do with those in another. A single cell is a column of one.
    const isAcross = from === to && (isColumn || !left || left !== right);
    // A sum that grows with each row begins in a fixed one.
    const isBegun = to > from || (!isAcross && (/\$\d/.test(ends[0]?.[1] ?? "") || isIncluded(to)));
    // A sum that grows with each row has an end of its own in each.
    const [start = "", end = ""] = ends.map(([column = "", row = ""]) => (isColumn ? column : row));
    const isGrowing = start.startsWith("$") && !end.startsWith("$");
    if (isFirst && from === at && isBegun && (isGrowing || isWhole(span))) first = from;
    if (!isLeftOut && to === at - 1 && !isAcross && isIncluded(to) && isWhole(span)) last = to + count;
  }
  return ends
    .map(([column = "", row = ""], index) => {
      const line = index ? last : first;
      const moved = (isColumn ? column : row).replace(/[^$]+/, isColumn ? columnLetters(line) : String(line));
      return isColumn ? moved + row : column + moved;
    })
    .join(":");
}

export function formulaAfter(
  formula: string,
  own: string,
  change: Insertion | Removal,
  isIncluded?: (line: number) => boolean,
  /** With other formulas that are read together with it, such as those of one chart. */
  together = formula,
): string {
  const isOnSheet = (written?: string) => {
    const sheet = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'") ?? own;
    return sheet.toLowerCase() === change.sheet.toLowerCase();
  };
  const { isPart, isColumn = false } = { isPart: undefined, ...change };
  // `SUMIF` needs columns of one length, whatever they hold.
  const isWhole = ({ from, to }: Span) => {
    const read = [...together.matchAll(TOKENS)].flatMap(([, sheet, cells]) =>
      cells && isOnSheet(sheet) ? cells.replaceAll("$", "") : [],
    );
    return !read.some((cells) => {
      const span = spanOf(cells, isColumn);
      if (!cells.includes(":") || span.from !== from || span.to !== to) return false;
      // An opening balance may stand by itself before a sum.
      const [line = 0] = span.across;
      const isRead = read.includes(isColumn ? cellName(from - 1, line) : cellName(line, from - 1));
      return isPart?.(isRead ? from - 1 : from, to, span.across);
    });
  };
  return formula.replace(TOKENS, (token, written?: string, cells?: string) => {
    if (!cells || !isOnSheet(written)) return token;
    return (written ? `${written}!` : "") + cellsAfter(cells, change, isIncluded, isWhole);
  });
}

/** The cells that a formula names. */
export interface Area {
  /** In small letters. */
  readonly sheet: string;
  readonly fromColumn: number;
  readonly toColumn: number;
  readonly fromRow: number;
  readonly toRow: number;
}

/** `own` is the sheet of the formula. */
export const areasIn = (formula: string, own: string): Area[] =>
  [...formula.matchAll(TOKENS)].flatMap(([, written, cells]) => {
    if (!cells) return [];
    const sheet = written?.replace(/^'(.*)'$/, "$1").replaceAll("''", "'") ?? own;
    const [from = "", to = from] = cells.replaceAll("$", "").toUpperCase().split(":");
    const lettersOf = (end: string) => /^[A-Z]+/.exec(end)?.[0];
    const rowOf = (end: string) => /\d+$/.exec(end)?.[0];
    // Whole columns have no rows, and whole rows no columns.
    return {
      sheet: sheet.toLowerCase(),
      fromColumn: columnNumber(lettersOf(from) ?? "A"),
      toColumn: columnNumber(lettersOf(to) ?? "XFD"),
      fromRow: Number(rowOf(from) ?? 1),
      toRow: Number(rowOf(to) ?? Number.POSITIVE_INFINITY),
    };
  });

/** Whether a formula reads just that cell of its own sheet. */
export const isReading = (formula: string, column: number, row: number): boolean =>
  [...formula.matchAll(TOKENS)].some(
    ([token]) => token.replaceAll("$", "").toUpperCase() === cellName(column, row),
  );

/** Those that a formula reads by their distance from its cell. 0 stands for all of other sheets. */
export const rowsReadBy = (formula: string): ReadonlySet<number> =>
  new Set(
    [...formula.matchAll(TOKENS)].flatMap(([, sheet, cells = ""]) =>
      cells.split(":").flatMap((one) => {
        const [, row] = /[a-z](\d+)$/i.exec(one) ?? [];
        return row ? (sheet ? 0 : Number(row)) : [];
      }),
    ),
  );

/** What a formula reads in one row of its sheet, it reads in another one then. */
export const readingRow = (formula: string, from: number, to: number): string =>
  formula.replace(TOKENS, (token, sheet?: string, cells?: string) =>
    sheet || !cells ? token : token.replace(new RegExp(`([a-z])${from}(?!\\d)`, "gi"), `$1${to}`),
  );

/** Whether a formula goes on from the cell above with something of its own row, as a balance does. */
export const isBalance = (formula: string, column: number, row: number): boolean =>
  isReading(formula, column, row - 1) && rowsReadBy(formula).has(row);
