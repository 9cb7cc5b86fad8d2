import { realpathSync } from "node:fs";
import path from "node:path";

/**
 * Whether a path lies below a folder, the folder itself aside. Only the texts are compared and the disk is not
 * asked, so links are not followed: pass real paths, or use `resolveContainedPath`.
 */
export function isInsideFolder(folder: string, candidate: string): boolean {
  return path.relative(folder, candidate) !== "" && isFolderOrInside(folder, candidate);
}

/** Whether two folders have files in common, as a workspace has with one that lies inside it. */
export function foldersOverlap(one: string, other: string): boolean {
  return isFolderOrInside(one, other) || isFolderOrInside(other, one);
}

/** Like `isInsideFolder`, and true for the folder itself. */
export function isFolderOrInside(folder: string, candidate: string): boolean {
  const relative = path.relative(folder, candidate);
  return relative.split(path.sep)[0] !== ".." && !path.isAbsolute(relative);
}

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
    return isInsideFolder(realRoot, target) && !holdsSystem(realRoot) ? target : null;
  } catch {
    return null;
  }
}

/**
 * Whether a folder has the whole system in it, and so guards nothing. The top of another Windows drive, such as a
 * memory stick, is a folder like any other.
 */
export function holdsSystem(
  folder: string,
  { platform, env }: Pick<NodeJS.Process, "platform" | "env"> = process,
): boolean {
  if (platform !== "win32") return isWholeDisk(folder);
  return path.win32.relative(`${env.SystemDrive ?? "C:"}\\`, folder) === "";
}

function isWholeDisk(folder: string): boolean {
  return path.dirname(folder) === folder;
}

/** The absolute path with its links resolved, as far as it exists: the rest stays as it is written. */
export function realPathOf(given: string): string {
  const absolute = path.resolve(given);
  try {
    return realpathSync.native(absolute);
  } catch {
    if (isWholeDisk(absolute)) return absolute;
    return path.join(realPathOf(path.dirname(absolute)), path.basename(absolute));
  }
}
