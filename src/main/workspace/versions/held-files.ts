import type { Stats } from "node:fs";
import { link, mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { distinct, escapeRegExp, firstNames } from "../../../shared/values/index.ts";
import { ensureWorkFolder, isFolderOrInside, WORK_FOLDER } from "../../base/index.ts";
import { examine, mapFew } from "./disk.ts";
import { COPIES } from "./lost-files.ts";

/** Absolute paths, in which `*` and `?` stand for what a shell puts there. */
export interface FilesAtStake {
  /** By a command that removes them. */
  readonly removed: readonly string[];
  /** By one that moves them, or others to their places. */
  readonly moved: readonly string[];
}

interface Limits {
  /** Takes a file's path as seen from the workspace, or from the root where it lies elsewhere. */
  isUnkept(name: string): boolean;
  /** What is younger, the assistant has made. */
  readonly turnStartedAt: number;
}

/** Each costs a command some time. */
const MOST_FILES = 1000;
const MOST_PATTERNS = 200;

const HELD = "removed-";
/** The model is told of a month. */
const HELD_FOR_MS = 31 * 24 * 60 * 60 * 1000;
/** Whoever builds a program removes the files of the last build each time. */
const MOST_HELD_BYTES = 2 ** 30;
/** The command may still run, or the answer that speaks of the files was given just now. */
const HELD_AT_LEAST_MS = 60 * 60 * 1000;

/**
 * Gives files a second name while a command runs that may cost them: that keeps their content without copying it. The
 * answer ends this. It tells the model of the files that are gone, and takes the second name from the others.
 */
export async function holdFiles(
  root: string,
  { removed, moved }: FilesAtStake,
  { isUnkept, turnStartedAt }: Limits,
): Promise<() => Promise<string>> {
  const nameOf = (file: string) => (isFolderOrInside(root, file) ? path.relative(root, file) : file);
  const toRemove = await filesLike(removed);
  const named = distinct([...toRemove, ...(await filesLike(moved))]);
  const unkept = named.filter((file) => isUnkept(nameOf(file).replaceAll(path.sep, "/")));
  const files = await olderThan(turnStartedAt, unkept.slice(0, MOST_FILES));
  if (files.length === 0) return async () => "";

  const folder = await mkdtemp(path.join(ensureWorkFolder(root, COPIES), HELD));
  const copyOf = (file: string) => path.join(folder, nameOf(file));
  const folders = distinct(files.map((file) => path.dirname(copyOf(file))));
  await mapFew(folders, (one) => mkdir(one, { recursive: true }));
  // Some disks have no second names, and none reaches from one disk to another: there nothing is held.
  await mapFew(files, (file) => link(file, copyOf(file)).catch(() => undefined));

  async function isGone(file: string, made: readonly string[]): Promise<boolean> {
    const copy = await examine(copyOf(file));
    if (copy?.nlink !== 1 || made.includes(stampOf(copy))) return false;
    // Whoever changes a file may write a new one and then move it to the old one's place.
    const successor = toRemove.includes(file) ? null : await examine(file);
    return successor === null || successor.birthtimeMs < turnStartedAt;
  }

  return async () => {
    // The clock for files may be behind the system's own.
    const startedAt = (await examine(folder))?.birthtimeMs ?? 0;
    const present = await mapFew(await filesLike(moved), examine);
    const made = present.flatMap((stats) => (stats && stats.birthtimeMs >= startedAt ? stampOf(stats) : []));
    const areGone = await mapFew(files, (file) => isGone(file, made));
    const gone = files.filter((_, index) => areGone[index]);
    const unneeded = gone.length > 0 ? files.filter((_, index) => !areGone[index]).map(copyOf) : [folder];
    await mapFew(unneeded, (one) => rm(one, { recursive: true, force: true }));
    return gone.length > 0 ? describe(gone.map(nameOf), path.relative(root, folder)) : "";
  };
}

const describe = (files: readonly string[], folder: string) =>
  "[Tovix: this command has removed or replaced files that no saved version holds: " +
  `${firstNames(files.map((file) => JSON.stringify(file)))}. They stay in ${folder}/ for up to a month. What can be made ` +
  "again or was to go needs nothing more. If the user's own work is among them, put it back, or say in your answer where " +
  "it is. Only where they want the space or the secret gone at once, delete it there too.]";

/** Nobody else tidies up there, not even after the end of the application in the middle of a command. */
export async function forgetHeldFiles(root: string): Promise<void> {
  const work = path.join(root, WORK_FOLDER);
  const folder = path.join(work, COPIES);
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

/** A file that is moved to another disk is copied, and keeps these. */
const stampOf = ({ size, mtimeMs }: Stats) => `${size}:${mtimeMs}`;

/** A path without wildcards stands for itself. */
async function filesLike(patterns: readonly string[]): Promise<string[]> {
  const found = await mapFew(patterns.slice(0, MOST_PATTERNS), async (pattern) => {
    const { root } = path.parse(pattern);
    const names = pattern.slice(root.length).split(path.sep);
    let places = [root];
    for (const [index, name] of names.entries()) {
      const isLast = index === names.length - 1;
      const next = /[*?]/.test(name)
        ? await mapFew(places, (folder) => entriesLike(name, folder, isLast))
        : places.map((folder) => path.join(folder, name));
      places = next.flat().slice(0, MOST_FILES);
    }
    return places;
  });
  return distinct(found.flat());
}

async function entriesLike(name: string, folder: string, isFile: boolean): Promise<string[]> {
  const form = new RegExp(`^${escapeRegExp(name).replaceAll("\\*", ".*").replaceAll("\\?", ".")}$`);
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const fitting = entries.filter((entry) => entry.isFile() === isFile && form.test(entry.name));
  return fitting.map((entry) => path.join(folder, entry.name));
}
