import { existsSync, lstatSync, realpathSync } from "node:fs";
import path from "node:path";
import { holdsSystem, isInsideFolder, realPathOf } from "../base/index.ts";
import { CodedError } from "../store/index.ts";

const outside = (filePath: string): CodedError =>
  new CodedError("RUNTIME_CHECKPOINT_PATH_OUTSIDE_WORKSPACE", filePath);

/** The file's place in the workspace, with "/". A relative path is taken from the workspace. */
export function relativeOwnedPath(workspacePath: string, filePath: string): string {
  const root = path.resolve(workspacePath);
  const target = path.resolve(root, filePath);
  // The engine names files by the workspace's real path, also where the workspace was opened through a link.
  const folder = [root, realPathOf(root)].find((candidate) => isInsideFolder(candidate, target));
  if (!folder) throw outside(filePath);
  return path.relative(folder, target).split(path.sep).join("/");
}

/**
 * Where the file really is. Refused when a linked folder leads out of the workspace; the file itself may be a link,
 * which is replaced or removed as one, never followed.
 */
export function resolveOwnedPath(workspacePath: string, relativePath: string): string {
  const root = realPathOf(workspacePath);
  const target = path.resolve(root, relativePath);
  const folder = realParentOf(target);
  const resolved = folder && path.join(folder, path.basename(target));
  if (target === root || holdsSystem(root) || !resolved || !isInsideFolder(root, resolved))
    throw outside(relativePath);
  return resolved;
}

/** The real path of the parent folder, as far as it exists. Null when it lies behind a link that leads nowhere. */
function realParentOf(target: string): string | null {
  const missing: string[] = [];
  let folder = path.dirname(target);
  while (!lstatSync(folder, { throwIfNoEntry: false }) && path.dirname(folder) !== folder) {
    missing.unshift(path.basename(folder));
    folder = path.dirname(folder);
  }
  return existsSync(folder) ? path.join(realpathSync.native(folder), ...missing) : null;
}
