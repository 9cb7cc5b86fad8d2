/*
 * No program makes a row higher for a text in merged cells, such as the title of a list. In a table of ours, a longer one gets
 * its room from us.
 */
import type { CellStyles } from "./cell-styles.ts";
import { printOf, surelyWithin, WITH_OTHER_LETTERS } from "./page-width.ts";
import { type Room, roomsIn, widthOfRoom } from "./rooms-of-texts.ts";
import {
  columnsOfHeading,
  columnWidths,
  HEADING_ROOM,
  heightEdit,
  isSetByUs,
  LARGE_LETTERS,
  LETTERS,
  linesOfHeading,
  MAX_ROW_HEIGHT,
  styleEdit,
  widerColumns,
  widthForHeading,
} from "./row-heights.ts";
import { type Change, isFormula } from "./sheet-changes.ts";
import { attributeOf, cellName, edited, type SheetCell, type SheetElement, scanSheet } from "./sheet-text.ts";

interface LongText extends Pick<Room, "columns" | "isMerged"> {
  readonly text: string;
  readonly cell: SheetCell;
  readonly row: SheetElement;
  readonly points: number;
  readonly isHeading: boolean;
}

/**
 * A heading has several lines only where wider columns would cost the page its large letters. That of a section, which runs on
 * over the cells beside it, gets these merged then.
 */
export function withRoomInMerged(xml: string, changes: readonly Change[], styles: CellStyles): string {
  const { texts, merges } = longTexts(xml, changes, styles);
  if (!texts.length || !merges) return xml;
  const widthOf = columnWidths(xml);
  const widths = new Map<number, number>();
  const { room, scale, ofCells } = printOf(xml);
  const newWidthOf = (column: number) => widths.get(column) ?? widthOf(column);
  const linesOf = (one: LongText) => linesOfHeading(one.text, widthOfRoom(one, newWidthOf), one.points);
  for (const one of texts) {
    if (!one.isHeading || linesOf(one) === 1) continue;
    const needed = widthForHeading(one.text, 1, one.points);
    const share = Math.max(1, needed / widthOfRoom(one, newWidthOf));
    const letters = surelyWithin(room, share * ofCells, WITH_OTHER_LETTERS);
    if (letters < Math.min(LARGE_LETTERS, scale)) continue;
    for (const column of one.columns) widths.set(column, share * newWidthOf(column));
  }
  const edits = widerColumns(xml, widths);
  const merged: string[] = [];
  const heights = new Map<SheetElement, number>();
  for (const one of texts) {
    const { cell, row, columns, points, isMerged } = one;
    const lines = linesOf(one);
    if (lines === 1) continue;
    const height = Math.min(MAX_ROW_HEIGHT, Math.ceil(HEADING_ROOM * points * lines));
    heights.set(row, Math.max(height, heights.get(row) ?? Number(attributeOf(row, "ht") ?? 0)));
    if (isMerged) continue;
    const prefix = merges.tag.slice(0, -"mergeCells".length);
    const range = `${cellName(cell.column, row.row)}:${cellName(Math.max(...columns), row.row)}`;
    merged.push(`<${prefix}mergeCell ref="${range}"/>`);
    edits.push(styleEdit(cell, styles.wrapping(attributeOf(cell, "s"))));
  }
  for (const [row, height] of heights) edits.push(heightEdit(row, height));
  const { tag, start, contentStart: end } = merges;
  if (merged.length) edits.push({ start, end, text: `<${tag}>${merged.join("")}` });
  return edited(xml, edits);
}

/** Of the new ones, those with several cells of a row, if their table is one of ours. */
function longTexts(xml: string, changes: readonly Change[], styles: CellStyles) {
  const given = new Map(
    changes.flatMap(({ column, row, value }) =>
      typeof value === "string" && !isFormula(value) ? [[cellName(column, row), value] as const] : [],
    ),
  );
  const texts: LongText[] = [];
  let merges: SheetElement | undefined;
  if (!given.size || !xml.includes("mergeCells")) return { texts, merges };
  const roomOf = roomsIn(xml, styles);
  let isOurs = false;
  let cells: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => cells.push(cell),
    row: (row) => {
      // Many programs give a title such a height.
      isOurs ||= row.row > 1 && isSetByUs(row);
      for (const cell of cells) {
        const text = given.get(cellName(cell.column, cell.row));
        if (text === undefined) continue;
        const [room, style] = [roomOf(cell, text, cells), attributeOf(cell, "s")];
        const { isMerged } = room;
        const mayGrow = isMerged
          ? room.row === row.row && styles.wraps(style) && !styles.fitsNarrowColumn(style)
          : isSetByUs(row);
        const columns = isMerged ? room.columns : columnsOfHeading(room, cells, styles);
        if (!mayGrow || columns.length === 1) continue;
        const points = LETTERS * styles.sizeOf(style);
        texts.push({ text, cell, columns, isMerged, row, points, isHeading: styles.isBold(style) });
      }
      cells = [];
    },
    other: (kind, element) => {
      if (kind === "mergeCells") merges = element;
    },
  });
  return { texts: isOurs ? texts : [], merges };
}
