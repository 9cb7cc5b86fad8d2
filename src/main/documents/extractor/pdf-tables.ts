/* A PDF knows no tables, only texts at places. Lines whose texts stand apart, in the same columns, are taken for one. */

export interface PlacedText {
  readonly text: string;
  readonly left: number;
  readonly right: number;
  /** Of the base line, growing down the page. */
  readonly y: number;
  readonly fontSize: number;
}

type Line = PlacedText[];
type Span = { readonly left: number; readonly right: number };
type Column = Span & { readonly lines: readonly Line[] };

// In font sizes.
const SAME_LINE = 0.4;
const WORD_GAP = 0.15;
const CELL_GAP = 0.35;
/** Without one gap as wide as this, a line is running text. */
const ROW_GAP = 0.9;
const MAX_ROW_DISTANCE = 4;

/** Above it, columns are running text. */
const MAX_MEAN_CELL_CHARS = 30;
const MIN_FILLED_CELLS = 6;
const LIST_MARK = /^(?:[^\p{L}\p{N}]|\(?\w{1,2}[.)])$/u;

export function findTables(texts: readonly PlacedText[]): string[][][] {
  return runsOfRows(linesOf(texts).map(cellsOf)).map(gridOf).filter(looksLikeTable);
}

function linesOf(texts: readonly PlacedText[]): Line[] {
  const lines: Line[] = [];
  for (const text of texts.filter((one) => one.text.trim()).sort((one, other) => one.y - other.y)) {
    const line = lines.at(-1);
    if (line?.[0] && text.y - line[0].y <= SAME_LINE * text.fontSize) line.push(text);
    else lines.push([text]);
  }
  return lines.map((line) => line.sort((one, other) => one.left - other.left));
}

const gapBefore = (text: PlacedText, before: Span | undefined): number =>
  before ? (text.left - before.right) / text.fontSize : 0;

function cellsOf(line: Line): Line {
  const cells: Line = [];
  for (const text of line) {
    const cell = cells.at(-1);
    const gap = gapBefore(text, cell);
    if (!cell || gap > CELL_GAP) cells.push(text);
    else {
      const joined = [cell.text, text.text].join(gap > WORD_GAP ? " " : "");
      cells[cells.length - 1] = { ...cell, text: joined, right: Math.max(cell.right, text.right) };
    }
  }
  return cells;
}

const overlap = (one: Span, other: Span): boolean => one.left <= other.right && other.left <= one.right;

const isOneCell = (line: Line): boolean =>
  line.every((text, position) => gapBefore(text, line[position - 1]) <= ROW_GAP);

/** A line of one cell goes on with a run when it stands right of the first column: a cell's text was wrapped. */
function runsOfRows(lines: readonly Line[]): Line[][] {
  const runs: Line[][] = [];
  let run: Line[] = [];
  for (const line of lines) {
    const [first] = line;
    const isNear = first && first.y - (run.at(-1)?.[0]?.y ?? first.y) <= MAX_ROW_DISTANCE * first.fontSize;
    const isWrapped = first && first.left > (run[0]?.[0]?.right ?? Number.POSITIVE_INFINITY);
    if (!isNear || (isOneCell(line) && !isWrapped)) run = [];
    if (isOneCell(line) && run.length === 0) continue;
    if (run.length === 0) runs.push(run);
    run.push(line);
  }
  return runs;
}

function gridOf(run: readonly Line[]): string[][] {
  const columns = columnsOf(run);
  const rows: string[][] = [];
  for (const line of run) {
    if (!isOneCell(line)) rows.push(columns.map(() => ""));
    const row = rows.at(-1) ?? [];
    for (const cell of line) {
      const column = columns.findIndex((span) => overlap(span, cell));
      row[column] = `${row[column] ?? ""} ${cell.text}`.trim();
    }
  }
  return rows;
}

/**
 * Cells that overlap from left to right share a column, however they are aligned in it. The narrow ones come first,
 * so that a cell which spans columns finds them there, and leaves apart those that some line fills both.
 */
function columnsOf(run: readonly Line[]): Column[] {
  const width = ({ left, right }: Span) => right - left;
  const cells = run.flatMap((line) =>
    line.map(({ left, right }): Column => ({ left, right, lines: [line] })),
  );
  let columns: Column[] = [];
  for (const cell of cells.sort((one, other) => width(one) - width(other))) {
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
  return columns.sort((one, other) => one.left - other.left).reduceRight(withHeadAdopted, []);
}

/** A head that is set to the left need not overlap the numbers below it, which are set to the right. */
function withHeadAdopted([next, ...further]: Column[], column: Column): Column[] {
  if (!next) return [column];
  const [onlyLine, ...more] = column.lines;
  if (!onlyLine || more.length > 0 || next.lines.includes(onlyLine)) return [column, next, ...further];
  return [{ left: column.left, right: next.right, lines: [onlyLine, ...next.lines] }, ...further];
}

function looksLikeTable(rows: readonly (readonly string[])[]): boolean {
  const filled = rows.flat().filter(Boolean);
  const width = rows[0]?.length ?? 0;
  if (rows.length < 2 || width < 2 || filled.length < MIN_FILLED_CELLS) return false;
  if (width === 2 && rows.every(([mark = ""]) => LIST_MARK.test(mark))) return false;
  return filled.join("").length / filled.length <= MAX_MEAN_CELL_CHARS;
}
