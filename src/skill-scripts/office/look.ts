/* The look that all made documents share, and what is known of a text's script and width. */
import * as z from "zod";

export const COLOURS = {
  text: "1F2937",
  quiet: "5B6573",
  line: "D5DAE1",
  shade: "F3F5F8",
  paper: "FFFFFF",
} as const;

const BLACK = "000000";

/** A text whose accent is black has nothing grey or blue. */
export const coloursWith = (accent: string) =>
  accent === BLACK ? { ...COLOURS, text: BLACK, quiet: BLACK } : COLOURS;

export const ACCENT = "1F4E79";

/** Whether white letters can be read on it. */
export function isDark(colour: string): boolean {
  const [red = 255, green = 255, blue = 255] = (colour.match(/../g) ?? []).map((pair) =>
    Number.parseInt(pair, 16),
  );
  return 0.299 * red + 0.587 * green + 0.114 * blue < 140;
}

/** After the accent. They differ in brightness too, for grey print and colour-blind readers. */
export const SERIES_COLOURS = ["E39B2D", "5BA4CF", "3E8E6B", "9AA5B1", "B5524B", "7A62A8"];

/** Six hexadecimal digits. Headers stand in white on an accent, so that has to be dark. */
export const colourSchema = z
  .string()
  .regex(/^#?[\da-f]{6}$/i, "expected a colour such as 1F4E79")
  .transform((colour) => colour.replace("#", "").toUpperCase());

export const accentSchema = colourSchema.default(ACCENT);

/** Always set as a pair: with a Latin typeface alone, each machine takes another for Chinese. */
export const LATIN_FONT = "Arial";
export const CJK_FONT = "Microsoft YaHei";

const WIDE_CHARACTERS = /[\u2e80-\ud7af\uf900-\ufaff\uff00-\uff60]/g;

export const hasChinese = (text: string) => /\p{Script=Han}/u.test(text);

const REVERSED_LETTER = /[\p{Script=Arabic}\p{Script=Hebrew}]/u;

export const hasReversedLetter = (text: string) => REVERSED_LETTER.test(text);

/** In Latin letters: a Chinese character takes the room of two. */
export const textWidth = (text: string) => text.length + (text.match(WIDE_CHARACTERS)?.length ?? 0);

/** Written with points. A figure has three digits between two of them. */
const DATE = /\.\s?\d{1,2}\./;

/** "EUR" or "US$". */
const CURRENCY = `(?:\\p{Lu}{0,3}\\p{Sc}|${Intl.supportedValuesOf("currency").join("|")})`;
const FIGURE = new RegExp(
  `^[(+−-]*${CURRENCY}?\\s?[+−-]?\\d[\\d,.'’\\s]*(?:%|\\)|[kKmM万亿元])?\\s?${CURRENCY}?\\)?$`,
  "u",
);

/** Figures line up on the right. A column of them may have gaps, units and signs. */
export function isFigureColumn(cells: readonly string[]): boolean {
  const filled = cells.filter((cell) => !/^[\s–—-]*$/.test(cell));
  return filled.length > 0 && filled.every((cell) => FIGURE.test(cell.trim()) && !DATE.test(cell));
}

/** A short cell, such as 元/斤, is not to break either. */
const SHORT_CELL_WIDTH = 8;
/** A date, a telephone number or a name is hard to read in two lines, and leaves room enough for the others. */
const WHOLE_CELL_WIDTH = 16;
/** What a column of long texts keeps at least, so that it does not become a tower. */
const WORDY_CELL_WIDTH = 20;
const EMPTY_COLUMN_WIDTH = 24;
/** Of a letter's size. */
const DIGIT_WIDTH = 0.556;
/** Of a longer word, which may break. */
const LONGEST_WORD = 10;
/** Beside a word, whose typeface may be wider than the usual one. */
const SPARE = 0.35;

/** Where a group of joined Arabic letters ends, which many of them do with a long stroke. */
const LAST = "(?=ء|\\P{Script=Arabic}|$)";

/** Of those that are not as wide as a digit. Arabic ones as in DejaVu Sans, which LibreOffice takes where Arial is missing. */
const LETTER_WIDTHS: readonly [letters: RegExp, width: number][] = [
  // Vowel signs and accents stand above or below a letter.
  [/\p{Mn}/gu, 0],
  [/[\s.,:;'’!|()[\]/ijl-]/g, 0.33],
  [/[MWmw@%]/g, 0.95],
  [/\p{Lu}/gu, 0.72],
  [new RegExp(`[سشصض]${LAST}`, "gu"), 1.3],
  [new RegExp(`[بپتثفقكکگلنيىیئ]${LAST}`, "gu"), 1],
  [/[سشصضطظ]/g, 0.95],
  [/[اأإآبپتثلنيىیئ]/g, 0.4],
  [/\p{Script=Arabic}/gu, 0.65],
  [WIDE_CHARACTERS, 1],
];
/** A bold header, or another typeface than Arial. */
const WIDER = 1.1;

/** Of its longest line, by the size of a letter. */
const lineWidth = (text: string): number =>
  Math.max(
    ...text.split("\n").map((line) => {
      let [rest, width] = [line, 0];
      for (const [letters, one] of LETTER_WIDTHS) {
        const others = rest.replace(letters, "");
        width += (rest.length - others.length) * one;
        rest = others;
      }
      return (width + rest.length * DIGIT_WIDTH) * WIDER;
    }),
  );

/** In points, what each column needs so that none of its cells has a second line. */
const lineWidths = (rows: readonly (readonly string[])[], letters: number): number[] =>
  (rows[0] ?? []).map((_, column) =>
    rows.reduce((most, row) => Math.max(most, lineWidth(row[column] ?? "") * letters), 0),
  );

/** In points: the size of a table's letters, its width, and what its cells leave free on each side. */
interface TableRoom {
  readonly letters: number;
  readonly width: number;
  readonly padding: number;
}

/** Of each column, whether all its cells but the heading are empty. Tables of one kind may stand below each other. */
const columnsToWriteIn = (rows: readonly (readonly string[])[]): boolean[] =>
  (rows[0] ?? []).map((heading, column) => {
    const cells = rows.flatMap((row) => (row[column] === heading ? [] : (row[column] ?? "")));
    return (cells.length > 0 || !heading) && !cells.some((cell) => /[^\s_]/.test(cell));
  });

/** Of a form's columns without a text, which stand beside their labels. Long labels get a second line for that. */
const partToWriteIn = ({ width, padding }: TableRoom, columns: number) =>
  Math.max(0, Math.floor(width / columns - 2 * padding));

const linesBesideRoomToWrite = (rows: readonly (readonly string[])[], room: TableRoom): number[] =>
  lineWidths(rows, room.letters).map((line, _, { length }) => line || partToWriteIn(room, length));

/** By how much a column to write in may be wider than others, so that its heading has one line. */
const FOR_HEADING = 1.25;

/**
 * A heading doesn't tell how much somebody is to write below it. So these columns are as wide as each other, but for one whose
 * heading needs a little more, or has a long word.
 */
export function withEvenRoomToWrite(
  shares: readonly number[],
  rows: readonly (readonly string[])[],
  { letters, width, padding }: TableRoom,
): number[] {
  const [lines = [], words = []] = [lineWidths(rows, letters), wordWidths(rows, letters)].map((widths) =>
    widths.map((one) => (one + 2 * padding) / width),
  );
  const columns = columnsToWriteIn(rows).flatMap((isEmpty, column) => (isEmpty ? column : []));
  let left = sumOf(columns.map((column) => shares[column] ?? 0));
  const most = (FOR_HEADING * left) / columns.length;
  const toWriteIn = columns.map((column) => {
    const wished = Math.max(words[column] ?? 0, Math.min(lines[column] ?? 0, most));
    return { column, least: Math.min(wished, shares[column] ?? 0) };
  });
  const even = [...shares];
  for (const [place, { column, least }] of toWriteIn
    .sort((one, other) => other.least - one.least)
    .entries()) {
    const share = Math.max(least, left / (toWriteIn.length - place));
    even[column] = share;
    left -= share;
  }
  return even;
}

/** Each column's part of a table's width. Long texts wrap, so that they do not squeeze the short ones. */
export function columnShares(
  rows: readonly (readonly string[])[],
  { letters, width, padding }: TableRoom = { letters: 10.5, width: 420, padding: 11 },
): number[] {
  const shareFor = (text: number) => (text * letters + 2 * padding) / width;
  const lines = linesBesideRoomToWrite(rows, { letters, width, padding });
  const left = width - sumOf(lines) - 2 * padding * lines.length;
  const toWriteIn = columnsToWriteIn(rows);
  const isEmpty = lines.map((_, column) => rows.every((row) => !row[column]));
  if (left >= 0) {
    const roomToWrite = EMPTY_COLUMN_WIDTH * DIGIT_WIDTH * letters;
    const wishes = sharesOf(
      isEmpty.includes(true)
        ? isEmpty.map(Number)
        : lines.map((line, column) => (toWriteIn[column] ? roomToWrite : line)),
    );
    return lines.map((line, column) => (line + 2 * padding + left * (wishes[column] ?? 0)) / width);
  }
  const columns = (rows[0] ?? []).map((_, column) => {
    const cells = rows.map((row) => row[column] ?? "");
    const widest = Math.max(...cells.map(textWidth));
    const word = Math.max(SPARE, ...cells.flatMap(unbrokenWidths));
    const least = isEmpty[column]
      ? (partToWriteIn({ letters, width, padding }, lines.length) + 2 * padding) / width
      : shareFor(word);
    const isWordy = widest > WHOLE_CELL_WIDTH;
    const whole = Math.max(least, shareFor((isWordy ? WORDY_CELL_WIDTH : widest) * DIGIT_WIDTH));
    return {
      least,
      inTwoLines: isWordy
        ? least
        : Math.min(whole, Math.max(least, shareFor(Math.max(...cells.map(widthInTwoLines)) + SPARE))),
      whole,
      isWordy,
      need: toWriteIn[column]
        ? EMPTY_COLUMN_WIDTH
        : 4 + (isWordy ? 16 + Math.min(20, (widest - 16) / 2) : widest),
    };
  });
  const least = columns.map((column) => column.least);
  if (sumOf(least) >= 1) return sharesOf(least);
  // Wordy columns give way first: a figure that is broken in two reads as two figures.
  let room = 1 - sumOf(columns.map(({ isWordy, whole, least }) => (isWordy ? whole : least)));
  // A Chinese heading may break anywhere. None becomes a tower of single characters so that another has one line.
  const forTwoLines = columns.map((column) => column.inTwoLines - column.least);
  const given = Math.min(1, Math.max(0, room) / (sumOf(forTwoLines) || 1));
  const shares = least.map((share, column) => share + given * (forTwoLines[column] ?? 0));
  room -= given * sumOf(forTwoLines);
  const missing = columns.map(({ whole }, column) => whole - (shares[column] ?? 0));
  for (const column of [...columns.keys()]
    .filter((column) => !columns[column]?.isWordy)
    .sort((one, other) => (missing[one] ?? 0) - (missing[other] ?? 0))) {
    room -= missing[column] ?? 0;
    if (room >= 0) shares[column] = columns[column]?.whole ?? 0;
  }
  const spare = 1 - sumOf(shares);
  const wishes = sharesOf(columns.map(({ need }) => need)).map((share, column) =>
    Math.max(0, share - (shares[column] ?? 0)),
  );
  return spare > 0
    ? shares.map((share, column) => share + (spare * (wishes[column] ?? 0)) / sumOf(wishes))
    : shares;
}

const WORDS = new Intl.Segmenter("zh", { granularity: "word" });

/** Where a line may end without parting a word, or a sign from the word that it belongs to. */
const lineEndsIn = (text: string): number[] =>
  Array.from(WORDS.segment(text), ({ index }) => index).filter(
    (index) =>
      index > 0 &&
      !/[\p{Ps}\p{Pi}]$/u.test(text.slice(0, index)) &&
      !/^[\p{Pe}\p{Pf}\p{Po}]/u.test(text.slice(index)),
  );

/** Of the wider one, by the size of a letter. */
const widthInTwoLines = (text: string): number =>
  Math.min(
    lineWidth(text),
    ...lineEndsIn(text).map((end) => Math.max(lineWidth(text.slice(0, end)), lineWidth(text.slice(end)))),
  );

const LEAST_PADDING = 2.5;
/** What a table may lose so that its texts have fewer lines. */
const PADDING_FOR_LINES = 0.6;
const LEAST_SCALE = 0.55;

/**
 * What becomes of a table whose words would break in their narrow columns, such as one with a column for each month: less
 * room beside them first, then smaller letters. One whose rows nearly fit on a line each gets less room too. Null where all
 * fit.
 */
export function narrowedTable(rows: readonly (readonly string[])[], { letters, width, padding }: TableRoom) {
  const lines = linesBesideRoomToWrite(rows, { letters, width, padding });
  const beside = (width - sumOf(lines)) / (2 * lines.length);
  if (beside >= padding) return null;
  if (beside >= padding * PADDING_FOR_LINES)
    return { scale: 1, padding: beside, shares: sharesOf(lines.map((line) => line + 2 * beside)) };
  const words = wordWidths(rows, letters);
  const room = (width - sumOf(words)) / (2 * words.length);
  if (room >= padding) return null;
  // Long texts need more than their longest word, or their column would be the narrowest.
  const less = padding * PADDING_FOR_LINES;
  if (room > less)
    return { scale: 1, padding: less, shares: columnShares(rows, { letters, width, padding: less }) };
  const left = Math.max(room, LEAST_PADDING);
  const scale = Math.max(LEAST_SCALE, Math.min(1, (width - 2 * left * words.length) / sumOf(words)));
  return { scale, padding: left, shares: sharesOf(words.map((word) => word * scale + 2 * left)) };
}

/** In points, what each column needs so that no word breaks. */
const wordWidths = (rows: readonly (readonly string[])[], letters: number): number[] =>
  (rows[0] ?? []).map((_, column) =>
    rows
      .flatMap((row) => unbrokenWidths(row[column] ?? ""))
      .reduce((most, one) => Math.max(most, one * letters), 0),
  );

const unbrokenIn = (text: string): string[] =>
  textWidth(text) <= SHORT_CELL_WIDTH ? [text] : (text.match(/[!-\u2e7f]+/g) ?? []);

/** By the size of a letter. */
const unbrokenWidths = (text: string): number[] =>
  unbrokenIn(text).map((word) => Math.min(LONGEST_WORD, lineWidth(word) + SPARE));

/** Whoever gives each column its part doesn't see that a heading breaks there. The others then give way as far as they can. */
export function withWordsWhole(
  given: readonly number[],
  rows: readonly (readonly string[])[],
  { letters, width, padding }: TableRoom,
): readonly number[] {
  const least = given.map((_, column) => {
    const words = rows.flatMap((row) => unbrokenIn(row[column] ?? ""));
    const widths = words.flatMap((word) => (textWidth(word) <= WHOLE_CELL_WIDTH ? lineWidth(word) : []));
    return (Math.max(0, ...widths) * letters + 2 * padding) / width;
  });
  if (sumOf(least) >= 1) return given;
  let shares = given;
  const short = new Set<number>();
  for (let count = -1; count < short.size; ) {
    count = short.size;
    for (const [column, share] of shares.entries()) if (share < (least[column] ?? 0)) short.add(column);
    const taken = sumOf([...short].map((column) => least[column] ?? 0));
    const others = sumOf(given.filter((_, column) => !short.has(column)));
    shares = given.map((share, column) =>
      short.has(column) ? (least[column] ?? 0) : (share * (1 - taken)) / others,
    );
  }
  return shares;
}

const sumOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0);
const sharesOf = (values: readonly number[]) => values.map((value) => value / sumOf(values));
