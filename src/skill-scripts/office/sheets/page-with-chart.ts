/* A chart stands whole on its page, if that is possible, and beside it the letters of its table can still be read. */
import type { OfficePackage } from "../office-package.ts";
import type { CellStyles } from "./cell-styles.ts";
import { SMALL_LETTERS } from "./legible-widths.ts";
import {
  type Drawn,
  fittingEdits,
  LEGIBLE_SCALE,
  lying,
  printedAreas,
  printOf,
  scaleDownPage,
  surelyWithin,
  TOLERANCE,
  WITH_OTHER_LETTERS,
  widthBefore,
  withScale,
} from "./page-width.ts";
import {
  columnWidths,
  drawnWidth,
  heightsAbove,
  isSetByUs,
  LETTERS,
  linesIn,
  POINTS_PER_CM,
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
  readonly sheet: string;
  readonly column: number;
  readonly row: number;
  readonly width: number;
  readonly height: number;
  /** Its sheet printed enlarged until now. */
  readonly isLarge: boolean;
  /** The charts and pictures that were there before. */
  readonly others: Drawn;
}

/** As a list with a heading does, on a page of its own. */
export function isEnlarged(xml: string, others: Drawn): boolean {
  const print = printOf(xml, [], others);
  return !print.isFixed && print.scale > 100 && isOnePageWide(print);
}

const isOnePageWide = ({ width, page }: Pick<ReturnType<typeof printOf>, "width" | "page">) =>
  width <= TOLERANCE * page;

/**
 * For a chart below the table between these columns: its room across the page, in cm, and the column that it ends before. A sheet that
 * is wider than its page is parted between two columns.
 */
export function roomForChart(
  xml: string,
  [first, behindTable]: readonly [first: number, behind: number],
  others: Drawn,
): { readonly room: number; readonly behind: number } {
  const print = printOf(xml, [], others);
  const before = widthBefore(xml, first);
  if (print.isFixed || isOnePageWide(print))
    return { room: Math.max(print.room, print.width) - before, behind: behindTable };
  const page = print.page / (TOLERANCE * WITH_OTHER_LETTERS);
  let behind = first;
  while (behind < behindTable && widthBefore(xml, behind + 1) <= page) behind += 1;
  return { room: widthBefore(xml, behind) - before, behind };
}

interface FittedPage {
  /** The cell below the table for a chart beside it with which nobody could read the letters. */
  readonly better: string | null;
  /** How it lies now. */
  readonly isAcross: boolean;
}

/**
 * Sets up the page of a sheet for a new chart. One that prints enlarged stays so as far as the chart fits its single page, and is
 * fitted to it else, as one of which nobody has said how it is to print. Where that makes its letters much smaller, headings over
 * narrow columns get more lines.
 */
export async function fitChart(
  workbook: OfficePackage,
  part: string,
  chart: ChartSize,
  styles: CellStyles,
): Promise<FittedPage> {
  const xml = await workbook.text(part);
  const print = printOf(xml, [], chart.others);
  const largest = chart.isLarge && largestWith(chart, xml);
  if (largest && print.setup && largest.scale > 100) {
    const text = lying(withScale(print.setup, largest.scale), largest.isOnSide);
    workbook.write(part, edited(xml, [{ ...print.setup, text }]));
    return { better: null, isAcross: largest.isOnSide };
  }
  const hasArea = (await printedAreas(workbook)).some(({ name }) => name === chart.sheet);
  const isOpen = !print.isFixed && !print.isSetUp && !hasArea && isOnePageWide(print);
  const fitted = chart.isLarge || isOpen ? edited(xml, fittingEdits(print)) : xml;
  // A list that we have not laid out stays as it is as long as it can be read so.
  const plain = withPageFor(chart, fitted, isOpen ? LEGIBLE_SCALE / 100 : MUCH_SMALLER);
  if (!plain) return { better: null, isAcross: print.isAcross };
  const closer =
    plain.worth < 1 &&
    !isOpen &&
    withPageFor(chart, withHeadingsInLines(fitted, await textsInCommon(workbook), styles));
  const isWorthIt = closer && plain.worth < MUCH_SMALLER * closer.worth;
  const own = isWorthIt ? closer.xml : plain.xml;
  const better = placeBelow(chart, own, isOpen ? LEGIBLE_SCALE / 100 : SMALL_LETTERS / LETTERS);
  // It is to stand elsewhere, and may need no other page there.
  if (isOpen && better) return { better, isAcross: print.isAcross };
  workbook.write(part, own);
  return { better, isAcross: printOf(own).isAcross };
}

/** With wider columns in a table that we have made, so that its chart has room for its labels without reaching beyond it. */
export function withTableAsWide(
  xml: string,
  [first, behind]: readonly [first: number, behind: number],
  centimetres: number,
): string {
  const wider = centimetres / (widthBefore(xml, behind) - widthBefore(xml, first));
  let isOurs = false;
  scanSheet(xml, { row: (row) => (isOurs ||= isSetByUs(row)) });
  if (!isOurs || wider <= 1) return xml;
  const widthOf = columnWidths(xml);
  const columns = Array.from({ length: behind - first }, (_, index) => first + index);
  // Rounded up, since they are compared with that length.
  const widths = columns.map((column) => [column, Math.ceil(10 * wider * widthOf(column)) / 10] as const);
  return edited(xml, widerColumns(xml, new Map(widths)));
}

/** In per cent, in which a sheet and its chart stand on one page, and how that page lies. */
function largestWith(chart: ChartSize, xml: string): { scale: number; isOnSide: boolean } {
  const { isAcross, roomOn, width, lastRow, scale } = printOf(xml, [], chart.others);
  const { reach, bottom, above } = placeOf(chart, xml);
  const height = POINTS_PER_CM * Math.max(bottom, above(lastRow + 1), chart.others.down);
  const scaleOn = (isOnSide: boolean) => {
    const [across, down] = roomOn(isOnSide);
    const byWidth = surelyWithin(across, Math.max(reach, width), WITH_OTHER_LETTERS);
    return Math.min(scale, byWidth, scaleDownPage(POINTS_PER_CM * down, height));
  };
  const [present, turned] = [scaleOn(isAcross), scaleOn(!isAcross)];
  return present < MUCH_SMALLER * turned
    ? { scale: turned, isOnSide: !isAcross }
    : { scale: present, isOnSide: isAcross };
}

/** `least` is how small its letters may get, of their usual size. */
function placeBelow(chart: ChartSize, xml: string, least: number): string | null {
  const { room, roomOn, width, lastRow } = printOf(xml);
  const [across] = roomOn(true);
  const letters = room / placeOf(chart, xml).reach;
  const isSmall = letters < least && letters < MUCH_SMALLER * Math.min(1, across / width);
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
function withPageFor(
  chart: ChartSize,
  xml: string,
  turnedBelow = MUCH_SMALLER,
): { xml: string; worth: number } | null {
  const { setup, isFitted, isAcross, roomOn, width, lastRow } = printOf(xml, [], chart.others);
  if (!setup || !isFitted) return null;
  const { reach, top, bottom, above } = placeOf(chart, xml);
  const [widest, longest] = [Math.max(reach, width), Math.max(bottom, above(lastRow + 1), chart.others.down)];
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
  const { isOnSide, isCut, worth } = present.worth < turnedBelow * turned.worth ? turned : present;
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
