/* A PDF knows no tables, only texts at places. Lines whose texts stand apart, in the same columns, are taken for one. */

import { isMostlyArabic } from "./arabic.ts";
import { isClauseNumber } from "./clause-numbers.ts";
import { isWide, WIDE_LINE, withJustifiedLinesJoined } from "./justified-lines.ts";
import {
  cellsOf,
  gapBetween,
  isParted,
  isSameLine,
  joined,
  overlap,
  type PlacedText,
  ROW_GAP,
  SAME_LINE,
  type Span,
} from "./placed-text.ts";
import { UNREAD_FIGURE } from "./reading.ts";
import {
  FIGURE,
  firstWordOf,
  hadRoom,
  isAligned,
  MAX_SHIFT,
  MUCH_LARGER,
  stepsIn,
  TABLE_LINE,
  withLine,
  withWrappedCellsJoined,
} from "./wrapped-cells.ts";

type Line = PlacedText[];
type Column = Span & { readonly lines: readonly Line[] };

/** In font sizes. */
export const MAX_ROW_DISTANCE = 4;
/** In distances between the rows around it. A sum may stand below an empty row. */
const MAX_ROW_STEPS = 2.2;

/** A row may have so many. */
const ROW_LINES = 3;
const MUCH_NEARER = 2 / 3;

/** Above it, columns are running text. */
const MAX_MEAN_LINE_CHARS = 30;
/** Of the widest line in its column. */
const FULL_LINE = 0.8;
/** In font sizes, of running text. Figures of a table fill their column too. */
const NARROWEST_COLUMN = 8;
/** A table has labels or figures beside its long texts. */
const MAX_WIDE_SHARE = 2 / 3;
const MIN_FILLED_CELLS = 6;
/** In font sizes. The marks of a list are about as wide as each other, and leave as much room before their texts. */
const MAX_MARK_SPREAD = 1.5;
/** Of the lines of a contract, at least. */
const CLAUSES_SHARE = 2 / 3;
/** Behind a mark, a figure would run into its number. */
const WORDS = /^\P{N}*\p{L}/u;

interface Row {
  readonly cells: string[];
  readonly pieces: number[];
}

export interface Table {
  readonly rows: readonly Row[];
  readonly columns: readonly Span[];
  /** The cells of its first row, on whichever page that stands. */
  readonly head: readonly string[];
  /** Its first column stands on the right. Rows of figures alone would not tell. */
  readonly isArabic: boolean;
  /** Drawn lines part its cells, so that all of them are sure. */
  readonly isRuled?: true;
}

/** Where the base lines of its first and last row stand on its page. */
export interface TableOnPage extends Table {
  readonly top: number;
  readonly bottom: number;
}

/**
 * `texts` stand in the order in which the page draws them. Those of a picture are often read column by column, where rows
 * look like the lines of a wrapped cell, and their amounts would change places.
 */
export const findTables = (texts: readonly PlacedText[], isPicture = false): string[][][] =>
  findPlacedTables(texts, undefined, isPicture).map(({ rows }) => rows.map(({ cells }) => cells));

/** `before` ended the page before, and may go on. */
export function findPlacedTables(
  texts: readonly PlacedText[],
  before: Table | undefined,
  isPicture = false,
): Table[] {
  return textColumnsOf(
    texts.filter(({ text }) => text.trim()),
    before,
  ).flatMap((column) => tablesInColumn(column, before, isPicture));
}

/** Of texts that don't stand in columns of their own. */
export function tablesInColumn(
  column: readonly PlacedText[],
  before: Table | undefined,
  isPicture = false,
): Table[] {
  const visible = withJustifiedLinesJoined(column, linesOf(column));
  const tables = isPicture ? [] : tablesOf(withWrappedCellsJoined(visible), before);
  // A table that is drawn column by column looks like one row of wrapped cells.
  return tables.length > 0 ? tables : tablesOf(visible, before, isPicture);
}

/** A page in columns draws one after the other. What stands in one is no cell of a table in the next. */
function textColumnsOf(texts: readonly PlacedText[], before: Table | undefined): PlacedText[][] {
  const parts: PlacedText[][] = [];
  let last: PlacedText | undefined;
  for (const text of texts) {
    if (!last || last.y - text.y > MAX_ROW_DISTANCE * text.fontSize) parts.push([]);
    parts.at(-1)?.push(text);
    last = text;
  }
  const columns: PlacedText[][] = [];
  for (const part of parts) {
    const column = columns.at(-1);
    const beside = column?.filter(({ lastY }) => lastY >= (part[0]?.y ?? 0)) ?? [];
    const bottom = Math.max(...beside.map(({ lastY }) => lastY));
    const own = part.filter(({ y }) => y <= bottom);
    const [one, other] = [spanOf(beside), spanOf(own)];
    // An Arabic page begins on the right.
    const isApart = one.right < other.left || one.left > other.right;
    const isOfTable = () => areCellsOf(beside, own, [...rowsIn(column ?? []), before?.columns ?? []]);
    const isNext = isApart && isProse(beside) && isProse(own) && !isOfTable();
    if (column && !isNext) column.push(...part);
    else columns.push(part);
  }
  return columns;
}

/** But for the few texts that reach out of their column. */
function spanOf(texts: readonly PlacedText[]): Span {
  const sorted = (edges: number[]) => edges.sort((one, other) => one - other);
  const few = Math.floor(texts.length / 10);
  return {
    left: sorted(texts.map(({ left }) => left)).at(few) ?? Number.POSITIVE_INFINITY,
    right: sorted(texts.map(({ right }) => right)).at(-1 - few) ?? Number.NEGATIVE_INFINITY,
  };
}

/** Most of its lines end where the next word would not have fitted, or reach nearly from edge to edge of a wide column. */
function isProse(texts: readonly PlacedText[]): boolean {
  const lines = linesOf(texts);
  // Telephone numbers are all as wide as each other.
  const withWords = lines.filter((line) => line.some(({ text }) => /\p{L}/u.test(text)));
  if (withWords.length <= lines.length / 2) return false;
  const widths = lines.map(
    (line) => (Math.max(...line.map(({ right }) => right)) - (line[0]?.left ?? 0)) / (line[0]?.fontSize ?? 1),
  );
  const widest = Math.max(...widths);
  const room = widest > WIDE_LINE ? (1 - FULL_LINE) * widest : 0;
  const full = lines
    .slice(1)
    .filter((next, index) => (widths[index] ?? 0) + Math.max(firstWordOf(next), room) > widest);
  return widest > NARROWEST_COLUMN && full.length > (lines.length - 1) / 2;
}

/** A spreadsheet program draws the wrapped cells of a table after all others. Some of its `rows` reach over them. */
function areCellsOf(
  table: readonly PlacedText[],
  texts: readonly PlacedText[],
  rows: readonly (readonly Span[])[],
): boolean {
  const isTable = (some: readonly PlacedText[]) => rowsIn(some).length >= linesOf(some).length / 2;
  const spans = [table, texts].map(spanOf);
  const reachesOverBoth = (row: readonly Span[]) =>
    spans.every((span) => row.some((cell) => overlap(cell, span)));
  return isTable(table) && !isTable(texts) && rows.some(reachesOverBoth);
}

/** Of several cells, which the page draws one after the other. */
function rowsIn(texts: readonly PlacedText[]): Line[] {
  const cells = withJustifiedLinesJoined(texts, linesOf(texts));
  const places = new Map(cells.map((cell, place) => [cell, place]));
  return linesOf(cells).filter((line) => {
    const own = line.map((cell) => places.get(cell) ?? 0);
    return !isOneCell(line) && Math.max(...own) - Math.min(...own) < line.length;
  });
}

const tablesOf = (texts: readonly PlacedText[], before?: Table, isPicture = false): Table[] =>
  runsOfRows(linesOf(texts).map(cellsOf), isPicture)
    .map((run) => (isPicture ? run : withoutTextsBelow(run)))
    .filter(hasShortLines)
    .flatMap((run, index, runs) => {
      const rest = before && restOf(before, run);
      if (rest) return [rest];
      const columns = columnsOf(run);
      const rows = gridOf(run, columns, isPicture);
      const grid = rows.map(({ cells }) => cells);
      const hasKnownHead = runs.slice(0, index).some(([head]) => hasTextsOf(run[0], head));
      const isTable = looksLikeTable(grid, hasKnownHead ? 0 : MIN_FILLED_CELLS);
      if (!isTable || (!isDrawnByColumn(run, texts) && isList(run))) return [];
      return [{ rows, columns, head: grid[0] ?? [], isArabic: isMostlyArabic(grid.flat().join("")) }];
    });

/** What `run` adds to a table. Its few rows may leave a column empty, or tell too little of where the columns are. */
function restOf(before: Table, run: readonly Line[]): Table | null {
  const line = before.columns.map(({ left, right }) => {
    // Those between drawn lines touch each other.
    const rim = Math.min(TABLE_LINE, (right - left) / 2);
    return { ...EMPTY_CELL, left: left + rim, right: right - rim };
  });
  const columns = columnsOf([line, ...run]);
  if (columns.length !== line.length || !standsBelow(run, before.columns)) return null;
  const rows = gridOf(run, columns);
  const [first] = rows;
  const lettersOf = (cells: readonly string[]) => cells.join("").replace(/\s/g, "");
  if (first && lettersOf(first.cells) === lettersOf(before.head))
    rows[0] = { ...first, cells: [...before.head] };
  return { ...before, rows, columns };
}

const EMPTY_CELL = { text: "", y: 0, lastY: 0, lineCount: 1, fontSize: 1 };

/** No column holds two of its cells in a line, and in one line at least all stand as the cells above do. */
function standsBelow(run: readonly Line[], columns: readonly Span[]): boolean {
  const isBelow = (cell: PlacedText, column: Span) => {
    const [left, right] = [cell.left - column.left, cell.right - column.right];
    return [left, right, (left + right) / 2].some((shift) => Math.abs(shift) <= SAME_LINE * cell.fontSize);
  };
  const isRow = (line: Line) =>
    line.length > 2 && line.every((cell) => columns.some((column) => isBelow(cell, column)));
  const holdsOneCell = (column: Span) =>
    run.every((line) => line.filter((cell) => overlap(cell, column)).length <= 1);
  return run.some(isRow) && columns.every(holdsOneCell);
}

/** Then the text has all labels before all that belongs to them, and only a table tells which belong together. */
function isDrawnByColumn(run: readonly Line[], texts: readonly PlacedText[]): boolean {
  const placesOf = (line: Line = []) =>
    line.map((cell) => texts.findIndex((text) => isSameLine(text, cell) && overlap(text, cell)));
  return Math.max(...placesOf(run[0])) > Math.min(...placesOf(run.at(-1)));
}

const hasTextsOf = (line: Line = [], other: Line = []): boolean =>
  line.length === other.length && line.every(({ text }, position) => text === other[position]?.text);

const bottomOf = (line: Line): number => Math.max(...line.map(({ lastY }) => lastY));
const topOf = (line: Line): number => Math.min(...line.map(({ y }) => y));

/** A wrapped cell takes in all that stands beside any of its lines. */
export function linesOf(texts: readonly PlacedText[]): Line[] {
  const lines: Line[] = [];
  let bottom = 0;
  for (const text of texts.toSorted((one, other) => one.y - other.y)) {
    const line = lines.at(-1);
    if (line && text.y - bottom <= SAME_LINE * text.fontSize) {
      line.push(text);
      if (text.lineCount > 1) bottom = Math.max(bottom, text.lastY);
    } else {
      lines.push([text]);
      bottom = text.lastY;
    }
  }
  return lines.map((line) => line.sort((one, other) => one.left - other.left));
}

const isOneCell = (line: Line): boolean =>
  line.every(
    (text, position) => position === 0 || (!text.isCell && gapBetween(text, line[position - 1]) <= ROW_GAP),
  );

/**
 * A line of one cell goes on with a run when a cell's text was wrapped. Else it is a heading, where rows of the same columns
 * follow.
 */
function runsOfRows(lines: readonly Line[], isPicture: boolean): Line[][] {
  const runs: Line[][] = [];
  let run: Line[] = [];
  let heading: Line | undefined;
  const distances = lines.map((line, index) => topOf(line) - bottomOf(lines[index - 1] ?? line));
  for (const [index, line] of lines.entries()) {
    const distance = distances[index] ?? 0;
    const around = distances.toSpliced(index, 1).slice(Math.max(0, index - ROW_LINES), index + ROW_LINES);
    const hasItsColumns = () => columnsOf([...run, line]).length === columnsOf(run).length;
    // Some tables have much room between all their rows.
    const isNear =
      distance <= MAX_ROW_DISTANCE * (line[0]?.fontSize ?? 0) ||
      (distance <= MAX_ROW_STEPS * Math.max(...around) && hasItsColumns());
    const isOfRow = (header: Line) =>
      isOfCell(lines, index, header, isPicture) || isSumBelow(lines, index, header);
    const isByItself =
      isOneCell(line) && !(run[0] && (isRuledRow(line, lines[index - 1]) || isOfRow(run[0])));
    if (isNear && isByItself && run.length > 0 && !heading && !line.some(isWide)) {
      heading = line;
      continue;
    }
    const widestStep = Math.max(...distances.slice(lines.indexOf(run[0] ?? line) + 1, index));
    const isApart =
      heading || (run.length > 1 && distance > widestStep + SAME_LINE * (line[0]?.fontSize ?? 0));
    const isNextTable = run.length > 0 && isApart && hasTextsOf(line, run[0]);
    const goesOn = !isNextTable && (!heading || (!isOneCell(line) && hasItsColumns()));
    if (!isNear || isByItself || !goesOn) run = [];
    else if (heading) run.push(heading);
    heading = undefined;
    if (isOneCell(line) && run.length === 0) continue;
    if (run.length === 0) runs.push(run);
    run.push(line);
  }
  if (isPicture) return runs;
  return runs.map((rows, index) => {
    const above = lines[lines.indexOf(rows[0] ?? []) - 1];
    return above && !runs[index - 1]?.includes(above) && isNarrowHead(above, rows) ? [above, ...rows] : rows;
  });
}

/** Headings may stand as near to each other as words, where the columns are as wide as they are. */
const isNarrowHead = (line: Line, rows: readonly Line[]): boolean =>
  line.length > 1 &&
  isOneCell(line) &&
  topOf(rows[0] ?? []) - bottomOf(line) <= MAX_ROW_DISTANCE * (line[0]?.fontSize ?? 0) &&
  columnsOf(rows).length <= line.length &&
  columnsOf([line, ...rows]).length === line.length;

/**
 * A cell's further line stands beyond the first column, below one cell of its row. What reaches over several, has larger
 * letters, or stands further off is a text below the table. A picture's letters and places are only estimated.
 */
function isOfCell(lines: readonly Line[], at: number, header: Line, isPicture: boolean): boolean {
  const [line = [], next] = [lines[at], lines[at + 1]];
  if (!isBeyondFirstColumn(line, header)) return false;
  if (next && !isOneCell(next) && isNearerToNext(lines, at)) return true;
  const row = lines.slice(0, at).findLast((above) => !isOneCell(above)) ?? [];
  const met = row.filter((cell) => line.some((text) => overlap(text, cell)));
  const sizeOf = (cells: Line) => Math.max(...cells.map(({ fontSize }) => fontSize));
  if (!isOneCell(met)) return false;
  return isPicture || (sizeOf(line) <= MUCH_LARGER * sizeOf(row) && !isBelowTable(lines, at, header, met));
}

/** `met` are the cells of the last row above the line that stand over it. */
function isBelowTable(lines: readonly Line[], at: number, header: Line, met: Line): boolean {
  const [[first, ...further] = [], above = []] = [lines[at], lines[at - 1]];
  const cell = met.at(-1);
  if (first && cell && isParted(cell, first)) return true;
  if (lines.slice(at + 1, at + 1 + ROW_LINES).some((next) => !isOneCell(next))) return false;
  if (!first || !cell) return true;
  const text = further.reduce((whole, next) => joined(whole, next, " "), first);
  return !goesOnBelow(cell, text, text.y - bottomOf(above), lines.slice(lines.indexOf(header), at));
}

/**
 * Whether a text below a table's last row is a further line of a cell. It is as near as the further lines of other cells are.
 * Without such lines, it begins below the cell's text and nearer than a next row would, or had no room beside it. An amount
 * goes on only where others of its column do.
 */
function goesOnBelow(cell: PlacedText, text: PlacedText, distance: number, table: readonly Line[]): boolean {
  const others = table.flat().filter((other) => other !== cell);
  const column = others.filter((other) => overlap(other, cell));
  if (FIGURE.test(cell.text) && column.every(({ lineCount }) => lineCount === 1)) return false;
  const steps = stepsIn(others);
  if (steps.length > 0) return distance <= Math.max(...steps) + TABLE_LINE;
  if (!isAligned(text, cell)) return false;
  const rows = table.slice(1).map((row, index) => topOf(row) - bottomOf(table[index] ?? row));
  const shift = isMostlyArabic(text.text) ? text.right - cell.right : text.left - cell.left;
  const slack = MAX_SHIFT * text.fontSize;
  if (Math.abs(shift) <= slack && distance < Math.min(...rows) - slack / 4) return true;
  return !hadRoom(cell, text, [text, cell, ...column]);
}

/** Between the same lines as the row above it. */
function isRuledRow([text]: Line, above: Line = []): boolean {
  const roomBelow = ({ floor = Number.NaN, lastY }: PlacedText) => floor - lastY;
  return (
    text !== undefined &&
    above.some((cell) => isParted(cell, text) && Math.abs(roomBelow(cell) - roomBelow(text)) <= TABLE_LINE)
  );
}

/** A text with a figure below the figures of a column, such as "Total 12.50". It is a row of its own. */
function isSumBelow(lines: readonly Line[], at: number, header: Line): boolean {
  const [line = [], row = []] = [lines[at], lines.slice(0, at).findLast((above) => !isOneCell(above))];
  const [text, ...further] = line;
  const [cell, ...others] = row.filter((one) => text && overlap(one, text));
  if (!text || !cell || further.length + others.length > 0 || !isBeyondFirstColumn(line, header))
    return false;
  return isSumOf(cell, text);
}

const isSumOf = (cell: PlacedText, text: PlacedText): boolean =>
  /\p{N}/u.test(text.text) && FIGURE.test(cell.text) && isAligned(text, cell);

/**
 * What a page draws right after the last row, below its last cell, was taken for further lines of that cell. A cell's own
 * lines stand evenly, have another cell beside them, or make up what the others are centred beside.
 */
function withoutTextsBelow(run: readonly Line[]): Line[] {
  const [last = [], rows] = [run.at(-1), run.slice(0, -1)];
  const sums: Line[] = [];
  const cells = last.map((cell) => {
    const [others, { lines = [] }] = [last.filter((other) => other !== cell), cell];
    const slack = (SAME_LINE * cell.fontSize) / 4;
    const middleOf = ({ y, lastY }: PlacedText) => (y + lastY) / 2;
    const isCentred = others.some(
      (other) => other.y > cell.y + slack && Math.abs(middleOf(other) - middleOf(cell)) <= slack,
    );
    if (isCentred) return cell;
    const end = lines.findIndex((line, at) => {
      const [above, before] = [lines[at - 1], lines[at - 2]];
      if (!above || others.some(({ lastY }) => lastY >= line.y - slack)) return false;
      const distance = line.y - above.y;
      const isEven = before && distance <= above.y - before.y + TABLE_LINE;
      return !isEven && !goesOnBelow(above, line, distance, [...rows, [...others, above]]);
    });
    const [first, ...further] = lines.slice(0, Math.max(0, end));
    if (!first) return cell;
    const whole = further.reduce(withLine, first);
    const below = lines.slice(end);
    const other = below.findIndex((line) => !isSumOf(whole, line));
    sums.push(...below.slice(0, other < 0 ? below.length : other).map((line) => [line]));
    return whole;
  });
  return [...rows, cells, ...sums];
}

/** The first column of an Arabic table stands on the right. */
function isBeyondFirstColumn(line: Line, header: Line): boolean {
  const [own, first] = isMostlyArabic(header.map(({ text }) => text).join(""))
    ? [line.at(-1), header.at(-1)]
    : [header[0], line[0]];
  return own !== undefined && first !== undefined && own.right < first.left;
}

/** On a picture, a figure that stands alone has lost the words before it, and must not join the row above. */
function gridOf(run: readonly Line[], columns: readonly Span[], isPicture = false): Row[] {
  const rows: Row[] = [];
  let isBegun = false;
  /** From one row to the next. */
  let step = Number.POSITIVE_INFINITY;
  let isSum = false;
  for (const [at, line] of run.entries()) {
    const places = line.map((cell) => columns.findIndex((span) => overlap(span, cell)));
    const isAlone = isPicture && !line.some(({ text }) => /\p{L}/u.test(text));
    const isWrapped = new Set(places).size <= 1 && !isAlone && isOfCell(run, at, run[0] ?? line, isPicture);
    const distance = topOf(line) - bottomOf(run[at - 1] ?? line);
    const above = rows.at(-1)?.cells[places[0] ?? -1] ?? "";
    const slack = SAME_LINE * (line[0]?.fontSize ?? 0);
    // No figure goes on in words that stand further below it than a row. So begin the sums of an invoice, each a line of its own.
    isSum = isWrapped && (isSum ? distance > step - slack : FIGURE.test(above) && distance > step + slack);
    if (!isWrapped && at > 0) step = distance;
    const isOfNext = isWrapped && !isSum && isNearerToNext(run, at);
    if (!isBegun && (!isWrapped || isOfNext || isSum))
      rows.push({ cells: columns.map(() => ""), pieces: [] });
    isBegun = isOfNext;
    const { cells = [], pieces = [] } = rows.at(-1) ?? {};
    for (const [column, before = ""] of cells.entries()) {
      const own = line.filter((_, index) => places[index] === column);
      const isArabic = isMostlyArabic(own.map(({ text }) => text).join(""));
      const texts = (isArabic ? own.toReversed() : own).map(({ text }) => text);
      cells[column] = [before, ...texts].join(" ").trim();
      pieces.push(...own.flatMap((cell) => cell.pieces ?? []));
    }
  }
  return rows;
}

/** The other cells of a row may stand beside the middle of one with several lines, or beside its last. */
function isNearerToNext(run: readonly Line[], at: number): boolean {
  const [above = [], line = [], next] = [run[at - 1], run[at], run[at + 1]];
  return next !== undefined && topOf(next) - bottomOf(line) < MUCH_NEARER * (topOf(line) - bottomOf(above));
}

/**
 * Cells that overlap from left to right share a column, however they are aligned in it. Those that span columns come last, so
 * that they find these there, and leave apart those that some line fills both. A line above a table may begin with a short one.
 */
function columnsOf(run: readonly Line[]): Column[] {
  const width = ({ left, right }: Span) => right - left;
  const spansCells = (cell: Span) =>
    run.some((line) => {
      const next = line[line.findIndex((other) => overlap(other, cell)) + 1];
      return next !== undefined && next !== line[0] && overlap(next, cell);
    });
  const cells = run.flatMap((line) =>
    line.map(({ left, right }) => ({ left, right, lines: [line], isSpan: spansCells({ left, right }) })),
  );
  let columns: Column[] = [];
  const byWidth = cells.sort((one, other) => width(one) - width(other));
  for (const cell of [
    ...byWidth.filter(({ isSpan }) => !isSpan),
    ...byWidth.filter(({ isSpan }) => isSpan),
  ]) {
    const met = columns.filter((column) => overlap(column, cell));
    const lines = met.flatMap((column) => column.lines);
    if (new Set(lines).size < lines.length) continue;
    const joined = {
      left: Math.min(cell.left, ...met.map(({ left }) => left)),
      right: Math.max(cell.right, ...met.map(({ right }) => right)),
      lines: [...new Set([...lines, ...cell.lines])],
    };
    columns = [...columns.filter((column) => !met.includes(column)), joined];
  }
  columns.sort((one, other) => one.left - other.left);
  return withHeadsPaired(columns, run).reduceRight(withHeadAdopted, []);
}

/**
 * A head that is centred above short texts stands beside them. Between two columns whose head stands above its cells,
 * as many heads as columns without one belong together in their order. The names of the rows need none.
 */
function withHeadsPaired(columns: readonly Column[], run: readonly Line[]): Column[] {
  const [head] = run;
  if (!head) return [...columns];
  const isArabic = isMostlyArabic(run.flatMap((line) => line.map(({ text }) => text)).join(""));
  const first = columns.at(isArabic ? -1 : 0);
  const paired: Column[] = [];
  let open: Column[] = [];
  const close = () => {
    const heads = open.filter(({ lines }) => lines.includes(head));
    const headless = open.filter(({ lines }) => !lines.includes(head));
    const hasRowNames = headless.length === heads.length + 1;
    const bodies = headless.filter((column) => !(hasRowNames && column === first));
    const pairs = bodies.map((body, index): Column => {
      const own = heads[index] ?? body;
      const [left, right] = [Math.min(body.left, own.left), Math.max(body.right, own.right)];
      return { left, right, lines: [head, ...body.lines] };
    });
    const isClear =
      heads.length === bodies.length && pairs.every((pair, index) => !overlapsNext(pair, pairs[index + 1]));
    paired.push(...(isClear ? [...headless.filter((column) => !bodies.includes(column)), ...pairs] : open));
    open = [];
  };
  for (const column of columns) {
    const isWhole = column.lines.includes(head) && column.lines.length > 1;
    if (!isWhole) open.push(column);
    else {
      close();
      paired.push(column);
    }
  }
  close();
  return paired.sort((one, other) => one.left - other.left);
}

const overlapsNext = (column: Column, next: Column | undefined) =>
  next !== undefined && overlap(column, next);

/** A head that is set to the left need not overlap the numbers below it, which are set to the right. */
function withHeadAdopted([next, ...further]: Column[], column: Column): Column[] {
  if (!next) return [column];
  const [onlyLine, ...more] = column.lines;
  if (!onlyLine || more.length > 0 || next.lines.includes(onlyLine)) return [column, next, ...further];
  return [{ left: column.left, right: next.right, lines: [onlyLine, ...next.lines] }, ...further];
}

export function looksLikeTable(rows: readonly string[][], leastFilled = MIN_FILLED_CELLS): boolean {
  const filled = rows.flat().filter(Boolean);
  const width = rows[0]?.length ?? 0;
  return rows.length > 1 && width > 1 && filled.length >= leastFilled;
}

/** Its lines read as well as rows would. */
function isList(run: readonly Line[]): boolean {
  const isArabic = isMostlyArabic(run.flatMap((line) => line.map(({ text }) => text)).join(""));
  const items = run.filter(({ length }) => length > 1);
  const gaps = items.map(([left, right]) => (left && right ? gapBetween(left, right) : 0));
  const areAlike = Math.max(...gaps) - Math.min(...gaps) <= MAX_MARK_SPREAD;
  const numbered = items.filter(([{ text } = EMPTY_CELL]) => isClauseNumber(text) || text === UNREAD_FIGURE);
  // Not all: the footer of a full page stands near.
  const areClauses = numbered.length > CLAUSES_SHARE * items.length;
  return (
    (areAlike || areClauses) &&
    items.every((line) => line.length === 2 && WORDS.test(line[isArabic ? 0 : 1]?.text ?? ""))
  );
}

export function hasShortLines(run: readonly Line[]): boolean {
  const cells = run.flat();
  const lineCount = cells.reduce((sum, cell) => sum + cell.lineCount, 0);
  const isShort = cells.reduce((sum, { text }) => sum + text.length, 0) / lineCount <= MAX_MEAN_LINE_CHARS;
  return isShort && !isRunningText(run);
}

/**
 * Of a page in two columns that is drawn line by line. Chinese has few characters in a line. Justified words stand apart
 * like cells, and then the lines around them span many columns.
 */
function isRunningText(run: readonly Line[]): boolean {
  const cells = run.flat();
  if (cells.filter(isWide).length > MAX_WIDE_SHARE * cells.length) return true;
  const columns = columnsOf(run);
  const spansColumns = (cell: PlacedText) =>
    isWide(cell) && columns.filter((column) => overlap(column, cell)).length > 1;
  return run.filter((line) => line.some(spansColumns)).length > run.length / 2;
}
