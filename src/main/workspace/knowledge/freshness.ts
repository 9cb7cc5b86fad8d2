/* The disk is the truth and an index only points at it. What cannot be decided is kept: the agent opens the file. */

import { readFileSync, type Stats, statSync } from "node:fs";
import path from "node:path";
import { errorCode } from "../../base/index.ts";
import type { IndexMatch, SourceStamp } from "../../store/index.ts";
import { contentHash } from "./names.ts";

type Staleness = "gone" | "changed";

export const stampOf = ({ mtimeMs, size }: Stats, hash = ""): SourceStamp => ({
  mtimeMs: Math.floor(mtimeMs),
  size,
  contentHash: hash,
});

export const looksUnchanged = (stats: Stats, stamp: SourceStamp): boolean =>
  stamp.size === stats.size && stamp.mtimeMs === Math.floor(stats.mtimeMs);

export function partitionMatchesByFreshness(
  matches: readonly IndexMatch[],
  workspacePath: string,
  sourceStamps: ReadonlyMap<string, SourceStamp>,
): { fresh: IndexMatch[]; stale: Map<string, Staleness> } {
  const stale = new Map<string, Staleness>();
  const isChecked = process.env.TOVIX_WORKSPACE_INDEX_VERIFY !== "0";
  for (const source of new Set(isChecked ? matches.map(({ sourcePath }) => sourcePath) : [])) {
    const staleness = stalenessOf(path.resolve(workspacePath, source), sourceStamps.get(source));
    if (staleness) stale.set(source, staleness);
  }
  return { fresh: matches.filter(({ sourcePath }) => !stale.has(sourcePath)), stale };
}

function stalenessOf(filePath: string, stamp: SourceStamp | undefined): Staleness | null {
  try {
    const stats = statSync(filePath);
    if (!stats.isFile()) return "gone";
    if (!stamp) return null;
    if (!looksUnchanged(stats, stamp)) return "changed";
    return stamp.contentHash && stamp.contentHash !== contentHash(readFileSync(filePath)) ? "changed" : null;
  } catch (error) {
    return ["ENOENT", "ENOTDIR"].includes(errorCode(error)) ? "gone" : null;
  }
}
