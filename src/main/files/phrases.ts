import { open } from "node:fs/promises";
import { crc32 } from "node:zlib";
import { distinct } from "../../shared/values/index.ts";
import { decodeXml } from "../../shared/xml-text/index.ts";
import { withZipArchive, type ZipEntry } from "../base/index.ts";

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
const BETWEEN_PHRASES = /[\r\n\t\f,;|!?，。；！？、]+|\.(?!\d)/;
const UNSEEN = /[\s"'“”‘’]+/g;
const FRACTION = /^-?(?=.*[.e])\d*\.?\d+(?:e[+-]?\d+)?$/i;

function asSeen(text: string): string {
  const seen = text.replace(UNSEEN, "");
  return FRACTION.test(seen) ? String(Number(Number(seen).toPrecision(14))) : seen;
}

export interface Marks {
  /** Of cells and sentences. Empty for what holds no text that can be compared, such as pictures. */
  readonly phrases: ReadonlySet<number>;
  /** Of the rows of a table that say as much as any in it. Those that nobody has filled in are the same in each empty form. */
  readonly rows: ReadonlySet<number>;
  /**
   * Of the cells that stand for one person or account, each together with the names of the columns: next month's wages have both, and
   * a list of who was there, or one of goods, has columns of its own.
   */
  readonly accounts: ReadonlySet<number>;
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
  const text = await textIn(place).catch(() => "");
  const phrases = text.split(BETWEEN_PHRASES).map(asSeen).filter(Boolean);
  const lines = text
    .split(ROW_END)
    .slice(0, -1)
    .map((row) => row.split("\t").map(asSeen).filter(Boolean));
  // The names of the columns have none, and stand above calculated ones too.
  const hasDigits = (cells: readonly string[]) => /\d/.test(cells.join());
  const rows = lines.filter(hasDigits);
  const widest = Math.max(2, ...rows.map((cells) => cells.length));
  const filled = rows.filter((cells) => cells.length * 5 > widest * 4);
  // A title stands above them, and below a bill the account to which it is paid.
  const isWide = (cells: readonly string[]) => cells.length > 2;
  const columns = lines.find((cells) => isWide(cells) && !hasDigits(cells))?.join("\t");
  const accounts = columns ? rows.filter(isWide).flat().filter(isAccount) : [];
  return {
    phrases: marked(phrases),
    rows: marked(filled.map((cells) => cells.join("\t"))),
    accounts: marked(accounts.map((cell) => `${columns}\t${cell}`)),
  };
}

export const marked = (texts: readonly string[]): Set<number> => new Set(texts.map((text) => crc32(text)));

/** Some of them, as they are kept. Always the same ones of the same content. */
export const keptOf = ({ phrases, rows, accounts }: Marks): Required<KeptMarks> => {
  const kept = (marks: ReadonlySet<number>) => lowest(marks).join(" ");
  return { phrases: kept(phrases), rows: kept(rows), accounts: kept(accounts) };
};

/**
 * Whether a file may be an earlier one after a correction. Of letters and contracts most sentences are the same in each, and only a
 * few say whom it is about, so nearly all must be there still.
 */
export function mayBeCorrected(earlier: KeptMarks, now: Marks): boolean {
  const ones = numbersIn(earlier.phrases);
  if (!earlier.rows) {
    const missing = [...ones].filter((mark) => !now.phrases.has(mark)).length;
    return missing < ones.size / 2 && missing <= 1 + ones.size / 10;
  }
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

type TableMarks = Pick<Marks, "rows" | "accounts">;

/** Whether a table holds most rows of another one, or is about most of the same people, not counting what is `known` to everybody. */
export function holdsMostOf(other: TableMarks, table: TableMarks, known: ReadonlySet<number>): boolean {
  const holdsMost = (which: keyof TableMarks, fewest: number) => {
    const own = [...other[which]].filter((mark) => !known.has(mark));
    const same = own.filter((mark) => table[which].has(mark)).length;
    return same >= fewest && same * 2 > own.length;
  };
  return holdsMost("rows", FEWEST_SAME_ROWS) || holdsMost("accounts", FEWEST_SAME_ACCOUNTS);
}

/** Whether pages show most of what a file holds. They write numbers in their own way, as "2,750.00". */
export async function showMostOf(pages: string, place: string): Promise<boolean> {
  const bare = (text: string) => text.replace(UNSEEN, "").replace(/[.,]/g, "");
  const phrases = (await textIn(place).catch(() => "")).split(BETWEEN_PHRASES).map(asSeen).map(bare);
  // Some small number stands on each page.
  const telling = distinct(phrases.filter((phrase) => !/^\d{0,2}$/.test(phrase)));
  const shown = bare(pages);
  return telling.filter((phrase) => shown.includes(phrase)).length * 2 > telling.length;
}

export const numbersIn = (marks: string): Set<number> =>
  new Set(marks.split(" ").filter(Boolean).map(Number));

const lowest = (marks: ReadonlySet<number>): number[] =>
  [...marks].sort((one, other) => one - other).slice(0, MOST_MARKS);

async function textIn(place: string): Promise<string> {
  const file = await open(place);
  const start = Buffer.alloc(MOST_READ_BYTES);
  const { bytesRead } = await file.read(start, 0, start.length, 0).finally(() => file.close());
  const text = start.toString("utf8", 0, bytesRead);
  if (text.startsWith(ZIP_START)) return withZipArchive(place, MOST_ENTRIES, textOfOffice);
  if (text.includes("\0") || text.startsWith(PDF_START)) return "";
  // Signs that are no UTF-8 would all be the same one. The last may be cut in two.
  const whole = /\ufffd./s.test(text) ? start.toString("latin1", 0, bytesRead) : text;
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
