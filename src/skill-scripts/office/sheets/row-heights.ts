/*
 * Tables that we make set the height of each row, since not every program makes room for a text in several lines. So a
 * longer text that is put in later gets its room from us too.
 */
import { hasReversedLetter, lineWidth, textWidth } from "../look.ts";
import type { CellStyles } from "./cell-styles.ts";
import { type Room, roomsIn, widthOfRoom } from "./rooms-of-texts.ts";
import { type Change, isFormula, MAX_TEXT_WIDTH } from "./sheet-changes.ts";
import {
  attributeOf,
  cellName,
  type Edit,
  edited,
  type SheetCell,
  type SheetElement,
  scanSheet,
  textOfCell,
} from "./sheet-text.ts";

export const LINE_HEIGHT = 15;
export const PART_OF_LINE = 0.125;
/** Excel allows no more. */
export const MAX_ROW_HEIGHT = 409;
const COLUMNS = /<(?:[\w.-]+:)?col(?=\s)([^>]*)>/g;

/** Beside its lines. */
const marginOf = (row: number) => (row === 1 ? 9 : 4);

/** In a list to write in, rows may have a part of a line more. */
export const rowHeight = (row: number, lines: number) =>
  Math.min(MAX_ROW_HEIGHT, marginOf(row) + lines * LINE_HEIGHT);

/** In characters of a column's width. */
export type WidthOf = (text: string) => number;

/** In points. */
export const LETTERS = 10;
/** Of a column, for each character of its width. */
export const POINTS_PER_CHARACTER = 5.25;
/** By the size of a letter, in Arial or in what takes its place where it is missing. */
const LETTER_WIDTHS = new Map<string, number>(
  (
    [
      [" .,:;'’!ijl", 0.28],
      ['Iftr()[]/"-', 0.38],
      ["Jcksvxyz", 0.52],
      ["ae0123456789", 0.57],
      ["ABEFKLPSTVXYZ", 0.67],
      ["CDGHNOQRUw", 0.77],
      ["MWm%@—", 0.94],
    ] as const
  ).flatMap(([letters, width]) => Array.from(letters, (letter) => [letter, width] as const)),
);
/** Of Arabic ones, at the end of a word or behind it, and joined to the next. */
const ARABIC_WIDTHS = (
  [
    ["اأإآ", 0.3, 0.3],
    ["دذرزوؤةء", 0.52, 0.52],
    ["جحخچعغهم", 0.65, 0.6],
    ["نل", 0.76, 0.32],
    ["يىئیبتثپ", 0.95, 0.32],
    ["فقكکگ", 0.95, 0.52],
    ["طظ", 0.95, 0.82],
    ["سشصض", 1.25, 0.88],
  ] as const
).flatMap(([letters, last, joined]) => Array.from(letters, (letter) => ({ letter, last, joined })));
for (const { letter, last } of ARABIC_WIDTHS) LETTER_WIDTHS.set(letter, last);
const JOINED_WIDTHS = new Map(ARABIC_WIDTHS.map(({ letter, joined }) => [letter, joined]));
const USUAL_WIDTH_OF_LETTER = 0.61;

function widthOfLetter(letter: string): number {
  const known = LETTER_WIDTHS.get(letter);
  if (known !== undefined) return known;
  // Vowel signs stand above or below a letter.
  const ofLetters = /\p{Mn}/u.test(letter) ? 0 : USUAL_WIDTH_OF_LETTER;
  const width = textWidth(letter) > letter.length ? 1 : ofLetters;
  // A long sheet asks for millions.
  LETTER_WIDTHS.set(letter, width);
  return width;
}

/** Columns are as wide as a typeface's digits. Beside these, Arial's letters are the widest, and this has room for bold ones too. */
export function widthOfLetters(text: string): number {
  let width = 0;
  let previous = "";
  for (const letter of text) {
    const own = widthOfLetter(letter);
    if (own === 0) continue;
    const joined = JOINED_WIDTHS.has(letter) ? JOINED_WIDTHS.get(previous) : undefined;
    if (joined !== undefined) width += joined - widthOfLetter(previous);
    width += own;
    previous = letter;
  }
  return (LETTERS * width) / POINTS_PER_CHARACTER;
}

/** On the screen, where a column has room beside its texts. Capital letters take more than one character's width. */
export const roomyWidth: WidthOf = (text) => Math.max(textWidth(text), Math.ceil(widthOfLetters(text)));

/** In bold too, and in typefaces that are wider. Halves are exact, so that a column made for a text has room for it. */
export const drawnWidth: WidthOf = (text) =>
  Math.ceil((2 * LETTERS * lineWidth(text)) / POINTS_PER_CHARACTER) / 2;

/** Of its longest line, with no more room than a column needs in any typeface. */
export const closeWidth: WidthOf = (text) =>
  Math.ceil(2 * Math.max(...text.split("\n").map(widthOfLetters))) / 2;

/** In a column of that width. `size` is that of its letters, as a part of the usual one. */
export const linesIn = (text: string, width: number, size = 1): number => {
  const room = Math.max(1, (width - besideText(width)) / size);
  return text.split("\n").reduce((sum, line) => sum + linesOfText(line, room), 0);
};

/** In characters. */
export const BESIDE_HEADING = 4;
/** Of a list's heading, for each line, by its letters' size. */
export const HEADING_ROOM = 1.8;
/** In per cent. Still larger ones are not worth a break within a word of the heading. */
export const LARGE_LETTERS = 200;

/** Of the columns below a list's heading that has letters of that size. */
export const widthForHeading = (heading: string, lines: number, points: number) =>
  ((textWidth(heading) / lines + BESIDE_HEADING) * points) / LETTERS;

export const linesOfHeading = (heading: string, width: number, points: number) =>
  linesIn(heading, (width * LETTERS) / points, sizeInBold(heading));

/** Of a heading's letters, which are bold. Latin ones have room for that. */
export const sizeInBold = (heading: string): number => (hasReversedLetter(heading) ? 1.24 : 1);

/** In a cell, for its margins and for what sets its text back. */
const BESIDE_TEXT = 2;
/** In characters. A narrower column, such as one of a month's days, has no room to set its texts back. */
export const NARROW_COLUMN = 6;
export const BESIDE_IN_NARROW = 0.5;
const besideText = (width: number) => (width < NARROW_COLUMN ? BESIDE_IN_NARROW : BESIDE_TEXT);
/** Of the column that has just that room. */
const widthInCell = (text: number) =>
  text + (text + BESIDE_IN_NARROW < NARROW_COLUMN ? BESIDE_IN_NARROW : BESIDE_TEXT);
/** Chinese breaks anywhere, and other words and numbers do not. */
const PARTS = /[!-\u2e7f]+|[^!-\u2e7f]/g;

function linesOfText(text: string, room: number): number {
  if (widthOfLetters(text.trimEnd()) <= room) return 1;
  let [lines, used] = [1, 0];
  for (const part of text.match(PARTS) ?? []) {
    const width = widthOfLetters(part);
    // A blank at the end of a line takes no room.
    if (used && used + width > room && part.trim()) [lines, used] = [lines + 1, 0];
    const broken = Math.max(0, Math.ceil(width / room) - 1);
    [lines, used] = [lines + broken, used + width - broken * room];
  }
  return lines;
}

const HARDLY_LONGER = 1.2;

/**
 * A text that is hardly longer than its column stands in one line or two, as each machine's letters have it. With a little
 * more room it is one, and its row no higher than the others.
 */
export const widthForLines = (width: number, texts: readonly string[], size = 1) =>
  texts.reduce((most, text) => {
    const needed =
      text && !text.includes("\n") ? widthInCell(Math.ceil(2 * size * widthOfLetters(text)) / 2) : 0;
    return needed > most && needed <= HARDLY_LONGER * width ? needed : most;
  }, width);

/** Such as that of a shop. It is hard to read in several lines. */
export const NAME_WIDTH = 16;
const WITH_UNIT = /^.+[(（].*[)）]$/;

/** For a short heading such as "单价（元）", which would break within its unit. */
export const widthWithUnit = (heading: string): number =>
  heading.split(/\s+/).reduce((most, word) => {
    const width = textWidth(word);
    return WITH_UNIT.test(word) && width <= NAME_WIDTH ? Math.max(most, width + 2) : most;
  }, 0);

/** Of a text that may break elsewhere. */
export const UNBROKEN = /[!-\u2e7f]+/g;

/** In a cell, beside letters whose width as drawn is known. */
const BESIDE_DRAWN = 1;

/** For a heading in several lines, none of which begins within a word. */
export const widthForWords = (heading: string): number =>
  (heading.match(UNBROKEN) ?? []).reduce((most, word) => Math.max(most, drawnWidth(word) + BESIDE_DRAWN), 0);

const MAX_COLUMN_WIDTH = 50;

/** For a text of that width, with room beside it. */
export const columnWidth = (text: number) => Math.min(MAX_COLUMN_WIDTH, text + 4);

const columnsIn = (xml: string) =>
  [...xml.slice(0, xml.indexOf("sheetData")).matchAll(COLUMNS)].map(
    ({ index: start, 0: text, 1: head = "" }) => {
      const [first = 0, last = 0, width = 0] = ["min", "max", "width"].map((name) =>
        Number(attributeOf({ head }, name)),
      );
      return { start, text, first, last, width };
    },
  );

/** Infinite for a column without one of its own, which was never fitted to its texts. */
export function columnWidths(xml: string): (column: number) => number {
  const columns = columnsIn(xml);
  return (column) => columns.find(({ first, last }) => first <= column && column <= last)?.width || Infinity;
}

/** The sheet with a width of its own for each of these columns. Those that had none get the usual one, or the given one if it is larger. */
export function withOwnWidths(xml: string, widths: ReadonlyMap<number, number>): string {
  const present = columnsIn(xml);
  const missing = [...widths]
    .filter(([column]) => !present.some(({ first, last }) => first <= column && column <= last))
    .sort(([one], [other]) => one - other);
  const data = /<((?:[\w.-]+:)?)sheetData[\s/>]/.exec(xml);
  if (!missing.length || !data) return xml;
  const usual = usualWidth(xml);
  const edits = missing.map(([column, width]) => {
    const at = present.find(({ first }) => first > column)?.start ?? endOfColumns(present) ?? data.index;
    const text = `<${data[1]}col min="${column}" max="${column}" width="${Math.max(usual, width)}" customWidth="1"/>`;
    return { start: at, end: at, text };
  });
  if (present.length) return edited(xml, edits);
  const all = edits.map(({ text }) => text).join("");
  return edited(xml, [
    { start: data.index, end: data.index, text: `<${data[1]}cols>${all}</${data[1]}cols>` },
  ]);
}

const endOfColumns = (columns: ReturnType<typeof columnsIn>) => {
  const last = columns.at(-1);
  return last && last.start + last.text.length;
};

const USUAL_WIDTH = 9;
export const usualWidth = (xml: string) =>
  Number(/\bdefaultColWidth="([\d.]+)"/.exec(xml.slice(0, xml.indexOf("sheetData")))?.[1] ?? USUAL_WIDTH);

const USUAL_ROW_POINTS = 15;
export const POINTS_PER_CM = 72 / 2.54;
/** In points. Where a sheet hides all rows that are not in use, it may be written as 0. */
export const usualHeight = (xml: string) =>
  Number(/\bdefaultRowHeight="([\d.]+)"/.exec(xml)?.[1]) || USUAL_ROW_POINTS;

/** Answers what stands above a row, in cm. */
export function heightsAbove(xml: string): (row: number) => number {
  const usual = usualHeight(xml);
  const heights: number[] = [];
  scanSheet(xml, { row: (row) => (heights[row.row] = Number(attributeOf(row, "ht") ?? usual)) });
  return (row) => {
    let points = 0;
    for (let one = 1; one < row; one += 1) points += heights[one] ?? usual;
    return points / POINTS_PER_CM;
  };
}

const withAttribute = (head: string, name: string, value: number | string) =>
  head.replace(new RegExp(`(\\s${name}=)["'][^"']*["']`), `$1"${value}"`);

const without = (head: string, name: string) => head.replace(new RegExp(`\\s${name}=["'][^"']*["']`), "");

/**
 * The sheet with room for these new texts, in rows whose height we have set. Elsewhere only new columns of a table get
 * it: in a form, a text may run on over the empty cells beside it.
 */
export function withRoomForTexts(
  xml: string,
  changes: readonly Change[],
  styles: CellStyles,
  isNewColumn: (column: number) => boolean,
): string {
  const widthOf = columnWidths(xml);
  const texts = new Map(
    changes.flatMap(({ column, row, value }) =>
      typeof value === "string" && !isFormula(value) && linesIn(value, widthOf(column)) > 1
        ? [[cellName(column, row), value] as const]
        : [],
    ),
  );
  if (!texts.size) return xml;
  const roomOf = roomsIn(xml, styles);
  const rows: { row: SheetElement; long: LongText[] }[] = [];
  const columns = new Set(changes.map(({ column }) => column));
  /** Somebody wants these as narrow as they are. */
  const inLines = new Set<number>();
  let cells: SheetCell[] = [];
  scanSheet(xml, {
    cell: (cell) => {
      cells.push(cell);
      if (!texts.has(cellName(cell.column, cell.row)) && columns.has(cell.column))
        if (styles.wraps(attributeOf(cell, "s"))) inLines.add(cell.column);
    },
    row: (row) => {
      const isOurs = isSetByUs(row);
      const long = cells.flatMap((cell): LongText[] => {
        const text = texts.get(cellName(cell.column, cell.row));
        if (text === undefined || !(isOurs || isNewColumn(cell.column))) return [];
        const room = roomOf(cell, text, cells);
        if (room.isMerged) return [];
        const own = isNewColumn(cell.column) ? [cell.column] : columnsOfHeading(room, cells, styles);
        const width = widthOfRoom({ columns: own }, widthOf);
        return linesIn(text, width) > 1 ? [{ cell, text, free: width - widthOf(cell.column) }] : [];
      });
      if (long.length) rows.push({ row, long });
      cells = [];
    },
  });
  const widths = new Map<number, number>();
  for (const { row, long } of rows)
    for (const { cell, text, free } of long) {
      const least = widths.get(cell.column) ?? widthOf(cell.column);
      const most = isSetByUs(row) ? MAX_COLUMN_WIDTH : MAX_TEXT_WIDTH;
      const wanted =
        inLines.has(cell.column) && !free
          ? Math.max(widthWithUnit(text), isSetByUs(row) ? widthForLines(least, [text]) : 0)
          : Math.min(most, columnWidth(roomyWidth(text) - free));
      widths.set(cell.column, Math.max(least, wanted));
    }
  const edits = widerColumns(xml, widths);
  for (const { row, long } of rows) {
    const lines = long.map(({ cell, text, free }) => {
      const width = widths.get(cell.column) ?? 0;
      // In several lines, a text stays in its own cell.
      return linesIn(text, width + free) === 1 ? 1 : linesIn(text, width);
    });
    const height = Math.max(Number(attributeOf(row, "ht") ?? 0), rowHeight(row.row, Math.max(...lines)));
    if (Math.max(...lines) > 1) edits.push(heightEdit(row, height));
    for (const [index, { cell }] of long.entries()) {
      const style = styles.wrapping(attributeOf(cell, "s"));
      if (style && lines[index] !== 1) edits.push(styleEdit(cell, style));
    }
  }
  return edited(xml, edits);
}

interface LongText {
  readonly cell: SheetCell;
  readonly text: string;
  /** How wide the empty cells are that are its room too. */
  readonly free: number;
}

/**
 * Those that a text in a list has for itself. The heading of a section runs on over the empty cells beside it, up to a line. Beside
 * an entry, somebody may write more later, or tick it by hand.
 */
export function columnsOfHeading(
  { columns }: Room,
  cells: readonly SheetCell[],
  styles: CellStyles,
): readonly number[] {
  const styleOf = (column = 0) =>
    attributeOf(cells.find((cell) => cell.column === column) ?? { head: "" }, "s");
  const isEnd = (column: number, index: number) =>
    index > 0 && styles.hasLineBetween(styleOf(columns[index - 1]), styleOf(column));
  const [own = 0, next = 0] = columns;
  const end = next > own && styles.isBold(styleOf(own)) ? columns.findIndex(isEnd) : 1;
  return end < 0 ? columns : columns.slice(0, end);
}

const headEdit = (element: SheetElement, head: string): Edit => {
  const start = element.start + 1 + element.tag.length;
  return { start, end: start + element.head.length, text: head };
};

export const styleEdit = (cell: SheetCell, style = "0"): Edit =>
  headEdit(cell, `${without(cell.head, "s")} s="${style}"`);

export const heightEdit = (row: SheetElement, height: number): Edit =>
  headEdit(row, `${without(row.head, "ht")} ht="${height}"`);

/**
 * The sheet with lower rows where their texts need less: new ones begin as high as the row above them, and others may have
 * fewer lines than in the `former` sheet. In a list whose rows are higher, to write in or for a wall, they are so too.
 */
export function withRowsLikeOthers(
  xml: string,
  former: string,
  changes: readonly Change[],
  styles: CellStyles,
  shared: readonly string[],
): string {
  const before = rowsSetByUs(former, styles, shared);
  if (!before.size) return xml;
  const after = rowsSetByUs(xml, styles, shared);
  const lowest = new Map<string, number>();
  const note = (key: string, height: number) =>
    lowest.set(key, Math.min(height, lowest.get(key) ?? MAX_ROW_HEIGHT));
  for (const [row, { lines, height, colours }] of before) {
    note(`${colours} ${lines}`, height);
    if (height > rowHeight(row, lines)) note(colours, height);
  }
  const edits = [...new Set(changes.map(({ row }) => row))].flatMap((number): Edit[] => {
    const [own, old] = [after.get(number), before.get(number)];
    if (!own || (old && own.lines >= old.lines)) return [];
    const { row, lines, height, colours } = own;
    const usual = lowest.get(`${colours} ${lines}`) ?? lowest.get(colours) ?? 0;
    const wanted = Math.max(rowHeight(number, lines), usual);
    if (wanted >= height) return [];
    const start = row.start + 1 + row.tag.length;
    return [{ start, end: start + row.head.length, text: withAttribute(row.head, "ht", wanted) }];
  });
  return edited(xml, edits);
}

/** With the lines of their texts. Their colours tell headers and totals from the others. */
function rowsSetByUs(xml: string, styles: CellStyles, shared: readonly string[]) {
  const rows = new Map<number, { row: SheetElement; lines: number; height: number; colours: string }>();
  if (!xml.includes("customHeight")) return rows;
  const widthOf = columnWidths(xml);
  const roomOf = roomsIn(xml, styles);
  let lines = 1;
  let colours: string | undefined;
  scanSheet(xml, {
    cell: (cell) => {
      const style = attributeOf(cell, "s");
      colours ??= styles.coloursOf(style);
      if (cell.isBlank || !styles.wraps(style)) return;
      const text = textOfCell(cell, xml, shared);
      lines = Math.max(lines, linesIn(text, widthOfRoom(roomOf(cell, text, [cell]), widthOf)));
    },
    row: (row) => {
      if (isSetByUs(row))
        rows.set(row.row, { row, lines, height: Number(attributeOf(row, "ht")), colours: colours ?? "" });
      [lines, colours] = [1, undefined];
    },
  });
  return rows;
}

export const isSetByUs = (row: SheetElement) =>
  /^(?:1|true)$/.test(attributeOf(row, "customHeight") ?? "") &&
  (Number(attributeOf(row, "ht")) - marginOf(row.row)) % (LINE_HEIGHT * PART_OF_LINE) === 0;

/** One element may stand for several columns. */
export function widerColumns(
  xml: string,
  widths: ReadonlyMap<number, number>,
  { orNarrower = false } = {},
): Edit[] {
  return columnsIn(xml).flatMap(({ start, text, first, last, width }): Edit[] => {
    const resized = [...widths].filter(
      ([column, wanted]) => first <= column && column <= last && (orNarrower || wanted > width),
    );
    if (!resized.length) return [];
    const pieces: string[] = [];
    const add = (from: number, to: number, wanted: number) => {
      const placed = withAttribute(withAttribute(text, "min", from), "max", to);
      if (from <= to) pieces.push(withAttribute(placed, "width", wanted));
    };
    let next = first;
    for (const [column, wanted] of resized.sort(([one], [other]) => one - other)) {
      add(next, column - 1, width);
      add(column, column, wanted);
      next = column + 1;
    }
    add(next, last, width);
    return [{ start, end: start + text.length, text: pieces.join("") }];
  });
}
