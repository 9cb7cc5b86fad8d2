/* What the user finds in a document, one part a line, as the extraction script writes it for a comparison. */

export interface TableRow {
  /** As a workbook shows it beside the row. */
  readonly number: number;
  readonly cells: readonly string[];
  /** By their columns, from 0. The cells have their results. */
  readonly formulas?: Readonly<Record<number, string>> | undefined;
}

interface TablePart {
  /** Empty for a table in a letter. */
  readonly sheet: string;
  /** Which of the rows name the columns. */
  readonly heads: readonly number[];
  readonly rows: readonly TableRow[];
}

export interface CommentPart {
  readonly comment: string;
  readonly author?: string | undefined;
  /** The marked words, or a cell's address. */
  readonly about: string;
}

export interface TableCell {
  readonly text: string;
  readonly formula: string;
}

export interface RowPart {
  readonly sheet: string;
  readonly number: number;
  readonly cells: readonly TableCell[];
  /** Of its table's columns. */
  readonly headings: readonly string[];
  /** Not for the row that holds these, or a title above it. */
  readonly isBelowHeadings: boolean;
}

/** A text is a paragraph. */
export type DocumentPart = string | CommentPart | RowPart;

/** No document can hold it. */
const MARK = "\u001e";

export const writePart = (part: TablePart | CommentPart): string => MARK + JSON.stringify(part);

export const partsIn = (text: string): DocumentPart[] =>
  text.split("\n").flatMap((line): DocumentPart[] => {
    if (!line.startsWith(MARK)) return line.trim() ? [line.trim()] : [];
    const part: TablePart | CommentPart = JSON.parse(line.slice(MARK.length));
    return "comment" in part ? [part] : rowsOf(part);
  });

function rowsOf({ sheet, heads, rows }: TablePart): RowPart[] {
  const named = heads.map((head) => rows[head]?.cells ?? []);
  const headings = Array.from({ length: Math.max(0, ...named.map(({ length }) => length)) }, (_, column) =>
    named.flatMap((cells) => cells[column] || []).join(" "),
  );
  return rows.map(({ number, cells, formulas }, index) => ({
    ...{ sheet, number, headings, isBelowHeadings: index > Math.max(...heads) },
    cells: cells.map((cell, column) => ({ text: cell, formula: formulas?.[column] ?? "" })),
  }));
}
