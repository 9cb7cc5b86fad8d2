/*
 * The lists that people bring have columns which are too narrow. On a screen one widens them, but on paper a date that shows as
 * "###" and a telephone number without its end are lost.
 */
import type { OfficePackage } from "../office-package.ts";
import { CellStyles } from "./cell-styles.ts";
import { BEFORE_TEXT, shownWidth } from "./cut-off-texts.ts";
import { WITH_OTHER_LETTERS, widthBefore } from "./page-width.ts";
import { roomsIn, widthOfRoom } from "./rooms-of-texts.ts";
import {
  MAX_ROW_HEIGHT,
  UNBROKEN,
  usualWidth,
  widerColumns,
  widthOfLetters,
  withOwnWidths,
} from "./row-heights.ts";
import { figureText, rangesOf, widthOfFigure } from "./sheet-changes.ts";
import {
  attributeOf,
  columnLetters,
  type Edit,
  edited,
  isText,
  type SheetCell,
  type SheetElement,
  scanSheet,
  sheetParts,
  textOfCell,
  textsInCommon,
} from "./sheet-text.ts";
import { sheetsShown } from "./shown-sheets.ts";

/** In cm, how wide a sheet may get before its page is turned, and then with letters of about eight points. */
const [UPRIGHT_WIDTH, LEGIBLE_WIDTH] = [20.5, 31];
/** In characters, the widest that a column gets for its texts there. What is longer has several lines. */
const WIDEST_FOR_TEXTS = [40, 30, 20, 12];
const UPRIGHT = WIDEST_FOR_TEXTS.slice(0, -1).map((widest) => [UPRIGHT_WIDTH, widest] as const);
const ON_SIDE = WIDEST_FOR_TEXTS.map((widest) => [LEGIBLE_WIDTH, widest] as const);
/** In typefaces that take the place of missing ones, and with room between the lines. */
const HIGHER_LINES = 1.25;
/** In characters, what a line leaves free where the next word does not fit. */
const ENDS_OF_LINES = 2;

/** Some programs give all columns that a sheet can have a width. */
const MOST_COLUMNS = 1000;

/** A cell that its column is too narrow for. */
interface Hidden {
  readonly cell: SheetCell;
  /** Of its column, in characters, as all of these. */
  readonly width: number;
  readonly needed: number;
  /** What cannot stand in several lines. All of a figure. */
  readonly least: number;
  readonly isFigure: boolean;
}

interface LowCell {
  readonly cell: SheetCell;
  readonly height: number;
}

interface HiddenInSheet {
  readonly cells: readonly Hidden[];
  /** Those with several lines whose row has a height of its own and cuts some off, with the one that they need. */
  readonly lowCells: readonly LowCell[];
  readonly lastColumn: number;
}

/** `wider` is by how much letters may be wider than they are known to be. */
function hiddenIn(xml: string, shared: readonly string[], styles: CellStyles, wider: number): HiddenInSheet {
  const usual = usualWidth(xml);
  const roomOf = roomsIn(xml, styles);
  const widths = new Map<number, number>();
  const widthOf = (column: number) => widths.get(column) ?? usual;
  const lowCells: LowCell[] = [];
  const found: Hidden[] = [];
  let lastColumn = 0;
  let cells: SheetCell[] = [];
  const readRow = (row: SheetElement) => {
    const isFixed = /^(?:1|true)$/.test(attributeOf(row, "customHeight") ?? "");
    const rowHeight = isFixed ? Number(attributeOf(row, "ht")) : Number.POSITIVE_INFINITY;
    for (const cell of cells) {
      const [style, type = "n"] = [attributeOf(cell, "s"), attributeOf(cell, "t")];
      const width = widthOf(cell.column);
      if (!width || styles.fitsNarrowColumn(style)) continue;
      if (type === "n") {
        const shown = cell.value && figureText(Number(cell.value), style, styles);
        const needed = shown ? widthOfFigure(shown) * styles.sizeOf(style) : 0;
        if (needed > width && !roomOf(cell, shown, cells).isMerged)
          found.push({ cell, width, needed, least: needed, isFigure: true });
        continue;
      }
      if (!isText(cell)) continue;
      const text = textOfCell(cell, xml, shared);
      const widthFor = (some: string) => shownWidth(some) * styles.sizeOf(style) + BEFORE_TEXT;
      if (styles.wraps(style)) {
        const lines = text.split("\n").reduce((sum, line) => sum + Math.ceil(widthFor(line) / width), 0);
        const height = lines * styles.heightOfLine(style);
        if (height > rowHeight && !roomOf(cell, text, cells).isMerged)
          lowCells.push({ cell, height: HIGHER_LINES * height });
        continue;
      }
      const needed = widthFor(text);
      // For what runs on over empty cells, its whole column would get wider.
      const widest = Math.min(wider * needed, widthOfLetters(text) * styles.sizeOf(style) + BEFORE_TEXT);
      const surely = Math.max(needed, widest);
      if (surely <= width) continue;
      const room = roomOf(cell, text, cells);
      if (room.isMerged || room.isOpen || surely <= widthOfRoom(room, widthOf)) continue;
      const words = (text.match(UNBROKEN) ?? []).map(widthFor);
      found.push({ cell, width, needed, least: Math.max(0, ...words), isFigure: false });
    }
  };
  scanSheet(xml, {
    cell: (cell) => {
      if (cell.isBlank) return;
      cells.push(cell);
      lastColumn = Math.max(lastColumn, cell.column);
    },
    row: (row) => {
      if (!isHidden(row)) readRow(row);
      cells = [];
    },
    other: (kind, element) => {
      if (kind !== "col") return;
      const [first = 0, last = 0] = ["min", "max"].map((name) => Number(attributeOf(element, name)));
      const width = isHidden(element) ? 0 : Number(attributeOf(element, "width") ?? usual);
      for (let column = first; column <= Math.min(last, MOST_COLUMNS); column += 1) widths.set(column, width);
    },
  });
  return { cells: found, lowCells, lastColumn };
}

const isHidden = (element: SheetElement) => /^(?:1|true)$/.test(attributeOf(element, "hidden") ?? "");

async function* printedSheets(workbook: OfficePackage, wider = 1) {
  const shared = await textsInCommon(workbook);
  const styles = await CellStyles.of(workbook);
  const parts = await sheetParts(workbook);
  for (const sheet of await sheetsShown(workbook)) {
    const part = parts.get(sheet);
    if (!part) continue;
    const xml = await workbook.text(part);
    yield { sheet, part, xml, styles, ...hiddenIn(xml, shared, styles, wider) };
  }
}

/** The cells that nobody can read whole on paper. */
export async function cellsHiddenOnPaper(workbook: OfficePackage) {
  const [figuresTooWide, textsCutOff]: [string[], string[]] = [[], []];
  for await (const { sheet, cells } of printedSheets(workbook))
    for (const [isFigure, list] of [
      [true, figuresTooWide],
      [false, textsCutOff],
    ] as const)
      for (const range of rangesOf(cells.filter((one) => one.isFigure === isFigure).map(({ cell }) => cell)))
        list.push(`${sheet}!${range}`);
  return { figuresTooWide, textsCutOff };
}

/**
 * For a copy to print, in which each column is wide enough for its figures, and for its texts as far as a page allows: longer ones
 * get more lines. Answers the columns that were too narrow in the workbook's own typeface, and the texts that have more lines than
 * a row can.
 */
export async function makeRoomOnPaper(
  workbook: OfficePackage,
): Promise<{ readonly isChanged: boolean; readonly widened: string[]; readonly cutOff: string[] }> {
  const [widened, cutOff]: [string[], string[]] = [[], []];
  let isChanged = false;
  const sheets = printedSheets(workbook, WITH_OTHER_LETTERS);
  for await (const { sheet, part, xml, styles, cells, lowCells, lastColumn } of sheets) {
    if (!cells.length && !lowCells.length) continue;
    const columns = new Map<number, { width: number; needed: number; least: number }>();
    for (const { cell, width, needed, least } of cells) {
      const known = columns.get(cell.column) ?? { width, needed: 0, least: 0 };
      known.needed = Math.max(known.needed, needed);
      known.least = Math.max(known.least, Math.min(least, WIDEST_FOR_TEXTS[0] ?? 0));
      columns.set(cell.column, known);
    }
    let widths = new Map<number, number>();
    const isOnSide = /\sorientation="landscape"/.test(xml);
    for (const [page, widest] of isOnSide ? ON_SIDE : [...UPRIGHT, ...ON_SIDE]) {
      widths = new Map(
        [...columns].map(([column, { width, needed, least }]) => [
          column,
          Math.max(width, Math.ceil(WITH_OTHER_LETTERS * Math.max(least, Math.min(needed, widest)))),
        ]),
      );
      if (widthBefore(withWidths(xml, widths), lastColumn + 1) <= page) break;
    }
    const inLines = cells.filter(
      ({ cell, needed, isFigure }) => !isFigure && needed > (widths.get(cell.column) ?? 0),
    );
    const higher = inLines.map(({ cell, needed }): LowCell => {
      const lines = Math.ceil(needed / ((widths.get(cell.column) ?? 0) - ENDS_OF_LINES));
      return { cell, height: HIGHER_LINES * lines * styles.heightOfLine(attributeOf(cell, "s")) };
    });
    const heights = new Map<number, number>();
    for (const { cell, height } of [...lowCells, ...higher])
      heights.set(cell.row, Math.min(MAX_ROW_HEIGHT, Math.max(heights.get(cell.row) ?? 0, height)));
    const tooLong = higher.filter(({ height }) => height > MAX_ROW_HEIGHT).map(({ cell }) => cell);
    for (const range of rangesOf(tooLong)) cutOff.push(`${sheet}!${range}`);
    workbook.write(part, withWidths(withLines(xml, inLines, heights, styles), widths));
    isChanged = true;
    const narrow = [...columns].flatMap(([column, { width, needed }]) => (needed > width ? column : []));
    const letters = narrow.sort((one, other) => one - other).map(columnLetters);
    if (letters.length) widened.push(`${sheet}: ${letters.join(", ")}`);
  }
  return { isChanged, widened, cutOff };
}

function withWidths(xml: string, widths: ReadonlyMap<number, number>): string {
  const own = withOwnWidths(xml, widths);
  return edited(own, widerColumns(own, widths));
}

/** LibreOffice leaves each row of a file from Excel as high as it is. */
function withLines(
  xml: string,
  inLines: readonly Hidden[],
  heights: ReadonlyMap<number, number>,
  styles: CellStyles,
): string {
  const edits: Edit[] = inLines.map(({ cell }) => {
    const head = cell.head.replace(/\ss\s*=\s*(?:"[^"]*"|'[^']*')/, "");
    const text = `<${cell.tag} s="${styles.wrapping(attributeOf(cell, "s"))}"${head}>`;
    return { start: cell.start, end: cell.contentStart, text };
  });
  scanSheet(xml, {
    row: ({ row, tag, head, start, contentStart }) => {
      const height = heights.get(row);
      if (!height) return;
      const free = head.replace(/\s(?:ht|customHeight)\s*=\s*(?:"[^"]*"|'[^']*')/g, "");
      const text = `<${tag} ht="${Math.ceil(height)}" customHeight="1"${free}>`;
      edits.push({ start, end: contentStart, text });
    },
  });
  return edited(xml, edits);
}
