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
}

export type Span = Pick<PlacedText, "left" | "right">;

// In font sizes.
export const SAME_LINE = 0.4;
export const WORD_GAP = 0.15;
const CELL_GAP = 0.35;

export const overlap = (one: Span, other: Span): boolean =>
  one.left <= other.right && other.left <= one.right;

/** In font sizes, on whichever side the other stands. Negative when they overlap. */
export const gapBetween = (text: PlacedText, other: Span | undefined): number =>
  other ? Math.max(text.left - other.right, other.left - text.right) / text.fontSize : 0;

export const isSameLine = (text: PlacedText, other: PlacedText): boolean =>
  Math.abs(text.y - other.y) <= SAME_LINE * text.fontSize;

/** Joins each text to the one before it, unless a gap parts them. */
export function cellsOf(texts: readonly PlacedText[]): PlacedText[] {
  const cells: PlacedText[] = [];
  for (const text of texts) {
    const cell = cells.at(-1);
    const gap = gapBetween(text, cell);
    if (!cell || gap > CELL_GAP || !isSameLine(text, cell)) cells.push(text);
    else cells[cells.length - 1] = joined(cell, text, gap > WORD_GAP ? " " : "");
  }
  return cells;
}

export const joined = (first: PlacedText, second: PlacedText, between: string): PlacedText => ({
  ...first,
  text: first.text + between + second.text,
  left: Math.min(first.left, second.left),
  right: Math.max(first.right, second.right),
  lastY: Math.max(first.lastY, second.lastY),
});
