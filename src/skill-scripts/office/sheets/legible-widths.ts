/*
 * A sheet prints on one page's width, so one with several columns of texts would have letters that nobody can read, above an
 * empty page. Its texts get more lines there instead.
 */
import { textWidth } from "../look.ts";
import { LEGIBLE_SCALE } from "./page-width.ts";
import {
  BESIDE_IN_NARROW,
  closeWidth,
  drawnWidth,
  LETTERS,
  linesIn,
  NAME_WIDTH,
  roomyWidth,
  rowHeight,
  UNBROKEN,
  type WidthOf,
  widthForLines,
  widthOfLetters,
} from "./row-heights.ts";

/** Of a page on its side, with letters of ten points. */
const PAGE_WIDTH = 137;
/** The same in points, below a heading. */
const PAGE_HEIGHT = 450;
/** With letters of about eight points. */
const LEGIBLE_WIDTH = 165;
/** Below that the model is told, which sees no paper. */
export const SMALL_LETTERS = 7;
const WIDEST = (LETTERS * PAGE_WIDTH) / SMALL_LETTERS;
/** More lines than a row can be high. */
const MAX_LINES = 25;
const BESIDE_TEXT = 4;
/** Where its width was measured. */
const BESIDE_DRAWN = 2;
/** Of a sheet in which names break, to be worth it, or of the paper that wider columns take. */
const MUCH_NARROWER = 0.85;
/** Of letters, to be worth more lines. */
const LITTLE_SMALLER = 0.95;
/** The same, to part names, which are read whole. */
const MUCH_SMALLER = 0.7;
/** With letters of twenty points. Still larger ones are not worth more lines. */
const LARGE_SCALE = 200;

export interface Need {
  /** What cannot stand in several lines, such as a figure. */
  readonly least: number;
  /** One for each row. Empty for a figure. */
  readonly texts: readonly string[];
  /** A tick needs more room than its heading. */
  readonly isToFillIn?: boolean;
  /** Such as the letter of a shift, which stands in the middle of its cell. */
  readonly isOfCodes?: boolean;
  /** Of its heading's letters, as a part of the others' size. */
  readonly sizeOfHeading?: number;
}

export const areTooWide = (widths: readonly number[]): boolean => sumOf(widths) > LEGIBLE_WIDTH;

/**
 * Of columns with these widths, with as few more lines as it takes, or as many as a row can have. Names break in two at most,
 * and only where they are what makes the sheet wide: beside a year's figures they would be squeezed for nothing. A sheet to hang up
 * is measured as it is drawn, as its rows are.
 */
export function legibleWidths(
  widths: readonly number[],
  needOf: (column: number) => Need,
  isForWall: boolean,
): number[] {
  if (!areTooWide(widths)) return [...widths];
  const widthOf = isForWall ? drawnWidth : roomyWidth;
  const needs = widths.map((width, column) => {
    const need = needOf(column);
    const isClose = isForWall && !need.isToFillIn;
    return roomFor(width, need, widthOf, isClose ? BESIDE_DRAWN : BESIDE_TEXT);
  });
  const whole = withMoreLines(needs.map((need) => ({ ...need, least: need.withNames })));
  const broken = withMoreLines(needs);
  const narrower = sumOf(broken) <= MUCH_NARROWER * sumOf(whole) ? broken : whole;
  return withRoomLeft(
    narrower,
    needs.map(({ width, text, texts }) => ({ width: Math.min(width, text + BESIDE_DRAWN), texts })),
  );
}

/**
 * Of a sheet to hang up: its texts get more lines where that makes all letters larger on its one page, short headings where that makes
 * them much larger, names of several words where they get nearly half as large again, and single words only where nobody could read them
 * else. `lettersWith` answers how large these are, or 0 where there are several pages. Answers how large they get, also while all names stay whole, since a page that has room for these is the
 * better one.
 */
export function widthsForLargeLetters(
  widths: readonly number[],
  needOf: (column: number) => Need,
  lettersWith: (widths: readonly number[]) => number,
  /** Its rows may have more lines then. A list to write in has its rows for those who write. */
  isOnlyToRead: boolean,
): { widths: number[]; letters: number; withNames: number } {
  let best = [...widths];
  let letters = lettersWith(best);
  let withNames = letters;
  if (!letters) return { widths: best, letters, withNames };
  const needs = widths.map((width, column) => {
    const need = needOf(column);
    const widthOf = isOnlyToRead ? closeWidth : drawnWidth;
    return roomFor(width, need, widthOf, need.isOfCodes ? BESIDE_IN_NARROW : BESIDE_DRAWN);
  });
  for (const [least, worthIt, enough] of [
    ["withHeadings", LITTLE_SMALLER, Number.POSITIVE_INFINITY],
    ["withLines", MUCH_NARROWER, LARGE_SCALE],
    ["withWords", MUCH_SMALLER, LARGE_SCALE],
    ["least", MUCH_NARROWER, LEGIBLE_SCALE],
  ] as const) {
    if (letters >= enough) break;
    if (least === "withWords" && !isOnlyToRead) continue;
    const each = needs.map((need) => ({ ...need, least: need[least] }));
    const tried = Array.from({ length: MAX_LINES }, (_, index) =>
      inLines(each, index + 1).map((width, column) => {
        const { texts = [], widthForNames } = each[column] ?? {};
        const roomy = widthForLines(width, texts);
        return least === "least" ? roomy : (widthForNames?.(roomy, least === "withWords") ?? roomy);
      }),
    );
    const sizes = tried.map(lettersWith);
    const largest = Math.max(...sizes);
    if (worthIt * largest <= letters) continue;
    // More lines for hardly larger letters are not worth it either.
    const chosen = sizes.findIndex((size) => size >= LITTLE_SMALLER * largest);
    letters = sizes[chosen] ?? letters;
    best = tried[chosen] ?? best;
    if (least === "withHeadings" || least === "withLines") withNames = letters;
  }
  return { widths: best, letters, withNames };
}

/** In characters. Joined Arabic letters take less than one each. */
const lengthOf = (text: string) => Math.min(textWidth(text), widthOfLetters(text));
const isName = (text: string) => lengthOf(text) <= NAME_WIDTH;

function roomFor(
  width: number,
  { least, texts, sizeOfHeading = 1 }: Need,
  widthOfText: WidthOf,
  beside: number,
) {
  /** What is longer than a name gets no shorter lines than one. */
  const lineOf = (text: string) => widthOfText(text) * Math.min(1, NAME_WIDTH / lengthOf(text));
  const widthsOf = (some: readonly string[], size: number) => {
    const widestOf = (parts: readonly string[], measure = widthOfText) =>
      size * parts.reduce((most, part) => Math.max(most, measure(part)), 0);
    const lines = some.flatMap((text) => text.split("\n"));
    const names = lines.filter(isName);
    const broken = Math.max(
      // A telephone number is read whole.
      widestOf(lines.flatMap((line) => (/\p{L}/u.test(line) ? (line.match(UNBROKEN) ?? []) : line))),
      Math.ceil(widestOf(names) / 2),
    );
    // "4 Jan" and "Room 12" are read whole too.
    const words = lines.flatMap((line) => (isName(line) && !/\p{Nd}/u.test(line) ? line.split(/\s+/) : line));
    return {
      ...{ text: widestOf(lines), broken, names: Math.max(broken, widestOf(names)) },
      lines: Math.max(broken, widestOf(lines.flatMap(namesIn), lineOf)),
      words: Math.max(broken, widestOf(words, lineOf)),
      parts: Math.max(
        broken,
        widestOf(
          lines.flatMap((line) => line.split(/\s+/)),
          lineOf,
        ),
      ),
    };
  };
  const heading = widthsOf(texts.slice(0, 1), sizeOfHeading);
  const entries = widthsOf(texts.slice(1), 1);
  const leastWith = (ofHeading: number, ofEntries: number) =>
    Math.max(least, Math.max(ofHeading, ofEntries) + beside);
  return {
    ...{ width, text: Math.max(heading.text, entries.text), beside },
    // Its letters are measured as large as the others.
    texts: sizeOfHeading === 1 ? texts : texts.slice(1),
    // Somebody may want that width.
    widthForNames: least < width ? widthForNames(texts, sizeOfHeading) : undefined,
    withNames: leastWith(heading.names, entries.names),
    withHeadings: leastWith(heading.names, entries.lines),
    withLines: leastWith(heading.parts, entries.lines),
    withWords: leastWith(heading.parts, entries.words),
    least: leastWith(heading.broken, entries.broken),
  };
}

/** Of several in one cell, each with the sign behind it. A comma within "1,500" parts nothing. */
const NAMES = /(?:[^,;،؛，；、]|[,;](?=\S))+[,;،؛，；、]*\s*/gu;
/** Of a line, where office programs may begin the next one: behind a blank or a hyphen, and in Chinese anywhere. */
const PIECES = /[!-\u2e7f]+?(?:[-–]+|(?![!-\u2e7f]))\s*|[^!-\u2e7f]\s*/gu;

/** Of letters, by the width of their columns: each typeface has other ones. */
const SIZES_AS_DRAWN = [0.8, 0.85, 0.9, 0.95, 1];

/** The names or times in a line, or all of it where it says more than that. */
function namesIn(line: string): readonly string[] {
  const names = line.match(NAMES) ?? [];
  return names.every((name) => isName(name.trim())) ? names.map((name) => name.trim()) : [line];
}

/** With a line's end before each name that has no room beside the former: office programs would part it, as "Mr | Hill". */
export const withNamesWhole = (text: string, width: number): string =>
  text
    .split("\n")
    .flatMap((line) => {
      const isLine = (some: string) => linesIn(some.trimEnd(), width) === 1;
      const names = line.match(NAMES) ?? [];
      if (isLine(line) || !names.every(isLine)) return line;
      const lines: string[] = [];
      for (const name of names) {
        const together = `${lines.at(-1) ?? ""}${name}`;
        if (lines.length && isLine(together)) lines.splice(-1, 1, together);
        else lines.push(name);
      }
      return lines.map((one) => one.trimEnd());
    })
    .join("\n");

/**
 * Answers the next larger width at which no line ends within a name or a time, such as "14-18", whichever typeface a machine has. A heading
 * of several words may be parted between them, and a name where `mayPartNames` says so.
 */
function widthForNames(texts: readonly string[], sizeOfHeading: number) {
  const names = texts.flatMap((text, row) =>
    text.split("\n").flatMap((line) => {
      const ofLine = namesIn(line);
      if (!ofLine.every(isName)) return [];
      const size = row === 0 ? sizeOfHeading : 1;
      return ofLine.map((name) =>
        Array.from(name.matchAll(PIECES), ({ index, 0: piece }) => ({
          isWord: /\s$/.test(name.slice(0, index)),
          isOfHeading: row === 0,
          width: size * widthOfLetters(piece),
          // A blank at the end of a line takes no room.
          widthAtEnd: size * widthOfLetters(piece.trimEnd()),
        })),
      );
    }),
  );
  const areWholeIn = (room: number, mayPartNames: boolean) =>
    names.every((pieces) => {
      let used = 0;
      return pieces.every(({ isWord, isOfHeading, width, widthAtEnd }) => {
        const isNext = used > 0 && used + widthAtEnd > room;
        used = isNext ? width : used + width;
        return !isNext || (isWord && (isOfHeading || mayPartNames));
      });
    });
  const known = new Map<string, number>();
  return (width: number, mayPartNames: boolean): number => {
    const key = `${width} ${mayPartNames}`;
    const found = known.get(key);
    if (found !== undefined) return found;
    const wider = Array.from({ length: 2 * NAME_WIDTH }, (_, more) => width + more / 2);
    const whole = wider.find((one) =>
      SIZES_AS_DRAWN.every((size) => areWholeIn((one - BESIDE_DRAWN) / size, mayPartNames)),
    );
    known.set(key, whole ?? width);
    return whole ?? width;
  };
}

/**
 * One more line for all may be more than it takes. Columns with the most texts in several lines get the width for one line
 * first, also on a sheet that is as wide as it should be, where a few letters' width spares much paper.
 */
function withRoomLeft(
  narrower: readonly number[],
  wider: readonly { readonly width: number; readonly texts: readonly string[] }[],
): number[] {
  const linesWith = (widths: readonly number[]) =>
    wider.map(({ texts }, column) => texts.map((text) => linesIn(text, widths[column] ?? 0)));
  const [many, few] = [linesWith(narrower), linesWith(wider.map(({ width }) => width))];
  const saved = many.map(
    (lines, column) => lines.filter((count, row) => count > (few[column]?.[row] ?? 0)).length,
  );
  const heightOf = (widths: readonly number[]) => {
    const lines = widths.map((width, column) => (width === narrower[column] ? many : few)[column] ?? []);
    const heights = lines[0]?.map((_, row) =>
      rowHeight(row + 1, Math.max(...lines.map((own) => own[row] ?? 1))),
    );
    return sumOf(heights ?? []);
  };
  const paperOf = (widths: readonly number[]) => sumOf(widths) * heightOf(widths);
  const isOnePage = (widths: readonly number[]) =>
    heightOf(widths) * PAGE_WIDTH <= PAGE_HEIGHT * Math.max(LEGIBLE_WIDTH, sumOf(widths));
  const order = [...saved.keys()].sort((one, other) => (saved[other] ?? 0) - (saved[one] ?? 0));
  let filled = [...narrower];
  // Of two columns that have two lines in the same rows, one alone would spare nothing.
  let tried = filled;
  for (const column of order.filter((one) => saved[one])) {
    const next = tried.with(column, wider[column]?.width ?? 0);
    if (sumOf(next) > WIDEST) continue;
    tried = next;
    // What stands on one page takes no less paper with smaller letters.
    const sparesPaper = !isOnePage(filled) && paperOf(next) < MUCH_NARROWER * paperOf(filled);
    if (sumOf(next) <= LEGIBLE_WIDTH || sparesPaper) filled = next;
  }
  return filled;
}

type Room = Pick<ReturnType<typeof roomFor>, "width" | "least" | "text" | "beside">;

const inLines = (needs: readonly Room[], lines: number): number[] =>
  needs.map(({ width, least, text, beside }) =>
    Math.min(width, Math.max(least, (lines > 1 ? Math.ceil(text / lines) : text) + beside)),
  );

function withMoreLines(needs: readonly Room[]): number[] {
  const narrowest = sumOf(inLines(needs, MAX_LINES));
  // Figures alone may fill more than that. Then towers of letters beside them would hardly help.
  const wanted = narrowest <= LEGIBLE_WIDTH ? LEGIBLE_WIDTH : narrowest / MUCH_NARROWER;
  for (let lines = 1; ; lines += 1) {
    const narrower = inLines(needs, lines);
    if (sumOf(narrower) <= wanted || lines === MAX_LINES) return narrower;
  }
}

/** In points, for a sheet that prints in small ones, on paper that is so much wider than A4. */
export function smallLetters(widths: readonly number[], wider = 1): number | undefined {
  const letters = (LETTERS * PAGE_WIDTH * wider) / sumOf(widths);
  return letters < SMALL_LETTERS ? Math.round(letters) : undefined;
}

const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);
