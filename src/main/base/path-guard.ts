import { realpathSync } from "node:fs";
import path from "node:path";

/**
 * The absolute path of a file inside `root`, or null when the candidate leads out of it, by ".." or by a
 * linked folder. The parent folder must exist, the file need not.
 *
 * The last component is not resolved and may be a link that points anywhere: write through a temporary file
 * and a rename (`writeFileAtomic`), which replaces the link, never straight to the path.
 */
export function resolveContainedPath(root: unknown, candidate: unknown): string | null {
  if (typeof root !== "string" || root === "" || typeof candidate !== "string" || candidate === "")
    return null;
  try {
    const realRoot = realpathSync.native(root);
    const resolved = path.resolve(realRoot, candidate);
    const target = path.join(realpathSync.native(path.dirname(resolved)), path.basename(resolved));
    return target !== realRoot && target.startsWith(realRoot + path.sep) ? target : null;
  } catch {
    return null;
  }
}
