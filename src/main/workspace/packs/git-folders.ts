import path from "node:path";
import { WORK_FOLDER } from "../../base/index.ts";

/* Git runs what the configuration and the hooks of a repository name, so none of a stranger's is written. */

/** The last is the short name under which Windows also knows ".git". */
const PRIVATE_FOLDERS = [WORK_FOLDER, ".git", "git~1"];
const OBEYED_NAMES = ["config", "config.worktree", "commondir", "hooks"];

/** Some file systems ignore case, invisible signs, a stream's name behind a colon, and dots and blanks at the end. */
export const namesAsResolved = (relPath: string): string[] =>
  path.posix
    .normalize(relPath)
    .split("/")
    .map((name) => name.toLowerCase().replace(/\p{Cf}|:.*/gsu, ""))
    .map((name) => name.replace(/(?<![. ])[. ]+$/, ""));

/**
 * Takes all paths of a pack, and answers the test for those that are passed over. Git takes a folder of any name for
 * a repository when it holds "HEAD", and either "objects" or a "commondir" that says where those are.
 */
export function obeyedByGit(paths: readonly (readonly string[])[]): (names: readonly string[]) => boolean {
  const foldersWith = (...wanted: string[]) => new Set(paths.flatMap((names) => parentsOf(names, wanted)));
  const [withHead, withObjects] = [foldersWith("head"), foldersWith("objects", "commondir")];
  return (names) =>
    names.some((name) => PRIVATE_FOLDERS.includes(name)) ||
    parentsOf(names, OBEYED_NAMES).some((folder) => withHead.has(folder) && withObjects.has(folder));
}

const parentsOf = (names: readonly string[], wanted: readonly string[]): string[] =>
  names.flatMap((name, depth) => (wanted.includes(name) ? names.slice(0, depth).join("/") : []));
