import path from "node:path";
import { WORK_FOLDER } from "../../base/index.ts";

/* Git runs what the configuration and the hooks of a repository name, so none of a stranger's is written. */

/** The last is the short name under which Windows also knows ".git". */
const PRIVATE_FOLDERS = [WORK_FOLDER, ".git", "git~1"];
const SETTINGS_FILES = ["config", "config.worktree", "commondir"];

/** Some file systems ignore case, invisible signs, a stream's name behind a colon, and dots and blanks at the end. */
export const namesAsResolved = (relPath: string): string[] =>
  path.posix
    .normalize(relPath)
    .split("/")
    .map((name) => name.toLowerCase().replace(/\p{Cf}|:.*/gsu, ""))
    .map((name) => name.replace(/(?<![. ])[. ]+$/, ""));

/**
 * Takes all paths of a pack, and answers the test for those that are passed over. A repository need not be named
 * ".git": git knows one by its file "HEAD".
 */
export function obeyedByGit(paths: readonly (readonly string[])[]): (names: readonly string[]) => boolean {
  const above = (names: readonly string[], steps: number) => names.slice(0, -steps).join("/");
  const repositories = new Set(paths.flatMap((names) => (names.at(-1) === "head" ? above(names, 1) : [])));
  return (names) =>
    names.some((name) => PRIVATE_FOLDERS.includes(name)) ||
    (SETTINGS_FILES.includes(names.at(-1) ?? "") && repositories.has(above(names, 1))) ||
    (names.at(-2) === "hooks" && repositories.has(above(names, 2)));
}
