/*
 * A private file that was moved is known by its number on the disk. Office programs save by putting a new file in the place of the old
 * one, so after a correction that number is gone, and so is the content. Then what has appeared since and holds much the same may be
 * it, and only the user knows. With words of the old one it is closed until they say so. Otherwise they are asked.
 */
import { lstat } from "node:fs/promises";
import path from "node:path";
import { errorMessage, getLogger, writeFileAtomic } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { areQuick, isAnswered, isPages, textsOfPages } from "./page-texts.ts";
import { isCorrected, keptOf, type Marks, marksIn, marksOf, readForMarks } from "./phrases.ts";
import {
  bornAt,
  type Content,
  closedPlaces,
  type FoundFile,
  filesIn,
  identityIn,
  type ListedPlace,
  lookIntoPlaces,
  placeAbove,
  Reader,
  readContents,
  writeContents,
} from "./private-contents.ts";
import { readTextIfAny } from "./private-places.ts";
import type { Suspicion } from "./suspicion.ts";
import { noteArrivals } from "./written-by-jobs.ts";

/** The newest, since the application may have been closed for weeks. */
const MOST_COMPARED = 300;
/** Each program packs a table in its own way. What is larger or smaller by far is another one. */
const MOST_TIMES_LARGER = 4;
/** For what holds no text, such as a scan: a page more or less makes a larger difference. */
const SAME_SIZE = 0.05;
/** Where a whole folder of scans was deleted, each new one has the size of one of them. */
const MOST_BY_SIZE = 3;

interface GoneFile {
  readonly place: string;
  readonly content: Content;
}
export interface SuccessorFile {
  readonly place: string;
  readonly original: string;
  /** Null for what surely is the same. */
  readonly suspicion: Suspicion | null;
}
export interface SearchedFolders {
  readonly folders: readonly string[];
  isLeftOut?(place: string): boolean;
}

const lookedAtFile = () => userDataPath("private-places-looked-at");

/**
 * Where the private files are that stood in their places at the last look and are in no private place now. Looks through one group
 * of folders after the other, until all are found.
 */
export async function findMovedFiles(
  named: readonly ListedPlace[],
  skipped: readonly string[],
  groups: readonly SearchedFolders[],
): Promise<{ readonly found: readonly SuccessorFile[]; readonly others: readonly FoundFile[] }> {
  const begunAt = Date.now();
  const lookedAt = Number(readTextIfAny(lookedAtFile())) || begunAt;
  const closed = closedPlaces(named);
  const before = Object.entries(readContents().files);
  const { files, opened, standing } = await lookIntoPlaces(closed, { skipped, reader: new Reader() });
  const identities = new Set(standing.map(({ stats }) => identityIn(stats)));
  const gone = new Map<string, GoneFile>();
  for (const [place, content] of Object.entries(files)) {
    if (!content.identity || identities.has(content.identity)) continue;
    if (!content.isGone && (await lstat(place).catch(() => null))) continue;
    gone.set(content.identity, { place, content });
  }
  const found: SuccessorFile[] = [];
  const others: FoundFile[] = [];
  // What stands on a list by its own name is there already by its new one.
  const moved = new Set(before.map(([, { identity }]) => identity));
  const earlier = new Set(before.map(([place]) => placeAbove(closed, place)));
  const come = standing.filter(
    ({ place, stats }) => moved.has(identityIn(stats)) && !earlier.has(placeAbove(closed, place)),
  );
  for (const { folders, isLeftOut } of groups) {
    if (gone.size === 0) break;
    const all = await filesIn(folders, {
      skipped,
      isLeftOut: (place) => closed.has(place.normalize()) || isLeftOut?.(place) === true,
    });
    others.push(...all);
    const unknown = all.filter(({ place, stats }) => {
      const original = gone.get(identityIn(stats));
      if (original) {
        found.push({ place, original: original.place, suspicion: null });
        come.push({ place, stats });
      }
      gone.delete(identityIn(stats));
      return !original && bornAt(stats) > lookedAt;
    });
    found.push(...(await findSuccessors([...gone.values()], unknown)));
  }
  await noteArrivals(come, lookedAt);
  for (const [place, content] of Object.entries(files))
    if (content.identity && !identities.has(content.identity)) files[place] = { ...content, identity: "" };
  writeContents({ files, opened: Object.fromEntries(opened) });
  if (named.length > 0) writeFileAtomic(lookedAtFile(), String(begunAt), { isExpendable: true });
  return { found, others };
}

async function findSuccessors(
  gone: readonly GoneFile[],
  unknown: readonly FoundFile[],
): Promise<SuccessorFile[]> {
  const kindOf = (place: string) => path.extname(place).toLowerCase();
  const mayBe = ({ place, stats }: FoundFile, one: GoneFile) =>
    kindOf(place) === kindOf(one.place) &&
    Math.max(stats.size, one.content.size) <= Math.min(stats.size, one.content.size) * MOST_TIMES_LARGER;
  const compared = unknown
    .filter((file) => gone.some((one) => mayBe(file, one)))
    .sort((one, other) => bornAt(other.stats) - bornAt(one.stats))
    .slice(0, MOST_COMPARED);
  const marks = new Map<FoundFile, Marks>();
  for (const file of compared) marks.set(file, await marksOf(file.place));
  const withoutText = gone.filter(({ content }) => !content.marks?.phrases);
  return gone.flatMap((one): SuccessorFile[] => {
    const { place: original, content } = one;
    const ofKind = compared.filter((file) => mayBe(file, one));
    const distance = ({ stats }: FoundFile) => Math.abs(stats.size - content.size);
    const { marks: earlier } = content;
    if (earlier?.phrases)
      return ofKind.flatMap((file) => {
        const now = marks.get(file);
        if (!now || !isCorrected(earlier, now)) return [];
        return { place: file.place, original, suspicion: { original, sign: "words" } };
      });
    return ofKind
      .filter((file) => withoutText.length <= MOST_BY_SIZE && distance(file) <= content.size * SAME_SIZE)
      .sort((first, second) => distance(first) - distance(second))
      .slice(0, 1)
      .map(({ place }) => ({ place, original, suspicion: { original, sign: "size" } }));
  });
}

/** Beside all else, since it takes longer than a turn may wait. */
export async function readPhrases(): Promise<void> {
  try {
    await readMissingPhrases();
  } catch (error) {
    getLogger("files").warn("private files were not read for comparison: %s", errorMessage(error));
  }
}

/** One program reads so many pages, and what it has read is kept before the next ones. */
const MOST_AT_ONCE = 50;

async function readMissingPhrases(): Promise<void> {
  const unread: FoundFile[] = [];
  for (const [place, { identity, marks }] of Object.entries(readContents().files)) {
    const stats = identity && marks?.entries === undefined ? await lstat(place).catch(() => null) : null;
    if (stats) unread.push({ place, stats });
  }
  while (unread.length > 0) await readPhrasesOf(unread.splice(0, MOST_AT_ONCE));
}

async function readPhrasesOf(unread: readonly FoundFile[]): Promise<void> {
  textsOfPages(unread.filter(areQuick));
  const read = new Map<string, Content["marks"]>();
  for (const file of unread) {
    const { digest = "" } = readContents().files[file.place] ?? {};
    const kept = keptOf(marksIn(await readForMarks(file).catch(() => "")));
    if (!isAnswered(file)) continue;
    // Pages that were saved anew and then moved are known by their size.
    read.set(digest, isPages(file.place) ? { ...kept, phrases: "" } : kept);
  }
  const { files, opened } = readContents();
  const withMarks = Object.entries(files).map(([place, content]) => {
    const marks = read.get(content.digest) ?? content.marks;
    return [place, { ...content, marks }] as const;
  });
  writeContents({ files: Object.fromEntries(withMarks), opened });
}

/** Whether what stood there stands in another private place by now. */
export function standsElsewhere(place: string): boolean {
  const all = Object.entries(readContents().files);
  const isThere = (file: string) => placeAbove(new Map([[place.normalize(), 0]]), file) !== "";
  const held = new Set(all.flatMap(([file, { digest }]) => (isThere(file) ? digest : [])));
  return all.some(([file, { digest, identity }]) => identity && !isThere(file) && held.has(digest));
}
