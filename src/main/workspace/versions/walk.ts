import { readdir } from "node:fs/promises";
import path from "node:path";
import { compareCodeUnits } from "../../../shared/values/index.ts";
import { examine, mapFew, unlessMissing } from "./disk.ts";
import { VersionFailure } from "./failure.ts";
import { type Budget, isIgnoredName, MAX_FILE_BYTES, ownDataIn } from "./policy.ts";

export interface ProtectedFile {
  readonly relative: string;
  readonly absolute: string;
  readonly size: number;
  readonly mode: number;
  /** When its content or its mode last changed. No program can set this time back. */
  readonly changedAt: number;
}

/** The first `most` files that versions protect, in or below a folder. Links and special files are passed over. */
export async function listProtectedPaths(root: string, most: number, below = ""): Promise<string[]> {
  const found: string[] = [];
  const isOwnData = ownDataIn(root);
  async function walk(prefix: string): Promise<void> {
    const entries = (await unlessMissing(readdir(path.join(root, prefix), { withFileTypes: true }))) ?? [];
    for (const entry of entries.sort((left, right) => compareCodeUnits(left.name, right.name))) {
      if (found.length >= most) return;
      if (isIgnoredName(entry.name) || isOwnData(prefix + entry.name)) continue;
      if (entry.isDirectory()) await walk(`${prefix}${entry.name}/`);
      else if (entry.isFile()) found.push(prefix + entry.name);
    }
  }
  await walk(below);
  return found;
}

/** Those of the paths that are plain files. */
export async function examineFiles(root: string, paths: readonly string[]): Promise<ProtectedFile[]> {
  const files = await mapFew(paths, async (relative) => {
    const absolute = `${root}/${relative}`;
    const stats = await examine(absolute);
    if (!stats?.isFile()) return [];
    return { relative, absolute, size: stats.size, mode: stats.mode & 0o777, changedAt: stats.ctimeMs };
  });
  return files.flat();
}

/** `overLimit` says why no version can hold these files, which are then not all there are. */
export async function collectSafeFiles(root: string, { maxFiles, maxTotalBytes }: Budget) {
  const files = await examineFiles(root, await listProtectedPaths(root, maxFiles + 1));
  const tooLarge = files.find(({ size }) => size > MAX_FILE_BYTES);
  let overLimit: VersionFailure | null = null;
  if (tooLarge) overLimit = limitReached({ cause: "VERSION_FILE_TOO_LARGE", path: tooLarge.relative });
  else if (files.length > maxFiles || totalBytesOf(files) > maxTotalBytes)
    overLimit = limitReached({ maxFiles, maxMegabytes: maxTotalBytes / 2 ** 20 });
  return { files, overLimit };
}

const limitReached = (params: VersionFailure["params"]) =>
  new VersionFailure("VERSION_SNAPSHOT_LIMIT_REACHED", params);

export const totalBytesOf = (files: readonly { readonly size: number }[]): number =>
  files.reduce((sum, { size }) => sum + size, 0);
