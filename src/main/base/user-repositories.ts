import { readFileSync } from "node:fs";
import path from "node:path";
import { statOrNull } from "./files.ts";
import { isFolderOrInside } from "./path-guard.ts";

/** One of the user's own: the workspace itself, or a project in it. */
export interface UserRepository {
  readonly folder: string;
  /** Where git keeps the state of that folder: elsewhere for a submodule and for a second working folder. */
  readonly store: string;
}

/** Tells for a file which repository it lies in, as far as that begins in the workspace. Each folder is looked at once. */
export function repositoriesIn(workspace: string): (file: string) => UserRepository | null {
  const known = new Map<string, UserRepository | null>();
  const around = (folder: string): UserRepository | null => {
    if (!isFolderOrInside(workspace, folder)) return null;
    const found = known.get(folder);
    if (found !== undefined) return found;
    const nearest = repositoryAt(folder) ?? (folder === workspace ? null : around(path.dirname(folder)));
    known.set(folder, nearest);
    return nearest;
  };
  return (file) => around(path.dirname(path.resolve(file)));
}

function repositoryAt(folder: string): UserRepository | null {
  const own = path.join(folder, ".git");
  const stats = statOrNull(own);
  if (!stats) return null;
  if (stats.isDirectory()) return { folder, store: own };
  try {
    const [, elsewhere] = /^gitdir: (.+)/.exec(readFileSync(own, "utf8")) ?? [];
    return elsewhere ? { folder, store: path.resolve(folder, elsewhere) } : null;
  } catch {
    // It may belong to another user of the machine.
    return null;
  }
}
