/*
 * What comes to a workspace a job may read before it is closed, and may write elsewhere what it has read. Then that is private too.
 */
import { existsSync, type Stats } from "node:fs";
import { lstat, open } from "node:fs/promises";
import path from "node:path";
import { z } from "zod";
import { PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";
import { JsonDocument } from "../base/index.ts";
import { noteCopy, userDataPath } from "../config/index.ts";
import { isPages, textsOfPages, untilLate } from "./page-texts.ts";
import { isSaidIn, tellingPhrasesOf, textIn, textWithEnd, wordsTakenOver } from "./phrases.ts";
import { type Contents, contentOf, type FoundFile, filesIn, Reader } from "./private-contents.ts";
import { isClosing, type Suspicion, suspicionBy, suspicionOf } from "./suspicion.ts";

let areJobsAtWork = false;
export function noteJobsAtWork(are: boolean): void {
  areJobsAtWork = are;
}

/** In the program that looks while the application is closed, and can ask the user nothing. */
let isAlone = false;
export function leaveToApplication(): void {
  isAlone = true;
}
export const isLeftToApplication = (): boolean => isAlone;

export interface WrittenFile extends Suspicion {
  readonly place: string;
}

const suspicion = z.object({
  place: z.string(),
  original: z.string(),
  sign: z.enum(["words", "unread", "name", "size", "time"]),
  words: z.string(),
});
const notes = z.object({
  /** What is being closed to jobs. */
  closing: z.array(z.object({ place: z.string(), at: z.number() })),
  /** What the application is to tell the user. */
  written: z.array(suspicion),
});

/** On the disk, since at the application's start and end another process goes on with it. */
const document = new JsonDocument<z.output<typeof notes>>({
  file: () => userDataPath("private-files-and-jobs.json"),
  parse: (read) => notes.safeParse(read).data,
  isExpendable: true,
});
const readNotes = () => document.readOr({ closing: [], written: [] });

/** By then it is closed to those who run. */
const CLOSED_WITHIN_MS = 500;
const LOOKED_AT_AGAIN_MS = 30_000;
/** A turn waits for this. */
const MOST_COMPARED = 100;

/** What the guard has found while nobody could be told, which is noted among `files` too. */
export async function takeWritten(files: Contents["files"]): Promise<readonly WrittenFile[]> {
  const { closing, written } = isAlone ? { closing: [], written: [] } : readNotes();
  if (written.length === 0) return [];
  document.write({ closing, written: [] });
  const there = written.filter(({ place }) => existsSync(place));
  const reader = new Reader();
  for (const { place } of there.filter(isClosing)) await noteClosed(place, { files, reader });
  return there;
}

async function noteClosed(
  place: string,
  { files, reader }: Pick<Contents, "files"> & { readonly reader: Reader },
): Promise<void> {
  noteCopy(place, [place]);
  const stats = await lstat(place).catch(() => null);
  const digest = stats ? await reader.digestOf(place, stats) : "";
  if (stats && digest) files[place] = contentOf(stats, digest, stats.ctimeMs);
}

/**
 * What a job has written of private files that it could read where they have `come` to, now or at the look before: all that holds
 * words of theirs and was not opened by the user. Those who write there already go on, as if it were a copy that is private for its
 * own sake. Notes it among `files`: the user may take it off the list before the next look.
 */
export async function findWritten(
  come: readonly FoundFile[],
  folders: readonly string[],
  {
    closed,
    skipped,
    files,
    opened,
  }: Pick<Contents, "files"> & {
    readonly closed: ReadonlyMap<string, number>;
    readonly skipped: readonly string[];
    readonly opened: ReadonlyMap<string, string>;
  },
): Promise<readonly WrittenFile[]> {
  const read = noteClosing(come);
  if (read.length === 0) return [];
  const since = Math.min(...(await Promise.all(read.map(firstReadAt))));
  if (since === Number.POSITIVE_INFINITY) return [];
  const known = new Set(read.map(({ place }) => place));
  const all = await filesIn(folders, {
    skipped,
    isLeftOut: (place) =>
      known.has(place) || closed.has(place.normalize()) || path.basename(place) === PASSED_OVER_LIST,
  });
  const isWritten = ({ stats }: FoundFile) => stats.mtimeMs >= since;
  const written = all.filter((file) => file.stats.size > 0 && isWritten(file));
  if (written.length === 0) return [];
  const earlier = all
    .filter((file) => !isWritten(file))
    .sort((one, other) => other.stats.mtimeMs - one.stats.mtimeMs);
  const judge = await judgeFor([...known], earlier.slice(0, MOST_COMPARED));
  const reader = new Reader();
  const found: WrittenFile[] = [];
  for (const file of written) {
    const { place, stats } = file;
    const suspicion = await judge(file);
    const digest = suspicion ? await reader.digestOf(place, stats) : "";
    if (!suspicion || opened.has(digest)) continue;
    found.push({ place, ...suspicion });
    if (!isClosing(suspicion)) continue;
    if (isAlone) noteCopy(place, [suspicion.original]);
    else await noteClosed(place, { files, reader });
  }
  if (!isAlone || found.length === 0) return found;
  const notes = readNotes();
  document.write({ ...notes, written: [...notes.written, ...found] });
  return [];
}

/** Answers with what jobs may have read. Those that come are looked at once more, when they are closed for sure. */
function noteClosing(come: readonly FoundFile[]): { readonly place: string; readonly isOver: boolean }[] {
  const now = Date.now();
  const { closing, written } = readNotes();
  const recent = closing.filter(({ at }) => now - at < LOOKED_AT_AGAIN_MS);
  const isOver = ({ at }: (typeof closing)[number]) => areJobsAtWork && now - at > CLOSED_WITHIN_MS;
  const left = [...recent.filter((file) => !isOver(file)), ...come.map(({ place }) => ({ place, at: now }))];
  if (left.length > 0 || closing.length > 0) document.write({ closing: left, written });
  if (!areJobsAtWork) return [];
  return [
    ...come.map(({ place }) => ({ place, isOver: false })),
    // Later on it is the user who reads it.
    ...recent.filter(isOver).map(({ place }) => ({ place, isOver: true })),
  ];
}

/** What stood openly in one of the `earlier` files as well is no secret. */
async function judgeFor(originals: readonly string[], earlier: readonly FoundFile[]) {
  const telling = new Map<string, readonly string[]>();
  for (const place of originals) telling.set(place, await tellingPhrasesOf(place));
  let known: Promise<ReturnType<typeof isSaidIn>[]> | undefined;
  const readKnown = () =>
    Promise.all(earlier.map(async ({ place }) => isSaidIn(await textIn(place).catch(() => ""))));
  return async (file: FoundFile): Promise<Suspicion | null> => {
    const text = await readText(file);
    if (!text) return suspicionOf("time", originals[0] ?? "");
    const isSaid = isSaidIn(text);
    for (const [original, phrases] of telling) {
      const same = phrases.filter(isSaid);
      if (same.length === 0) continue;
      known ??= readKnown();
      const areKnown = await known;
      const secret = same.filter((phrase) => !areKnown.some((isKnown) => isKnown(phrase)));
      const suspicion = suspicionBy(wordsTakenOver(secret), original);
      if (suspicion) return suspicion;
    }
    return null;
  };
}

async function readText({ place, stats }: FoundFile): Promise<string> {
  // What a job has added to a long text stands at its end.
  if (!isPages(place)) return textWithEnd(place, stats.size).catch(() => "");
  const texts = textsOfPages([place]);
  const text = await Promise.race([texts.next().then(({ value }) => value || ""), untilLate()]);
  void texts.return();
  return text ?? "";
}

/** Systems note the first time that a file is read after it has come or changed. */
async function firstReadAt({ place, isOver }: { place: string; isOver: boolean }): Promise<number> {
  const stats = await lstat(place).catch(() => null);
  if (!stats) return Number.POSITIVE_INFINITY;
  const { atimeMs, ctimeMs, birthtimeMs } = stats;
  if (atimeMs >= ctimeMs && atimeMs > birthtimeMs) return atimeMs;
  // Some disks note nothing, not even that it is read now.
  const isNoted = !isOver || ((await readStart(place).catch(() => null))?.atimeMs ?? 0) > ctimeMs;
  return isNoted ? Number.POSITIVE_INFINITY : ctimeMs;
}

async function readStart(place: string): Promise<Stats> {
  const file = await open(place);
  try {
    await file.read(Buffer.alloc(1), 0, 1, 0);
    return await file.stat();
  } finally {
    await file.close();
  }
}
