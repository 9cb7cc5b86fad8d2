/*
 * Lists the files that an index may take in, within limits on files, depth and directory entries.
 * Folders wait in a queue that grows while it is worked through, which gives the order by depth.
 * Whatever a limit cuts off sets truncated, so a caller can tell a missing file from one not
 * reached.
 */
import { lstat } from "node:fs/promises";
import path from "node:path";
import { readPassedOver } from "../../files/index.ts";
import { readDirectoryEntriesBounded } from "../file-intelligence/index.ts";

const SKIPPED_NAMES = new Set(["node_modules", ".git", "dist", "release", ".tovix-work"]);
const MAX_DEPTH = 12;
const LEAST_ENTRY_BUDGET = 5000;
const ENTRIES_PER_FILE = 10;

const byName = new Intl.Collator();

export interface Walk {
  readonly files: readonly string[];
  /** There may be more files: beyond a limit, or in a folder that cannot be read. */
  readonly truncated: boolean;
}

/** The regular files below a folder, the nearest first. No link is followed, also when the root is one. */
export async function candidateFiles(root: string, maxFiles: number): Promise<Walk> {
  const stats = await lstat(root).catch(() => null);
  if (stats?.isFile()) return { files: [root], truncated: false };
  // A missing root counts as truncated, not as an empty folder.
  if (!stats?.isDirectory()) return { files: [], truncated: true };
  const files: string[] = [];
  const folders = [{ folder: root, depth: 0 }];
  const passedOver = readPassedOver(root);
  // For 1000 files it is 10,000 entries; below 500 files the least budget of 5000 holds.
  let budget = Math.max(LEAST_ENTRY_BUDGET, ENTRIES_PER_FILE * maxFiles);
  let truncated = false;
  for (const { folder, depth } of folders) {
    if (files.length >= maxFiles || budget <= 0) return { files, truncated: true };
    const read = await readDirectoryEntriesBounded(folder, budget);
    truncated ||= !read.readable || read.truncated;
    if (!read.readable) continue;
    budget -= read.scannedCount;
    for (const entry of read.entries.toSorted((left, right) => byName.compare(left.name, right.name))) {
      if (SKIPPED_NAMES.has(entry.name)) continue;
      const entryPath = path.join(folder, entry.name);
      const relative = path.relative(root, entryPath);
      // Folders are asked for with a final slash, such as "diary/", so a rule can tell them from
      // files.
      if (passedOver.has(entry.isDirectory() ? `${relative}/` : relative)) continue;
      if (entry.isDirectory() && depth < MAX_DEPTH) folders.push({ folder: entryPath, depth: depth + 1 });
      else if (entry.isFile() && files.length < maxFiles) files.push(entryPath);
      else truncated ||= entry.isDirectory() || entry.isFile();
    }
  }
  return { files, truncated };
}
