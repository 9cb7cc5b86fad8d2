/*
 * Finds litter under a root by the names of its entries and, on request, deletes it. The search
 * descends through folders and records the paths that match, without changing anything on disk.
 * The purge runs that same search to its end before it removes the first path, so both agree on
 * what counts as litter.
 */
import { readdirSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { isShipIgnoredEntry } from "../../base/index.ts";

export interface JunkListing {
  readonly dirs: string[];
  readonly files: string[];
}

export type JunkPurgeCount = Record<keyof JunkListing, number>;

interface WalkOptions {
  /** The folders directly under the root that are neither entered nor touched. */
  readonly skipWalkDirs?: ReadonlySet<string>;
}

const SHIP_PURGE_WALK_SKIP: ReadonlySet<string> = new Set([
  "node_modules",
  "dist",
  ".git",
  ".cache",
  ".idea",
]);

/** Not `bundles`: the `node_modules` of its runtime is meant to ship. */
export const SHIP_PURGE_DEFAULT_REL_PATHS = ["resources", "src"];

/** What must not ship. Folders that cannot be listed are passed over. */
export function findJunkUnder(root: string, options: WalkOptions = {}): JunkListing {
  const found: JunkListing = { dirs: [], files: [] };
  // `skipped` is handed over for the root alone. The recursive call omits it, so a/node_modules is
  // judged by its name while the root's own node_modules is passed over.
  const walk = (folder: string, skipped?: ReadonlySet<string>) => {
    for (const entry of entriesOf(folder)) {
      const [place, isFolder] = [path.join(folder, entry.name), entry.isDirectory()];
      if (isFolder && skipped?.has(entry.name)) continue;
      // A matching folder is recorded whole and not entered, so it counts as one however much it
      // holds.
      if (isShipIgnoredEntry(entry.name, isFolder)) found[isFolder ? "dirs" : "files"].push(place);
      else if (isFolder) walk(place);
    }
  };
  // A root that does not exist gives an empty listing instead of an error.
  const stats = statSync(root, { throwIfNoEntry: false });
  if (stats?.isDirectory()) walk(root, options.skipWalkDirs ?? SHIP_PURGE_WALK_SKIP);
  else if (stats && isShipIgnoredEntry(path.basename(root), false)) found.files.push(root);
  return found;
}

export function purgeJunkUnder(root: string, options: WalkOptions = {}): JunkPurgeCount {
  const { dirs, files } = findJunkUnder(root, options);
  for (const place of [...dirs, ...files]) rmSync(place, { recursive: true, force: true });
  return { dirs: dirs.length, files: files.length };
}

function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}
