/* A chart stands whole on its page, if that is possible, and beside it the letters of its table can still be read. */
import type { OfficePackage } from "../office-package.ts";
import type { CellStyles } from "./cell-styles.ts";
import { SMALL_LETTERS } from "./legible-widths.ts";
import { fittingEdits, LEGIBLE_SCALE, lying, printOf, TOLERANCE, widthBefore } from "./page-width.ts";
import {
  columnWidths,
  drawnWidth,
  heightsAbove,
  isSetByUs,
  LETTERS,
  linesIn,
  rowHeight,
  widerColumns,
  widthForWords,
} from "./row-heights.ts";
import { figureText, widthOfFigure } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  type Edit,
  edited,
  isText,
  type SheetCell,
  type SheetElement,
  scanSheet,
  textOfCell,
  textsInCommon,
} from "./sheet-text.ts";

/** More would make the letters beside a chart too small. */
const MAX_PAGES_ON_ONE = 1.6;
/** Of letters, to be worth more lines in the headings, or a page that lies otherwise than somebody has set it. */
const MUCH_SMALLER = 0.9;
/** Both in characters. Lines end at words, so they are rarely full. */
const [BESIDE_FIGURE, BESIDE_LINES] = [3, 4];

/** Its corner is a cell, and its lengths are in cm. */
interface ChartSize {
  readonly column: number;
  readonly row: number;
  readonly width: number;
  readonly height: number;
}

/**
 * Sets up the page of a sheet for a new chart. One that prints enlarged stands on a single page, and is fitted to it where the
 * chart reaches beyond. Where that makes its letters much smaller, headings over narrow columns get more lines. Answers the cell
 * below the table for a chart beside it with which nobody could read the letters.
 */
export async function fitChart(
  workbook: OfficePackage,
  part: string,
  chart: ChartSize,
  styles: CellStyles,
): Promise<string | null> {
  const xml = await workbook.text(part);
  const print = printOf(xml);
  const { reach, bottom } = placeOf(chart, xml);
  const isOnePage = !print.isFixed && print.scale > 100 && print.width <= TOLERANCE * print.page;
  const isBeyond = reach > print.page || print.scale * bottom > 100 * print.roomOn(print.isAcross)[1];
  const fitted = isOnePage && isBeyond ? edited(xml, fittingEdits(print)) : xml;
  const plain = withPageFor(chart, fitted);
  if (!plain) return null;
  const closer =
    plain.worth < 1 && withPageFor(chart, withHeadingsInLines(fitted, await textsInCommon(workbook), styles));
  const isWorthIt = closer && plain.worth < MUCH_SMALLER * closer.worth;
  const own = isWorthIt ? closer.xml : plain.xml;
  workbook.write(part, own);
  return placeBelow(chart, own);
}

function placeBelow(chart: ChartSize, xml: string): string | null {
  const { room, roomOn, width, lastRow } = printOf(xml);
  const [across] = roomOn(true);
  const letters = room / placeOf(chart, xml).reach;
  const isSmall = LETTERS * letters < SMALL_LETTERS && letters < MUCH_SMALLER * Math.min(1, across / width);
  return isSmall && chart.row <= lastRow ? cellName(1, lastRow + 2) : null;
}

function placeOf({ column, row, width, height }: ChartSize, xml: string) {
  const above = heightsAbove(xml);
  return { reach: widthBefore(xml, column) + width, top: above(row), bottom: above(row) + height, above };
}

/**
 * Turned so that its letters get as large as they can, and set on a single page where the end of one would cut the chart and the
 * sheet is little longer. Null for a sheet that is not fitted to its page.
 */
function withPageFor(chart: ChartSize, xml: string): { xml: string; worth: number } | null {
  const { setup, isFitted, isAcross, roomOn, width, lastRow } = printOf(xml);
  if (!setup || !isFitted) return null;
  const { reach, top, bottom, above } = placeOf(chart, xml);
  const [widest, longest] = [Math.max(reach, width), Math.max(bottom, above(lastRow + 1))];
  const hasOnePage = (attributeOf(setup, "fitToHeight") ?? "1") === "1";
  const [present, turned] = [isAcross, !isAcross].map((isOnSide) => {
    const [across, down] = roomOn(isOnSide);
    const byWidth = Math.min(1, across / widest);
    const end = down / byWidth;
    // Other typefaces may make its rows a little higher.
    const isCut = top < end && TOLERANCE * bottom > end && longest <= MAX_PAGES_ON_ONE * end;
    const isSingle = isCut || hasOnePage || longest <= end;
    return {
      isOnSide,
      isCut,
      worth: isSingle ? Math.min(byWidth, down / longest) : (LEGIBLE_SCALE / 100) * byWidth,
    };
  }) as [Page, Page];
  const { isOnSide, isCut, worth } = present.worth < MUCH_SMALLER * turned.worth ? turned : present;
  const text = lying(setup, isOnSide);
  const own = isCut ? text.replace(/(\sfitToHeight=.)0/, "$11") : text;
  return { xml: edited(xml, [{ start: setup.start, end: setup.end, text: own }]), worth };
}

interface Page {
  readonly isOnSide: boolean;
  readonly isCut: boolean;
  /** How large its letters are, of their usual size. Several pages are worth as much as one that can just be read. */
  readonly worth: number;
}

/** Of a table that we have made, with narrower columns where only the heading is wide. */
function withHeadingsInLines(xml: string, shared: readonly string[], styles: CellStyles): string {
  const widthOf = columnWidths(xml);
  const headings = new Map<number, { cell: SheetCell; text: string }>();
  const needed = new Map<number, number>();
  let top = 0;
  let header: SheetElement | undefined;
  scanSheet(xml, {
    other: (kind, element) => {
      if (kind === "pane") top = Number(attributeOf(element, "ySplit") ?? 0);
    },
    cell: (cell) => {
      const { column, row, value, isBlank, formula } = cell;
      if (isBlank || row < top) return;
      const [text, style] = [isText(cell) ? textOfCell(cell, xml, shared) : "", attributeOf(cell, "s")];
      if (row === top) headings.set(column, { cell, text });
      else {
        const own = text ? drawnWidth(text) : widthOfFigure(figureText(Number(value), style, styles));
        // Nobody knows yet what it gives.
        const width = formula && !value ? Number.POSITIVE_INFINITY : own + BESIDE_FIGURE;
        needed.set(column, Math.max(needed.get(column) ?? 0, width));
      }
    },
    row: (row) => {
      if (row.row === top && isSetByUs(row)) header = row;
    },
  });
  if (!header) return xml;
  const widths = new Map<number, number>();
  const edits: Edit[] = [];
  let lines = 1;
  for (const [column, { cell, text }] of headings) {
    const inTwoLines = drawnWidth(text) / 2 + BESIDE_LINES;
    const width = Math.max(inTwoLines, widthForWords(text), needed.get(column) ?? Number.POSITIVE_INFINITY);
    if (width >= widthOf(column)) continue;
    widths.set(column, width);
    lines = Math.max(lines, linesIn(text, width));
    const style = styles.wrapping(attributeOf(cell, "s"));
    const head = cell.head.replace(/\ss\s*=\s*(?:"[^"]*"|'[^']*')/, "");
    edits.push({ start: cell.start, end: cell.contentStart, text: `<${cell.tag} s="${style}"${head}>` });
  }
  const height = Math.max(Number(attributeOf(header, "ht")), rowHeight(top, lines));
  const start = header.start + 1 + header.tag.length;
  const head = header.head.replace(/(\sht=)["'][^"']*["']/, `$1"${height}"`);
  edits.push({ start, end: start + header.head.length, text: head });
  return edited(xml, [...edits, ...widerColumns(xml, widths, { orNarrower: true })]);
}
