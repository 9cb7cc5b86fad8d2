/* What Git has tried in vain to write into a repository's settings, which are closed to commands: they can name programs. */

import { execFile } from "node:child_process";
import { lstat, mkdir, mkdtemp, open, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { fieldsOf, listOf, parseJson, shorten, textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, realPathOf, WORK_FOLDER } from "../../base/index.ts";
import { userDataPath } from "../../config/index.ts";
import { hasOption, optionValues, readArguments, readGitCall } from "../policy/shell/options.ts";
import { systemProgram } from "./machine.ts";

const run = promisify(execFile);
const TIMEOUT_MS = 10_000;

const SETTINGS = path.join(".git", "config");
/** Below the work folder: what Git tells of its calls. */
const CALLS = "git-calls";
const MOST_BYTES = 8 * 1024 * 1024;
/** The last ones. */
const MOST_CALLS = 50;
const MOST_NAMED = 5;
const UPSTREAM = ["-u", "--set-upstream-to"];
/** The user's own Git may write there just then. */
const MOST_TRIES = 3;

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
export async function settleBranches(workspace: string): Promise<string> {
  try {
    const root = realPathOf(workspace);
    const calls = await failedCalls(path.join(root, WORK_FOLDER, CALLS));
    return calls.length > 0 ? describe(calls, await writeAnew(root, calls)) : "";
  } catch (error) {
    getLogger("confinement").warn("the settings of branches were not written: %s", errorMessage(error));
    return "";
  }
}

async function failedCalls(file: string): Promise<GitCall[]> {
  const taken = `${file}-${process.pid}-${Date.now()}`;
  const found = await rename(file, taken).then(
    () => lstat(taken),
    () => null,
  );
  if (!found) return [];
  const isReadable = found.isFile() && found.size < MOST_BYTES;
  const lines = isReadable ? (await readFile(taken, "utf8")).split("\n") : [];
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
      begunAt: Math.floor(Date.parse(textOf(time)) / 1000),
    };
  });
}

/** Answers the calls of which nothing is missing any more. */
async function writeAnew(root: string, calls: readonly GitCall[], tries = MOST_TRIES): Promise<GitCall[]> {
  const settings = path.join(root, SETTINGS);
  const before = await readFile(settings);
  // Here no command can write.
  const parent = userDataPath("git-settings");
  await mkdir(parent, { recursive: true });
  const copy = await mkdtemp(path.join(parent, "copy-"));
  try {
    await writeFile(path.join(copy, "config"), before);
    for (const name of ["objects", "refs", "reftable", "logs", "packed-refs", "worktrees"])
      await symlink(path.join(root, ".git", name), path.join(copy, name));
    const settled: GitCall[] = [];
    for (const call of calls) if (await repeat(call, root, copy).catch(() => false)) settled.push(call);
    const after = await readFile(path.join(copy, "config"));
    if (after.equals(before) || (await replace(settings, before, after))) return settled;
  } finally {
    await rm(copy, { recursive: true, force: true });
  }
  return tries > 1 ? writeAnew(root, calls, tries - 1) : [];
}

const gitIn =
  (folder: string, settings: Readonly<Record<string, string>> = {}): Git =>
  async (...command) => {
    const { PATH, HOME } = process.env;
    const env = { PATH, HOME, LC_ALL: "C", ...settings };
    const { stdout } = await run(systemProgram("git"), command, { cwd: folder, env, timeout: TIMEOUT_MS });
    return stdout.trim();
  };

const succeeds = (work: Promise<unknown>) =>
  work.then(
    () => true,
    () => false,
  );

/** Writes into the copy which branches the call has connected, renamed or deleted. False where it did anything else. */
async function repeat(call: GitCall, root: string, copy: string): Promise<boolean> {
  const { action, words, folder } = call;
  const own = await gitIn(folder)("rev-parse", "--git-common-dir");
  if (realPathOf(path.resolve(folder, own)) !== path.join(root, ".git")) return false;
  const git = gitIn(folder, { GIT_COMMON_DIR: copy });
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

/**
 * Not by a new file, as Git does it: commands that still run could write to that. At each moment a reader finds whole
 * settings. False where others are writing there, or have.
 */
async function replace(settings: string, before: Buffer, after: Buffer): Promise<boolean> {
  const lock = await open(`${settings}.lock`, "wx").catch(() => null);
  if (!lock) return false;
  try {
    if (!(await readFile(settings)).equals(before)) return false;
    const file = await open(settings, "r+");
    const rest = Buffer.alloc(Math.max(before.length - after.length, 0), "\n");
    await file.write(Buffer.concat([after, rest]), 0, undefined, 0);
    await file.truncate(after.length);
    await file.close();
    return true;
  } finally {
    await lock.close();
    await rm(`${settings}.lock`);
  }
}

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
