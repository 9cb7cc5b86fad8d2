import { chmod, cp, mkdir, readdir, rm } from "node:fs/promises";
import path from "node:path";
import { PASSED_OVER_LIST } from "../../../shared/engine-plugins/index.ts";
import { firstNames } from "../../../shared/values/index.ts";
import {
  databaseOf,
  ensureWorkFolder,
  errorCode,
  errorMessage,
  findFilesInUse,
  getLogger,
  realPathOf,
  renameWithRetry,
  WORK_FOLDER,
} from "../../base/index.ts";
import { examine, mapFew } from "./disk.ts";
import { VersionFailure } from "./failure.ts";
import { findMoved } from "./moved-files.ts";
import { findFoldersMoved } from "./moved-folders.ts";
import type { MovedFolder } from "./standing-folders.ts";
import type { Comparison, VersionStore } from "./store.ts";
import { dateBack } from "./written-time.ts";

const RESTORE_FOLDER = "version-restore";
const log = getLogger("workspace-version");

/**
 * What becomes what it was when a version is brought back, or with `files` only these. What the user keeps private stays
 * so: the list of an earlier day would open what was added to it since. One that is gone closes what comes back with it.
 */
export const goingBack = (
  entries: Comparison["entries"],
  files: readonly string[] = [],
): Comparison["entries"] =>
  entries.filter(({ path: relative, kind }) =>
    files.length > 0
      ? files.some((file) => databaseOf(relative) === databaseOf(file))
      : kind === "added" || path.posix.basename(relative) !== PASSED_OVER_LIST,
  );

/**
 * Makes the workspace what the version is, or with `files` only these, then runs `conclude`. Whatever can be checked
 * is checked, and every new file is whole, before the first change. What is replaced is only moved aside, so that a
 * failure up to the end of `conclude` is taken back by moves alone, also on a full disk. Files that a program has open for
 * writing are left as they are, and named `inUse`. So are those that `isOthers`, since somebody has written to them: these
 * are named `changedSince`. What was there and is too large for the restore point gets a name beside its place.
 */
export async function restoreFiles<Result>(
  root: string,
  store: VersionStore,
  {
    id,
    restorePoint,
    files,
    isOthers,
  }: {
    readonly id: string;
    readonly restorePoint: string;
    readonly files: readonly string[];
    readonly isOthers: (file: string) => boolean;
  },
  conclude: (
    restored: Comparison & Record<"inUse" | "changedSince" | "keptBeside", string[]>,
  ) => Promise<Result>,
): Promise<Result> {
  const compared = await store.compare(id);
  const { stored } = compared;
  const wanted = goingBack(compared.entries, files);
  await refuseLinks(root, wanted);
  const isInUse = await findFilesInUse(root);
  const realRoot = realPathOf(root);
  const inUse = wanted.map((entry) => entry.path).filter((one) => isInUse(path.join(realRoot, one)));
  const free = wanted.filter((entry) => !inUse.includes(entry.path));
  // What is written from here on differs from the restore point, which is looked at below.
  const changedSince = free.map((entry) => entry.path).filter((one) => isOthers(path.join(root, one)));
  const entries = free.filter((entry) => !changedSince.includes(entry.path));
  if (wanted.length > 0 && entries.length === 0)
    throw changedSince.length > 0
      ? new VersionFailure("FILE_CHANGED_SINCE", { files: firstNames(changedSince) })
      : new VersionFailure("FILE_IN_USE", { files: firstNames(inUse) });
  const written = entries.filter(({ kind }) => kind !== "deleted").map((entry) => entry.path);
  const { leftOut } = await store.filesOf(restorePoint);
  const moved = files.length > 0 ? [] : await findFoldersToMove(store, root, { entries, stored });
  const folders = moved.filter(({ to }) => !isInUse(path.join(realRoot, to)));
  const placeThen = (file: string) => {
    const around = folders.find(({ to }) => file.startsWith(`${to}/`));
    return around ? around.from + file.slice(around.to.length) : file;
  };
  const large = new Set(leftOut.map(placeThen));
  const unkept = written.filter((file) => large.has(file));
  const replaced = entries.flatMap((entry) =>
    entry.kind === "added" || unkept.includes(entry.path) ? [] : entry.path,
  );

  await forgetUnfinishedRestore(root);
  const incoming = ensureWorkFolder(root, RESTORE_FOLDER, "incoming");
  const moves = new Moves(root, ensureWorkFolder(root, RESTORE_FOLDER, "replaced"));
  try {
    // What is about to be replaced must be readable from the restore point.
    const proof = ensureWorkFolder(root, RESTORE_FOLDER, "proof");
    await store.unpack(restorePoint, replaced, proof);
    await rm(proof, { recursive: true });
    await store.unpack(id, written, incoming);
    const times = await store.writtenTimes(id);
    await mapFew(written, async (relative) => {
      const mode = stored.get(relative)?.mode ?? (await fileModeOf(path.join(root, relative)));
      if (mode !== undefined) await chmod(path.join(incoming, relative), mode & 0o777);
      dateBack(path.join(root, relative), times.get(relative), path.join(incoming, relative));
    });
    // What another program has written since the restore point is in no version, and would be lost.
    const unsaved = new Set((await store.compare(restorePoint)).entries.map((entry) => entry.path));
    if (entries.some((entry) => unsaved.has(entry.path))) throw new VersionFailure("WORKSPACE_VERSION_BUSY");
    for (const { from, to } of folders) await moves.bringBack(to, from);
    const coming = new Set(written);
    const going = entries.flatMap(({ kind, path: file }) => (kind === "deleted" ? placeThen(file) : []));
    for (const file of going) if (!coming.has(file)) await moves.setAside(file);
    const keptBeside: string[] = [];
    for (const relative of unkept) keptBeside.push(await moves.keepBeside(relative));
    for (const relative of written) await moves.bringIn(relative, incoming);
    return await conclude({ ...compared, entries, inUse, changedSince, keptBeside });
  } catch (error) {
    await moves.takeBack(error);
    throw error;
  } finally {
    if (!moves.isStranded)
      await rm(path.dirname(incoming), { recursive: true }).catch((error) =>
        log.warn("remains of a restore not removed: %s", errorMessage(error)),
      );
  }
}

/** File by file, a project would lose what no version has of it, such as its history. */
async function findFoldersToMove(
  store: VersionStore,
  root: string,
  { entries, stored }: Pick<Comparison, "entries" | "stored">,
): Promise<readonly MovedFolder[]> {
  const places = entries.map((entry) => entry.path);
  const present = new Set(entries.flatMap((entry) => (entry.kind === "deleted" ? entry.path : [])));
  return findFoldersMoved(root, await findMoved(store, root, places, stored), { stored, present });
}

/** A restore that was killed, or could not be taken back, has left its folder: the files may be of two versions. */
export async function hasUnfinishedRestore(root: string): Promise<boolean> {
  return (await examine(path.join(root, WORK_FOLDER, RESTORE_FOLDER))) !== null;
}

/** What it had set aside is in its restore point. */
export const forgetUnfinishedRestore = (root: string): Promise<void> =>
  rm(ensureWorkFolder(root, RESTORE_FOLDER), { recursive: true });

/** Behind a link lies what is not the workspace's. */
export async function refuseLinks(root: string, entries: Comparison["entries"]): Promise<void> {
  const onTheWay = new Set<string>();
  for (const entry of entries)
    for (let step = entry.path; step !== "."; step = path.posix.dirname(step)) onTheWay.add(step);
  await mapFew([...onTheWay], async (step) => {
    if ((await examine(path.join(root, step)))?.isSymbolicLink())
      throw new VersionFailure("UNSAFE_VERSION_PATH", { path: step });
  });
}

async function fileModeOf(absolute: string): Promise<number | undefined> {
  const stats = await examine(absolute);
  return stats?.isFile() ? stats.mode : undefined;
}

/** The changes of one restore, each with the step that takes it back. */
class Moves {
  /** Not everything could be put back: what was set aside must stay. */
  isStranded = false;
  readonly #root: string;
  readonly #aside: string;
  readonly #undo: (() => Promise<unknown>)[] = [];

  constructor(root: string, aside: string) {
    this.#root = root;
    this.#aside = aside;
  }

  setAside(relative: string): Promise<void> {
    return this.#move(path.join(this.#root, relative), path.join(this.#aside, String(this.#undo.length)));
  }

  async bringBack(folder: string, place: string): Promise<void> {
    await this.#makeFolder(path.dirname(path.join(this.#root, place)));
    await this.#move(path.join(this.#root, folder), path.join(this.#root, place));
  }

  /** Answers its new name. */
  async keepBeside(relative: string): Promise<string> {
    const { dir, name, ext } = path.posix.parse(relative);
    let [count, beside] = [1, relative];
    while (await examine(path.join(this.#root, beside))) {
      count += 1;
      beside = path.posix.join(dir, `${name} (${count})${ext}`);
    }
    await this.#move(path.join(this.#root, relative), path.join(this.#root, beside));
    return beside;
  }

  async bringIn(relative: string, incoming: string): Promise<void> {
    const target = path.join(this.#root, relative);
    const there = await examine(target);
    if (there && !there.isFile() && !(there.isDirectory() && (await holdsOnlyFolders(target))))
      throw new VersionFailure("VERSION_PATH_OCCUPIED", { path: relative });
    if (there) await this.setAside(relative);
    else await this.#makeFolder(path.dirname(target));
    await this.#move(path.join(incoming, relative), target);
  }

  /** Goes on past a step that fails, to put back as much as can be. */
  async takeBack(failure: unknown): Promise<void> {
    const failures: unknown[] = [];
    for (const step of this.#undo.toReversed()) await step().catch((error) => failures.push(error));
    if (failures.length === 0) return;
    this.isStranded = true;
    log.error(
      "restore failed (%s), and so did its undoing: %s",
      errorMessage(failure),
      errorMessage(failures[0]),
    );
    throw new VersionFailure(
      "VERSION_RESTORE_ROLLBACK_FAILED",
      { rollbackCode: errorCode(failures[0]) },
      failure,
    );
  }

  async #makeFolder(folder: string): Promise<void> {
    const first = await mkdir(folder, { recursive: true });
    if (first) this.#undo.push(async () => (await holdsOnlyFolders(first)) && rm(first, { recursive: true }));
  }

  async #move(from: string, to: string): Promise<void> {
    await move(from, to);
    this.#undo.push(() => move(to, from));
  }
}

async function holdsOnlyFolders(folder: string): Promise<boolean> {
  return (await readdir(folder, { recursive: true, withFileTypes: true })).every((one) => one.isDirectory());
}

/** A folder of the workspace may be another disk, to which nothing can be renamed. */
async function move(from: string, to: string): Promise<void> {
  try {
    await renameWithRetry(from, to);
  } catch (error) {
    if (errorCode(error) !== "EXDEV") throw error;
    await cp(from, to, { recursive: true });
    await rm(from, { recursive: true });
  }
}
