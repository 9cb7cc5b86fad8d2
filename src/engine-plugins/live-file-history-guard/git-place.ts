/* Where the workspace's repository stands. A commit goes there, whatever the model has seen before others switched the branch. */

import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { GIT_AUTOSTASHES, GIT_MARKS } from "../../shared/engine-plugins/index.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { append, type Messages, newestPartAt } from "./known-files.ts";

const MARKS = { ...GIT_MARKS, BISECT_LOG: "bisect" };
const BRANCH = /^ref: refs\/heads\/(.+)/;
/** In Git's own record, a line for each place that HEAD has had: the commit, when, and by what. */
const HEADS = /^\S+ (\S+) .*> (\d+) [+-]\d+(?:\t(.*))?$/gm;
const SWITCH = /^checkout: moving from (\S+) to /;
const TOLD_COMMITS = 5;

interface Memory {
  /**
   * In words, as last looked at. Null without a repository, undefined before the first request and when messages were taken back.
   */
  place?: string | null | undefined;
  /** Where it stood before others changed that, until the model is told. */
  left?: string | undefined;
  /** How often HEAD had moved when last looked at. */
  moves: number;
  /** What Git's record says of the commits that others have put there since, until the model is told. */
  readonly commits: Set<string>;
  /** The calls of this step: what changes while they run may be their own doing, of which their output tells. */
  readonly running: Set<string>;
  /** By the part below which they stand, so that they stand there in every later request too. */
  readonly notes: Map<string, string>;
}

const memories = new RecentlyUsed<Memory>(128, () => ({
  moves: 0,
  commits: new Set(),
  running: new Set(),
  notes: new Map(),
}));

/** Before a call begins, and again when its permission card has been answered. */
export async function noteGitBefore(sessionID: string, callID: string, directory: string): Promise<void> {
  const memory = memories.use(sessionID);
  if ([...memory.running].every((other) => other === callID)) await look(memory, directory);
  memory.running.add(callID);
}

export async function noteGitAfter(sessionID: string, callID: string, directory: string): Promise<void> {
  const memory = memories.use(sessionID);
  memory.running.delete(callID);
  if (memory.place === undefined) return;
  memory.place = await placeOfGit(directory);
  memory.moves = (await headsOf(directory)).length;
}

/** The message that told of it may be gone. */
export function forgetGitPlace(sessionID: string): void {
  const memory = memories.use(sessionID);
  memory.place = undefined;
  memory.left = undefined;
  memory.commits.clear();
}

/**
 * Tells where Git stands when others have changed that, or when it is in the middle of something as a conversation begins, and
 * what others have committed: a model that takes the newest commit for its own amends it.
 */
export async function tellGitPlace(
  sessionID: string,
  messages: Messages,
  directory: string,
  isForSummary: boolean,
): Promise<void> {
  const memory = memories.use(sessionID);
  // Those of the step before that were stopped have no end of their own.
  memory.running.clear();
  if (typeof memory.place !== "string") Object.assign(memory, await standBefore(messages, directory));
  await look(memory, directory);
  const { place, left, commits } = memory;
  const newest = isForSummary ? undefined : newestPartAt(Date.now(), messages);
  if (newest) {
    const notes = [
      place && left !== undefined && left !== place ? describeMove(place, left) : "",
      commits.size > 0 ? describeCommits([...commits]) : "",
    ].filter(Boolean);
    if (notes.length > 0) memory.notes.set(newest.id, notes.join("\n"));
    memory.left = undefined;
    commits.clear();
  }
  for (const part of messages.flatMap(({ parts }) => parts)) {
    const note = memory.notes.get(part.id);
    if (note) append(part, `\n\n${note}`);
  }
}

function describeMove(place: string, left: string): string {
  const before = left && ` (before: ${left})`;
  return (
    `[Tovix: Git is now ${place}${before}. Look at \`git status\` before you change or commit anything there, and see ` +
    "where a commit that you have just made went. Tell the user if it matters for what they ask.]"
  );
}

function describeCommits(commits: readonly string[]): string {
  const named = commits.slice(-TOLD_COMMITS).map((one) => JSON.stringify(one));
  return (
    `[Tovix: HEAD has moved, and by no command whose end you have seen. The reflog says: ${named.join(", ")}. Unless you know ` +
    "it for your own, that is the user's or somebody else's work: amend or undo it only if they ask for just that. If " +
    "your last command has done so, bring it back from `git reflog`, and tell them.]"
  );
}

async function look(memory: Memory, directory: string): Promise<void> {
  if (typeof memory.place !== "string") return;
  const now = await placeOfGit(directory);
  if (now !== memory.place) memory.left ??= memory.place;
  memory.place = now;
  const heads = await headsOf(directory);
  const before = new Set(heads.slice(0, memory.moves).map(({ commit }) => commit));
  for (const { commit, by } of heads.slice(memory.moves))
    if (!before.has(commit) && !SWITCH.test(by)) memory.commits.add(by);
  memory.moves = heads.length;
}

/**
 * Where it stood at the end of the last answer, which an engine that was started anew has not seen. The place is empty for what
 * has to be told in any case.
 */
async function standBefore(messages: Messages, directory: string): Promise<Pick<Memory, "place" | "moves">> {
  const git = await readGit(directory);
  if (!git) return { place: null, moves: 0 };
  const last = messages.findLast(({ info }) => info.role === "assistant")?.info;
  const end = last?.role === "assistant" ? (last.time.completed ?? last.time.created) : Date.now();
  const heads = await headsOf(directory);
  const moves = heads.filter(({ at }) => at <= end).length;
  if (!git.branch || git.operation) return { place: "", moves };
  const next = heads.slice(moves).find(({ by }) => SWITCH.test(by));
  return { place: placeOn(SWITCH.exec(next?.by ?? "")?.[1] ?? git.branch), moves };
}

/** The oldest first. */
async function headsOf(directory: string) {
  const store = await storeAbove(directory);
  const record = store ? await textAt(store, "logs/HEAD") : "";
  return [...record.matchAll(HEADS)].map(([, commit = "", seconds, by = ""]) => ({
    ...{ commit, by },
    at: Number(seconds) * 1000,
  }));
}

async function placeOfGit(directory: string): Promise<string | null> {
  const git = await readGit(directory);
  if (!git) return null;
  const { store, branch, operation } = git;
  const place = branch ? placeOn(branch) : "on no branch";
  if (!operation) return place;
  const isAside = GIT_AUTOSTASHES.some((name) => existsSync(path.join(store, name)));
  const aside = isAside ? ", with open work set aside in Git's autostash" : "";
  return `in the middle of \`git ${operation}\`, ${place}${aside}`;
}

const placeOn = (branch: string): string => `on ${JSON.stringify(branch)}`;

/** Without a process of git's, since each step waits for it. */
async function readGit(directory: string) {
  const store = await storeAbove(directory);
  const head = store && (await textAt(store, "HEAD"));
  if (!head) return null;
  const branch = BRANCH.exec(head)?.[1];
  const operation = Object.entries(MARKS).find(([mark]) => existsSync(path.join(store, mark)))?.[1];
  return { store, branch, operation };
}

const textAt = (store: string, name: string): Promise<string> =>
  readFile(path.join(store, name), "utf8").catch(() => "");

/** The folder with the state of the repository: a further working tree has one of its own, which a file names. */
async function storeAbove(folder: string): Promise<string | null> {
  const entry = path.join(folder, ".git");
  const link = await textAt(folder, ".git");
  const named = /^gitdir: (.+)/.exec(link)?.[1];
  if (named) return path.resolve(folder, named);
  if (existsSync(path.join(entry, "HEAD"))) return entry;
  const above = path.dirname(folder);
  return above === folder ? null : storeAbove(above);
}
