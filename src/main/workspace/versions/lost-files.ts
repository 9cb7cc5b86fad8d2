import { readdir } from "node:fs/promises";
import path from "node:path";
import { ensureWorkFolder, WORK_FOLDER } from "../../base/index.ts";
import { examine, mapFew, unlessMissing } from "./disk.ts";
import type { StoredFile, VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

/** A version's files, as each command is held against them. */
export interface VersionListing {
  readonly id: string;
  readonly stored: ReadonlyMap<string, StoredFile>;
  /** The names in each folder that holds files of the version. */
  readonly folders: ReadonlyMap<string, readonly string[]>;
}

/** What one turn was told, or need not be told again. */
export interface LossWatch {
  readonly gone: Set<string>;
  readonly told: Set<string>;
}

/** File systems keep times less exactly than clocks. */
const TOLERANCE_MS = 1000;
const NAMED_FILES = 20;
/** Copies of lost files go there, below the work folder. */
const COPIES = "lost-files";

export async function listVersion(store: VersionStore, id: string): Promise<VersionListing> {
  const { stored } = await store.filesOf(id);
  const folders = new Map<string, string[]>();
  for (const file of stored.keys()) {
    const folder = path.posix.dirname(file);
    const names = folders.get(folder);
    if (names) names.push(path.posix.basename(file));
    else folders.set(folder, [path.posix.basename(file)]);
  }
  return { id, stored, folders };
}

/** Reads only folders that have changed since then: a name that goes changes its folder. */
export async function goneSince(root: string, since: number, { folders }: VersionListing): Promise<string[]> {
  const gone = await mapFew([...folders], async ([folder, names]) => {
    const place = path.join(root, folder);
    const stats = await examine(place);
    if (stats && stats.mtimeMs < since - TOLERANCE_MS) return [];
    const present = new Set(await unlessMissing(readdir(place)));
    return names.filter((name) => !present.has(name)).map((name) => path.posix.join(folder, name));
  });
  return gone.flat();
}

/** Git changes these when it brings another state of the files: what goes then is in the user's own repository. */
const SWITCHED = ["HEAD", "ORIG_HEAD", "refs/stash"];

export async function hasSwitched(root: string, since: number): Promise<boolean> {
  const marks = await mapFew(SWITCHED, (name) => examine(path.join(root, ".git", name)));
  return marks.some((stats) => stats !== null && stats.mtimeMs >= since);
}

/**
 * The files of the version whose content is nowhere in the workspace any more, because they were removed or another of
 * its files was moved into their place. A file that was written to is none of these.
 */
export async function findLost(
  store: VersionStore,
  root: string,
  { id, stored }: VersionListing,
): Promise<string[]> {
  const touched = await store.touchedSince(id);
  const sizes = new Set(touched.map((file) => stored.get(file)?.size));
  const present = await examineFiles(root, touched);
  const digests = new Map(
    await mapFew(present, async (file) => {
      const digest = sizes.has(file.size) ? await store.digestOfFile(file) : null;
      return [file.relative, digest] as const;
    }),
  );
  const isTouched = new Set(touched);
  const standing = new Set(digests.values());
  for (const [file, { digest }] of stored) if (!isTouched.has(file)) standing.add(digest);
  const known = touched.filter((file) => stored.get(file)?.size);
  const moved = new Set(known.filter((file) => !digests.has(file)).map((file) => stored.get(file)?.digest));
  return known.filter((file) => {
    const digest = stored.get(file)?.digest ?? "";
    return !standing.has(digest) && (!digests.has(file) || moved.has(digests.get(file) ?? ""));
  });
}

const quoted = (word: string) => `'${word.replaceAll("'", `'\\''`)}'`;

/** For the model, with a command that brings copies of the lost files. */
export function describeLoss(
  store: VersionStore,
  root: string,
  id: string,
  files: readonly string[],
): string {
  const named = files.slice(0, NAMED_FILES);
  const more = files.length > named.length ? ` and ${files.length - named.length} more` : "";
  ensureWorkFolder(root, COPIES);
  const archive = store.archiveCommand(id, named.map(quoted).join(" "));
  const copies = `${WORK_FOLDER}/${COPIES}`;
  return (
    `[Tovix: the content of these files of the user is nowhere in the workspace any more: ` +
    `${named.map((file) => JSON.stringify(file)).join(", ")}${more}. They were deleted or moved elsewhere, or another ` +
    `file was moved to their name. If that was not meant, get copies into ${copies}/ with \`${archive} | tar -x -C ${copies}\`, and put ` +
    "them back under names that are free. Otherwise say in your answer that they are gone.]"
  );
}
