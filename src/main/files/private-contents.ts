/*
 * What stands in the private places, file by file, with its number on the disk: by that it is known again where somebody moves it,
 * and by its content where somebody copies it or saves it anew.
 */
import { createHash } from "node:crypto";
import { type Dirent, existsSync, lstatSync, type Stats } from "node:fs";
import { lstat, open, readdir } from "node:fs/promises";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { z } from "zod";
import { isOnlyWhileOpen, isShipIgnoredEntry, JsonDocument, type ZipEntry } from "../base/index.ts";
import { userDataPath } from "../config/index.ts";

/** In one look, so that no turn waits for it. The rest follows at the next ones. */
export const MOST_LOOKED_AT = 20_000;
const MOST_READ_BYTES = 64 * 2 ** 20;
/** Of larger files, blocks from all over tell whether they are the same. */
const BLOCKS = 64;
const BLOCK_BYTES = 64 * 1024;

const content = z.object({
  size: z.number(),
  changedAt: z.number(),
  digest: z.string(),
  since: z.number(),
  /** Empty once it has left its place, and in what earlier versions of the application have noted. */
  identity: z.string().default(""),
  /** By these it is known after a correction. Null until there was the time to read them. */
  marks: z
    .object({
      phrases: z.string(),
      rows: z.string(),
      telling: z.string().optional(),
      beside: z.string().optional(),
      sentences: z.string().optional(),
      entries: z.string().optional(),
    })
    .nullable()
    .default(null),
  /** The user never called it private. It was closed for what it says. */
  isLikePrivate: z.boolean().optional(),
  /** It is on no list any more, since it is gone. What holds the same is private all the same. */
  isGone: z.boolean().optional(),
  /** What everybody could read there before a conversation wrote what it was closed for. */
  openBefore: z
    .object({
      /** Empty for a new file. */
      digest: z.string(),
      /** By their marks. Missing where it was closed for something else than its text, as for a picture. */
      lines: z.string().optional(),
    })
    .optional(),
});
const openedFile = z.object({
  place: z.string(),
  /** What it said that private files say. */
  marks: z.string(),
  /** The user has said of it that it isn't private, and hasn't only let the assistant read something private. */
  isHarmless: z.boolean().optional(),
  /** It is meant for others though it says some of what a private file does. What it says is no secret. */
  isForAll: z.boolean().optional(),
});
/** Earlier versions of the application kept no place, and the first ones nothing but what it held. */
const KNOWN_BY_CONTENT: z.output<typeof openedFile> = { place: "", marks: "" };
const openedBefore = z
  .array(z.string())
  .transform((digests) => Object.fromEntries(digests.map((digest) => [digest, KNOWN_BY_CONTENT])));
const contents = z.object({
  /** What stands, or stood last, in the private places, by its path. */
  files: z.record(z.string(), content),
  /** What the user has taken off a list, by what it held then. */
  opened: z.record(z.string(), openedFile.or(z.string().transform(() => KNOWN_BY_CONTENT))).or(openedBefore),
});
export type Content = z.output<typeof content>;
export type Contents = z.output<typeof contents>;
export type OpenedFiles = ReadonlyMap<string, z.output<typeof openedFile>>;

const document = new JsonDocument<Contents>({
  file: () => userDataPath("private-contents.json"),
  parse: (read) => contents.safeParse(read).data,
  isExpendable: true,
});
let latest: Contents = { files: {}, opened: {} };

/** Each command asks. Hardly ever has another process written it, which guards the jobs while the application is closed. */
export function readContents(): Contents {
  if (!document.isAsWritten()) latest = document.readOr({ files: {}, opened: {} });
  return latest;
}

export function writeContents(now: Contents): void {
  // Earlier versions of the application kept the user's words there too, which go with the first look.
  const isOwn = document.isAsWritten() || Object.keys(now.files).length === 0;
  if (isOwn && JSON.stringify(now) === JSON.stringify(readContents())) return;
  document.write(now);
  latest = now;
}

/** Of what leaves the list because it is nowhere: it may come back out of the bin. */
export const keepAsGone = (place: string): void =>
  changeContents(place, (content) => [{ ...content, isGone: true }]);

/** Of what is on the list again. */
export const keepAsBack = (place: string): void =>
  changeContents(place, (content) => [{ ...content, isGone: undefined }]);

type OpenBefore = NonNullable<Content["openBefore"]> & {
  /** The file is still as it was when it was closed once more. What that was for is about to come back. */
  readonly closedAgainAt?: number | undefined;
};
interface ClosedFor {
  readonly original: string | undefined;
  readonly originals: readonly string[];
  /** The conversations that had written there. */
  readonly writers: readonly string[];
}
/** Of what has opened again. The user may bring back what it was closed for, and then take that away once more. */
const openedAgain = new Map<string, { readonly openBefore: OpenBefore; readonly closedFor: ClosedFor }>();

/** Of what was closed for what a conversation has written there. */
export const keepOpenBefore = (place: string, openBefore: OpenBefore): void =>
  changeContents(place, (content) => [{ ...content, openBefore }]);

export const findOpenBefore = (place: string): OpenBefore | undefined =>
  readContents().files[place]?.openBefore ?? openedAgain.get(place)?.openBefore;

export function noteOpenedAgain(place: string, closedFor: ClosedFor): void {
  const openBefore = findOpenBefore(place);
  if (openBefore) openedAgain.set(place, { openBefore, closedFor });
}

/** Answers what it was closed for before. */
export function noteClosedAgain(place: string): ClosedFor | undefined {
  const { openBefore, closedFor } = openedAgain.get(place) ?? {};
  if (!openBefore || !closedFor) return undefined;
  const closedAgainAt = statsOf(place)?.ctimeMs;
  openedAgain.set(place, { openBefore: { ...openBefore, closedAgainAt }, closedFor });
  return closedFor;
}

/** Of what leaves the list because it was nothing private. */
export const forgetContents = (place: string): void => changeContents(place, () => []);

/** What is gone needs no entry of its own where the same stands in a private file, or where the user has opened it. */
export function forgetGone(closed: ReadonlyMap<string, number>): void {
  const { files, opened } = readContents();
  const all = Object.entries(files);
  const held = new Set(all.flatMap(([, { digest, isGone }]) => (isGone ? [] : digest)));
  const left = all.filter(
    ([place, { digest, isGone }]) =>
      !isGone || placeAbove(closed, place) || !(held.has(digest) || digest in opened),
  );
  writeContents({ files: Object.fromEntries(left), opened });
}

function changeContents(place: string, change: (content: Content) => Content[]): void {
  const { files, opened } = readContents();
  const above = new Map([[place.normalize(), 0]]);
  const now = Object.entries(files).flatMap(([file, content]) =>
    (placeAbove(above, file) ? change(content) : [content]).map((changed) => [file, changed] as const),
  );
  writeContents({ files: Object.fromEntries(now), opened });
}

export interface NamedPlace {
  readonly folder: string;
  readonly name: string;
}
export interface ListedPlace extends NamedPlace {
  /** When it came on the list. */
  readonly since: number;
}
/** Of many thousands of files the rest would fill the memory. */
type FileStats = Pick<Stats, "dev" | "ino" | "size" | "birthtimeMs" | "ctimeMs" | "mtimeMs">;
export interface FoundFile {
  readonly place: string;
  readonly stats: FileStats;
}

/** The number of a deleted file goes to a new one, which is younger. */
export const identityIn = ({ dev, ino, birthtimeMs }: FileStats): string => `${dev}:${ino}:${birthtimeMs}`;

/** Of what has become private. */
export const contentOf = (stats: FileStats, digest: string, since: number): Content => {
  return {
    size: stats.size,
    changedAt: stats.ctimeMs,
    digest,
    since,
    identity: identityIn(stats),
    marks: null,
  };
};

/** For what is left open though it says some of what a private file does: whoever knew what the user keeps private has said so. */
export async function leaveOpen(place: string, marks: Content["marks"]): Promise<void> {
  const stats = await lstat(place).catch(() => null);
  const digest = stats ? await new Reader().digestOf(place, stats) : "";
  const { files, opened } = readContents();
  const said = { place, marks: saidIn(marks), isForAll: true };
  if (digest) writeContents({ files, opened: { ...opened, [digest]: said } });
}

/** Whether nobody needs to judge it: just what it holds is left open. */
export async function isLeftOpen(place: string): Promise<boolean> {
  const stats = await lstat(place).catch(() => null);
  return stats !== null && (await new Reader().digestOf(place, stats)) in readContents().opened;
}

/** Whether the user knows that it is open though it says some of what a private file does. */
export const isKnownAsOpen = (place: string): boolean =>
  Object.values(readContents().opened).some((file) => file.place === place);

const saidIn = (marks: Content["marks"]): string =>
  [marks?.rows, marks?.telling, marks?.sentences].filter(Boolean).join(" ");

/** For what is closed for what it says. */
export async function noteLikePrivate(place: string, marks: Content["marks"]): Promise<void> {
  const stats = await lstat(place).catch(() => null);
  const digest = stats ? await new Reader().digestOf(place, stats) : "";
  const { files, opened } = readContents();
  if (!stats || !digest) return;
  const content = { ...contentOf(stats, digest, stats.ctimeMs), marks, isLikePrivate: true };
  writeContents({ files: { ...files, [place]: content }, opened });
}

/** Another private file with the content of this one, if possible one that is still there. Empty for a whole folder of copies. */
export function originalOf(copy: string): string {
  const { files } = readContents();
  const isIt = ([place, { digest }]: readonly [string, Content]) =>
    place !== copy && digest === files[copy]?.digest;
  const same = Object.entries(files)
    .filter(isIt)
    .map(([place]) => place);
  return same.find((place) => existsSync(place)) ?? same[0] ?? "";
}

/** On Windows, what is saved under an earlier name is as old as that. */
export const bornAt = ({ ctimeMs, birthtimeMs }: FileStats): number =>
  process.platform === "win32" ? ctimeMs : birthtimeMs;

/** When each private place came on its list, by its path. */
export const closedPlaces = (named: readonly ListedPlace[]): Map<string, number> =>
  new Map(named.map(({ folder, name, since }) => [path.join(folder, name).normalize(), since]));

/** The private place in which something lies. Empty for what lies in none. */
export function placeAbove(closed: ReadonlyMap<string, number>, place: string): string {
  if (closed.has(place.normalize())) return place.normalize();
  return path.dirname(place) === place ? "" : placeAbove(closed, path.dirname(place));
}

/** What is known by now, and the files that stand in the private places. Writes nothing. */
export async function lookIntoPlaces(
  closed: ReadonlyMap<string, number>,
  { skipped, reader }: { readonly skipped: readonly string[]; readonly reader: Reader },
): Promise<{
  readonly files: Contents["files"];
  readonly opened: OpenedFiles;
  readonly standing: readonly FoundFile[];
}> {
  const known = readContents();
  const files: Contents["files"] = {};
  const opened = new Map(Object.entries(known.opened));
  for (const [place, earlier] of Object.entries(known.files)) {
    if (isOfPrograms(place)) continue;
    if (placeAbove(closed, place)) files[place] = { ...earlier, isGone: undefined };
    else if (earlier.isGone) files[place] = earlier;
    else {
      const { digest, marks, isLikePrivate } = earlier;
      opened.set(digest, { place, marks: saidIn(marks), isHarmless: isLikePrivate });
    }
  }
  const knownPlaces = new Set(Object.keys(files).map((place) => placeAbove(closed, place)));
  const byIdentity = new Map(Object.values(files).map((earlier) => [earlier.identity, earlier]));
  const standing = await filesIn([...closed.keys()], { skipped });
  for (const { place, stats } of standing) {
    const { size, ctimeMs: changedAt } = stats;
    const identity = identityIn(stats);
    const earlier = files[place];
    if (size === 0 || (earlier?.changedAt === changedAt && earlier.identity === identity)) continue;
    const digest = await reader.digestOf(place, stats);
    if (!digest) continue;
    if (!earlier) opened.delete(digest);
    const above = placeAbove(closed, place);
    const since = knownPlaces.has(above) ? changedAt : Math.max(changedAt, closed.get(above) ?? 0);
    const before = [earlier, byIdentity.get(identity)];
    const same = before.find((one) => one?.digest === digest);
    const { marks = null, isLikePrivate } = same ?? {};
    const { openBefore } = before.find(Boolean) ?? {};
    files[place] = {
      ...{ size, changedAt, digest, since: same?.since ?? since, identity },
      ...{ marks, isLikePrivate, openBefore },
    };
  }
  return { files, opened, standing };
}

/** What programs and systems put beside the user's files is much the same everywhere, and tells nothing of them. */
const isOfPrograms = (place: string): boolean =>
  isOnlyWhileOpen(place) || isShipIgnoredEntry(path.basename(place), false);

/** The private file that holds just these bytes. Empty if there is none. */
export async function findPrivateOriginal(bytes: Uint8Array): Promise<string> {
  const alike = Object.entries(readContents().files).filter(([, { size }]) => size === bytes.length);
  if (alike.length === 0) return "";
  const digest = await new Reader().digestOfBytes(bytes);
  const isIt = ([place, content]: (typeof alike)[number]) =>
    content.digest === digest && statsOf(place)?.ctimeMs === content.changedAt;
  return alike.find(isIt)?.[0] ?? "";
}

/** Whether a file holds just what a private one does. */
export async function isPrivateContent(place: string): Promise<boolean> {
  const stats = await lstat(place).catch(() => null);
  const { files, opened } = readContents();
  const alike = stats ? Object.values(files).filter(({ size }) => size === stats.size) : [];
  const digest = stats && alike.length > 0 ? await new Reader().digestOf(place, stats) : "";
  return !(digest in opened) && alike.some((content) => content.digest === digest);
}

/**
 * False for a file that is gone, and for one whose content another private file of its kind had before. Office programs save under a passing
 * name first, which has no such ending.
 */
export async function isOnlyThere(place: string): Promise<boolean> {
  const stats = await lstat(place).catch(() => null);
  const digest = stats?.isFile() ? await new Reader().digestOf(place, stats) : "";
  const isBefore = ([other, content]: readonly [string, Content]) =>
    other !== place &&
    content.digest === digest &&
    content.changedAt <= (stats?.ctimeMs ?? 0) &&
    path.extname(other) === path.extname(place);
  return digest !== "" && !Object.entries(readContents().files).some(isBefore);
}

/** Null for whatever keeps it from being looked at. */
function statsOf(place: string): Stats | null {
  try {
    return lstatSync(place, { throwIfNoEntry: false }) ?? null;
  } catch {
    return null;
  }
}

/** Takes a few milliseconds. */
const FILES_A_ROUND = 500;

/**
 * Each turn waits for this, and 20,000 files looked at one by one in the background take five times as long. What may not answer, as
 * a server that is away, shows by its folder, which is read in the background.
 */
export async function filesIn(
  places: readonly string[],
  { skipped, isLeftOut }: { readonly skipped: readonly string[]; isLeftOut?(place: string): boolean },
): Promise<FoundFile[]> {
  const found = new Map<string, FileStats>();
  const seen = new Set(places);
  let budget = MOST_LOOKED_AT;
  const take = (place: string, stats: Stats | null) => {
    if (!stats?.isFile() || isOfPrograms(place)) return;
    const { dev, ino, size, birthtimeMs, ctimeMs, mtimeMs } = stats;
    found.set(place, { dev, ino, size, birthtimeMs, ctimeMs, mtimeMs });
  };
  for (const folder of seen) {
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
    // It may be a file itself.
    if (entries.length === 0) take(folder, await lstat(folder).catch(() => null));
    const open = entries
      .slice(0, budget)
      .map((entry) => ({ entry, place: path.join(folder, entry.name) }))
      .filter(({ place }) => !isLeftOut?.(place));
    budget -= entries.length;
    for (const { entry, place } of open)
      if (entry.isDirectory() && !skipped.includes(entry.name)) seen.add(place);
    for (const [index, { place }] of open.filter(({ entry }) => entry.isFile()).entries()) {
      if (index > 0 && index % FILES_A_ROUND === 0) await nextRound();
      take(place, statsOf(place));
    }
    if (budget <= 0) break;
  }
  return [...found].map(([place, stats]) => ({ place, stats }));
}

/** Since the application's start, by place and time. */
const digests = new Map<string, string>();

export class Reader {
  #left = MOST_READ_BYTES;

  /** Empty for what can't be read now. */
  digestOf(place: string, stats: FileStats): Promise<string> {
    const { size, mtimeMs } = stats;
    // Files out of one archive may have the same size and date, and one may take the other's place.
    return this.#once(`${identityIn(stats)}:${size}:${mtimeMs}:${place}`, async () => {
      const file = await open(place);
      const block = Buffer.alloc(BLOCK_BYTES);
      try {
        return await this.#digest(size, async (start) => {
          const { bytesRead } = await file.read(block, 0, BLOCK_BYTES, start);
          return block.subarray(0, bytesRead);
        });
      } finally {
        await file.close();
      }
    });
  }

  digestOfBytes(bytes: Uint8Array): Promise<string> {
    return this.#digest(bytes.length, async (start) => bytes.subarray(start, start + BLOCK_BYTES));
  }

  digestIn(
    { place, stats }: FoundFile,
    entry: Pick<ZipEntry, "name" | "declaredBytes" | "read">,
  ): Promise<string> {
    const size = entry.declaredBytes;
    return this.#once(`${stats.size}:${stats.mtimeMs}:${place}:${entry.name}`, async () => {
      if (size > this.#left) return undefined;
      return this.digestOfBytes(await entry.read());
    });
  }

  async #once(key: string, read: () => Promise<string | undefined>): Promise<string> {
    const known = digests.get(key);
    if (known !== undefined || this.#left <= 0) return known ?? "";
    const digest = await read().catch(() => undefined);
    if (digest) digests.set(key, digest);
    return digest ?? "";
  }

  async #digest(size: number, readAt: (start: number) => Promise<Uint8Array>): Promise<string> {
    const hash = createHash("sha256").update(`${size}:`);
    const step = Math.max(BLOCK_BYTES, (size - BLOCK_BYTES) / (BLOCKS - 1));
    for (let start = 0; start < size; start += step) {
      const block = await readAt(Math.floor(start));
      hash.update(block);
      this.#left -= block.length;
    }
    return hash.digest("base64");
  }
}
