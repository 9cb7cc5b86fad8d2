import { constants, type Stats } from "node:fs";
import { copyFile, link, mkdir, mkdtemp, readdir, rename, rm, utimes } from "node:fs/promises";
import path from "node:path";
import { distinct, firstNames, pathsLike } from "../../../shared/values/index.ts";
import { ensureWorkFolder, isFolderOrInside, renameWithRetry, WORK_FOLDER } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { contentOf, examine, freeBytesAt, mapFew } from "./disk.ts";
import { beginsWith } from "./ignored-files.ts";
import { COPIES, isEmptied } from "./lost-files.ts";
import { isIgnoredName, MAX_FILE_BYTES } from "./policy.ts";
import { listProtectedPaths } from "./walk.ts";

interface FilesAtStake {
  /** Of the workspace. Any program may remove them. */
  readonly uncopied: readonly string[];
  /**
   * What the command moves or removes, where to, and the folders outside of the workspace that are open to it. `*` and `?`
   * stand for what a shell puts there.
   */
  readonly places: readonly string[];
  /** What is younger, the assistant has made. */
  readonly turnStartedAt: number;
  /** Whether a command of another conversation has left a place as it is. */
  readonly isLeftByOthers?: ((location: string) => boolean) | undefined;
  /** Gets what the command has changed outside of the workspace, or taken away from there, as it ends. */
  readonly noteOutside?: ((changed: readonly ChangedOutside[]) => Promise<void>) | undefined;
  /** Those of the files outside of the workspace of which their own git has lost nothing. */
  readonly findKept?: (held: readonly HeldFile[]) => Promise<ReadonlySet<string>>;
}

export interface HeldFile {
  readonly file: string;
  /** Where it stands as it was. */
  readonly copy: string;
}

export interface ChangedOutside {
  readonly file: string;
  /** What it held, unless it has only moved. Undefined also where nothing could be copied of it in time. */
  readonly before: Buffer | undefined;
  /** Where it stands now. */
  readonly movedTo?: string;
}

interface PlacedFile {
  readonly file: string;
  readonly stats: Stats;
}

interface AtEnd {
  readonly made: readonly Stats[];
  /** Where each command that runs holds its files, this one too. */
  readonly holding: readonly string[];
}

interface Surroundings {
  readonly present: readonly PlacedFile[];
  /** Those of them that are younger than the command. */
  readonly made: readonly PlacedFile[];
  /** Whether these are all that there are. */
  readonly isWhole: boolean;
}

/** Each costs a command some time. */
const MOST_FILES = 1000;
const MOST_PATTERNS = 200;
/** Only where a file is gone, which may have moved to any of these. */
const MOST_LOOKED_AT = 20_000;

const HELD = "removed-";
/** The model is told of a month. */
const HELD_FOR_MS = 31 * 24 * 60 * 60 * 1000;
/** Whoever builds a program removes the files of the last build each time. */
const MOST_HELD_BYTES = 2 ** 30;
/** What commands may cost is there while they run. They can only read it, and lead us nowhere by links of theirs. */
const HOLDING = "version-held";
/** Copies of files outside, for the case that a command writes into them. The next command may need the same ones. */
const OUTSIDE = "outside";
/** Their second names for one command: what another one does to the files must not cost it their copies. */
const AS_BEFORE = "as-before";
/** A command waits so long for them. */
const COPYING_MS = 1500;
/** The command may still run, or the answer that speaks of the files was given just now. */
const HELD_AT_LEAST_MS = 60 * 60 * 1000;

/**
 * Gives files a second name while a command runs that may cost them: that keeps their content without copying it. The
 * answer ends this. It tells the model of the files that are gone, and takes the second name from the others.
 */
export async function holdFiles(
  root: string,
  {
    uncopied,
    places,
    turnStartedAt,
    isLeftByOthers = () => false,
    noteOutside,
    findKept = async () => new Set(),
  }: FilesAtStake,
): Promise<() => Promise<string>> {
  const nameOf = (file: string) => (isFolderOrInside(root, file) ? path.relative(root, file) : file);
  // Of the workspace's own there are versions or copies.
  const elsewhere = (await filesAt(places, root, MOST_FILES)).filter(
    (file) => !isFolderOrInside(root, file) && !file.split(path.sep).some(isIgnoredName),
  );
  const files = await olderThan(turnStartedAt, [...uncopied, ...elsewhere].slice(0, MOST_FILES));
  if (files.length === 0) return async () => "";

  const folder = await mkdtemp(path.join(ensureWorkFolder(root, HOLDING), HELD));
  const copyOf = (file: string) => path.join(folder, nameOf(file));
  const folders = distinct(files.map((file) => path.dirname(copyOf(file))));
  await mapFew(folders, (one) => mkdir(one, { recursive: true }));
  // Some disks have no second names, and none reaches from one disk to another: there nothing is held.
  await mapFew(files, (file) => link(file, copyOf(file)).catch(() => undefined));
  const wholeOf = (file: string) => path.join(folder, AS_BEFORE, file);
  const isOutside = (file: string) => !isFolderOrInside(root, file);
  const outside = files.filter(isOutside);
  if (outside.length > 0) await copyInTime(root, outside, wholeOf);
  const found = await mapFew(outside, examine);

  async function isSpoilt(file: string, made: readonly Stats[]): Promise<boolean> {
    const [now, held, whole] = await mapFew([file, copyOf(file), wholeOf(file)], examine);
    if (!whole || (now && (isSameAge(now, whole) || (held && held.ino !== now.ino)))) return false;
    return now ? !(await beginsWith(file, wholeOf(file))) : !held && !isAmong(made, whole);
  }

  /** Where a second name has changed with its file, or there could be none, the whole copy takes its place. */
  async function takeWhole(file: string): Promise<void> {
    const [held, whole] = await mapFew([copyOf(file), wholeOf(file)], examine);
    if (whole && !(held && isSameAge(held, whole))) await rename(wholeOf(file), copyOf(file));
  }

  async function isGone(file: string, { made, holding }: AtEnd): Promise<boolean> {
    // First these: a command that ends meanwhile lets go of its own.
    const copies = await mapFew(holding, (one) => examine(path.join(one, nameOf(file))));
    const copy = await examine(copyOf(file));
    if (!copy || isAmong(made, copy)) return false;
    if (copy.nlink > copies.filter((one) => one?.ino === copy.ino).length) return false;
    const successor = await examine(file);
    // Of what stands outside no version tells how it was.
    if (successor && isOutside(file)) return !(await beginsWith(file, copyOf(file)));
    // Whoever changes a file may write a new one and then move it to the old one's place.
    const isChanged = successor !== null && successor.birthtimeMs >= turnStartedAt;
    return !isChanged || isEmptied(copy, successor);
  }

  /** The command that has left it so holds it too, and hears of it. */
  async function isForOthers(file: string, { holding }: AtEnd): Promise<boolean> {
    if (!isLeftByOthers(file)) return false;
    const copies = await mapFew(holding, (one) => examine(path.join(one, nameOf(file))));
    return copies.filter(Boolean).length > 1;
  }

  async function findChangedOutside(around: Surroundings): Promise<ChangedOutside[]> {
    const standing = await mapFew(outside, examine);
    const gone = outside.flatMap((file, index) => {
      const stats = standing[index] ? null : found[index];
      return stats ? { file, stats } : [];
    });
    const places = findMoved(gone, around);
    const changed = await mapFew([...outside.entries()], async ([index, file]) => {
      const [then, now, place] = [found[index], standing[index], places.get(file)];
      if (!then || (now && isSameAge(now, then))) return [];
      if (place && isSameAge(place.stats, then)) return { file, before: undefined, movedTo: place.file };
      // Among so many files nobody has found its new place.
      if (!now && !place && !around.isWhole && ((await examine(copyOf(file)))?.nlink ?? 1) > 1) return [];
      const before = (await contentOf(wholeOf(file))) ?? undefined;
      return { file, before, ...(place && { movedTo: place.file }) };
    });
    return changed.flat();
  }

  /** What stands now wherever the command may have put something. */
  async function lookAround(startedAt: number): Promise<Surroundings> {
    const hasLost = (await mapFew(outside, examine)).includes(null);
    const most = hasLost ? MOST_LOOKED_AT : MOST_FILES;
    const own = hasLost ? await listProtectedPaths(root, most) : [];
    const elsewhere = await filesAt(places, root, most);
    const files = distinct([...elsewhere, ...own.map((file) => path.join(root, file))]);
    const stats = await mapFew(files, examine);
    const present = files.flatMap((file, index) => {
      const one = stats[index];
      return one ? { file, stats: one } : [];
    });
    const made = present.filter((one) => one.stats.birthtimeMs >= startedAt);
    return { present, made, isWhole: Math.max(elsewhere.length, own.length) < most };
  }

  return async () => {
    // The clock for files may be behind the system's own.
    const startedAt = (await examine(folder))?.birthtimeMs ?? 0;
    const around = await lookAround(startedAt);
    const made = around.made.map(({ stats }) => stats);
    if (noteOutside && outside.length > 0) await noteOutside(await findChangedOutside(around));
    const names = (await readdir(path.dirname(folder))).filter((name) => name.startsWith(HELD));
    const holding = names.map((name) => path.join(path.dirname(folder), name));
    const atEnd = { made, holding };
    const areGone = await mapFew(
      files,
      async (file) =>
        ((await isGone(file, atEnd)) || (await isSpoilt(file, made))) && !(await isForOthers(file, atEnd)),
    );
    const replaced = files.filter((_, index) => areGone[index]);
    await mapFew(replaced, takeWhole);
    const kept = await findKept(replaced.filter(isOutside).map((file) => ({ file, copy: copyOf(file) })));
    const gone = replaced.filter((file) => !kept.has(file));
    const others = files.filter((file) => !gone.includes(file)).map(copyOf);
    const unneeded = gone.length > 0 ? [...others, path.join(folder, AS_BEFORE)] : [folder];
    await mapFew(unneeded, (one) => rm(one, { recursive: true, force: true }));
    return gone.length > 0
      ? describe(gone.map(nameOf), path.relative(root, await handOver(root, folder)))
      : "";
  };
}

const describe = (files: readonly string[], folder: string) =>
  "[Tovix: this command has removed or replaced files that no saved version holds: " +
  `${firstNames(files.map((file) => JSON.stringify(file)))}. They stay in ${folder}/ for up to a month. What can be made ` +
  "again or was to go needs nothing more. If work of the user's own is missing now, put back just that, and keep what is newer in " +
  "these files, or say in your answer where it is. Only where they want the space or the secret gone at once, delete it there too.]";

/** Those that were copied for an earlier command and have not changed since are there. */
async function copyInTime(
  root: string,
  files: readonly string[],
  wholeOf: (file: string) => string,
): Promise<void> {
  const placeOf = (file: string) => path.join(root, WORK_FOLDER, HOLDING, OUTSIDE, file);
  const give = async (file: string) => {
    await mkdir(path.dirname(wholeOf(file)), { recursive: true });
    // Where a disk has no second names, the next command copies anew.
    await link(placeOf(file), wholeOf(file)).catch(() => rename(placeOf(file), wholeOf(file)));
  };
  const end = Date.now() + COPYING_MS;
  // The command may need the rest.
  let room = (await freeBytesAt(root)) / 4;
  await mapFew(files, async (file) => {
    const [stats, copy] = await mapFew([file, placeOf(file)], examine);
    if (copy && stats && isSameAge(copy, stats)) return give(file);
    // An outdated one would pass for what the command has found.
    if (copy) await rm(placeOf(file), { force: true });
    if (!stats?.isFile() || stats.size > Math.min(MAX_FILE_BYTES, room) || Date.now() > end) return;
    room -= stats.size;
    try {
      await mkdir(path.dirname(placeOf(file)), { recursive: true, mode: 0o700 });
      await copyFile(file, placeOf(file), constants.COPYFILE_FICLONE);
      await utimes(placeOf(file), stats.atime, stats.mtime);
      await give(file);
    } catch {
      // The command runs all the same, as where only another user may read it.
      await rm(placeOf(file), { force: true });
    }
  });
}

/** Times that are set are less exact. */
const isSameAge = (one: Stats, other: Stats) =>
  one.size === other.size && Math.abs(one.mtimeMs - other.mtimeMs) < 2;

/** Puts what was held where the model can tidy it up. */
async function handOver(root: string, folder: string): Promise<string> {
  const place = path.join(ensureWorkFolder(root, COPIES), path.basename(folder));
  await renameWithRetry(folder, place);
  return place;
}

/** Nobody else tidies up there, not even after the end of the application in the middle of a command. */
export async function forgetHeldFiles(root: string, isCommandRunning: boolean): Promise<void> {
  const work = path.join(root, WORK_FOLDER);
  const folder = path.join(work, COPIES);
  // Also without anything to hold: only a folder that is there can be closed to commands.
  const holding = ensureWorkFolder(root, HOLDING);
  for (const name of isCommandRunning ? [] : await readdir(holding))
    if (name.startsWith(HELD)) await handOver(root, path.join(holding, name));
    else await rm(path.join(holding, name), { recursive: true, force: true });
  // A workspace is a stranger's folder, and a link would lead us out of it.
  if (!(await mapFew([work, folder], examine)).every((stats) => stats?.isDirectory())) return;
  const entries = await readdir(folder, { withFileTypes: true });
  const held = await mapFew(
    entries.filter((entry) => entry.isDirectory() && entry.name.startsWith(HELD)),
    async ({ name }) => {
      const place = path.join(folder, name);
      const inside = await readdir(place, { recursive: true, withFileTypes: true });
      const files = await mapFew(inside, (one) => examine(path.join(one.parentPath, one.name)));
      const bytes = files.reduce((sum, stats) => sum + (stats?.size ?? 0), 0);
      return { place, bytes, heldAt: (await examine(place))?.mtimeMs ?? 0 };
    },
  );
  let total = 0;
  for (const { place, bytes, heldAt } of held.sort((a, b) => b.heldAt - a.heldAt)) {
    total += bytes;
    const most = total > MOST_HELD_BYTES ? HELD_AT_LEAST_MS : HELD_FOR_MS;
    if (Date.now() - heldAt > most) await rm(place, { recursive: true, force: true });
  }
}

async function olderThan(time: number, files: readonly string[]): Promise<string[]> {
  const found = await mapFew(files, examine);
  return files.filter((_, index) => {
    const stats = found[index];
    return stats?.isFile() && stats.size > 0 && stats.birthtimeMs < time;
  });
}

/** A file that is moved to another disk is copied, and keeps its age. */
const isAmong = (files: readonly Stats[], file: Stats) => files.some((one) => isSameAge(one, file));

/** Where files that are gone stand now, by their old places. What was put among our own work has gone for the user. */
function findMoved(
  gone: readonly PlacedFile[],
  { present, made }: Surroundings,
): ReadonlyMap<string, PlacedFile> {
  const idOf = ({ stats }: PlacedFile) => `${stats.dev}:${stats.ino}:${stats.birthtimeMs}`;
  const isOpen = ({ file }: PlacedFile) => !file.split(path.sep).includes(WORK_FOLDER);
  const byId = new Map(present.filter(isOpen).map((one) => [idOf(one), one]));
  const moved = new Map<string, PlacedFile>();
  const copied: PlacedFile[] = [];
  for (const one of gone) {
    const place = byId.get(idOf(one));
    if (place) moved.set(one.file, place);
    else copied.push(one);
  }
  // To another disk a file is copied. Of two that are alike, the one with another name may have been thrown out.
  const free = new Set(made.filter(isOpen));
  for (const mayDiffer of [false, true])
    for (const { file, stats } of copied) {
      const isIt = (one: PlacedFile) =>
        isSameAge(one.stats, stats) && (mayDiffer || path.basename(one.file) === path.basename(file));
      const place = moved.has(file) ? undefined : made.find((one) => free.has(one) && isIt(one));
      if (!place) continue;
      moved.set(file, place);
      free.delete(place);
    }
  return moved;
}

/** Folders outside of the workspace count with the files in them, the outermost first. */
async function filesAt(patterns: readonly string[], root: string, most: number): Promise<string[]> {
  const namesIn = (folder: string) => readdir(folder).catch((): string[] => []);
  const found = await mapFew(patterns.slice(0, MOST_PATTERNS), (pattern) =>
    pathsLike(pattern, most, { separator: path.sep, namesIn }),
  );
  const places = distinct(found.flat());
  const files: string[] = [];
  for (const place of places) {
    if (files.length >= most) break;
    // Whoever opens a database past SQLite frees it for others when he closes it, though we still use it.
    if (place === root || place === userDataPath()) continue;
    const entries = await readdir(place, { withFileTypes: true }).catch(() => null);
    if (!entries) files.push(place);
    for (const entry of entries ?? []) {
      const inside = path.join(place, entry.name);
      if (entry.isFile()) files.push(inside);
      else if (entry.isDirectory() && places.length < most) places.push(inside);
    }
  }
  return distinct(files).slice(0, most);
}
