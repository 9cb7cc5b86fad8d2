/*
 * Next month's wages are this month's at first, saved under another name, with one figure changed. A table that holds most rows of a
 * private one is therefore closed until the user says otherwise. Rows tell it surely: a list of who was there has the same names as
 * the wages, and a catalogue the same products as the prices, but neither has a whole row of them. Letters and other written pages
 * share most of their sentences with each other, so nothing is told by those. What an office program prints into a PDF file gets the
 * name of the original, so a file of that name is closed until it has been read, and its own words tell whether it stays so.
 * Where every row of the wages has changed, or there are two or three only, the numbers of the people's accounts tell them.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { crc32 } from "node:zlib";
import type { AttachmentStream, MessageText } from "mailparser";
import { writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { isPages, textsOfPages, untilLate } from "./page-texts.ts";
import { keptOf, marksOf, numbersIn, wordsOfTable, wordsOnPages } from "./phrases.ts";
import { bornAt, type Content, type Contents, type FoundFile, Reader } from "./private-contents.ts";
import { readTextIfAny } from "./private-places.ts";
import { type Suspicion, suspicionBy, suspicionOf } from "./suspicion.ts";

const TABLES = /\.(?:xls[xm]|ods|[ct]sv)$/i;
/** A turn waits for this. */
const MOST_COMPARED = 100;

type Reading = Promise<Suspicion | null>;
let unread: Map<string, Reading> | undefined;
/** By their places, and what they turned out to be. Undefined if nothing was compared since the last call. */
export function takeUnread(): ReadonlyMap<string, Reading> | undefined {
  const all = unread;
  unread = undefined;
  return all;
}

const lookedAtFile = () => userDataPath("private-copies-looked-at");

export interface SimilarFile extends FoundFile, Suspicion {
  readonly marks: Content["marks"];
}

/** Among the files that have come since the last call. What stood openly before makes nothing private. */
export async function findSimilarFiles(
  all: readonly FoundFile[],
  {
    files,
    opened,
    secrets,
    begunAt,
  }: {
    readonly files: Contents["files"];
    readonly opened: ReadonlyMap<string, string>;
    /** By what they hold. */
    readonly secrets: ReadonlyMap<string, number>;
    readonly begunAt: number;
  },
): Promise<SimilarFile[]> {
  unread = new Map();
  const lookedAt = Number(readTextIfAny(lookedAtFile())) || begunAt;
  writeFileAtomic(lookedAtFile(), String(begunAt), { isExpendable: true });
  const isNew = ({ stats }: FoundFile) => bornAt(stats) > lookedAt;
  const come = all.filter(isNew);
  if (come.length === 0) return [];
  const known = new Set([...opened.values()].flatMap((rows) => [...numbersIn(rows)]));
  const secret = Object.entries(files).filter(([, { digest }]) => secrets.has(digest));
  const places = secret.map(([place]) => place);
  const found = [...(await findMails(come, secret)), ...(await findPrinted(come, places, known))];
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
    const judge = () => {
      for (const original of originals) {
        const suspicion = suspicionBy(wordsOfTable(original, marks, known), original.place);
        if (suspicion) return suspicion;
      }
      return null;
    };
    if (!judge()) continue;
    const distance = ({ stats }: FoundFile) => Math.abs(stats.size - file.stats.size);
    const nearest = [...earlier].sort((one, other) => distance(one) - distance(other));
    for (const open of nearest.slice(0, MOST_COMPARED)) {
      const { rows, accounts } = await marksOf(open.place);
      for (const mark of [...rows.keys(), ...accounts.keys()]) known.add(mark);
      earlier.delete(open);
    }
    const suspicion = judge();
    if (suspicion) found.push({ ...file, ...suspicion, marks: keptOf(marks) });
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
      found.push({ ...mail, original, sign: "words", words: path.basename(original), marks: null });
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

async function findPrinted(
  all: readonly FoundFile[],
  originals: readonly string[],
  known: ReadonlySet<number>,
): Promise<SimilarFile[]> {
  const nameOf = (place: string) => path.parse(place).name.normalize().toLowerCase();
  const pages = all.filter(({ place }) => isPages(place));
  if (pages.length === 0) return [];
  const sources = originals
    .filter((place) => !isPages(place))
    .map((place) => ({ place, name: nameOf(place), mark: crc32(place) }));
  const named = pages
    .map((file) => {
      const name = nameOf(file.place);
      // Several firms may have one of that name. The user may have opened what was printed of one, and prints it anew.
      return { file, alike: sources.filter((source) => source.name === name && !known.has(source.mark)) };
    })
    .filter(({ alike }) => alike.length > 0)
    // One large scan takes longer than all others.
    .sort((one, other) => one.file.stats.size - other.file.stats.size);
  if (named.length === 0) return [];
  const texts = textsOfPages(named.map(({ file }) => file.place));
  const late = untilLate();
  const found = named.map(async ({ file, alike }): Promise<SimilarFile[]> => {
    const first = alike[0]?.place ?? "";
    const judging = texts.next().then(
      async ({ value: text }) => {
        for (const { place } of text ? alike : []) {
          const suspicion = suspicionBy(await wordsOnPages(text ?? "", place), place);
          if (suspicion) return suspicion;
        }
        return text ? null : suspicionOf("name", first);
      },
      () => suspicionOf("name", first),
    );
    const isLate = await Promise.race([judging.then(() => false), late.then(() => true)]);
    if (isLate) unread?.set(file.place, judging);
    const suspicion = isLate ? suspicionOf("unread", first) : await judging;
    if (!suspicion) return [];
    // By this the user's decision is known for what is printed anew.
    const marks = { phrases: "", rows: String(crc32(suspicion.original)), accounts: "" };
    return [{ ...file, ...suspicion, marks }];
  });
  void texts.return();
  return (await Promise.all(found)).flat();
}
