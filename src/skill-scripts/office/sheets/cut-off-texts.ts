/*
 * A text that is wider than its column runs on over an empty cell, and ends at a filled one or at the sheet's edge. One in
 * several lines ends where its row does, if somebody has set that row's height.
 */
import { textWidth } from "../look.ts";
import type { OfficePackage } from "../office-package.ts";
import type { CellStyles } from "./cell-styles.ts";
import { columnWidth, columnWidths, usualWidth, withOwnWidths, withRoomForTexts } from "./row-heights.ts";
import { type Change, isFormula, MAX_TEXT_WIDTH, RESULT_WIDTH, rangesOf } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  isReversedSheet,
  isText,
  type SheetCell,
  scanSheet,
  textOfCell,
  textsInCommon,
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

function cutOff(xml: string, changes: readonly Change[], styles: CellStyles): Change[] {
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
  const isReversed = isReversedSheet(xml);
  const runsBack = new Set<string>();
  const filled = new Set<string>();
  /** Of the row that is being read. */
  let inLines: { name: string; change: Change; height: number }[] = [];
  const cutBelow = new Map<string, Change>();
  scanSheet(xml, {
    cell: (cell) => {
      const name = cellName(cell.column, cell.row);
      const [change, style] = [tooWide.get(name), attributeOf(cell, "s")];
      if (change && styles.wraps(style)) {
        tooWide.delete(name);
        const lines = Math.ceil(shownWidth(String(change.value)) / widthOf(change.column));
        if (!styles.fitsNarrowColumn(style))
          inLines.push({ name, change, height: lines * styles.heightOfLine(style) });
      } else if (change && styles.beginsOnRight(style, String(change.value)) !== isReversed)
        runsBack.add(name);
      const isBeside = [-1, 1].some((step) => tooWide.has(cellName(cell.column + step, cell.row)));
      if (isBeside && !cell.isBlank) filled.add(name);
    },
    row: (row) => {
      const isSet = /^(?:1|true)$/.test(attributeOf(row, "customHeight") ?? "");
      for (const { name, change, height } of isSet ? inLines : [])
        if (height > Number(attributeOf(row, "ht"))) cutBelow.set(name, change);
      inLines = [];
    },
    other: (kind, element) => {
      const [first = ""] = kind === "mergeCell" ? (attributeOf(element, "ref") ?? "").split(":") : [];
      tooWide.delete(first);
      cutBelow.delete(first);
    },
  });
  const isCut = ([name, { column, row }]: [string, Change]) =>
    runsBack.has(name)
      ? column === 1 || filled.has(cellName(column - 1, row))
      : filled.has(cellName(column + 1, row));
  return [...[...tooWide].filter(isCut).map(([, change]) => change), ...cutBelow.values()];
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
  const cut = cutOff(xml, changes, styles).filter(({ column }) => !Number.isFinite(widthOf(column)));
  return withRoomFor(xml, cut, styles);
}

/** The same for the words that formulas give, in columns that had room for a figure until these were known. */
export function withRoomForResults(xml: string, results: readonly Change[], styles: CellStyles): string {
  const widthOf = columnWidths(xml);
  const isOpen = (width: number) => width === RESULT_WIDTH || !Number.isFinite(width);
  const cut = cutOff(xml, results, styles).filter(({ column }) => isOpen(widthOf(column)));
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
export async function withRoomBesideNew(
  workbook: OfficePackage,
  xml: string,
  filled: readonly string[],
  changes: readonly Change[],
  styles: CellStyles,
): Promise<string> {
  if (!filled.length) return xml;
  const isFilled = new Set(filled);
  const beside: SheetCell[] = [];
  const merged = new Set<string | undefined>();
  let last: SheetCell | undefined;
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank) return;
      const isNext = last?.row === cell.row && last.column === cell.column - 1;
      if (last && isNext && isText(last) && isFilled.has(cellName(cell.column, cell.row))) beside.push(last);
      last = cell;
    },
    other: (kind, element) => kind === "mergeCell" && merged.add(attributeOf(element, "ref")?.split(":")[0]),
  });
  if (!beside.length) return xml;
  const written = new Set(changes.map(({ column, row }) => cellName(column, row)));
  const shared = await textsInCommon(workbook);
  const widthOf = shownWidths(xml);
  const isReversed = isReversedSheet(xml);
  const cut = beside.flatMap((cell): Change[] => {
    const { column, row } = cell;
    const [name, style, value] = [
      cellName(column, row),
      attributeOf(cell, "s"),
      textOfCell(cell, xml, shared),
    ];
    const isWhole = !isWider(value, widthOf(column)) || styles.wraps(style);
    const isApart =
      written.has(name) || merged.has(name) || styles.beginsOnRight(style, value) !== isReversed;
    return isWhole || isApart ? [] : [{ column, row, value }];
  });
  return withRoomFor(xml, cut, styles);
}
