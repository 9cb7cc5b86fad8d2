/*
 * Next month's wages are this month's at first, saved under another name, with one figure changed. A table that holds most rows of a
 * private one is therefore closed until the user says otherwise. Rows tell it surely: a list of who was there has the same names as
 * the wages, and a catalogue the same products as the prices, but neither has a whole row of them. Letters and other written pages
 * share most of their sentences with each other, so nothing is told by those. Where every row of the wages has changed, or there are
 * two or three only, the numbers of the people's accounts tell them. What an office program prints into a PDF file, or saves for an
 * old one, says all that the original does, whatever its name.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { crc32 } from "node:zlib";
import type { AttachmentStream, MessageText } from "mailparser";
import { writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { areQuick, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import { areShown, isMadeFrom, keptOf, marksOf, numbersIn } from "./phrases.ts";
import { bornAt, type Content, type Contents, type FoundFile, Reader } from "./private-contents.ts";
import { readTextIfAny } from "./private-places.ts";
import { SecretPhrases } from "./secret-phrases.ts";
import type { Suspicion } from "./suspicion.ts";

const TABLES = /\.(?:xls[xm]|ods|[ct]sv)$/i;
/** A turn waits for this. */
const MOST_COMPARED = 100;
const WRITTEN_WITHIN_MS = 60_000;

type Reading = Promise<Suspicion | null>;
let unread = new Map<string, Reading>();
/** By their places, and what they turn out to be. */
export function takeUnread(): ReadonlyMap<string, Reading> {
  const all = unread;
  unread = new Map();
  return all;
}

const lookedAtFile = () => userDataPath("private-copies-looked-at");
/** Answers when the last one began. */
export function beginComparison(begunAt: number): number {
  const lookedAt = Number(readTextIfAny(lookedAtFile())) || begunAt;
  writeFileAtomic(lookedAtFile(), String(begunAt), { isExpendable: true });
  return lookedAt;
}

export interface SimilarFile extends FoundFile, Suspicion {
  readonly marks: Content["marks"];
}

/** Among the files that have come since `lookedAt`. What stood openly before makes nothing private. */
export async function findSimilarFiles(
  all: readonly FoundFile[],
  {
    files,
    opened,
    secrets,
    lookedAt,
  }: {
    readonly files: Contents["files"];
    readonly opened: ReadonlyMap<string, string>;
    /** By what they hold. */
    readonly secrets: ReadonlyMap<string, number>;
    readonly lookedAt: number;
  },
): Promise<SimilarFile[]> {
  // It may have been written still, or have been moved here as it was.
  const isNew = ({ stats }: FoundFile) =>
    stats.ctimeMs > lookedAt && (bornAt(stats) > lookedAt - WRITTEN_WITHIN_MS || stats.mtimeMs <= lookedAt);
  const come = all.filter(isNew);
  if (come.length === 0) return [];
  const known = new Set([...opened.values()].flatMap((rows) => [...numbersIn(rows)]));
  const secret = Object.entries(files).filter(([, { digest }]) => secrets.has(digest));
  const phrases = new SecretPhrases(all.filter((file) => !isNew(file)));
  const places = secret.map(([place]) => place);
  const found = [
    ...(await findMails(come, secret)),
    ...(await findPrinted(come, { originals: places, known, phrases })),
  ];
  const tables = all.filter(({ place }) => TABLES.test(place));
  const newest = tables
    .filter(isNew)
    .sort((one, other) => bornAt(other.stats) - bornAt(one.stats))
    .slice(0, MOST_COMPARED);
  if (newest.length === 0) return found;
  const originals = secret.flatMap(([place, { marks }]) =>
    marks?.rows ? { place, rows: numbersIn(marks.rows), accounts: numbersIn(marks.accounts ?? "") } : [],
  );
  const earlier = new Set(tables.filter((file) => !isNew(file)));
  for (const file of newest) {
    const marks = await marksOf(file.place);
    const findOriginal = () => originals.find((original) => isMadeFrom(original, marks, known))?.place;
    if (!findOriginal()) continue;
    const distance = ({ stats }: FoundFile) => Math.abs(stats.size - file.stats.size);
    const nearest = [...earlier].sort((one, other) => distance(one) - distance(other));
    for (const open of nearest.slice(0, MOST_COMPARED)) {
      const { rows, accounts } = await marksOf(open.place);
      for (const mark of [...rows, ...accounts]) known.add(mark);
      earlier.delete(open);
    }
    const original = findOriginal();
    if (original) found.push({ ...file, original, sign: "words", marks: keptOf(marks) });
  }
  return found;
}

/** An unchanged private file that came with a mail, or goes out with it. */
async function findMails(
  all: readonly FoundFile[],
  secret: readonly (readonly [string, Content])[],
): Promise<SimilarFile[]> {
  const reader = new Reader();
  const originals = new Map(secret.map(([place, { digest }]) => [digest, place]));
  const sizes = new Set(secret.map(([, { size }]) => size));
  const found: SimilarFile[] = [];
  for (const mail of all.filter(({ place }) => /\.eml$/i.test(place)).slice(0, MOST_COMPARED)) {
    for (const [at, content] of (await attachedTo(mail.place).catch(() => [])).entries()) {
      if (!sizes.has(content.length)) continue;
      const part = { name: `${at}`, declaredBytes: content.length, read: async () => content };
      const original = originals.get(await reader.digestIn(mail, part));
      if (!original) continue;
      found.push({ ...mail, original, sign: "words", marks: null });
      break;
    }
  }
  return found;
}

async function attachedTo(mail: string): Promise<Buffer[]> {
  const { createMailParser } = await import("../base/mail-parser.ts");
  const parser = createMailParser();
  parser.end(await readFile(mail));
  const attached: Buffer[] = [];
  for await (const part of parser as AsyncIterable<AttachmentStream | MessageText>) {
    if (part.type === "text") continue;
    attached.push(await buffer(part.content as Readable));
    part.release?.();
  }
  return attached;
}

/** A scan takes longer than a turn waits. It is closed until it has been read only if it has the name of a private file. */
async function findPrinted(
  all: readonly FoundFile[],
  {
    originals,
    known,
    phrases,
  }: {
    readonly originals: readonly string[];
    /** The user may have opened what was printed of one, and prints it anew. */
    readonly known: ReadonlySet<number>;
    readonly phrases: SecretPhrases;
  },
): Promise<SimilarFile[]> {
  const nameOf = (place: string) => path.parse(place).name.normalize().toLowerCase();
  const sources = originals.filter((place) => !/\.pdf$/i.test(place) && !known.has(crc32(place)));
  const named = new Map(sources.map((place) => [nameOf(place), place]));
  const pages = all
    .filter((file) => areQuick(file) || (isPages(file.place) && named.has(nameOf(file.place))))
    // One large scan takes longer than all others.
    .sort((one, other) => one.stats.size - other.stats.size)
    .slice(0, MOST_COMPARED);
  if (pages.length === 0 || sources.length === 0) return [];
  const texts = textsOfPages(pages);
  const [soon, late] = [untilLate(0.4), untilLate()];
  const found = pages.map(async (file, at): Promise<SimilarFile[]> => {
    const sameName = named.get(nameOf(file.place));
    const judge = async (): Promise<Suspicion | null> => {
      const text = await texts[at];
      if (!text) return sameName ? { original: sameName, sign: "name" } : null;
      const original = await phrases.findOriginal(text, sources, areShown);
      return original ? { original, sign: "words" } : null;
    };
    const judging = judge();
    const isLate = await Promise.race([judging.then(() => false), (sameName ? late : soon).then(() => true)]);
    if (isLate) unread.set(file.place, judging);
    const suspicion = isLate ? sameName && ({ original: sameName, sign: "unread" } as const) : await judging;
    if (!suspicion) return [];
    // By this the user's decision is known for what is printed anew.
    const marks = { phrases: "", rows: String(crc32(suspicion.original)), accounts: "" };
    return [{ ...file, ...suspicion, marks }];
  });
  return (await Promise.all(found)).flat();
}
