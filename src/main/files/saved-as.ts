/*
 * Next month's wages are this month's at first, saved under another name, and a payslip has the account of one person. What says
 * something that nobody writes by chance and only a private file says, or most rows of its table, is therefore closed until the user
 * says otherwise, whatever its form, name or time. So is the payslip of somebody new, which is the same form as other ones. A list of
 * who was there has the same names as the wages, and stays open.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import type { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { setImmediate as nextRound } from "node:timers/promises";
import { crc32 } from "node:zlib";
import type { AttachmentStream, MessageText } from "mailparser";
import { PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";
import { writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { areQuick, isPages, textsOfPages, untilLate } from "./page-texts.ts";
import { keptOf, marksOfPages, numbersIn } from "./phrases.ts";
import {
  bornAt,
  type Content,
  type Contents,
  type FoundFile,
  identityIn,
  type OpenedFiles,
  Reader,
} from "./private-contents.ts";
import { readTextIfAny } from "./private-places.ts";
import { marksOfFile, type Original, SecretMarks } from "./secret-marks.ts";
import type { Suspicion } from "./suspicion.ts";
import { haveJobs } from "./written-by-jobs.ts";

/** A turn waits for this. */
const MOST_COMPARED = 100;
const WRITTEN_WITHIN_MS = 60_000;

export interface ReadSuspicion extends Suspicion {
  readonly marks: Content["marks"];
}
type Reading = Promise<ReadSuspicion | null>;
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

export interface SimilarFile extends FoundFile, ReadSuspicion {}

interface Compared {
  readonly files: Contents["files"];
  readonly opened: OpenedFiles;
  /** By what they hold. */
  readonly secrets: ReadonlyMap<string, number>;
}

/*
 * What was open at the last look stays so wherever it is moved, and is known by its number on the disk. Where all bills are moved at once
 * none would be left to show that their numbers are known to everybody.
 */
const openFile = () => userDataPath("open-files");
/** Takes a few milliseconds. */
const MARKED_A_ROUND = 2000;
const markOf = (stats: FoundFile["stats"]): number =>
  crc32(`${identityIn(stats)}:${stats.size}:${stats.mtimeMs}`);
const readOpen = (): ReadonlySet<number> => numbersIn(readTextIfAny(openFile()));

async function keepOpen(files: readonly FoundFile[]): Promise<void> {
  const marks: number[] = [];
  for (const { stats } of files) {
    marks.push(markOf(stats));
    if (marks.length % MARKED_A_ROUND === 0) await nextRound();
  }
  const now = marks.join(" ");
  if (now !== readTextIfAny(openFile())) writeFileAtomic(openFile(), now, { isExpendable: true });
}

/** Among the files that have come since `lookedAt`. What stood openly before makes nothing private. */
export async function findSimilarFiles(
  all: readonly FoundFile[],
  { lookedAt, files, opened, secrets }: Compared & { readonly lookedAt: number },
): Promise<SimilarFile[]> {
  let wasOpen: ReadonlySet<number> | undefined;
  const stoodOpen = (stats: FoundFile["stats"]) => {
    wasOpen ??= readOpen();
    return wasOpen.has(markOf(stats));
  };
  // It may have been written still, or have been moved here as it was.
  const isNew = ({ stats }: FoundFile) =>
    stats.ctimeMs > lookedAt &&
    (bornAt(stats) > lookedAt - WRITTEN_WITHIN_MS || stats.mtimeMs <= lookedAt) &&
    !stoodOpen(stats);
  const come = all.filter(isNew);
  // What a job writes may have the words of what has just come, and makes nothing known.
  const open = all.filter((file) => !isNew(file) && file.stats.mtimeMs <= lookedAt);
  const judge = new SecretMarks(open, opened);
  if (haveJobs()) judge.beginKnown();
  const found = come.length > 0 ? await compare(come, judge, { files, opened, secrets }) : [];
  const closed = new Set([...unread.keys(), ...found.map(({ place }) => place)]);
  await keepOpen(all.filter(({ place }) => !closed.has(place)));
  return found;
}

export async function compare(
  come: readonly FoundFile[],
  judge: SecretMarks,
  { files, opened, secrets }: Compared,
): Promise<SimilarFile[]> {
  const secret = Object.entries(files).filter(([, { digest }]) => secrets.has(digest));
  // The user may have opened a copy of what they still keep private.
  const isPrivate = ({ digest, isGone }: Content) => secrets.has(digest) || (opened.has(digest) && !isGone);
  const originals = Object.entries(files)
    .map(([place, content]) => ({ place, content }))
    .filter(({ content }) => isPrivate(content));
  const found = [...(await findMails(come, secret)), ...(await findPrinted(come, originals, judge))];
  const newest = come
    .filter(({ place }) => !isPages(place) && path.basename(place) !== PASSED_OVER_LIST)
    .sort((one, other) => bornAt(other.stats) - bornAt(one.stats));
  for (const file of newest.slice(0, MOST_COMPARED)) {
    const marks = await marksOfFile(file);
    const suspicion = await judge.findOriginal(file, marks, originals);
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
  originals: readonly Original[],
  judge: SecretMarks,
): Promise<SimilarFile[]> {
  const nameOf = (place: string) => path.parse(place).name.normalize().toLowerCase();
  const sources = originals.filter(({ place }) => !isPages(place));
  const named = new Map(sources.map(({ place }) => [nameOf(place), place]));
  const pages = all
    .filter((file) => areQuick(file) || (isPages(file.place) && named.has(nameOf(file.place))))
    // One large scan takes longer than all others.
    .sort((one, other) => one.stats.size - other.stats.size)
    .slice(0, MOST_COMPARED);
  if (pages.length === 0 || originals.length === 0) return [];
  const texts = textsOfPages(pages);
  const [soon, late] = [untilLate(0.4), untilLate()];
  const found = pages.map(async (file, at): Promise<SimilarFile[]> => {
    const sameName = named.get(nameOf(file.place));
    const judgeText = async (): Reading => {
      const text = await texts[at];
      if (!text) return sameName ? { original: sameName, sign: "name", marks: null } : null;
      const marks = marksOfPages(text);
      const suspicion = await judge.findOriginal(file, marks, originals);
      if (suspicion) return { ...suspicion, marks: keptOf(marks) };
      const form = await judge.findForm(file, marks, originals);
      return form ? { original: form, sign: "form", marks: keptOf(marks) } : null;
    };
    const judging = judgeText();
    const isLate = await Promise.race([judging.then(() => false), (sameName ? late : soon).then(() => true)]);
    if (isLate) unread.set(file.place, judging);
    if (!isLate) return [(await judging) ?? []].flat().map((suspicion) => ({ ...file, ...suspicion }));
    return sameName ? [{ ...file, original: sameName, sign: "unread", marks: null }] : [];
  });
  return (await Promise.all(found)).flat();
}
