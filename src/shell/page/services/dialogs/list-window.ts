/** Of a long list only the rows around the visible ones are drawn, or each key press would redraw thousands. */

/** As the style sheet has it. */
const ROW_HEIGHT = 32;
const LIST_PADDING = 4;
/** More than fit on any screen, so that one chunk on either side covers what a scroll can reveal at once. */
const CHUNK_ROWS = 80;

export interface ListWindow {
  first: number;
  end: number;
  /** The room that the rows before and after take, in pixels. */
  spaceBefore: number;
  spaceAfter: number;
}

export function listWindow(chunk: number, count: number): ListWindow {
  const first = Math.min(count, Math.max(0, chunk - 1) * CHUNK_ROWS);
  const end = Math.min(count, (chunk + 2) * CHUNK_ROWS);
  return { first, end, spaceBefore: first * ROW_HEIGHT, spaceAfter: (count - end) * ROW_HEIGHT };
}

export function chunkInSight(list: HTMLElement): number {
  return Math.floor(list.scrollTop / (CHUNK_ROWS * ROW_HEIGHT));
}

/** Scrolls no further than needed; without a row, back to the beginning. */
export function scrollToRow(list: HTMLElement, row: number): void {
  const top = Math.max(0, row) * ROW_HEIGHT;
  const lowest = top + ROW_HEIGHT + 2 * LIST_PADDING - list.clientHeight;
  list.scrollTop = Math.min(top, Math.max(list.scrollTop, lowest));
}
