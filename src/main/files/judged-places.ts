/*
 * What stands on a list for the sake of another file is judged anew when something else has got its name, or when the user has opened
 * what it held.
 */
import { lstat } from "node:fs/promises";
import path from "node:path";
import { isSomethingElse, marksOf } from "./phrases.ts";
import {
  closedPlaces,
  findOpenBefore,
  identityIn,
  keepAsGone,
  placeAbove,
  Reader,
  readContents,
} from "./private-contents.ts";
import { addToList, type ListLine, linesIn } from "./private-lists.ts";
import { tellAlike } from "./private-news.ts";
import { isClosing, type Suspicion } from "./suspicion.ts";

/** What the user has been asked about since the application began. */
const asked = new Set<string>();
export const isAskedAbout = (place: string): boolean => asked.has(place);

/** Closes what holds words of a private file. About what merely resembles one the user is asked once. */
export function suspect(folder: string, name: string, suspicion: Suspicion, isSure = false): void {
  const place = path.join(folder, name);
  const isNews = isClosing(suspicion)
    ? addToList(folder, name, isSure, suspicion.original)
    : !asked.has(place);
  if (isNews) tellAlike({ name, ...suspicion });
  if (!isClosing(suspicion)) asked.add(place);
}

/** Without those where something else stands now, which is judged like all that is new. Until then the list keeps it closed. */
export function listedIn(folders: readonly string[]): ListLine[] {
  const isJudgedAnew = isReplaced();
  return linesIn(folders).filter((line) => !isJudgedAnew(line));
}

export function isReplaced(): (line: ListLine) => boolean {
  const { files } = readContents();
  return ({ folder, name, isOwn }) => isOwn && files[path.join(folder, name)]?.isGone === true;
}

/** What was closed for what a conversation had written there, and holds again what everybody could read before. */
export function isAsBefore(): (line: ListLine) => boolean {
  const { files } = readContents();
  return ({ folder, name, isOwn }) => {
    const place = path.join(folder, name);
    const { digest, changedAt } = files[place] ?? {};
    const before = isOwn ? findOpenBefore(place) : undefined;
    return before !== undefined && before.digest === digest && before.closedAgainAt !== changedAt;
  };
}

/** What was closed for a content that the user has opened since, in whichever file. */
export function isOpened(lines: readonly ListLine[]): (line: ListLine) => boolean {
  const { files, opened } = readContents();
  const places = closedPlaces(lines);
  const isOpen = new Map<string, boolean>();
  for (const [file, { digest }] of Object.entries(files)) {
    const place = placeAbove(places, file);
    isOpen.set(place, isOpen.get(place) !== false && digest in opened);
  }
  return ({ folder, name, isOwn }) => isOwn && isOpen.get(path.join(folder, name).normalize()) === true;
}

/** Another file may have got the name of one that the application has closed. The user's own lines hold for any. */
export async function noteReplaced(folders: readonly string[]): Promise<void> {
  const { files } = readContents();
  const reader = new Reader();
  for (const { folder, name, isOwn } of listedIn(folders)) {
    const place = path.join(folder, name);
    const earlier = isOwn && files[place];
    const stats = earlier ? await lstat(place).catch(() => null) : null;
    // An empty one is still being written.
    if (!earlier || !stats?.isFile() || !stats.size || stats.ctimeMs === earlier.changedAt) continue;
    if ((await reader.digestOf(place, stats)) === earlier.digest) continue;
    const same = Object.values(files).find(({ digest, marks }) => marks && digest === earlier.digest);
    const now = await marksOf(place);
    const isNewScan = now.phrases.size === 0 && identityIn(stats) !== earlier.identity;
    if (isNewScan) suspect(folder, name, { original: place, sign: "name" });
    if (isNewScan || (same?.marks && isSomethingElse(same.marks, now))) keepAsGone(place);
  }
}
