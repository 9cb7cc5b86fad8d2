/*
 * A text that is wider than its room ends at a filled cell, at the last of its merged ones or at the sheet's edge. One in several
 * lines ends where its row does, if somebody has set that row's height.
 */
import { textWidth } from "../look.ts";
import type { CellStyles } from "./cell-styles.ts";
import { type Room, roomsIn, widthOfRoom } from "./rooms-of-texts.ts";
import {
  columnWidth,
  columnWidths,
  usualHeight,
  usualWidth,
  withOwnWidths,
  withRoomForTexts,
} from "./row-heights.ts";
import { type Change, isFormula, MAX_TEXT_WIDTH, RESULT_WIDTH, rangesOf } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  isReversedSheet,
  isText,
  type SheetCell,
  scanSheet,
  textOfCell,
} from "./sheet-text.ts";

/** A column's width counts digits, and most letters are narrower. */
const LETTERS_A_DIGIT = 1.2;
const NARROW_SIGNS = /[^\p{Nd}\p{Script=Han}]/gu;

export const shownWidth = (text: string) => {
  const narrow = textWidth(text.match(NARROW_SIGNS)?.join("") ?? "");
  return textWidth(text) - narrow + narrow / LETTERS_A_DIGIT;
};

/** In digits, the blank before a text. It is whole as long as its end is in its cell, so none counts behind it. */
export const BEFORE_TEXT = 0.35;

const isWider = (text: string, column: number) => shownWidth(text) + BEFORE_TEXT > column;

/** On the page, each column has a width. */
function shownWidths(xml: string): (column: number) => number {
  const [widthOf, usual] = [columnWidths(xml), usualWidth(xml)];
  return (column) => (Number.isFinite(widthOf(column)) ? widthOf(column) : usual);
}

/** Those among the changes. */
export const textsCutOff = (...given: Parameters<typeof cutOff>): string[] => rangesOf(cutOff(...given));

/** `isMerged` tells that its column's width alone does not decide. */
type CutOff = Change & { readonly isMerged: boolean };

function cutOff(xml: string, changes: readonly Change[], styles: CellStyles): CutOff[] {
  const widthOf = shownWidths(xml);
  const tooWide = new Map(
    changes
      .filter(
        ({ column, value }) =>
          typeof value === "string" && !isFormula(value) && isWider(value, widthOf(column)),
      )
      .map((change) => [cellName(change.column, change.row), change]),
  );
  if (!tooWide.size) return [];
  const roomOf = roomsIn(xml, styles);
  const usual = usualHeight(xml);
  const heights = new Map<number, number>();
  const inLines: { readonly found: CutOff; readonly room: Room; readonly height: number }[] = [];
  const cut: CutOff[] = [];
  let cells: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => cells.push(cell),
    row: (row) => {
      const height = Number(attributeOf(row, "ht") ?? usual);
      const isSet = /^(?:1|true)$/.test(attributeOf(row, "customHeight") ?? "");
      heights.set(row.row, height);
      for (const cell of cells) {
        const change = tooWide.get(cellName(cell.column, cell.row));
        if (!change) continue;
        const [text, style] = [String(change.value), attributeOf(cell, "s")];
        if (styles.fitsNarrowColumn(style)) continue;
        const room = roomOf(cell, text, cells);
        const found = { ...change, isMerged: room.isMerged };
        const width = widthOfRoom(room, widthOf) / styles.sizeOf(style);
        if (!styles.wraps(style)) {
          if (!room.isOpen && isWider(text, width)) cut.push(found);
          continue;
        }
        const lines = text.split("\n").reduce((sum, line) => sum + Math.ceil(shownWidth(line) / width), 0);
        // Programs make a row higher for its texts, but not for merged ones.
        if (lines > 1 && (isSet || room.isMerged))
          inLines.push({ found, room, height: lines * styles.heightOfLine(style) });
      }
      cells = [];
    },
  });
  const heightOf = ({ row }: CutOff, room: Room) =>
    Array.from({ length: room.row - row + 1 }, (_, index) => heights.get(row + index) ?? usual).reduce(
      (sum, height) => sum + height,
    );
  const tooLow = inLines.filter(({ found, room, height }) => height > heightOf(found, room));
  return [...cut, ...tooLow.map(({ found }) => found)];
}

/**
 * Nobody has chosen the width of a column that had none of its own in the `former` sheet, as in a template for a list. So it follows
 * the new texts.
 */
export function withRoomInUsualColumns(
  xml: string,
  former: string,
  changes: readonly Change[],
  styles: CellStyles,
): string {
  const widthOf = columnWidths(former);
  const cut = cutOff(xml, changes, styles).filter(
    ({ column, isMerged }) => !isMerged && !Number.isFinite(widthOf(column)),
  );
  return withRoomFor(xml, cut, styles);
}

/** The same for the words that formulas give, in columns that had room for a figure until these were known. */
export function withRoomForResults(xml: string, results: readonly Change[], styles: CellStyles): string {
  const widthOf = columnWidths(xml);
  const isOpen = (width: number) => width === RESULT_WIDTH || !Number.isFinite(width);
  const cut = cutOff(xml, results, styles).filter(
    ({ column, isMerged }) => !isMerged && isOpen(widthOf(column)),
  );
  return withRoomFor(xml, cut, styles);
}

function withRoomFor(xml: string, cut: readonly Change[], styles: CellStyles): string {
  const widths = new Map<number, number>();
  for (const { column, value } of cut) {
    const needed = Math.min(MAX_TEXT_WIDTH, columnWidth(textWidth(String(value))));
    widths.set(column, Math.max(widths.get(column) ?? 0, needed));
  }
  return withRoomForTexts(withOwnWidths(xml, widths), cut, styles, (column) => widths.has(column));
}

/**
 * The sheet with room for the texts that ran on over a cell which was empty until now, as remarks do in a table's last column.
 * `filled` are the names of those cells.
 */
export function withRoomBesideNew(
  xml: string,
  filled: readonly string[],
  changes: readonly Change[],
  styles: CellStyles,
  shared: readonly string[],
): string {
  if (!filled.length) return xml;
  const isFilled = new Set(filled);
  const beside: SheetCell[] = [];
  let last: SheetCell | undefined;
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank) return;
      const isNext = last?.row === cell.row && last.column === cell.column - 1;
      if (last && isNext && isText(last) && isFilled.has(cellName(cell.column, cell.row))) beside.push(last);
      last = cell;
    },
  });
  if (!beside.length) return xml;
  const written = new Set(changes.map(({ column, row }) => cellName(column, row)));
  const widthOf = shownWidths(xml);
  const roomOf = roomsIn(xml, styles);
  const isReversed = isReversedSheet(xml);
  const cut = beside.flatMap((cell): Change[] => {
    const { column, row } = cell;
    const [style, value] = [attributeOf(cell, "s"), textOfCell(cell, xml, shared)];
    const isWhole = !isWider(value, widthOf(column)) || styles.wraps(style);
    const isApart =
      written.has(cellName(column, row)) ||
      roomOf(cell, value, [cell]).isMerged ||
      styles.beginsOnRight(style, value) !== isReversed;
    return isWhole || isApart ? [] : [{ column, row, value }];
  });
  return withRoomFor(xml, cut, styles);
}
