/* Where files stand that have left the workspace. */
import { readdir } from "node:fs/promises";
import path from "node:path";
import { realPathOf } from "../../base/index.ts";
import { examine, unlessClosed, unlessMissing } from "./disk.ts";
import { CLOCK_STEP_MS } from "./policy.ts";
import type { StoredFile, VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

/** A home folder may hold a whole archive, and the end of a turn waits for this. */
const MOST_LOOKED_AT = 20_000;

export interface PlacesOutside {
  readonly folders: readonly string[];
  /** What has stood there for longer is a copy that the user had. */
  readonly since: number;
  /** Files that have too, though the date of their last change is new. */
  readonly older: ReadonlySet<string>;
}

/** By the place of each file in the workspace. */
export async function findOutside(
  store: VersionStore,
  root: string,
  gone: ReadonlyMap<string, StoredFile>,
  { folders, since, older }: PlacesOutside,
): Promise<ReadonlyMap<string, string>> {
  const found = new Map<string, string>();
  const sizes = new Set([...gone.values()].map(({ size }) => size));
  const open = new Map(folders.map((folder) => [realPathOf(folder), { hasCome: false, hasNews: true }]));
  let budget = MOST_LOOKED_AT;
  for (const [folder, { hasCome, hasNews }] of open) {
    const listed = readdir(folder, { withFileTypes: true });
    const entries = ((await unlessMissing(unlessClosed(listed))) ?? []).filter(
      ({ name }) => !name.startsWith("."),
    );
    budget -= entries.length;
    if (budget < 0 || found.size === gone.size) break;
    const names = hasNews ? entries.flatMap((entry) => (entry.isFile() ? entry.name : [])) : [];
    for (const file of await examineFiles(folder, names)) {
      if (!sizes.has(file.size) || older.has(file.absolute)) continue;
      if (!hasCome && file.changedAt < since - CLOCK_STEP_MS) continue;
      const digest = await store.digestOfFile(file);
      const from = [...gone].find(([name, one]) => one.digest === digest && !found.has(name));
      if (from) found.set(from[0], file.absolute);
    }
    for (const entry of entries) {
      const place = path.join(folder, entry.name);
      if (!entry.isDirectory() || place === root || open.has(place)) continue;
      const { ctimeMs = 0, mtimeMs = 0 } = (await examine(place)) ?? {};
      open.set(place, {
        // One that was moved here has a new date, and its content has not.
        hasCome: hasCome || (ctimeMs >= since && mtimeMs < since),
        // What comes into a folder changes its date. So most of an archive need not be looked at, which would take seconds.
        hasNews: hasCome || ctimeMs >= since - CLOCK_STEP_MS,
      });
    }
  }
  return found;
}
