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

const shadesOf = (colour: string) => (colour.match(/../g) ?? []).map((pair) => Number.parseInt(pair, 16));

/** Whether white letters can be read on it. */
export function isDark(colour: string): boolean {
  const [red = 255, green = 255, blue = 255] = shadesOf(colour);
  return 0.299 * red + 0.587 * green + 0.114 * blue < 140;
}

/** The light that it gives, from 0 to 1. */
function lightOf(colour: string): number {
  const [red = 1, green = 1, blue = 1] = shadesOf(colour).map((shade) => (shade / 255) ** 2.2);
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** Whether black letters are harder to read on it than white ones. */
export const hidesBlack = (colour: string): boolean => lightOf(colour) < 0.18;

/** From 1, where they are alike, to 21 for black and white. */
export function contrastOf(one: string, other: string): number {
  const [dark = 0, light = 0] = [lightOf(one), lightOf(other)].sort((first, second) => first - second);
  return (light + 0.05) / (dark + 0.05);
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

const WIDE_CHARACTERS = /[\u2e80-\ud7af\uf900-\ufaff\uff00-\uff60\uffe0-\uffe6]/g;

export const hasChinese = (text: string) => /\p{Script=Han}/u.test(text);

/** In small letters above or below the line, as in ha⁻¹. A line may end behind a hyphen, and parted the two. */
export const withMinus = (text: string): string => text.replace(/^-(?=\p{Nd})/u, "−");

const REVERSED_LETTER = /[\p{Script=Arabic}\p{Script=Hebrew}]/u;

export const hasReversedLetter = (text: string) => REVERSED_LETTER.test(text);

/** In Latin letters: a Chinese character takes the room of two. */
export const textWidth = (text: string) => text.length + (text.match(WIDE_CHARACTERS)?.length ?? 0);

/** Written with points. A figure has three digits between two of them. */
const DATE = /\.\s?\d{1,2}\./;

/** "EUR" or "US$". */
const CURRENCY = `(?:\\p{Lu}{0,3}\\p{Sc}|${Intl.supportedValuesOf("currency").join("|")})`;
/** Spaces part its thousands. In other places they belong to a telephone's or a customer's number. */
const NUMBER = "(?:\\d{1,3}(?:\\s\\d{3})+(?:[.,]\\d+)?|\\d[\\d,.'’]*)";
const FIGURE = new RegExp(
  `^[(+−-]*${CURRENCY}?\\s?[+−-]?${NUMBER}\\s?(?:%|\\)|[kKmM万亿元])?\\s?${CURRENCY}?\\)?$`,
  "u",
);
/** It begins with a zero, or with a plus and its country, or is so long that an amount would have signs between its thousands. */
const TELEPHONE = /^(?:0\d|\+[\d\s]{12}|\d{10})/;

const isFigure = (cell: string) =>
  FIGURE.test(cell.trim()) && !DATE.test(cell) && !TELEPHONE.test(cell.trim());

/** What stands in an amount beside its digits, such as "€" or 元. */
const unitOf = (amount: string) => amount.replace(/[\d\s.,'’()+−-]/g, "");

/** Figures line up on the right. A column of them may have gaps, units, signs, and some words, such as "included" or "from 5 €". */
export function isFigureColumn(cells: readonly string[]): boolean {
  const filled = cells.filter((cell) => !/^[\s–—-]*$/.test(cell));
  const others = filled.filter((cell) => !isFigure(cell));
  // "7a" below "5" makes a class of that, or a house number.
  const units = filled.filter(isFigure).map(unitOf).filter(Boolean);
  const isAmount = (cell: string) => units.some((unit) => cell.includes(unit));
  return 2 * others.length < filled.length && others.every((cell) => isAmount(cell) || !/\p{N}/u.test(cell));
}

/** A short cell, such as 元/斤, is not to break either. */
const SHORT_CELL_WIDTH = 8;
/** Of a letter's size. */
const DIGIT_WIDTH = 0.556;
/** Of a longer word, which may break. Most mail addresses are shorter. */
const LONGEST_WORD = 13;
/** Beside a word, whose typeface may be wider than the usual one. */
const SPARE = 0.35;

/** Where a group of joined Arabic letters ends, which many of them do with a long stroke. */
const LAST = "(?=ء|\\P{Script=Arabic}|$)";

/** Of those that are not as wide as a digit. Arabic ones as in DejaVu Sans, which LibreOffice takes where Arial is missing. */
const LETTER_WIDTHS: readonly [letters: RegExp, width: number][] = [
  // Vowel signs and accents stand above or below a letter.
  [/\p{Mn}/gu, 0],
  [/[\s.,:;'’!|()[\]/ijl-]/g, 0.33],
  [/[MWmw@%—]/g, 0.95],
  [/\p{Lu}/gu, 0.72],
  [new RegExp(`[سشصض]${LAST}`, "gu"), 1.3],
  [new RegExp(`[بپتثفقكکگلنيىیئ]${LAST}`, "gu"), 1],
  [/[سشصضطظ]/g, 0.95],
  [/[اأإآبپتثلنيىیئ]/g, 0.4],
  [/\p{Script=Arabic}/gu, 0.65],
];
/** A bold header, or another typeface than Arial. */
const WIDER = 1.1;
/** Chinese characters have the same width in all of them. This is what rounding takes. */
const WIDE_CHARACTER = 1.02;

/** A dash belongs to the Chinese before it. */
const BESIDE_CHINESE =
  /(?<=[\p{Script=Han}（）][–—]*)(?=[\da-zα-ω])|(?<=[\da-zα-ω])(?=[\p{Script=Han}（）])/giu;

/** By the size of a letter, of which office programs leave a quarter free between Chinese and numbers or foreign words. */
const gapsWidth = (line: string): number => 0.25 * (line.match(BESIDE_CHINESE)?.length ?? 0);

/** By which nobody sees that a title or a table is smaller than others. */
const HARDLY_SMALLER = 0.12;

/** In bold, by the size of a letter. */
function titleWidth(text: string): number {
  const wide = textWidth(text) - text.length;
  return (wide + 0.6 * (text.length - wide) + gapsWidth(text)) * 1.03;
}

/** The size of titles, all in points. Letters that are hardly smaller save a last line that would hold a character or two. */
export function withoutShortLastLine(titles: readonly string[], size: number, width: number): number {
  const linesAt = (points: number) =>
    titles
      .flatMap((title) => title.split("\n"))
      .reduce((sum, line) => sum + Math.ceil((titleWidth(line) * points) / width), 0);
  const smaller = Array.from({ length: Math.floor(size * HARDLY_SMALLER) }, (_, less) => size - less - 1);
  return smaller.find((points) => linesAt(points) < linesAt(size)) ?? size;
}

/** "23日" goes on with its month, and "00" with its hour. */
const goesOn = (before: string, word: string) =>
  /[!-/:-@]$/.test(before) || (/\p{N}\p{L}?$/u.test(before) && /^\p{N}/u.test(word));

/**
 * Where a line of a Chinese title may begin: behind a blank, or with a word. Single letters mostly belong to the word or the
 * name before them.
 */
export const lineStarts = (title: string): number[] =>
  Array.from(WORDS.segment(title)).flatMap(({ segment, index }) => {
    const before = title.slice(0, index);
    const isWord = /^[\p{L}\p{N}]{2}/u.test(segment) && !goesOn(before, segment);
    return before && (isWord || (/\s$/.test(before) && segment.trim())) ? index : [];
  });

/**
 * The size of a Chinese title, in points and larger than `least`, at which its lines end between two words. They would end
 * anywhere.
 */
export function titleWithWholeWords(title: string, size: number, width: number, least: number): number {
  if (!hasChinese(title)) return size;
  const starts = lineStarts(title);
  const endsWithin = (room: number) => {
    const ends = [0];
    for (let start = 0; titleWidth(title.slice(start)) > room; ends.push(start)) {
      const from = start;
      start += 1;
      while (titleWidth(title.slice(from, start + 1)) <= room) start += 1;
      // Blanks at the end of a line take no room.
      while (/\s/.test(title.charAt(start))) start += 1;
    }
    return ends.slice(1);
  };
  // Some typefaces have narrower digits and no gaps beside them.
  const most = (2 * titleWidth(title)) / textWidth(title);
  const sizes = Array.from({ length: Math.ceil(size - least) }, (_, less) => size - less);
  const fitting = sizes.find((points) => {
    const ends = endsWithin(width / points);
    return (
      ends.every((end) => starts.includes(end)) && `${ends}` === `${endsWithin((most * width) / points)}`
    );
  });
  return fitting ?? size;
}

/** Of its longest line, also in bold, by the size of a letter. */
export const lineWidth = (text: string): number =>
  Math.max(
    ...text.split("\n").map((line) => {
      let rest = line.replace(WIDE_CHARACTERS, "");
      const ofWide = (line.length - rest.length) * WIDE_CHARACTER + gapsWidth(line);
      let width = 0;
      for (const [letters, one] of LETTER_WIDTHS) {
        const others = rest.replace(letters, "");
        width += (rest.length - others.length) * one;
        rest = others;
      }
      return ofWide + (width + rest.length * DIGIT_WIDTH) * WIDER;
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

const isToWriteIn = (text: string) => !/[^\s_]/.test(text);

/** Whether the first row is one of a form. An empty cell that stands above filled ones only has no heading for them. */
export const beginsAsForm = ([first = [], ...others]: readonly (readonly string[])[]): boolean =>
  first.some((cell, column) => {
    if (column === 0 || !isToWriteIn(cell)) return false;
    const filled = others.filter((row) => !isToWriteIn(row[column] ?? ""));
    return cell.includes("_") || filled.length * 2 <= others.length;
  });

/** Without what names a field or a row, which is there in any case. */
export const answersIn = <Cell>(rows: readonly (readonly Cell[])[]): Cell[] =>
  rows.slice(1).flatMap((row) => (row.length > 1 ? row.slice(1) : row));

/** Some results are always missing, but not half. */
export function isMostlyToWriteIn(rows: readonly (readonly string[])[]): boolean {
  const answers = answersIn(rows);
  return beginsAsForm(rows) || answers.filter(isToWriteIn).length * 2 > answers.length;
}

/** In a form, those with an empty cell. Tables of one kind may stand below each other, each with its headings. */
function columnsToWriteIn(rows: readonly (readonly string[])[]): boolean[] {
  const [isForm, first = []] = [isMostlyToWriteIn(rows), rows[0]];
  const hasHeadings = !first.slice(1).some(isToWriteIn);
  return first.map((heading, column) => {
    const cells = rows.map((row) => row[column] ?? "").filter((cell) => !hasHeadings || cell !== heading);
    if (!cells.length) return !heading;
    return isForm ? cells.some(isToWriteIn) : cells.every(isToWriteIn);
  });
}

/** In points, which a line written by hand needs. In a column with half of that at best, there is room for a tick. */
const ENTRY_WIDTH = 140;

const entryWidth = ({ width, padding }: TableRoom, columns: number) =>
  Math.max(0, Math.min(ENTRY_WIDTH, Math.floor(width / columns - 2 * padding)));

/** By how much a column to write in may be wider than others, so that its heading has one line. */
const FOR_HEADING = 1.25;

/** In points: a width that a column may have, with the lines that its cells have then, each and together. */
interface Choice {
  readonly width: number;
  readonly lines: readonly number[];
  readonly together: number;
}

/** From the least width to the most that is of use. */
function choicesOf(
  [least, most]: readonly [number, number],
  letters: number,
  linesAt: (width: number) => Omit<Choice, "width">,
): Choice[] {
  const step = letters / 2;
  return Array.from({ length: Math.ceil(Math.max(0, most - least) / step) + 1 }, (_, count) => {
    const width = Math.min(Math.max(least, most), least + count * step);
    return { width, ...linesAt(width) };
  });
}

/** By the size of a letter: that of a name, a date or a few words. */
const LONGEST_NAME = 14;
/** For how many lines of a text it counts when such a cell is parted, which is harder to read. */
const LINES_FOR_NAME = 2;

/** How many lines each of these cells has in a column of some width. */
function linesOf(cells: readonly string[], letters: number) {
  const parts = cells.map((cell) =>
    cell.split("\n").map((line) => partsOf(line).map((part) => lineWidth(part) * letters)),
  );
  const isName = cells.map((cell) => lineWidth(cell) <= LONGEST_NAME && !cell.includes("\n"));
  return (width: number) => {
    const lines = parts.map((ofCell) => sumOf(ofCell.map((one) => linesIn(one, width))));
    const parted = lines.filter((count, row) => isName[row] && count > 1).length;
    return { lines, together: sumOf(lines) + LINES_FOR_NAME * parted };
  };
}

/** How many lines each row has in columns of these widths, in points. */
export function linesOfRows(
  rows: readonly (readonly string[])[],
  widths: readonly number[],
  letters: number,
): number[] {
  const columns = widths.map((width, column) => {
    const cells = rows.map((row) => row[column] ?? "");
    return linesOf(cells, letters)(width).lines;
  });
  return rows.map((_, row) => Math.max(1, ...columns.map((lines) => lines[row] ?? 1)));
}

/** Rounding takes no line's room. */
const ROUNDING = 0.01;

function linesIn(parts: readonly number[], width: number): number {
  let [lines, used] = [1, 0];
  for (const part of parts) {
    if (used && used + part > width + ROUNDING) [lines, used] = [lines + 1, 0];
    const broken = Math.max(0, Math.ceil((part - ROUNDING) / width) - 1);
    [lines, used] = [lines + broken, used + part - broken * width];
  }
  return lines;
}

/** The room goes where it saves most lines: those of the cells, and those by which a cell makes its row higher. */
function widthsWithFewLines(columns: readonly (readonly Choice[])[], room: number): number[] {
  const chosen = columns.flatMap(([first]) => first ?? []);
  for (;;) {
    const left = room - sumOf(chosen.map(({ width }) => width)) + ROUNDING;
    let best = { saved: 0, column: 0, choice: chosen[0] };
    for (const [column, now] of chosen.entries()) {
      const others = chosen.filter((choice) => choice !== now);
      const heights = now.lines.map((_, row) => Math.max(0, ...others.map(({ lines }) => lines[row] ?? 0)));
      const linesWith = ({ lines, together }: Choice) =>
        together + sumOf(lines.map((count, row) => Math.max(count, heights[row] ?? 0)));
      const before = linesWith(now);
      for (const choice of columns[column] ?? []) {
        const more = choice.width - now.width;
        if (more <= 0 || more > left) continue;
        const saved = (before - linesWith(choice)) / more;
        if (saved > best.saved) best = { saved, column, choice };
      }
    }
    if (!best.saved || !best.choice) return chosen.map(({ width }) => width);
    chosen[best.column] = best.choice;
  }
}

/**
 * Each column's part of a table's width. Its longest word comes first, then what makes the table shorter. The rest is to be
 * written in, or shared by all.
 */
export function columnShares(
  rows: readonly (readonly string[])[],
  room: TableRoom = { letters: 10.5, width: 420, padding: 11 },
): number[] {
  const { letters, width, padding } = room;
  const [names, lines] = [nameWidths(rows, letters), lineWidths(rows, letters)];
  const inside = width - 2 * padding * lines.length;
  const words =
    [names, leastWidths(rows, letters)].find((widths) => sumOf(widths) <= inside + ROUNDING) ??
    wordWidths(rows, letters);
  const sharesWith = (widths: readonly number[]) => sharesOf(widths.map((one) => one + 2 * padding));
  const toWriteIn = columnsToWriteIn(rows);
  const count = toWriteIn.filter(Boolean).length;
  const entry = entryWidth(room, words.length);
  let widths = lines.map((line, column) => (toWriteIn[column] ? Math.max(words[column] ?? 0, entry) : line));
  if (sumOf(widths) > inside + ROUNDING) {
    const spare = Math.max(0, inside - sumOf(words));
    const isForTicks = entry < ENTRY_WIDTH / 2;
    const choices = words.map((word, column) => {
      const cells = rows.map((row) => row[column] ?? "");
      const most = toWriteIn[column] ? ENTRY_WIDTH : (lines[column] ?? 0);
      // Nobody knows how long an entry will be. So it has parts of lines, and makes no row higher.
      const entries = isForTicks ? 0 : ENTRY_WIDTH * cells.filter(isToWriteIn).length;
      const linesAt = toWriteIn[column]
        ? (one: number) => ({ lines: [], together: entries / one })
        : linesOf(cells, letters);
      return choicesOf([word, Math.min(most, word + spare)], letters, linesAt);
    });
    widths = widthsWithFewLines(choices, inside);
  }
  if (!count) return sharesWith(widths.map((one) => one * Math.max(1, inside / sumOf(widths))));
  // A heading doesn't tell how much somebody is to write below it. So these columns are as wide as each other, but for one whose
  // heading needs a little more, or has a long word.
  let left = inside - sumOf(widths.filter((_, column) => !toWriteIn[column]));
  const most = (FOR_HEADING * left) / count;
  const entries = words
    .map((word, column) => ({ column, least: Math.max(word, Math.min(lines[column] ?? 0, most)) }))
    .filter(({ column }) => toWriteIn[column])
    .sort((one, other) => other.least - one.least);
  for (const [place, { column, least }] of entries.entries()) {
    const given = Math.max(least, left / (count - place));
    widths[column] = given;
    left -= given;
  }
  return sharesWith(widths);
}

const WORDS = new Intl.Segmenter("zh", { granularity: "word" });

/** What no line is to part: words with their signs, figures and dates such as "0170 555 0104", "5 €" or 3月15日, and short cells. */
function partsOf(text: string): string[] {
  if (textWidth(text) <= SHORT_CELL_WIDTH) return [text];
  const parts: string[] = [];
  for (const segment of wordsIn(text)) {
    const before = parts.at(-1);
    if (before === undefined || mayPart(before, segment)) parts.push(segment);
    else parts[parts.length - 1] = before + segment;
  }
  return parts;
}

/** Chinese has no blanks between its words. */
const wordsIn = (text: string): string[] =>
  textWidth(text) > text.length
    ? Array.from(WORDS.segment(text), ({ segment }) => segment)
    : text.split(/(?<=\s)(?=\S)/);

const mayPart = (before: string, after: string): boolean =>
  /[\s\u2e80-\ud7af\uf900-\ufaff\uff00-\uff60]$/.test(before) &&
  !/[\p{Ps}\p{Pi}]$/u.test(before) &&
  !/^[\s\p{Pe}\p{Pf}\p{Po}]/u.test(after) &&
  !(/(?:[\d\p{Sc}]\s|\p{Script=Han})$/u.test(before) && /^[\d\p{Sc}%]/u.test(after));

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
  const entry = entryWidth({ letters, width, padding }, rows[0]?.length ?? 1);
  const lines = lineWidths(rows, letters).map((line) => line || entry);
  const beside = (width - sumOf(lines)) / (2 * lines.length);
  if (beside >= padding) return null;
  if (beside >= padding * PADDING_FOR_LINES) return { scale: 1, padding: beside };
  const less = padding * PADDING_FOR_LINES;
  const besideNames = (width - sumOf(nameWidths(rows, letters))) / (2 * lines.length);
  if (besideNames < padding && besideNames >= less - ROUNDING) return { scale: 1, padding: less };
  if (keepsWordsWhole(rows, { letters, width, padding })) return null;
  const words = leastWidths(rows, letters);
  const room = (width - sumOf(words)) / (2 * words.length);
  // Long texts need more than their longest word, or their column would be the narrowest.
  if (room > less) return { scale: 1, padding: less };
  const left = Math.max(room, LEAST_PADDING);
  const scale = Math.max(LEAST_SCALE, Math.min(1, (width - 2 * left * words.length) / sumOf(words)));
  return { scale, padding: left };
}

/** In points, what each column needs so that no word breaks. */
const wordWidths = (
  rows: readonly (readonly string[])[],
  letters: number,
  spareOf?: (part: string) => number,
): number[] =>
  (rows[0] ?? []).map((_, column) =>
    rows
      .flatMap((row) => unbrokenWidths(row[column] ?? "", spareOf))
      .reduce((most, one) => Math.max(most, one * letters), 0),
  );

/** Whether no word breaks where each column has at least the width of its longest one. */
export const keepsWordsWhole = (
  rows: readonly (readonly string[])[],
  { letters, width, padding }: TableRoom,
): boolean => {
  const words = wordWidths(rows, letters);
  return sumOf(words) + 2 * padding * words.length <= width;
};

/** As 安装年份 is. */
const TWO_WORDS = /^(\p{Script=Han}{2})(\p{Script=Han}{2})$/u;

/**
 * Where room is short, a heading may have two lines: names in two lines would make each row higher. Above wider cells, its first
 * line would end within a word.
 */
function withHeadingsInTwo(rows: readonly (readonly string[])[]): readonly (readonly string[])[] {
  if (beginsAsForm(rows)) return rows;
  const [first = []] = rows;
  const isNarrow = first.map((heading, column) =>
    rows.every(({ [column]: cell = "" }) => cell === heading || lineWidth(cell) < 3),
  );
  return rows.map((row) =>
    row.map((cell, column) =>
      cell === first[column] && isNarrow[column] ? cell.replace(TWO_WORDS, "$1\n$2") : cell,
    ),
  );
}

/** By the size of a letter. */
const unbrokenWidths = (text: string, spareOf = (_: string) => SPARE): number[] =>
  partsOf(text).map((part) => Math.min(LONGEST_WORD, lineWidth(part.trim()) + spareOf(part)));

/** Chinese characters are as wide in all typefaces. */
const leastSpare = (part: string) => (/^\p{Script=Han}*$/u.test(part) ? 0 : SPARE);

/** What each column needs where room is short. */
const leastWidths = (rows: readonly (readonly string[])[], letters: number): number[] =>
  wordWidths(withHeadingsInTwo(rows), letters, leastSpare);

/** Of a letter's size. In less room, a sentence in Chinese would be a tower of a few characters each. */
const LEAST_LINE = 8;

/** By the size of a letter, the room in which no word of a text breaks, nor a short line of Chinese, which has no blanks. */
export const roomForWords = (text: string): number =>
  Math.max(
    ...partsOf(text).map((part) => lineWidth(part.trim())),
    ...text
      .split(/\s+/)
      .map(lineWidth)
      .map((width) => (width > LONGEST_WORD ? LEAST_LINE : width)),
  );

/** In points, what each column needs so that neither a word nor a short line of Chinese breaks. */
const nameWidths = (rows: readonly (readonly string[])[], letters: number): number[] =>
  wordWidths(rows, letters).map((word, column) =>
    rows.reduce((most, row) => Math.max(most, roomForWords(row[column] ?? "") * letters), word),
  );

/** In points, of the lists that offices print. In smaller letters, no name is easier to read in one line than in two. */
const LIST_LETTERS = 10.5;
/** Of the text's letters, since whoever wants these large wants to read the tables too. */
const LEAST_BESIDE_TEXT = 0.65;

/** Of a long list. They tell how it breaks. */
const ROWS_TRIED = 100;
/** Of these, for which letters that are hardly smaller are worth it. */
const ROWS_ON_ONE_LINE = 0.2;

/**
 * Chinese breaks anywhere, so in a column that is a little too narrow each name would have a second line with a character or two.
 * Others break between their words, as "New York" does. Answers how large a table's letters are, in points, where they have one
 * line, if that leaves them easy to read, and hardly smaller for the others.
 */
export function lettersForNames(
  rows: readonly (readonly string[])[],
  { letters, width, padding }: TableRoom,
): number {
  const names = nameWidths(rows, 1);
  const fitting = (width - 2 * PADDING_FOR_LINES * padding * names.length) / sumOf(names);
  const least = Math.max(LIST_LETTERS, LEAST_BESIDE_TEXT * letters);
  const most = Math.min(letters, Math.max(least, Math.floor(2 * fitting) / 2));
  const tried = rows.slice(0, ROWS_TRIED);
  const rowsOnOneLine = (size: number) => {
    const given = { letters: size, width, padding };
    const { scale, padding: beside } = narrowedTable(tried, given) ?? { scale: 1, padding };
    const room = { letters: size * scale, width, padding: beside };
    const widths = columnShares(tried, room).map((share) => share * width - 2 * beside);
    return linesOfRows(tried, widths, room.letters).filter((lines) => lines === 1).length;
  };
  const smallest = Math.ceil(2 * Math.max(least, most * (1 - HARDLY_SMALLER))) / 2;
  if (smallest >= most) return most;
  const [usual, possible] = [most, smallest].map(rowsOnOneLine) as [number, number];
  if (possible - usual < ROWS_ON_ONE_LINE * tried.length) return most;
  const sizes = Array.from({ length: 2 * (most - smallest) }, (_, less) => most - (less + 1) / 2);
  return sizes.find((size) => rowsOnOneLine(size) >= possible) ?? smallest;
}

/** Whoever gives each column its part doesn't see that a heading breaks there. The others then give way as far as they can. */
export function withWordsWhole(
  given: readonly number[],
  rows: readonly (readonly string[])[],
  { letters, width, padding }: TableRoom,
): readonly number[] {
  const least = given.map((_, column) => {
    const words = rows.flatMap((row) => partsOf(row[column] ?? ""));
    const widths = words.map((word) => lineWidth(word.trim())).filter((one) => one <= LONGEST_WORD);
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
