import { isMostlyArabic } from "./arabic.ts";
import type { GridCell } from "./drawn-grids.ts";

/** A piece of a PDF page's text, and where it stands. */
export interface PlacedText {
  readonly text: string;
  readonly left: number;
  readonly right: number;
  /** Of the first base line, growing down the page. */
  readonly y: number;
  /** Of the last base line. */
  readonly lastY: number;
  readonly lineCount: number;
  readonly fontSize: number;
  /** Where its line leads on the page as it is shown, from `left` on: to the right unless it is given. */
  readonly direction?: readonly [right: number, down: number];
  /** Never one text with what stands beside it, however near that is. */
  readonly isCell?: true;
  /** The same for the parts of such a text, however near those of the next one are. */
  readonly cellText?: object;
  /** The same for texts that are parts of one, however far apart they stand. */
  readonly line?: object;
  /** Where the page draws the nearest line, or edge of an area, below it that reaches beyond it, as between two rows. */
  readonly floor?: number | undefined;
  /** Within the drawn lines of a table. */
  readonly cell?: GridCell;
  /** Those of a wrapped cell. */
  readonly lines?: readonly PlacedText[] | undefined;
  /** Of a formula: the base lines of its highest and its lowest text. */
  readonly reach?: readonly [first: number, last: number];
  /** Its last word goes on in the line below. */
  readonly isBroken?: boolean | undefined;
  /** Among the pieces of its page, those that it was joined from. */
  readonly pieces?: readonly number[];
}

export type Span = Pick<PlacedText, "left" | "right">;

// In font sizes.
/** Nearer than half a line: baselines of one row differ where its cells are in different scripts. */
export const SAME_LINE = 0.5;
export const WORD_GAP = 0.15;
export const CELL_GAP = 0.35;
/** Without one gap as wide as this, a line is running text. */
export const ROW_GAP = 0.9;

export const overlap = (one: Span, other: Span): boolean =>
  one.left <= other.right && other.left <= one.right;

/** In font sizes, on whichever side the other stands. Negative when they overlap. */
export const gapBetween = (text: PlacedText, other: Span | undefined): number =>
  other ? Math.max(text.left - other.right, other.left - text.right) / text.fontSize : 0;

export const isSameLine = (text: PlacedText, other: PlacedText): boolean =>
  Math.abs(text.y - other.y) <= SAME_LINE * text.fontSize;

export const isParted = (above: PlacedText, below: PlacedText): boolean =>
  above.floor !== undefined && above.floor < below.y - SAME_LINE * below.fontSize;

/** Joins each text to the one before it, unless a gap parts them. */
export function cellsOf(texts: readonly PlacedText[]): PlacedText[] {
  const cells: { whole: PlacedText; readonly parts: PlacedText[] }[] = [];
  for (const text of texts) {
    const cell = cells.at(-1);
    const gap = gapBetween(text, cell?.whole);
    const isOfNext = text.cellText && cell?.whole.cellText && text.cellText !== cell.whole.cellText;
    const isApart = isOfNext || (gap > CELL_GAP && !(text.line && text.line === cell?.whole.line));
    if (!cell || text.isCell || cell.whole.isCell || isApart || !isSameLine(text, cell.whole))
      cells.push({ whole: text, parts: [text] });
    else {
      cell.parts.push(text);
      cell.whole = joined(cell.whole, text, gap > WORD_GAP ? " " : "");
    }
  }
  return cells.map(({ whole, parts }) => (isMostlyArabic(whole.text) ? inDrawnOrder(parts) : whole));
}

/** Arabic begins on the right, and a figure in it on the left. */
export const inDrawnOrder = (parts: readonly PlacedText[]): PlacedText =>
  parts
    .toSorted((one, other) => (one.pieces?.[0] ?? 0) - (other.pieces?.[0] ?? 0))
    .reduce((cell, text, index, sorted) =>
      joined(cell, text, gapBetween(text, sorted[index - 1]) > WORD_GAP ? " " : ""),
    );

export const joined = (first: PlacedText, second: PlacedText, between: string): PlacedText => ({
  ...first,
  text: first.text + between + second.text,
  left: Math.min(first.left, second.left),
  right: Math.max(first.right, second.right),
  lines: undefined,
  isBroken: second.isBroken,
  lastY: Math.max(first.lastY, second.lastY),
  pieces: [...(first.pieces ?? []), ...(second.pieces ?? [])],
});
