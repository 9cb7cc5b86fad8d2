/* Columns that are added to a table would print on pages of their own, without the names of its rows. */

import type { Element } from "@xmldom/xmldom";
import { elementsIn, type OfficePackage } from "../office-package.ts";
import { linksOf, linksPartOf, targetOf } from "../package-links.ts";
import { inPoints, PAPERS, SHEET_PAPERS, sidesOfSheet, usualPaper } from "../paper.ts";
import { CellStyles } from "./cell-styles.ts";
import { RANGES, readRange } from "./growing-ranges.ts";
import { drawnWidth, heightsAbove, POINTS_PER_CM, usualWidth } from "./row-heights.ts";
import {
  attributeOf,
  type Edit,
  edited,
  isText,
  type SheetElement,
  scanSheet,
  textOfCell,
  textsInCommon,
} from "./sheet-text.ts";

/** Of a column's width in characters. */
const CM_PER_CHARACTER = 0.19;
/**
 * Columns are as wide as the digits of the workbook's typeface, and where that is missing another one takes its place. None has
 * digits that are so much wider.
 */
export const WITH_OTHER_DIGITS = 1.3;
/** The same for the typeface of our tables, which workbooks with a heading have as their own. */
export const WITH_OTHER_LETTERS = 1.15;
const CM_PER_INCH = 2.54;
export const EMU_PER_CM = 360_000;
const USUAL_MARGIN_INCHES = 0.7;
/** Of a sheet to hang up. Its columns reach up to these only where another typeface makes them wider. */
export const WALL_MARGIN_INCHES = 0.4;
/** In cm, of a column's width in characters in the widest typeface that takes the place of ours. */
const CM_PER_WIDE_CHARACTER = 0.224;
/** Widths in characters say it only nearly. */
export const TOLERANCE = 1.05;

/** In points, above and below. */
const USUAL_MARGINS = 112;
/** Excel knows no more. */
const LARGEST_SCALE = 400;
/** LibreOffice draws enlarged rows a little higher than that. */
const ENLARGED = 0.97;
/** In points, by which the lines above and below the rows grow when a sheet prints twice as large. */
const MARGINS_GROW = 30;
/** With letters of eight points. */
export const LEGIBLE_SCALE = 80;

/**
 * In per cent, how large a sheet prints that is to be read from its page: as wide as that, but on no more pages. One that is a
 * few rows too long for a single page gets a little smaller. `room` is what fits across the page at a scale, in
 * characters, and `height` what surely fits down it, in points, since columns that are too wide make all of it smaller.
 */
export function scaleToFillPage(
  characters: number,
  points: number,
  isOnSide: boolean,
  paper: keyof typeof SHEET_PAPERS,
  isOnlyToRead = false,
) {
  const [short, long] = sidesOfSheet(SHEET_PAPERS[paper]);
  const atSides = isOnlyToRead ? WALL_MARGIN_INCHES : USUAL_MARGIN_INCHES;
  const page = (isOnSide ? long : short) - 2 * CM_PER_INCH * atSides;
  const surely = (width: number) =>
    isOnlyToRead
      ? Math.floor((100 * page) / (CM_PER_WIDE_CHARACTER * width))
      : surelyWithin(page, CM_PER_CHARACTER * width, WITH_OTHER_LETTERS);
  const pageHeight = Math.round(inPoints(PAPERS[paper])[isOnSide ? 0 : 1] - USUAL_MARGINS);
  const width = surely(characters);
  const height = Math.floor((100 * pageHeight) / points);
  const smaller = Math.min(height, width);
  const isLittleTooLong = height <= 100 && smaller >= LEGIBLE_SCALE;
  const enlargedTo = (own: number) => (ENLARGED * 100 * (pageHeight + MARGINS_GROW)) / own;
  const scale = isLittleTooLong
    ? smaller
    : Math.max(100, Math.min(LARGEST_SCALE, width, scaleDownPage(pageHeight, points)));
  const fitted = Math.min(100, (100 * page) / (CM_PER_CHARACTER * characters));
  const least = Math.min(height, fitted);
  const isFitted = scale === 100 && height <= 100 && least >= LEGIBLE_SCALE;
  return {
    scale,
    /** It is a little too long too, and so wide that only the program that prints it knows its scale. */
    isFitted,
    /** How large its letters get on its one page, or 0 where it has several. */
    letters: scale !== 100 ? scale : isFitted || height >= fitted ? least : 0,
    // In the usual size, a sheet is fitted to its page by the program that prints it.
    room: (wanted: number) => (wanted === 100 ? Math.floor(page / CM_PER_CHARACTER) : surely(wanted)),
    height(wanted: number) {
      const fits = (100 * TOLERANCE * page) / (CM_PER_CHARACTER * characters);
      return wanted > 100 ? enlargedTo(wanted) - MARGINS_GROW : (100 * pageHeight) / Math.min(wanted, fits);
    },
  };
}

/** The largest scale in which rows of that height stand on one page. Both are in points. */
export function scaleDownPage(page: number, height: number): number {
  const plain = Math.floor((100 * page) / height);
  const enlarged = Math.floor((ENLARGED * 100 * (page + MARGINS_GROW)) / (height + MARGINS_GROW));
  return plain <= 100 ? plain : Math.max(100, enlarged);
}

/** The scale in which no other typeface makes columns of that width wider than the room. */
export const surelyWithin = (room: number, width: number, wider = WITH_OTHER_DIGITS) =>
  Math.floor((100 * room) / (TOLERANCE * wider * width));

const isOn = (value: string | undefined) => /^(?:1|true)$/.test(value ?? "");

/** Of the columns before that one, in cm. */
export function widthBefore(xml: string, column: number): number {
  const usual = usualWidth(xml);
  const widths = Array<number>(column - 1).fill(usual);
  // They stand before the rows, which may be many thousands.
  for (const [head] of xml.slice(0, xml.indexOf("sheetData")).matchAll(/<(?:\w+:)?col\s[^>]*>/g)) {
    const [from = 0, to = 0, own = 0] = ["min", "max", "width"].map((name) =>
      Number(attributeOf({ head }, name) ?? 0),
    );
    const width = isOn(attributeOf({ head }, "hidden")) ? 0 : own || usual;
    widths.fill(width, from - 1, to);
  }
  return CM_PER_CHARACTER * widths.reduce((sum, one) => sum + one, 0);
}

/** How far they reach from the sheet's corner, in cm. */
export interface Drawn {
  readonly across: number;
  readonly down: number;
}

const NOTHING: Drawn = { across: 0, down: 0 };

/** Charts and pictures are printed too, also those beside a table or below it. */
export async function reachOfDrawings(workbook: OfficePackage, sheet: string): Promise<Drawn> {
  if (!workbook.has(linksPartOf(sheet))) return NOTHING;
  const links = elementsIn(await linksOf(workbook, sheet), "Relationship");
  const drawings = links.filter((link) => link.getAttribute("Type")?.endsWith("/drawing"));
  if (!drawings.length) return NOTHING;
  const parts = await Promise.all(drawings.map((link) => workbook.part(targetOf(sheet, link))));
  const xml = await workbook.text(sheet);
  const above = heightsAbove(xml);
  const lengthIn = (element: Element | undefined, name: string) =>
    Number(element && elementsIn(element, name)[0]?.textContent);
  const endOf = (place: Element | undefined, size?: Element): Drawn => {
    const [right, lower] = ["cx", "cy"].map((side) => Number(size?.getAttribute(side) ?? 0)) as [
      number,
      number,
    ];
    return {
      across: widthBefore(xml, lengthIn(place, "col") + 1) + (lengthIn(place, "colOff") + right) / EMU_PER_CM,
      down: above(lengthIn(place, "row") + 1) + (lengthIn(place, "rowOff") + lower) / EMU_PER_CM,
    };
  };
  const ends = parts.flatMap((part) => [
    ...elementsIn(part, "to").map((end) => endOf(end)),
    ...elementsIn(part, "oneCellAnchor").map((anchor) =>
      endOf(elementsIn(anchor, "from")[0], elementsIn(anchor, "ext")[0]),
    ),
  ]);
  return {
    across: Math.max(0, ...ends.map(({ across }) => across)),
    down: Math.max(0, ...ends.map(({ down }) => down)),
  };
}

/** The cells that are printed, of each sheet where not all are. */
export const printedAreas = async (workbook: OfficePackage) =>
  elementsIn(await workbook.part("xl/workbook.xml"), "definedName")
    .filter((one) => one.getAttribute("name") === "_xlnm.Print_Area")
    .flatMap(({ textContent }) => textContent?.match(RANGES) ?? [])
    .flatMap((area) => readRange(area) ?? []);

type Print = ReturnType<typeof printOf>;

/** How those sheets print. `parts` names each sheet's part. */
export async function printsOf(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
): Promise<Map<string, Print>> {
  const printed = await printedAreas(workbook);
  const prints = new Map<string, Print>();
  for (const [sheet, part] of parts) {
    const areas = printed.filter(({ name }) => name === sheet);
    const drawn = areas.length ? NOTHING : await reachOfDrawings(workbook, part);
    prints.set(sheet, printOf(await workbook.text(part), areas, drawn));
  }
  return prints;
}

/**
 * Sets those on one page's width that have become wider. Where they still fit, that changes nothing but a scale or page
 * breaks of their own, and a typeface or a text that runs on behind the last column can take more room than is known here.
 * What prints enlarged, as a list with a heading does, stays so as far as it fits, also on its one page.
 */
export async function keepOnePageWide(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  before: ReadonlyMap<string, Print>,
): Promise<{ pagesTurned?: readonly string[]; smallPrint?: Readonly<Record<string, string>> }> {
  const wider = new Map<string, string>();
  for (const [sheet, print] of await printsOf(workbook, parts)) {
    const [part, former] = [parts.get(sheet) ?? "", before.get(sheet)];
    if (!former) continue;
    if (print.width > former.width) wider.set(sheet, part);
    if (former.isFixed || former.ofCells > TOLERANCE * former.page) continue;
    const xml = await workbook.text(part);
    if (former.width > TOLERANCE * former.page) {
      const scale = print.ofCells > former.ofCells && scaleForCells(print);
      if (scale) workbook.write(part, edited(xml, [scaledEdit(print, scale)]));
      continue;
    }
    const isEnlarged = print.scale > 100;
    // As it is, it has room for other typefaces too.
    const kept = isEnlarged ? Math.floor((print.scale * former.width) / print.width) : 0;
    const reach = isEnlarged ? await reachOfTexts(workbook, xml) : 0;
    const down = isEnlarged && former.scaleDown() >= former.scale ? print.scaleDown() : Infinity;
    const scale = Math.min(
      down,
      Math.max(kept, surelyWithin(print.room, print.width)),
      surelyWithin(print.room, reach, WITH_OTHER_LETTERS),
    );
    const isWider =
      print.isSetUp && !isEnlarged
        ? Math.max(print.width, reach) > print.page
        : print.ofCells > former.ofCells || Math.max(print.width, reach) > former.width;
    const isHeld = scale > 100 || (scale === down && scale >= LEGIBLE_SCALE);
    if (isEnlarged && isHeld) {
      if (scale < print.scale) workbook.write(part, edited(xml, [scaledEdit(print, scale)]));
    } else if (isWider || down < LEGIBLE_SCALE) workbook.write(part, edited(xml, fittingEdits(print)));
  }
  return keepLegible(workbook, wider, before);
}

/**
 * For a sheet whose charts had pages of their own beside its cells, and would make all letters too small on one with them. Its
 * cells stay on one page's width as long as they can be read so, also in the letters that take the place of missing ones.
 * Undefined where nothing is to change.
 */
function scaleForCells({ room, scale, width, ofCells }: Print): number | undefined {
  const within = (one: number) => surelyWithin(room, one, WITH_OTHER_LETTERS);
  if (within(ofCells) >= scale) return undefined;
  const widest = [width, ofCells].find((one) => 100 * room >= TOLERANCE * LEGIBLE_SCALE * one);
  return widest && within(widest);
}

/** In cm, since a remark that somebody writes beside a table runs on over the empty cells behind it. */
async function reachOfTexts(workbook: OfficePackage, xml: string): Promise<number> {
  const [shared, styles] = [await textsInCommon(workbook), await CellStyles.of(workbook)];
  /** Of the longest text in each column. */
  const widths = new Map<number, number>();
  scanSheet(xml, {
    cell: (cell) => {
      if (!isText(cell) || styles.wraps(attributeOf(cell, "s"))) return;
      const width = CM_PER_CHARACTER * drawnWidth(textOfCell(cell, xml, shared));
      widths.set(cell.column, Math.max(widths.get(cell.column) ?? 0, width));
    },
  });
  return Math.max(0, ...[...widths].map(([column, width]) => widthBefore(xml, column) + width));
}

/** A page that is fitted to its columns prints smaller with each new one. Upright ones are turned then. */
async function keepLegible(
  workbook: OfficePackage,
  parts: ReadonlyMap<string, string>,
  before: ReadonlyMap<string, Print>,
) {
  const tooSmall = async () =>
    [...(await printsOf(workbook, parts))].filter(
      ([sheet, { printed }]) => printed < Math.min(LEGIBLE_SCALE, before.get(sheet)?.printed ?? 0),
    );
  const pagesTurned: string[] = [];
  for (const [sheet, { setup, hasDrawing }] of await tooSmall()) {
    // The lower page could end within a chart. On a single page, what is long would get smaller still.
    if (hasDrawing || !setup || isLandscape(setup) || attributeOf(setup, "fitToHeight") !== "0") continue;
    const part = parts.get(sheet) ?? "";
    workbook.write(part, edited(await workbook.text(part), [{ ...setup, text: lying(setup, true) }]));
    pagesTurned.push(sheet);
  }
  const small = (await tooSmall()).map(([sheet, { printed }]) => [sheet, `${Math.floor(printed)}%`]);
  return {
    ...(pagesTurned.length && { pagesTurned }),
    ...(small.length && { smallPrint: Object.fromEntries(small) }),
  };
}

const isLandscape = (setup: SheetElement) => attributeOf(setup, "orientation") === "landscape";

export const lying = (setup: SheetElement, isAcross: boolean) =>
  withAttributes(
    setup,
    /\sorientation\s*=\s*(?:"[^"]*"|'[^']*')/,
    `orientation="${isAcross ? "landscape" : "portrait"}"`,
  );

/** `areas` are the cells that are printed, where not all are. */
export function printOf(
  xml: string,
  areas: readonly { fromColumn: number; toColumn: number }[] = [],
  drawn = NOTHING,
) {
  const found = new Map<string, SheetElement>();
  let [last, lastRow, prefix, end] = [0, 0, "", 0];
  scanSheet(xml, {
    cell: ({ column, row, isBlank }) => {
      if (isBlank) return;
      last = Math.max(last, column);
      lastRow = row;
    },
    other: (kind, element) => {
      // Each saved view of a sheet has a page of its own.
      if (kind === "customSheetViews") for (const name of ["pageSetup", "pageMargins"]) found.delete(name);
      found.set(kind, element);
      if (kind === "sheetData") prefix = element.tag.slice(0, -kind.length);
      if (BEFORE_SETUP.test(kind)) end = element.end;
    },
  });
  const setup = found.get("pageSetup");
  const margins = found.get("pageMargins");
  const ofSetup = (name: string) => setup && attributeOf(setup, name);
  const [short, long] = sidesOfSheet(ofSetup("paperSize"));
  const atSides = ["left", "right"].map((side) =>
    Number((margins && attributeOf(margins, side)) ?? USUAL_MARGIN_INCHES),
  );
  const isAcross = setup !== undefined && isLandscape(setup);
  /** What a page that lies so has between its margins. */
  const roomOn = (isOnSide: boolean): [width: number, height: number] => {
    const [width, height] = isOnSide ? [long, short] : [short, long];
    return [
      width - CM_PER_INCH * atSides.reduce((sum, one) => sum + one, 0),
      height - USUAL_MARGINS / POINTS_PER_CM,
    ];
  };
  const [room, roomDown] = roomOn(isAcross);
  const pageProperties = found.get("pageSetUpPr");
  const scale = Number(ofSetup("scale") ?? 100);
  const isFitted = isOn(pageProperties && attributeOf(pageProperties, "fitToPage"));
  const ofCells = areas.length
    ? Math.max(
        ...areas.map((area) => widthBefore(xml, area.toColumn + 1) - widthBefore(xml, area.fromColumn)),
      )
    : widthBefore(xml, last + 1);
  const width = Math.max(ofCells, drawn.across);
  return {
    ...{ room, roomOn, isAcross, isFitted, scale, lastRow },
    /** Somebody has said how it is to be parted. */
    isFixed: found.has("colBreaks") || isFitted,
    /** It has what a fitted page would lose. */
    isSetUp: found.has("rowBreaks") || scale !== 100,
    ...{ width, ofCells },
    scaleDown: () =>
      scaleDownPage(
        POINTS_PER_CM * roomDown,
        POINTS_PER_CM * Math.max(drawn.down, heightsAbove(xml)(lastRow + 1)),
      ),
    hasDrawing: found.has("drawing"),
    /** In per cent, how large its letters are on paper. */
    printed: isFitted && ofSetup("fitToWidth") !== "0" ? Math.min(100, (100 * room) / width) : scale,
    page: (room * 100) / scale,
    ...{ setup, pageProperties, sheetProperties: found.get("sheetPr"), worksheet: found.get("worksheet") },
    ...{ prefix, end },
  };
}

const FITTING = /\sfitTo(?:Page|Width|Height)\s*=\s*(?:"[^"]*"|'[^']*')/g;

/** What stands before a sheet's page setup. Excel refuses another order. */
const BEFORE_SETUP =
  /^(?:sheetData|sheetCalcPr|sheetProtection|protectedRanges|scenarios|autoFilter|sortState|dataConsolidate|customSheetViews|mergeCells|phoneticPr|conditionalFormatting|dataValidations|hyperlinks|printOptions|pageMargins)$/;

export const withScale = (setup: SheetElement, scale: number): SheetElement => ({
  ...setup,
  head: setup.head.replace(/(?<=\sscale\s*=\s*["'])\d+/, `${scale}`),
});

const scaledEdit = (print: Print, scale: number) =>
  setupEdit(print, /\sscale\s*=\s*(?:"[^"]*"|'[^']*')/, `scale="${scale}"`);

const withAttributes = (
  { tag, head }: Pick<SheetElement, "tag" | "head">,
  former: RegExp,
  attributes: string,
) => `<${tag}${head.replace(former, "").replace(/\s*\/$/, "")} ${attributes}/>`;

function setupEdit({ setup, prefix, end }: Print, former: RegExp, attributes: string): Edit {
  if (setup) return { start: setup.start, end: setup.end, text: withAttributes(setup, former, attributes) };
  // A page setup that names no paper means Letter. Without any, the sheet has printed on the paper of the place.
  const paper = `paperSize="${SHEET_PAPERS[usualPaper()]}"`;
  return { start: end, end, text: `<${prefix}pageSetup ${paper} ${attributes}/>` };
}

export function fittingEdits(print: Print): Edit[] {
  const { pageProperties, sheetProperties, worksheet, prefix } = print;
  const setUp = setupEdit(print, FITTING, 'fitToWidth="1" fitToHeight="0"');
  const ofPage = pageProperties ?? { tag: `${prefix}pageSetUpPr`, head: "" };
  const page = withAttributes(ofPage, FITTING, 'fitToPage="1"');
  const insertion = (at: number, text: string) => ({ start: at, end: at, text });
  if (pageProperties) return [setUp, { start: pageProperties.start, end: pageProperties.end, text: page }];
  if (!sheetProperties)
    return [setUp, insertion(worksheet?.contentStart ?? 0, `<${prefix}sheetPr>${page}</${prefix}sheetPr>`)];
  const { tag, head, start, contentStart } = sheetProperties;
  if (!head.endsWith("/")) return [setUp, insertion(sheetProperties.end - `</${tag}>`.length, page)];
  return [setUp, { start, end: contentStart, text: `<${tag}${head.slice(0, -1)}>${page}</${tag}>` }];
}
