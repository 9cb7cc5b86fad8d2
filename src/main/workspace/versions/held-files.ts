import type { Stats } from "node:fs";
import { link, mkdir, mkdtemp, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { distinct, escapeRegExp, firstNames } from "../../../shared/values/index.ts";
import { ensureWorkFolder, isFolderOrInside } from "../../base/index.ts";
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

  const folder = await mkdtemp(path.join(ensureWorkFolder(root, COPIES), "saved-"));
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
  "[Tovix: this command has removed or replaced files of the user that no saved version holds: " +
  `${firstNames(files.map((file) => JSON.stringify(file)))}. They are kept in ${folder}/. If the user wanted them gone, ` +
  "delete them there too. Otherwise put back what is still needed, or say in your answer what was removed and where it " +
  "is kept.]";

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
