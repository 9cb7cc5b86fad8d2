import { open } from "node:fs/promises";
import { crc32 } from "node:zlib";
import { distinct, escapeRegExp } from "../../shared/values/index.ts";
import { decodeXml } from "../../shared/xml-text/index.ts";
import { withZipArchive, type ZipEntry } from "../base/index.ts";
import { areQuick, isPages, textsOfPages } from "./page-texts.ts";
import type { FoundFile } from "./private-contents.ts";

/** Of each part. A table of wages is known by its first thousand lines. */
const MOST_READ_BYTES = 256 * 1024;
const MOST_PARTS = 4;
const MOST_ENTRIES = 10_000;
const MOST_MARKS = 64;
const ZIP_START = "PK\x03\x04";
const PDF_START = "%PDF-";
/** A bill has two or three lines, and the next one may have the same. */
const FEWEST_SAME_ROWS = 4;
const FEWEST_SAME_ACCOUNTS = 2;
/** Of office files, what the user has written. Headers, footers and all other parts are much the same in every file. */
const WRITTEN_PARTS = /^(?:word\/document\d*|content|xl\/worksheets\/sheet\d+|ppt\/slides\/slide\d+)\.xml$/i;
const SHARED_TEXTS = "xl/sharedStrings.xml";

/*
 * Each program divides a sentence in its own way, and writes numbers and quotation marks in its own way, so a text is compared as a
 * reader sees it. In what is read here a tab ends a cell, and this sign a row.
 */
const ROW_END = "\f";
const BETWEEN_PHRASES = /[\r\n\t\f;|!?，。；！？、]+|,(?!\d{3}(?!\d))|\.(?!\d)/;
const UNSEEN = /[\s"'“”‘’]+/g;
const FRACTION = /^-?(?=.*[.e])\d*\.?\d+(?:e[+-]?\d+)?$/i;

function asSeen(text: string): string {
  const seen = text.replace(UNSEEN, "");
  return FRACTION.test(seen) ? String(Number(Number(seen).toPrecision(14))) : seen;
}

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
  /**
   * Of the cells that stand for one person or account, each together with the names of the columns: next month's wages have both, and
   * a list of who was there, or one of goods, has columns of its own.
   */
  readonly accounts: MarkedTexts;
}

interface KeptMarks {
  readonly phrases: string;
  readonly rows: string;
  /** Missing in what earlier versions of the application have kept. */
  readonly accounts?: string | undefined;
}

const DATE = /^(?:(?:19|20)\d\d\D?\d{1,2}\D?\d{1,2}\D?|\d{1,2}\D+\d{0,2}\D*(?:19|20)\d\d)$/;

/** A long number that is neither a date nor a sum, which would have separators or be round. */
function isAccount(cell: string): boolean {
  const digits = cell.replace(/\D/g, "").length;
  const isLong = digits >= 8 || (digits >= 6 && /\p{L}/u.test(cell));
  return isLong && /^[\p{L}\d-]+$/u.test(cell) && !cell.endsWith("00") && !DATE.test(cell);
}

export async function marksOf(place: string): Promise<Marks> {
  const { phrases, rows, accounts } = partsOf(await textIn(place).catch(() => ""));
  return { phrases: marked(phrases.map(asSeen)), rows: marked(rows), accounts: marked(accounts) };
}

function partsOf(text: string): Readonly<Record<keyof Marks, readonly string[]>> {
  const lines = text
    .split(ROW_END)
    .slice(0, -1)
    .map((row) => row.split("\t").map(asSeen).filter(Boolean));
  // The names of the columns have none, and stand above calculated ones too.
  const hasDigits = (cells: readonly string[]) => /\d/.test(cells.join());
  const rows = lines.filter(hasDigits);
  const widest = Math.max(2, ...rows.map((cells) => cells.length));
  const filled = rows.filter((cells) => cells.length * 5 > widest * 4);
  // Below a bill stands the account to which it is paid.
  const isWide = (cells: readonly string[]) => cells.length > 2;
  const columnsAt = lines.findIndex((cells) => isWide(cells) && !hasDigits(cells));
  const columns = lines[columnsAt];
  // A title stands above them, often with the year. It says whose table it is, and so do other files of theirs.
  const isTitle = (cells: readonly string[]) => cells.length < (columns?.length ?? 0);
  const above = lines.slice(0, Math.max(0, lines.findIndex(hasDigits)));
  const titles = lines.slice(0, Math.max(0, columnsAt));
  const headings = new Set([...above, ...(titles.every(isTitle) ? titles : []), columns ?? []].flat());
  const accounts = columns ? rows.filter(isWide).flat().filter(isAccount) : [];
  return {
    phrases: phrasesIn(text).filter((phrase) => !headings.has(asSeen(phrase))),
    rows: filled.map((cells) => cells.join("\t")),
    accounts: accounts.map((cell) => `${columns?.join("\t")}\t${cell}`),
  };
}

/** As they are written. */
const phrasesIn = (text: string): string[] =>
  text
    .split(BETWEEN_PHRASES)
    .map((phrase) => phrase.trim())
    .filter(asSeen);

const marked = (texts: readonly string[]): MarkedTexts => new Set(texts.map((text) => crc32(text)));

/** Some of them, as they are kept. Always the same ones of the same content. */
export const keptOf = ({ phrases, rows, accounts }: Marks): Required<KeptMarks> => {
  const kept = (marks: MarkedTexts) => lowest(marks).join(" ");
  return { phrases: kept(phrases), rows: kept(rows), accounts: kept(accounts) };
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

/** Whether a table has most rows of another one, or is about most of the same people, not counting what is `known` to everybody. */
export function isMadeFrom(
  other: Readonly<Record<"rows" | "accounts", ReadonlySet<number>>>,
  table: Marks,
  known: ReadonlySet<number>,
): boolean {
  const hasMost = (which: "rows" | "accounts", fewest: number) => {
    const own = [...other[which]].filter((mark) => !known.has(mark));
    const same = own.filter((mark) => table[which].has(mark)).length;
    return same >= fewest && same * 2 > own.length;
  };
  return hasMost("rows", FEWEST_SAME_ROWS) || hasMost("accounts", FEWEST_SAME_ACCOUNTS);
}

/** Pages write numbers in their own way, as "2,750.00". */
const bare = (text: string): string => text.replace(UNSEEN, "").replace(/[.,]/g, "");
const bareOf = (phrase: string): string => bare(asSeen(phrase));
/** Some small number stands on each page. */
const isTelling = (phrase: string): boolean =>
  !/^\d{0,2}$/.test(bareOf(phrase)) && !DATE.test(asSeen(phrase));

/** The cells and sentences that say something of a file alone. */
export const tellingPhrasesIn = (text: string): readonly string[] =>
  distinct(partsOf(text).phrases.filter(isTelling));

const areFigures = (phrase: string): boolean => !/\D/.test(bareOf(phrase));
const FEWEST_FIGURES = 4;

/**
 * Whether pages show a file of which they have the `same` ones of `all` phrases. Names are cut where a printed column is narrow. Other
 * letters of a firm have much in common, so of one nearly all must be there.
 */
export function areShown(same: readonly string[], all: readonly string[]): boolean {
  const figures = all.filter(areFigures).length;
  return figures < FEWEST_FIGURES
    ? same.length * 10 >= all.length * 9
    : same.filter(areFigures).length * 2 > figures;
}

/** A sentence or a number of an account. The name of a firm is shorter. */
const SAYS_ENOUGH = /(?:\d\D*){6}|\p{Script=Han}{8}|.{25}/u;

/** Whether a text that has the `same` ones of `all` phrases of a file says something of it. A name or a sum alone is there by chance. */
export const isTakenOver = (same: readonly string[], all: readonly string[]): boolean =>
  same.length === all.length ||
  same.some((phrase) => SAYS_ENOUGH.test(bareOf(phrase))) ||
  (same.length > 1 && same.some((phrase) => /\d/.test(phrase)));

/** As a whole: "Ann" is not in "annual", nor 750 in 2750. Chinese has nothing between its words. */
export function isSaidIn(text: string): (phrase: string) => boolean {
  const shown = bare(text);
  // Pages write "2,750.00" for 2750.
  const numbers = new Set(
    [...text.matchAll(/\d(?:[\d.,]*\d)?/g)].map(([number]) =>
      bareOf(number.replace(/[.,]00$|([.,]\d)0$/, "$1")),
    ),
  );
  return (phrase) => {
    const sought = bareOf(phrase);
    if (!/\D/.test(sought)) return numbers.has(sought);
    if (!shown.includes(sought)) return false;
    const signs = [...sought].map(escapeRegExp).join("[\\s\"'“”‘’.,]*");
    const apart = "[[\\p{L}\\p{N}]--\\p{Script=Han}]";
    return new RegExp(`(?<!${apart})${signs}(?!${apart})`, "v").test(text);
  };
}

export const numbersIn = (marks: string): Set<number> =>
  new Set(marks.split(" ").filter(Boolean).map(Number));

const lowest = (marks: Iterable<number>): number[] =>
  [...marks].sort((one, other) => one - other).slice(0, MOST_MARKS);

/** With the last lines of a long text, and with what takes a program to read. Empty for scans, unless they are small. */
export async function readText(file: FoundFile, late?: Promise<void>): Promise<string> {
  const { place, stats } = file;
  if (isPages(place)) {
    if (!areQuick(file)) return "";
    return withRows((await Promise.race([...textsOfPages([file]), ...(late ? [late] : [])])) || "");
  }
  const text = await textIn(place).catch(() => "");
  const end = text && stats.size > MOST_READ_BYTES ? await textIn(place, stats.size - MOST_READ_BYTES) : "";
  return end ? `${text}\n${end}` : text;
}

/** The reader of pages writes tables with lines between the cells, and names each page and sheet. */
const withRows = (text: string): string =>
  text
    .replace(/^## .*\n+/gm, "")
    .replace(/^\|(?: *-+ *\|)+\n?/gm, "")
    .replace(/^\|(.*)\|$/gm, (_line, cells: string) => `${cells.replaceAll("|", "\t")}${ROW_END}`);

/** Of a long text a part. Empty for pictures, and for pages, which take a program of their own. */
export async function textIn(place: string, from = 0): Promise<string> {
  const file = await open(place);
  const part = Buffer.alloc(MOST_READ_BYTES);
  const { bytesRead } = await file.read(part, 0, part.length, from).finally(() => file.close());
  // The first sign may be cut in two.
  const start = part.subarray(from > 0 ? part.indexOf("\n") + 1 : 0, bytesRead);
  const text = start.toString("utf8");
  if (text.startsWith(ZIP_START)) return withZipArchive(place, MOST_ENTRIES, textOfOffice);
  if (text.includes("\0") || text.startsWith(PDF_START)) return "";
  // Signs that are no UTF-8 would all be the same one. The last may be cut in two.
  const whole = /\ufffd./s.test(text) ? start.toString("latin1") : text;
  return /\.[ct]sv$/i.test(place)
    ? `${whole.replace(/[,;]/g, "\t").replace(/[\r\n]+/g, ROW_END)}${ROW_END}`
    : whole;
}

async function textOfOffice(entries: ReadonlyMap<string, ZipEntry>): Promise<string> {
  const all = [...entries.values()];
  const parts = all
    .filter(({ name }) => WRITTEN_PARTS.test(name))
    .sort((one, other) => one.name.localeCompare(other.name, "en", { numeric: true }));
  const shared = all.find(({ name }) => name === SHARED_TEXTS);
  const texts = shared ? sharedTextsIn(await startOf(shared)) : [];
  let text = "";
  for (const part of parts.slice(0, MOST_PARTS)) {
    const xml = await startOf(part);
    const seen = part.name.startsWith("xl/") ? textOfSheet(xml, texts) : textOfPages(xml);
    text += `${decodeXml(seen)}\n`;
  }
  return text;
}

async function startOf(entry: ZipEntry): Promise<string> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of entry.pieces()) {
    pieces.push(piece);
    size += piece.length;
    if (size > MOST_READ_BYTES) break;
  }
  return Buffer.concat(pieces).toString("utf8");
}

const writtenIn = (xml: string): string =>
  [...xml.matchAll(/<(?:\w+:)?t(?:\s[^>]*)?>([^<]*)</g)].map(([, text]) => text).join("");

const sharedTextsIn = (xml: string): string[] =>
  [...xml.matchAll(/<(?:\w+:)?si(?:\s[^>]*)?(?:\/>|>(.*?)<\/(?:\w+:)?si>)/gs)].map(([, text = ""]) =>
    // How a word is spoken stands beside it in some languages, and not in every program's file.
    writtenIn(text.replace(/<(?:\w+:)?rPh\b.*?<\/(?:\w+:)?rPh>/gs, "")),
  );

/** Without what is calculated: some programs keep only the formula, and each writes that in its own way. */
function textOfSheet(xml: string, shared: readonly string[]): string {
  const cells = xml.matchAll(/<(?:\w+:)?c(?:\s([^>]*?))?(?:\/>|>(.*?)<\/(?:\w+:)?c>)|<\/(?:\w+:)?row>/gs);
  return [...cells]
    .map(([all, attributes = "", content = ""]) => {
      if (all.startsWith("</")) return ROW_END;
      if (/<(?:\w+:)?f[\s>/]/.test(content)) return "\t";
      const value = /<(?:\w+:)?v(?:\s[^>]*)?>([^<]*)</.exec(content)?.[1] ?? writtenIn(content);
      return `${/\bt="s"/.test(attributes) ? (shared[Number(value)] ?? "") : value}\t`;
    })
    .join("");
}

function textOfPages(xml: string): string {
  const body = xml.indexOf("<office:body");
  if (body < 0)
    return [...xml.matchAll(/<[wa]:t(?:\s[^>]*)?>([^<]*)<|<\/[wa]:p>|<[wa]:(?:br|tab)\b/g)]
      .map(([, text = "\n"]) => text)
      .join("");
  const text = xml.slice(body).replace(/<\/text:[ph]>|<text:(?:tab|line-break)\b/g, "\n$&");
  const isTable = text.includes("<office:spreadsheet");
  const cells = isTable
    ? text
        .replace(/<table:table-cell [^>]*table:formula=.*?<\/table:table-cell>/gs, "")
        .replace(/<\/table:table-cell>/g, "\t")
        .replace(/<\/table:table-row>/g, ROW_END)
    : text;
  return cells.replace(/<[^>]*>/g, "");
}
