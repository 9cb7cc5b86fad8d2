/* What Git has tried in vain to write into a repository's settings, which are closed to commands: they can name programs. */

import { readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { fieldsOf, listOf, parseJson, shorten, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, realPathOf, WORK_FOLDER } from "../../base/index.ts";
import { hasOption, optionValues, readArguments, readGitCall } from "../policy/shell/options.ts";
import { type RunConfined, readPlain, replaceContent, settingsAdded, withCopies } from "./settings-file.ts";

const SETTINGS = path.join(".git", "config");
/** Below the work folder: what Git tells of its calls. */
const CALLS = "git-calls";
/** The last ones. */
const MOST_CALLS = 50;
const MOST_NAMED = 5;
const UPSTREAM = ["-u", "--set-upstream-to"];
const OF_BRANCH = /^branch\.[^\n]+\.(?:remote|merge|rebase)\n(?!.*::)/;
/** The user's own Git may write there just then. */
const MOST_TRIES = 3;
/** In seconds. Git dates what it does to a branch by a clock that may be a few ticks behind the one of its calls. */
const CLOCK_LAG = 0.1;

interface GitCall {
  /** "branch" for `git branch`, also where an alias stands for that. */
  readonly action: string;
  readonly words: readonly string[];
  readonly folder: string;
  /** In seconds. */
  readonly begunAt: number;
}

type Git = (...command: readonly string[]) => Promise<string>;

/** Has Git tell what it was called for and what it could not do, in every language and behind every pipe. */
export const watchGit = (workspace: string) => ({
  GIT_TRACE2_EVENT: path.join(workspace, WORK_FOLDER, CALLS),
  GIT_TRACE2_EVENT_NESTING: "1",
});

/**
 * After a command: has Git write anew which branch follows which other one, and nothing else. Answers in words for the
 * model what was written and what is missing; empty where Git has missed nothing. Never throws.
 */
export async function settleBranches(workspace: string, run: RunConfined): Promise<string> {
  try {
    const root = realPathOf(workspace);
    const calls = await failedCalls(path.join(root, WORK_FOLDER, CALLS));
    return calls.length > 0 ? describe(calls, await writeAnew(root, calls, run)) : "";
  } catch (error) {
    getLogger("confinement").warn("the settings of branches were not written: %s", errorMessage(error));
    return "";
  }
}

async function failedCalls(file: string): Promise<GitCall[]> {
  const taken = `${file}-${process.pid}-${Date.now()}`;
  const isThere = await rename(file, taken).then(
    () => true,
    () => false,
  );
  if (!isThere) return [];
  const lines = String(readPlain(taken) ?? "").split("\n");
  await rm(taken, { recursive: true, force: true });
  const processOf = (line: string) => /"sid":"([^"]+)"/.exec(line)?.[1] ?? "";
  const failed = new Set(
    lines.filter((line) => line.includes('"event":"error"') && line.includes(SETTINGS)).map(processOf),
  );
  const events = lines.filter((line) => failed.has(processOf(line))).map((line) => fieldsOf(parseJson(line)));
  return [...failed].slice(-MOST_CALLS).map((sid) => {
    const find = (kind: string) => fieldsOf(events.find((one) => one.sid === sid && one.event === kind));
    const { argv, time } = find("start");
    return {
      action: textOf(find("cmd_name").name),
      words: listOf(argv).slice(1).map(textOf),
      folder: textOf(find("def_repo").worktree),
      begunAt: Math.floor(Date.parse(textOf(time)) / 1000 - CLOCK_LAG),
    };
  });
}

/** Answers the calls of which nothing is missing any more. */
async function writeAnew(
  root: string,
  calls: readonly GitCall[],
  run: RunConfined,
  tries = MOST_TRIES,
): Promise<GitCall[]> {
  const settings = path.join(root, SETTINGS);
  const before = readPlain(settings) ?? Buffer.alloc(0);
  const settled: GitCall[] = [];
  const isWritten = await withCopies(async (copy) => {
    await writeFile(path.join(copy, "config"), before);
    for (const name of ["objects", "refs", "reftable", "logs", "packed-refs", "worktrees"])
      await symlink(path.join(root, ".git", name), path.join(copy, name));
    for (const call of calls) if (await repeat(call, root, copy, run).catch(() => false)) settled.push(call);
    const after = await readFile(path.join(copy, "config"));
    if (after.equals(before)) return true;
    // Whatever Git has obeyed there, nothing but branches comes from it.
    const added = await settingsAdded(before, after, run);
    if (!added.every((setting) => OF_BRANCH.test(setting)))
      throw new Error(`unexpected: ${added.join(", ")}`);
    return replaceContent(settings, before, after);
  });
  if (isWritten) return settled;
  return tries > 1 ? writeAnew(root, calls, run, tries - 1) : [];
}

const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  );

/** Writes into the copy which branches the call has connected, renamed or deleted. False where it did anything else. */
async function repeat(call: GitCall, root: string, copy: string, run: RunConfined): Promise<boolean> {
  const { action, words, folder } = call;
  const own = (await run(["git", "rev-parse", "--git-common-dir"], { folder })).trim();
  if (realPathOf(path.resolve(folder, own)) !== path.join(root, ".git")) return false;
  const place = { folder, openFolders: [copy], env: { GIT_COMMON_DIR: copy } };
  const git: Git = async (...words) => (await run(["git", ...words], place)).trim();
  const branches = (await git("for-each-ref", "--format=%(refname:lstrip=2)", "refs/heads")).split("\n");
  const given = readArguments(readGitCall(words).words, UPSTREAM);
  const [upstream] = optionValues(given, UPSTREAM);
  if (action === "branch" && (upstream || hasOption(given, "--unset-upstream"))) {
    const change = upstream ? `--set-upstream-to=${upstream}` : "--unset-upstream";
    return succeeds(git("branch", change, "--", ...given.operands.slice(0, 1)));
  }
  if (action === "branch" && hasOption(given, "-d", "-D", "--delete")) {
    for (const branch of given.operands)
      if (!branches.includes(branch)) await succeeds(git("config", "--remove-section", `branch.${branch}`));
    return true;
  }
  let isSettled = false;
  for (const branch of branches)
    if (words.some((word) => names(word, branch)) && (await settleNew(branch, call, git))) isSettled = true;
  return isSettled;
}

/** Git connects a branch that it makes with the one on the server from which that begins, unless it is told not to. */
async function settleNew(branch: string, { begunAt }: GitCall, git: Git): Promise<boolean> {
  const history = await git("reflog", "--date=unix", "--format=%gd %gs", `refs/heads/${branch}`, "--");
  for (const line of history.split("\n")) {
    const [, time, event = ""] = /@\{(\d+)\} (.*)$/.exec(line) ?? [];
    if (Number(time) < begunAt) break;
    const [, earlier] = /^Branch: renamed refs\/heads\/(\S+) to /.exec(event) ?? [];
    if (earlier) return succeeds(git("config", "--rename-section", `branch.${earlier}`, `branch.${branch}`));
    const [, start] = /^branch: (?:Created from|Reset to) (.+)$/.exec(event) ?? [];
    const from = start ? await git("rev-parse", "--symbolic-full-name", start) : "";
    if (from.startsWith("refs/remotes/"))
      return succeeds(git("branch", `--set-upstream-to=${from}`, "--", branch));
  }
  return false;
}

/** As in `switch fix`, `checkout -bfix`, `switch --create=fix` and `checkout --track origin/fix`. */
const names = (word: string, branch: string) =>
  word === branch || word.slice(2) === branch || ["/", "="].some((sign) => word.endsWith(sign + branch));

function describe(calls: readonly GitCall[], settled: readonly GitCall[]): string {
  const missing = calls.filter((call) => !settled.includes(call));
  const listed = (some: readonly GitCall[]) =>
    some
      .slice(0, MOST_NAMED)
      .map(({ words }) => `\`${shorten(["git", ...words].join(" "), 200)}\``)
      .join(", ");
  return [
    settled.length > 0 &&
      `[Tovix: Git could not write to \`.git/config\` itself. What ${listed(settled)} had to note there about branches, ` +
        "Tovix has written, so there is nothing to repeat.]",
    missing.length > 0 &&
      `[Tovix: \`.git/config\` is closed to commands, so it lacks what ${listed(missing)} had to write there. If that is ` +
        "needed, run it again with TOVIX_ASK=.git written before it. The user is then asked.]",
  ]
    .filter(Boolean)
    .join("\n");
}
