import { open, readdir } from "node:fs/promises";
import path from "node:path";
import { compareCodeUnits } from "../../../shared/values/index.ts";
import { isRefilled } from "../../base/index.ts";
import { examine, fileIdOf, mapFew, unlessClosed, unlessMissing } from "./disk.ts";
import { VersionFailure } from "./failure.ts";
import { type Budget, isIgnoredName, MAX_FILE_BYTES, ownDataIn } from "./policy.ts";

const READABLE_BY_ALL = 0o444;

export interface ProtectedFile {
  readonly relative: string;
  readonly absolute: string;
  readonly size: number;
  readonly mode: number;
  /** When its content or its mode last changed. */
  readonly changedAt: number;
  /** When its content was last written, as the user sees it. */
  readonly writtenAt: number;
  /** Only another user may read it, such as that of a database in a container. */
  readonly isClosed: boolean;
}

/**
 * The first `most` files that versions protect, in or below a folder. Links, special files and folders that only another
 * user may open are passed over.
 */
export const listProtectedPaths = (root: string, most: number, below = ""): Promise<string[]> =>
  listFiles(root, most, { below, isWanted: (name) => !isIgnoredName(name) });

/** Those of the files whose names are wanted, outside of the folders that versions leave out. */
export async function listFiles(
  root: string,
  most: number,
  { below = "", isWanted }: { readonly below?: string; isWanted(name: string): boolean },
): Promise<string[]> {
  const found: string[] = [];
  const isOwnData = ownDataIn(root);
  async function walk(prefix: string): Promise<void> {
    const listed = readdir(path.join(root, prefix), { withFileTypes: true });
    const entries = (await unlessMissing(unlessClosed(listed))) ?? [];
    if (prefix && isRefilled(entries.map(({ name }) => name))) return;
    for (const entry of entries.sort((left, right) => compareCodeUnits(left.name, right.name))) {
      if (found.length >= most) return;
      if (isOwnData(prefix + entry.name)) continue;
      if (entry.isFile() && isWanted(entry.name)) found.push(prefix + entry.name);
      else if (entry.isDirectory() && !isIgnoredName(entry.name)) await walk(`${prefix}${entry.name}/`);
    }
  }
  await walk(below);
  return found;
}

const canOpen = async (absolute: string): Promise<boolean> => {
  const handle = await unlessMissing(unlessClosed(open(absolute)));
  await handle?.close();
  return handle !== null;
};

/** Those of the paths that are plain files. */
export async function examineFiles(root: string, paths: readonly string[]): Promise<ProtectedFile[]> {
  const files = await mapFew(paths, async (relative) => {
    const absolute = path.join(root, relative);
    const stats = await examine(absolute);
    if (!stats?.isFile()) return [];
    const mode = stats.mode & 0o777;
    const isClosed = (mode & READABLE_BY_ALL) !== READABLE_BY_ALL && !(await canOpen(absolute));
    const { size, mtimeMs: writtenAt, ctimeMs: changedAt } = stats;
    return { relative, absolute, size, mode, changedAt, writtenAt, isClosed };
  });
  return files.flat();
}

/** Those of the paths that lie behind no link: there begins what is not the workspace's. */
export async function pathsInside(root: string, paths: readonly string[]): Promise<string[]> {
  const folders = new Map<string, boolean>([[".", true]]);
  for (const one of paths)
    for (let step = path.posix.dirname(one); !folders.has(step); step = path.posix.dirname(step))
      folders.set(step, true);
  await mapFew([...folders.keys()], async (folder) => {
    if ((await examine(`${root}/${folder}`))?.isSymbolicLink()) folders.set(folder, false);
  });
  const isInside = (folder: string): boolean =>
    folder === "." || (folders.get(folder) === true && isInside(path.posix.dirname(folder)));
  return paths.filter((one) => isInside(path.posix.dirname(one)));
}

/**
 * Without new names of files to which an earlier name leads too, as where the folder's disk ignores case, or where a link
 * was left in the old place. Whoever took such a name for a new file, and removed it, would remove the only one.
 */
export async function withoutSecondNames(
  root: string,
  touched: readonly string[],
  stored: ReadonlyMap<string, unknown>,
): Promise<readonly string[]> {
  const added = touched.filter((one) => !stored.has(one));
  if (added.length === 0) return touched;
  const idOf = (one: string) => fileIdOf(`${root}/${one}`);
  const ids = await mapFew(added, idOf);
  const idsInCapitals = await mapFew(added, (one) => idOf(one.toUpperCase()));
  const earlier = touched.filter((one) => stored.has(one));
  if (ids.some((id, index) => id && id === idsInCapitals[index])) {
    const spellings = new Set(added.map((one) => one.toLowerCase()));
    for (const one of stored.keys()) if (spellings.has(one.toLowerCase())) earlier.push(one);
  }
  const known = new Set(await mapFew(earlier, idOf));
  const second = new Set(added.filter((_, index) => ids[index] && known.has(ids[index])));
  return touched.filter((one) => !second.has(one));
}

/** What one version takes in. */
export interface Selection {
  readonly files: readonly ProtectedFile[];
  /** Too large for a version, or closed to it. */
  readonly leftOut: readonly string[];
  /** Those of them that can be read. A version from before they grew may hold them. */
  readonly tooLarge: readonly ProtectedFile[];
  /** Why no version can hold these files, which are then not all there are. */
  readonly overLimit: VersionFailure | null;
}

/** A file that is closed or over the limit is left out; of a workspace over the limit, the largest files. */
export function selectFitting(
  found: readonly ProtectedFile[],
  { maxFiles, maxTotalBytes }: Budget,
): Selection {
  const leftOut = new Set(found.flatMap(({ relative, isClosed }) => (isClosed ? [relative] : [])));
  let total = totalBytesOf(found);
  for (const { relative, size } of found.toSorted((left, right) => right.size - left.size)) {
    if (size <= MAX_FILE_BYTES && total <= maxTotalBytes) break;
    leftOut.add(relative);
    total -= size;
  }
  const files = leftOut.size > 0 ? found.filter(({ relative }) => !leftOut.has(relative)) : found;
  const overLimit =
    found.length > maxFiles ? new VersionFailure("VERSION_SNAPSHOT_LIMIT_REACHED", { maxFiles }) : null;
  const tooLarge = found.filter(({ relative, isClosed }) => !isClosed && leftOut.has(relative));
  return { files, leftOut: [...leftOut].sort(compareCodeUnits), tooLarge, overLimit };
}

export const collectSafeFiles = async (root: string, budget: Budget): Promise<Selection> =>
  selectFitting(await examineFiles(root, await listProtectedPaths(root, budget.maxFiles + 1)), budget);

export const totalBytesOf = (files: readonly { readonly size: number }[]): number =>
  files.reduce((sum, { size }) => sum + size, 0);
