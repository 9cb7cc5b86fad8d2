import { spawnSync } from "node:child_process";
import { hasOption, readArguments, readGitCall } from "./options.ts";

/** All others of git's own commands make commits of nothing but what is in one already, as a pull or a merge does. */
const TAKES_OPEN_WORK = ["commit", "commit-tree", "fast-import", "update-ref"];
const TIMEOUT_MS = 3000;

/** Whether a git call may put what is open, staged or not, into a commit. Of what git doesn't bring itself, nobody knows. */
export function mayCommitOpenWork(call: readonly string[]): boolean {
  const { action, words } = readGitCall(call);
  const given = readArguments(words);
  // A merge or rebase that goes on takes in all that is staged, and one may run any command on its way.
  const takesMore =
    hasOption(given, "--continue", "--exec") || (action === "rebase" && hasOption(given, "-x"));
  return takesMore || TAKES_OPEN_WORK.includes(action) || !ownCommands().has(action);
}

let known: ReadonlySet<string> | undefined;

/** No alias can take their names. */
function ownCommands(): ReadonlySet<string> {
  const options = { encoding: "utf8", timeout: TIMEOUT_MS, windowsHide: true } as const;
  known ??= new Set(spawnSync("git", ["--list-cmds=builtins"], options).stdout?.split("\n"));
  return known;
}
