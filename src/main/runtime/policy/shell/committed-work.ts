import { spawnSync } from "node:child_process";
import path from "node:path";
import { realPathOf } from "../../../base/index.ts";
import { hasOption, inFolder, readArguments, readGitCall } from "./options.ts";
import type { ProgramCall } from "./read-command.ts";
import { runGit } from "./run-git.ts";

/** All others of git's own commands make commits of nothing but what is in one already, as a pull or a merge does. */
const TAKES_OPEN_WORK = ["commit", "commit-tree", "fast-import", "update-ref"];
const TIMEOUT_MS = 3000;

/** Whether a git call may put what is open, staged or not, into a commit. */
export function mayCommitOpenWork(call: readonly string[]): boolean {
  const { action, words } = readGitCall(call);
  // A merge or rebase that goes on takes in all that is staged.
  const goesOn = hasOption(readArguments(words), "--continue");
  return goesOn || TAKES_OPEN_WORK.includes(action) || mayRunAnything(call);
}

/** Whether a git call may do more than git itself does: it runs a command that it is given, or what git doesn't bring. */
export function mayRunAnything(call: readonly string[]): boolean {
  const { action, words } = readGitCall(call);
  const given = readArguments(words);
  const runsGiven =
    hasOption(given, "--exec") ||
    (action === "rebase" && hasOption(given, "-x")) ||
    (action === "bisect" && given.operands[0] === "run");
  return runsGiven || !ownCommands().has(action);
}

const ADDS = ["add", "stage"];
const TEXTS = ["-m", "--message", "-F", "--file"];
const TAKES_ALL = ["-a", "--all", "-p", "--patch", "--interactive"];
/** What only the running command knows, and a pattern that leaves files out. */
const UNCLEAR = /[$`\0]|^[~:]/;

/**
 * Which of the files of a folder git calls may commit, as git itself says: those that are staged, and those that the calls name. All
 * where it can't tell.
 */
export function findCommitted(
  calls: readonly ProgramCall[],
  folder: string,
  files: readonly string[],
): readonly string[] {
  const committed = new Set<string>();
  for (const call of calls) {
    const found = filesTaken(call);
    if (!found) return files;
    for (const file of found) committed.add(file);
  }
  return files.filter((file) => committed.has(path.join(realPathOf(folder), file)));
}

function filesTaken({ words, pathsOf }: ProgramCall): readonly string[] | null {
  const { action, folders, words: given } = readGitCall(words);
  const isCommit = action === "commit";
  if (!isCommit && !ADDS.includes(action)) return mayCommitOpenWork(words) ? null : [];
  const read = readArguments(given, isCommit ? TEXTS : []);
  const { operands } = read;
  const takesAll = isCommit ? hasOption(read, ...TAKES_ALL) : operands.length === 0;
  if (takesAll || hasOption(read, "--pathspec-from-file") || operands.some((word) => UNCLEAR.test(word)))
    return null;
  // Then it leaves out what is staged.
  const isOfNamed = given.includes("--") && operands.length > 0 && !hasOption(read, "-i", "--include");
  const placesOf = (word: string) => pathsOf(inFolder(folders[0] ?? "", word));
  const found = placesOf(".").map((place) => {
    const top = runGit(place, ["rev-parse", "--show-toplevel"])?.trimEnd();
    if (!top) return null;
    const list = (...asked: readonly string[]) =>
      runGit(top, ["-c", "core.fsmonitor=false", ...asked])?.split("\0") ?? null;
    const named = operands.length > 0 ? list(...LISTED, ...operands.flatMap(placesOf)) : [];
    const staged = isCommit && !isOfNamed ? list(...STAGED) : [];
    return named && staged && [...named, ...staged].map((name) => path.join(top, name));
  });
  return found.some((files) => !files) ? null : found.flatMap((files) => files ?? []);
}

const LISTED = ["ls-files", "-z", "--cached", "--others", "--exclude-standard", "--"];
const STAGED = ["diff-index", "-z", "--cached", "--name-only", "--no-renames", "HEAD", "--"];

let known: ReadonlySet<string> | undefined;

/** No alias can take their names. */
function ownCommands(): ReadonlySet<string> {
  const options = { encoding: "utf8", timeout: TIMEOUT_MS, windowsHide: true } as const;
  known ??= new Set(spawnSync("git", ["--list-cmds=builtins"], options).stdout?.split("\n"));
  return known;
}
