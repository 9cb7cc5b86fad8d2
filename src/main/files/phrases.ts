import { createHash } from "node:crypto";
import { open } from "node:fs/promises";
import { crc32 } from "node:zlib";
import { distinct, forSearch } from "../../shared/values/index.ts";
import { decodeXml } from "../../shared/xml-text/index.ts";
import { withZipArchive, type ZipEntry } from "../base/index.ts";
import { columnsOf } from "./excerpts.ts";
import { readFirstBytes } from "./first-bytes.ts";
import { namesIn } from "./full-names.ts";
import { areQuick, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import type { FoundFile } from "./private-contents.ts";

/** Of a text or a sheet. A table of wages is known by its first thousand lines. */
const MOST_READ_BYTES = 256 * 1024;
/** Of all sheets of an office file together, and as much of its other parts. */
const MOST_OFFICE_BYTES = 2 ** 20;
/** For the few files that a model judges. */
const MOST_JUDGED_BYTES = 2 ** 21;
/** Of a larger one the program that reads documents would give the text too late. */
const MOST_PACKED_BYTES = 2 ** 24;
const MOST_ENTRIES = 10_000;
const MOST_MARKS = 64;
/** One is enough to know a file by, so hardly any may be missing. */
const MOST_TELLING = 1000;
/** Of a file. A long table of measurements has far more, and the application must not stand still for them. */
const MOST_COMPARED = 20_000;
const ZIP_START = "PK\x03\x04";
const PDF_START = "%PDF-";
/** A bill has two or three lines, and the next one may have most of them. Of so short a table all must be there. */
const FEWEST_SAME_ROWS = 4;
const SEVERAL = 4;
/** Words that follow each other in two texts, hardly by chance. In Chinese each letter is one. */
const FEWEST_REPEATED = 8;
/** Of a text without any commas and full stops, as some programs write down what was spoken. */
const MOST_REPEATED = 50;
const MOST_BEGUN_ALIKE = 20;
const SHARED_TEXTS = "xl/sharedStrings.xml";
const SHEETS = /^xl\/worksheets\//i;
/** All else, such as comments, text boxes and charts, comes after these. */
const MAIN_PARTS = /^(?:word\/document\d*|content|ppt\/slides\/slide\d+)\.xml$/i;
/** Headers, footers and what else comes with a template are the same in each letter of a firm, so they tell no two files to be alike. */
const OF_TEMPLATE =
  /^\w+\/(?:header|footer)\d*\.xml$|^\w+\/(?:glossary|slideMasters|slideLayouts|notesMasters|handoutMasters)\//i;

/*
 * Each program divides a sentence in its own way, and writes numbers and quotation marks in its own way, so a text is compared as a
 * reader sees it. In what is read here a tab ends a cell, and the first of these signs a row, the second a sheet. The third one, which stands
 * in no text, comes before what a cell calculates.
 */
const ROW_END = "\f";
const SHEET_END = "\v";
const CALCULATED = "\ufdd0";
const CALCULATED_CELLS = /\ufdd0[^\t\f]*/g;
/** Of any script. A colon parts no phrase, and may stand in a time. */
const BETWEEN_PHRASES = /(?:[\r\n\t\f|]|(?![,.:：])\p{Terminal_Punctuation})+|,(?!\d{3}(?!\d))|\.(?!\d)/u;
const BETWEEN_PARTS = new RegExp(`${BETWEEN_PHRASES.source}|[:：](?=\\s)`, "u");
const UNSEEN = /[\s"'“”‘’]+/g;
/** Pages write numbers in their own way, as "2,750.00". */
const IN_THOUSANDS = /^\d{1,3}(?:,\d{3})+(?=\.\d+$|$)/;
const FRACTION = /^-?(?=.*[.e])\d*\.?\d+(?:e[+-]?\d+)?$/i;

function asSeen(text: string): string {
  const seen = text.replace(UNSEEN, "").replace(IN_THOUSANDS, (number) => number.replaceAll(",", ""));
  return FRACTION.test(seen) ? String(Number(Number(seen).toPrecision(14))) : seen;
}

/** Each tool shows a line in its own way, and so does each kind of file. */
export const signsOf = (text: string): string => text.replace(/[^\p{L}\p{N}]+/gu, "");

/** Short numbers for texts. */
type MarkedTexts = ReadonlySet<number>;

export interface Marks {
  /**
   * Of cells and sentences, but for the names of columns, which are the same in each table of a kind. Empty for what holds no text
   * that can be compared, such as pictures.
   */
  readonly phrases: MarkedTexts;
  /** Of the rows of a table that say as much as any in it. Those that nobody has filled in are the same in each empty form. */
  readonly rows: MarkedTexts;
  /** What nobody writes by chance: the number of a person or an account. */
  readonly telling: MarkedTexts;
  /** Those of them that stand in no table of people. Below one it may be the account of the firm that pays them. */
  readonly beside: MarkedTexts;
  /** The long ones. Many are the same in each contract. */
  readonly sentences: MarkedTexts;
  /** What was filled in on a form, each with the name of its line. */
  readonly entries: MarkedTexts;
  readonly figures: MarkedTexts;
  /** Those of them that a workbook has worked out. */
  readonly calculated: MarkedTexts;
  /** Of people and firms, among other pairs of words. */
  readonly names: MarkedTexts;
}
/** By these it shows that a file says what another one does. */
export type SaidMarks = Pick<Marks, "rows" | "telling" | "sentences">;

interface KeptMarks {
  readonly phrases: string;
  readonly rows: string;
  readonly telling?: string | undefined;
  readonly beside?: string | undefined;
  /** Missing in what earlier versions of the application have kept. */
  readonly sentences?: string | undefined;
  readonly entries?: string | undefined;
}

const DATE = /^(?:19|20)\d\d[01]\d[0-3]\d$/;
const YEAR = /^(?:19|20)\d\d$/;
/** Signs that may be a number of somebody, in groups as people write them. Sums and times have other signs between them. */
const GROUP = "(?:\\p{Lu}{1,4}|\\p{Lu}*\\d[\\p{Lu}\\d]*)";
const GROUPS = new RegExp(`(?<![\\p{L}\\d]|\\d[.,:])${GROUP}(?:[ -]${GROUP})*(?![\\p{L}\\d]|[.,:]\\d)`, "gu");
/** Of an international account number, with its name before it. */
const MOST_GROUPS = 10;

/** Figures in a line aren't one number, nor are a few years, or a large round sum. */
function isOfOne(groups: readonly string[]): boolean {
  const own = groups.filter((group) => !YEAR.test(group));
  const number = own.join("");
  const digits = number.replace(/\D/g, "").length;
  if (number.length < 8 || digits < 6 || DATE.test(number)) return false;
  if (digits < number.length) return true;
  const shortest = Math.min(...own.map((group) => group.length));
  // No sum begins with a zero, and telephone numbers do. Their first groups are the same in a whole town.
  return number.startsWith("0") && digits >= 10 ? shortest >= 3 : shortest >= 4 && !number.endsWith("000");
}

/** Other words or numbers may stand before and after one. */
const numbersOfOneIn = (text: string): string[] =>
  [...text.matchAll(GROUPS)].flatMap(([found]) => {
    const groups = found.split(/[ -]/);
    return groups.flatMap((_group, from) =>
      Array.from({ length: Math.min(MOST_GROUPS, groups.length - from) }, (_none, more) =>
        groups.slice(from, from + more + 1),
      )
        .filter(isOfOne)
        .map((one) => one.join("")),
    );
  });

/** With fewer columns a table tells of one thing, line by line. */
const FEWEST_COLUMNS = 3;

/** All numbers of persons and accounts in a text, and those that stand `beside` its table of people. */
function numbersOfAll(text: string): { readonly all: readonly string[]; readonly beside: readonly string[] } {
  const lines = text.split(/[\n\f]/).flatMap((line) => {
    const numbers = numbersOfOneIn(line);
    return numbers.length > 0 ? { numbers, width: line.split("\t").filter(asSeen).length } : [];
  });
  const counts = new Map<number, number>();
  for (const { width } of lines) counts.set(width, (counts.get(width) ?? 0) + 1);
  const [usual = 0] = [...counts].sort(([, one], [, other]) => other - one)[0] ?? [];
  const isOfTable = ({ width }: { readonly width: number }) =>
    usual >= FEWEST_COLUMNS && isFilled(width, usual);
  const within = new Set(lines.filter(isOfTable).flatMap(({ numbers }) => numbers));
  const all = lines.flatMap(({ numbers }) => numbers);
  return { all, beside: all.filter((number) => !within.has(number)) };
}

const isFilled = (cells: number, columns: number): boolean => cells * 5 > columns * 4;

/** The name of a firm, and what stands above a letter, is shorter. */
const LONG_SENTENCE = /\p{Script=Han}.{11}|.{28}/u;
/** Pages divide a sentence where their line ends. */
const WITHIN_SENTENCE = /(?<=[^\n\t\f]{30})\r?\n(?=\S)/g;

export const marksOf = async (place: string): Promise<Marks> => marksIn(await textIn(place).catch(() => ""));

/** Some programs keep only the formula of a cell, and each writes that in its own way. */
const typedIn = (text: string): string => text.replace(CALCULATED_CELLS, "");

export function marksIn(all: string): Marks {
  const text = typedIn(all);
  const results = all.match(CALCULATED_CELLS) ?? [];
  const calculated = figuresIn(results.join("\n"));
  const lines = text
    .split(ROW_END)
    .slice(0, -1)
    .map((row) => row.split("\t").map(asSeen).filter(Boolean));
  // The names of the columns have none, and stand above calculated ones too.
  const hasDigits = (cells: readonly string[]) => /\d/.test(cells.join());
  const rows = lines.filter(hasDigits);
  const widest = Math.max(2, ...rows.map((cells) => cells.length));
  const filled = rows.filter((cells) => isFilled(cells.length, widest));
  const columnsAt = lines.findIndex((cells) => cells.length > 2 && !hasDigits(cells));
  const columns = lines[columnsAt];
  // A title stands above them, often with the year. It says whose table it is, and so do other files of theirs.
  const isTitle = (cells: readonly string[]) => cells.length < (columns?.length ?? 0);
  const above = lines.slice(0, Math.max(0, lines.findIndex(hasDigits)));
  const titles = lines.slice(0, Math.max(0, columnsAt));
  const headings = new Set([...above, ...(titles.every(isTitle) ? titles : []), columns ?? []].flat());
  const phrasesOf = (whole: string) =>
    whole
      .split(BETWEEN_PHRASES)
      .map(asSeen)
      .filter((phrase) => phrase && !headings.has(phrase));
  const sentences = phrasesOf(text.replace(WITHIN_SENTENCE, " ").replace(/:(?=\s)/g, "\n")).filter((one) =>
    LONG_SENTENCE.test(one),
  );
  const numbers = numbersOfAll(text);
  return {
    phrases: marked(phrasesOf(text)),
    rows: marked(filled.map((cells) => cells.join("\t"))),
    // A payslip may look them up.
    telling: surelyMarked([...numbers.all, ...results.flatMap(numbersOfOneIn)]),
    beside: surelyMarked(numbers.beside),
    sentences: surelyMarked(sentences),
    entries: new Set(entriesIn(text).slice(0, MOST_COMPARED)),
    figures: marked([...figuresIn(text), ...calculated]),
    calculated: marked(calculated),
    names: new Set(namesIn(text).slice(0, MOST_COMPARED)),
  };
}

/** In the higher part of its number an entry has the name of its line. */
const VALUES = 2 ** 20;
const nameOf = (entry: number): number => Math.floor(entry / VALUES);
const BETWEEN_WORDS = /[\s:：]+|(?<=\p{sc=Han})(?=\p{N})/u;

/**
 * Such as "Net pay  2,617.31". Of a name the last two words, since pages may be read with several lines in one. In a table figures
 * follow each other, and what stands before them may be a person.
 */
function entriesIn(text: string): number[] {
  const hasFigure = (word = "") => /\p{N}/u.test(word);
  return text.split(/[\n\f]/).flatMap((line) => {
    const words = line.split(BETWEEN_WORDS).filter(Boolean);
    return words.flatMap((word, at) => {
      if (!hasFigure(word) || hasFigure(words[at + 1])) return [];
      const before = words.slice(Math.max(0, at - 2), at);
      const name = before.slice(before.findLastIndex(hasFigure) + 1).join("");
      return /\p{L}/u.test(name) ? crc32(name) * VALUES + (crc32(asSeen(word)) % VALUES) : [];
    });
  });
}

/** Small ones and years stand anywhere. */
const LONG_FIGURE = /^(?!(?:19|20)\d\d$)(?=(?:\D*\d){4})\d+(?:\.\d+)?$/;
/** As the results of formulas are mostly shown, which have many more digits. */
const inCents = (figure: string): string =>
  figure.includes(".") ? String(Number(Number(figure).toFixed(2))) : figure;
const figuresIn = (text: string): string[] =>
  [...text.matchAll(/\d+(?:,\d{3}(?!\d))*(?:\.\d+)?/g)]
    .map(([figure]) => inCents(asSeen(figure)))
    .filter((one) => LONG_FIGURE.test(one));

const marked = (texts: readonly string[]): MarkedTexts => new Set(texts.map((text) => crc32(text)));

/** Among thousands of files two texts soon have the same short number, and here one is enough. */
export const sureMarkOf = (text: string): number =>
  createHash("sha256").update(text).digest().readUIntBE(0, 6);
export const surelyMarked = (texts: readonly string[]): MarkedTexts =>
  new Set(distinct(texts).slice(0, MOST_COMPARED).map(sureMarkOf));

/** Some of them, as they are kept. Always the same ones of the same content. */
export const keptOf = ({
  phrases,
  rows,
  telling,
  beside,
  sentences,
  entries,
}: Marks): Required<KeptMarks> => {
  const kept = (marks: MarkedTexts, most?: number) => lowest(marks, most).join(" ");
  return {
    phrases: kept(phrases),
    rows: kept(rows),
    telling: kept(telling, MOST_TELLING),
    beside: kept(beside, MOST_TELLING),
    sentences: kept(sentences, MOST_TELLING),
    entries: kept(entries),
  };
};

/** Of letters and contracts most sentences are the same in each, and only a few say whom it is about. */
const areNearlyAll = (same: number, all: number): boolean =>
  all - same < all / 2 && all - same <= 1 + all / 10;

/** Whether a file may be an earlier one after a correction. */
export function isCorrected(earlier: KeptMarks, now: Marks): boolean {
  const ones = numbersIn(earlier.phrases);
  if (!earlier.rows) return areNearlyAll([...ones].filter((mark) => now.phrases.has(mark)).length, ones.size);
  const others = numbersIn(keptOf(now).phrases);
  const all = lowest(new Set([...ones, ...others]));
  const same = all.filter((mark) => ones.has(mark) && others.has(mark)).length;
  // In a short list one corrected figure is much of what it holds.
  return same > 0 && (same + 1) * 2 >= all.length;
}

/** Whether a file has next to nothing in common with what stood in its place before. */
export function isSomethingElse(earlier: KeptMarks, now: Marks): boolean {
  const ones = [...numbersIn(earlier.phrases)];
  return now.phrases.size > 0 && ones.filter((mark) => now.phrases.has(mark)).length * 10 < ones.length;
}

/**
 * Whether a file says what a private one does, not counting what is `known` to everybody: one number that nobody writes by chance, or
 * most of its sentences or rows. Contracts end with the same few sentences, whomever they are about. Who takes several out of a long
 * text, and adds hardly any, hands that on as well.
 */
export function saysSameAs(secret: SaidMarks, file: SaidMarks, known: ReadonlySet<number>): boolean {
  const shared = (kind: keyof SaidMarks) => {
    const own = [...secret[kind]].filter((mark) => !known.has(mark));
    return { own: own.length, same: own.filter((mark) => file[kind].has(mark)).length };
  };
  if (shared("telling").same > 0) return true;
  const sentences = shared("sentences");
  const most = sentences.same < SEVERAL ? sentences.own : Math.min(sentences.own, file.sentences.size);
  if (sentences.same * 2 > most) return true;
  const rows = shared("rows");
  return rows.same >= Math.min(FEWEST_SAME_ROWS, secret.rows.size) && rows.same * 2 > rows.own;
}

/** Whether two files are the same form, filled in anew. What stands on all letters of a firm has the same figures in each. */
export function isSameForm(one: MarkedTexts, other: MarkedTexts): boolean {
  const namesIn = (entries: MarkedTexts, others: MarkedTexts) =>
    new Set([...entries].filter((entry) => !others.has(entry)).map(nameOf));
  const [first, second] = [namesIn(one, other), namesIn(other, one)];
  const same = [...first].filter((name) => second.has(name)).length;
  return same >= SEVERAL && same * 2 > Math.max(first.size, second.size);
}

type Figures = Pick<Marks, "figures" | "calculated">;

/** Who copies a table may take what was typed into it, or only what it has worked out from that. */
function mostOfAKind(figures: readonly number[], { calculated }: Figures): number {
  const results = figures.filter((figure) => calculated.has(figure)).length;
  return Math.max(results, figures.length - results);
}

/**
 * Whether a file was written from a private one: most figures that only that has stand in it. The number of a person may be misread on a
 * scan, and each writer divides the text in their own way. One figure may be there by chance, unless a job that could read the private
 * one has written the file.
 */
export function isWrittenFrom(
  secret: Figures,
  file: MarkedTexts,
  { known, isOfJob }: { readonly known: MarkedTexts; readonly isOfJob: boolean },
): boolean {
  const own = [...secret.figures].filter((figure) => !known.has(figure));
  const same = own.filter((figure) => file.has(figure)).length;
  return isOfJob ? same > 0 : same > 1 && same * 2 > mostOfAKind(own, secret);
}

/** Whether most figures of a file stand in one that its writer had read. A ledger that got some of them is no list of wages. */
export const tellsFigures = (read: MarkedTexts, file: Figures): boolean =>
  [...file.figures].filter((figure) => read.has(figure)).length * 2 > mostOfAKind([...file.figures], file);

interface Cell {
  readonly row: number;
  /** Its name. Empty in a table that names none. */
  readonly column: string;
  readonly words: readonly string[];
}
interface RowCells {
  /** What only one row has, as a name or an address, by its first two words. */
  readonly own: ReadonlyMap<string, readonly Cell[]>;
  /** Small ones of each row. They stand anywhere, and tell something behind what is its own, as a salary behind a name. */
  readonly figures: ReadonlyMap<number, readonly Cell[]>;
}

/** Chinese puts no spaces between them. */
const WORDS = /\p{sc=Han}|[\p{L}\p{M}\p{N}]+/gu;
const BETWEEN_THOUSANDS = /(?<=\d),(?=\d{3}(?!\d))/g;
export const wordsIn = (text: string): readonly string[] =>
  forSearch(text.normalize()).replace(BETWEEN_THOUSANDS, "").match(WORDS) ?? [];
const SAYS_ENOUGH = /\p{L}.{2}|\d{5}/u;
const FIGURE = /^\d[\d ]*$/;

export function cellsOfRows(text: string): RowCells {
  const rows = typedIn(text).split(SHEET_END).flatMap(rowsOfSheet);
  const all = rows.flatMap(({ cells, columns, withSums }, row) =>
    cells.map((words, at) => {
      const cell: Cell = { row, column: columns[at] ?? "", words };
      return { cell, said: words.join(" "), isSum: withSums.has(at) };
    }),
  );
  const counts = new Map<string, number>();
  for (const { said } of all) counts.set(said, (counts.get(said) ?? 0) + 1);
  const own = new Map<string, Cell[]>();
  const figures = new Map<number, Cell[]>();
  for (const { cell, said, isSum } of all) {
    const count = counts.get(said) ?? 0;
    if (SAYS_ENOUGH.test(said)) {
      if (count === 1) addCell(own, cell);
      // What most rows have tells nothing of one.
    } else if (isSum && FIGURE.test(said) && (count === 1 || count * 2 <= rows.length))
      figures.set(cell.row, [...(figures.get(cell.row) ?? []), cell]);
  }
  return { own, figures };
}

function addCell(own: Map<string, Cell[]>, cell: Cell, most = Number.POSITIVE_INFINITY): void {
  const start = cell.words.slice(0, 2).join(" ");
  const others = own.get(start);
  if (!others) own.set(start, [cell]);
  else if (others.length < most) others.push(cell);
}

function rowsOfSheet(sheet: string) {
  const rows = sheet.split(ROW_END).slice(0, -1);
  // The names of the columns, which a form has too.
  const first = rows.findIndex((cells) => cells.split("\t").filter(asSeen).length > 1);
  const [names = ""] = first >= 0 && !/\d/.test(rows[first] ?? "") ? rows.splice(first, 1) : [];
  // Where a table has no such names, that row tells of somebody, and nobody may see it.
  const columns = columnsOf(sheet).length > 0 ? names.split("\t").map((name) => name.trim()) : [];
  const table = rows.map((row) => row.split("\t").map(wordsIn));
  // The numbers of rows, classes and the like go no further than there are rows. Open lists have the same ones, and so have pages.
  const withSums = new Set(
    table.flatMap((cells) => [...cells.keys()].filter((at) => Number(cells[at]?.[0]) > table.length)),
  );
  return table.map((cells) => ({ cells, columns, withSums }));
}

/** The lines of a text in the same way, such as a name with what is told of it. Left out are rows of tables, which `cellsOfRows` reads. */
export function cellsOfLines(text: string): RowCells {
  const lines = typedIn(text).split("\n");
  const all = lines.flatMap((line, row) =>
    (/[\t\f\v]/.test(line) ? [] : line.split(BETWEEN_PARTS)).map((part) => {
      const words = wordsIn(part);
      return { cell: { row, column: "", words }, said: words.join(" ") };
    }),
  );
  const counts = new Map<string, number>();
  for (const { said } of all) counts.set(said, (counts.get(said) ?? 0) + 1);
  const parts = all.flatMap(({ cell, said }) =>
    counts.get(said) === 1 && SAYS_ENOUGH.test(said) ? cell : [],
  );
  // Who repeats a sentence may leave out how it begins.
  const later = parts.flatMap((cell) =>
    cell.words.slice(FEWEST_REPEATED).map((_word, before) => {
      const words = cell.words.slice(before + 1, before + 1 + MOST_REPEATED);
      return { ...cell, words };
    }),
  );
  const own = new Map<string, Cell[]>();
  for (const cell of parts.slice(0, MOST_COMPARED)) addCell(own, cell);
  // Where a diary has nearly the same sentence each day, the next words tell them apart, and looking for all of them takes a minute.
  for (const cell of later.slice(0, MOST_COMPARED)) addCell(own, cell, MOST_BEGUN_ALIKE);
  return { own, figures: new Map() };
}

/** What these words say of the lines of a text, by their numbers: two parts or more of each, or much of a sentence. */
export function linesToldIn(
  words: readonly string[],
  cells: RowCells,
): ReadonlyMap<number, readonly string[]> {
  const { told } = rowsToldIn(words, cells, FEWEST_REPEATED);
  const lines = [...told].map(
    ([line, { own }]) => [line, distinct([...own].map((cell) => cell.words.join(" ")))] as const,
  );
  const isSentence = (part: string) => LONG_SENTENCE.test(part.replaceAll(" ", ""));
  return new Map(lines.filter(([, parts]) => parts.length > 1 || parts.some(isSentence)));
}

/** What of each row stands in these words, and where. Of a long cell the `fewest` first words are enough. */
function rowsToldIn(words: readonly string[], cells: RowCells, fewest = Number.POSITIVE_INFINITY) {
  const told = new Map<number, { readonly own: Set<Cell>; end: number }>();
  const places: { readonly row: number; readonly start: number; readonly end: number }[] = [];
  // Of a text there are no rows, and of a table no lines.
  if (cells.own.size === 0) return { told, places };
  for (const [at, word] of words.entries()) {
    const begun = [word, `${word} ${words[at + 1]}`].flatMap((start) => cells.own.get(start) ?? []);
    const found = begun.flatMap((cell) => {
      const end = cell.words.findIndex((one, index) => words[at + index] !== one);
      if (end < 0) return cell;
      return end < fewest ? [] : { ...cell, words: cell.words.slice(0, end) };
    });
    for (const cell of found.toSorted((one, other) => other.words.length - one.words.length)) {
      const row = told.get(cell.row) ?? { own: new Set(), end: 0 };
      if (at < row.end) continue;
      row.own.add(cell);
      row.end = at + cell.words.length;
      told.set(cell.row, row);
      if (at >= (places.at(-1)?.end ?? 0)) places.push({ row: cell.row, start: at, end: row.end });
    }
  }
  return { told, places };
}

/**
 * The columns of which these words of a text say two things or more of one row, in whatever form: a letter has a name and an address, a list of
 * those present the names alone. The same words tell one thing: a band may be called after its leader, who has a column of their own.
 */
export function columnsToldIn(words: readonly string[], cells: RowCells): readonly string[] {
  const { told, places } = rowsToldIn(words, cells);
  const beside = places.flatMap(({ row, end }, index) => {
    const figures = cells.figures.get(row);
    if (!figures) return [];
    // A letter may have the sum before the name.
    const before = index === 0 ? words.slice(0, places[0]?.start) : [];
    const around = ` ${[...before, "", ...words.slice(end, places[index + 1]?.start)].join(" ")} `;
    return figures.filter((figure) => around.includes(` ${figure.words.join(" ")} `));
  });
  // In a list of many, a few rows have one of their figures by chance.
  const withFigures = new Set(beside.map(({ row }) => row)).size;
  if (told.size < SEVERAL || withFigures * 2 > told.size)
    for (const figure of beside) told.get(figure.row)?.own.add(figure);
  const ofRows = [...told.values()].flatMap(({ own }) => (own.size > 1 ? [own] : []));
  return distinct(ofRows.flatMap((own) => [...own].map(({ column }) => column)));
}

export const numbersIn = (marks: string): Set<number> =>
  new Set(marks.split(" ").filter(Boolean).map(Number));

const lowest = (marks: Iterable<number>, most = MOST_MARKS): number[] =>
  [...marks].sort((one, other) => one - other).slice(0, most);

const isOffice = ({ place, stats }: FoundFile): boolean =>
  stats.size < MOST_PACKED_BYTES && readFirstBytes(place, 4).toString("latin1") === ZIP_START;

/**
 * Has one program read all of these that take a program, since a busy machine needs seconds to start each. Pages come last: those of a
 * scan take long.
 */
export function beginReading(files: readonly FoundFile[]): void {
  textsOfPages([
    ...files.filter((file) => !isPages(file.place) && isOffice(file)),
    ...files.filter(areQuick),
  ]);
}

/** All that its reader finds in it. What takes the program for documents too long is read as for marks, unless somebody waits for it. */
export async function readText(file: FoundFile, isAwaited = false): Promise<string> {
  const reading = isOffice(file) && textsOfPages([file])[0];
  const whole = reading && (await (isAwaited ? reading : Promise.race([reading, untilLate()])));
  return whole || (await readForMarks(file, MOST_JUDGED_BYTES)).replaceAll(CALCULATED, "");
}

/** With the last lines of a long text, and with what takes a program to read. Empty for scans, unless they are small. */
export async function readForMarks(file: FoundFile, mostBytes = MOST_READ_BYTES): Promise<string> {
  const { place, stats } = file;
  if (isPages(place)) {
    if (!areQuick(file)) return "";
    return withRows((await textsOfPages([file])[0]) ?? "");
  }
  const text = await textIn(place, 0, mostBytes).catch(() => "");
  const end =
    text && stats.size > mostBytes
      ? await textIn(place, Math.max(mostBytes, stats.size - mostBytes), mostBytes)
      : "";
  return end ? `${text}\n${end}` : text;
}

export const marksOfPages = (text: string): Marks => marksIn(withRows(text));

/** The reader of pages writes tables with lines between the cells. */
const withRows = (text: string): string =>
  text
    .replace(/^\|(?: *-+ *\|)+\n?/gm, "")
    .replace(/^(?!\|).*\S {2,}\S.*$/gm, (line) => `${line.trim().replace(/ {2,}/g, "\t")}${ROW_END}`)
    .replace(/^\|(.*)\|$/gm, (_line, cells: string) => `${cells.replaceAll("|", "\t")}${ROW_END}`);

/** A comma within a quoted cell is part of it, as in "2,750.00". */
const QUOTED_OR_NEXT = /(?<![^,;"\r\n])"[^"\r\n]*"|[,;]/g;

/** Of a long text a part. Empty for pictures, and for pages, which take a program of their own. */
async function textIn(place: string, from = 0, mostBytes = MOST_READ_BYTES): Promise<string> {
  const file = await open(place);
  const part = Buffer.alloc(mostBytes);
  const { bytesRead } = await file.read(part, 0, part.length, from).finally(() => file.close());
  // The first sign may be cut in two.
  const start = part.subarray(from > 0 ? part.indexOf("\n") + 1 : 0, bytesRead);
  const text = start.toString("utf8");
  if (text.startsWith(ZIP_START)) return withZipArchive(place, MOST_ENTRIES, textOfOffice);
  if (text.includes("\0") || text.startsWith(PDF_START)) return "";
  // Signs that are no UTF-8 would all be the same one. The last may be cut in two.
  const whole = /\ufffd./s.test(text) ? start.toString("latin1") : text;
  return /\.[ct]sv$/i.test(place)
    ? `${whole.replace(QUOTED_OR_NEXT, (part) => (part.length > 1 ? part : "\t")).replace(/[\r\n]+/g, ROW_END)}${ROW_END}`
    : whole;
}

async function textOfOffice(entries: ReadonlyMap<string, ZipEntry>): Promise<string> {
  const all = [...entries.values()]
    .filter(({ name }) => /^(?:content|(?:word|xl|ppt)\/.*)\.xml$/i.test(name) && !OF_TEMPLATE.test(name))
    .sort((one, other) => one.name.localeCompare(other.name, "en", { numeric: true }));
  const shared = all.find(({ name }) => name === SHARED_TEXTS);
  const sheets = all.filter(({ name }) => SHEETS.test(name));
  const others = all.filter((part) => part !== shared && !sheets.includes(part));
  const isMain = ({ name }: ZipEntry) => MAIN_PARTS.test(name);
  const pages = [...others.filter(isMain), ...others.filter((part) => !isMain(part))];
  const texts = shared ? sharedTextsIn(await startOf(shared, MOST_OFFICE_BYTES)) : [];
  const seen = [
    ...(await startsOf(sheets, MOST_OFFICE_BYTES, MOST_READ_BYTES)).map((xml) => textOfSheet(xml, texts)),
    ...withoutOldThreads(await startsOf(pages, MOST_OFFICE_BYTES)).map(textOfPages),
  ];
  return seen.map((text) => (text ? `${decodeXml(text)}\n` : "")).join("");
}

/** What small parts leave of their share goes to the long ones. */
async function startsOf(
  parts: readonly ZipEntry[],
  mostBytes: number,
  mostOfEach = mostBytes,
): Promise<string[]> {
  const found = new Map<ZipEntry, string>();
  let left = mostBytes;
  for (const part of parts.toSorted((one, other) => one.declaredBytes - other.declaredBytes)) {
    const share = Math.min(mostOfEach, Math.floor(left / (parts.length - found.size)));
    found.set(part, await startOf(part, share));
    left -= Math.min(share, part.declaredBytes);
  }
  return parts.map((part) => found.get(part) ?? "");
}

async function startOf(entry: ZipEntry, mostBytes: number): Promise<string> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of entry.pieces()) {
    pieces.push(piece);
    size += piece.length;
    if (size > mostBytes) break;
  }
  return Buffer.concat(pieces).toString("utf8", 0, Math.min(size, mostBytes));
}

const THREADS = /<(?:\w+:)?threadedComment\s[^>]*?\bid="([^"]*)"/g;
const NOTES = /<(?:\w+:)?comment\s[^>]*?\bxr:uid="([^"]*)".*?<\/(?:\w+:)?comment>/gs;

/** Excel saves each thread of comments also as a note, which begins with the same sentences for older programs in each file. */
function withoutOldThreads(parts: readonly string[]): readonly string[] {
  const threads = new Set(parts.flatMap((xml) => [...xml.matchAll(THREADS)].map(([, id]) => id)));
  if (threads.size === 0) return parts;
  return parts.map((xml) => xml.replace(NOTES, (note, id) => (threads.has(id) ? "" : note)));
}

const writtenIn = (xml: string): string =>
  [...xml.matchAll(/<(?:\w+:)?t(?:\s[^>]*)?>([^<]*)</g)].map(([, text]) => text).join("");

const sharedTextsIn = (xml: string): string[] =>
  [...xml.matchAll(/<(?:\w+:)?si(?:\s[^>]*)?(?:\/>|>(.*?)<\/(?:\w+:)?si>)/gs)].map(([, text = ""]) =>
    // How a word is spoken stands beside it in some languages, and not in every program's file.
    writtenIn(text.replace(/<(?:\w+:)?rPh\b.*?<\/(?:\w+:)?rPh>/gs, "")),
  );

function textOfSheet(xml: string, shared: readonly string[]): string {
  const cells = xml.matchAll(/<(?:\w+:)?c(?:\s([^>]*?))?(?:\/>|>(.*?)<\/(?:\w+:)?c>)|<\/(?:\w+:)?row>/gs);
  const text = [...cells]
    .map(([all, attributes = "", content = ""]) => {
      if (all.startsWith("</")) return ROW_END;
      const stored = /<(?:\w+:)?v(?:\s[^>]*)?(?:\/>|>([^<]*)<)/.exec(content);
      const value = stored?.[1] ?? writtenIn(content);
      const formula = /<(?:\w+:)?f(?:[\s/][^>]*)?>([^<]*)/.exec(content)?.[1];
      if (formula === undefined)
        return `${/\bt="s"/.test(attributes) ? (shared[Number(value)] ?? "") : value}\t`;
      // Programs that do not calculate store nothing or a zero. An empty text may be a result.
      const isSolved = stored && (/\bt="str"/.test(attributes) || Number(value) !== 0);
      return `${CALCULATED}${isSolved ? value : `=${formula}`}\t`;
    })
    .join("");
  return text && text + SHEET_END;
}

const CALCULATED_IN_TABLE =
  /<table:table-cell\s[^>]*\btable:formula="(?:\w+:)?([^"]*)"[^>]*?(?:\/>|>(.*?)<\/table:table-cell>)/gs;

/** Texts, also deleted ones that nobody has accepted, figures of charts, and what ends a line. */
const SEEN =
  /<(?:\w+:)?(?:t|delText|text|v)(?:\s[^>]*)?>([^<]*)(?=<)|<\/(?:\w+:)?(?:p|text|v)>|<[wa]:(?:br|tab)\b/g;

function textOfPages(xml: string): string {
  const body = xml.indexOf("<office:body");
  if (body < 0) return [...xml.matchAll(SEEN)].map(([, text = "\n"]) => text).join("");
  const text = xml.slice(body).replace(/<\/text:[ph]>|<text:(?:tab|line-break)\b/g, "\n$&");
  const isTable = text.includes("<office:spreadsheet");
  const cells = isTable
    ? text
        .replace(
          CALCULATED_IN_TABLE,
          (_cell, formula: string, shown = "") =>
            `${CALCULATED}${shown.replace(/<[^>]*>/g, "").trim() || formula}\t`,
        )
        .replace(/(?:\n<\/text:p>)?<\/table:table-cell>/g, "\t")
        .replace(/<\/table:table-row>/g, ROW_END)
        .replace(/<\/table:table>/g, SHEET_END)
    : text;
  return cells.replace(/<[^>]*>/g, "");
}
