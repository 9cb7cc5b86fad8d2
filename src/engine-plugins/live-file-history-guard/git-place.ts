/* Where the workspace's repository stands. A commit goes there, whatever the model has seen before others switched the branch. */

import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import path from "node:path";
import { GIT_AUTOSTASHES, GIT_MARKS } from "../../shared/engine-plugins/index.ts";
import { RecentlyUsed } from "../recently-used.ts";
import { append, type Messages, newestPartAt } from "./known-files.ts";

const MARKS = { ...GIT_MARKS, BISECT_LOG: "bisect" };
const BRANCH = /^ref: refs\/heads\/(.+)/;
/** When git went from one branch or commit to another, and from which, in its own record. */
const MOVES = /> (\d+) [+-]\d+\tcheckout: moving from (\S+) to /g;

interface Memory {
  /**
   * In words, as last looked at. Null without a repository, undefined before the first request and when messages were taken back.
   */
  place?: string | null | undefined;
  /** Where it stood before others changed that, until the model is told. */
  left?: string | undefined;
  /** The calls of this step: what changes while they run may be their own doing, of which their output tells. */
  readonly running: Set<string>;
  /** By the part below which they stand, so that they stand there in every later request too. */
  readonly notes: Map<string, string>;
}

const memories = new RecentlyUsed<Memory>(128, () => ({ running: new Set(), notes: new Map() }));

/** Before a call begins, and again when its permission card has been answered. */
export async function noteGitBefore(sessionID: string, callID: string, directory: string): Promise<void> {
  const memory = memories.use(sessionID);
  if ([...memory.running].every((other) => other === callID)) await look(memory, directory);
  memory.running.add(callID);
}

export async function noteGitAfter(sessionID: string, callID: string, directory: string): Promise<void> {
  const memory = memories.use(sessionID);
  memory.running.delete(callID);
  if (memory.place !== undefined) memory.place = await placeOfGit(directory);
}

/** The message that told of it may be gone. */
export function forgetGitPlace(sessionID: string): void {
  const memory = memories.use(sessionID);
  memory.place = undefined;
  memory.left = undefined;
}

/** Tells where Git stands when others have changed that, or when it is in the middle of something as a conversation begins. */
export async function tellGitPlace(sessionID: string, messages: Messages, directory: string): Promise<void> {
  const memory = memories.use(sessionID);
  // Those of the step before that were stopped have no end of their own.
  memory.running.clear();
  memory.place ??= await placeBefore(messages, directory);
  await look(memory, directory);
  const { place, left } = memory;
  const newest = newestPartAt(Date.now(), messages);
  if (newest) memory.left = undefined;
  if (newest && place && left !== undefined && left !== place) {
    const before = left && ` (before: ${left})`;
    memory.notes.set(
      newest.id,
      `[Tovix: Git is now ${place}${before}. Look at \`git status\` before you change or commit anything there, and see ` +
        "where a commit that you have just made went. Tell the user if it matters for what they ask.]",
    );
  }
  for (const part of messages.flatMap(({ parts }) => parts)) {
    const note = memory.notes.get(part.id);
    if (note) append(part, `\n\n${note}`);
  }
}

async function look(memory: Memory, directory: string): Promise<void> {
  if (typeof memory.place !== "string") return;
  const now = await placeOfGit(directory);
  if (now !== memory.place) memory.left ??= memory.place;
  memory.place = now;
}

/**
 * Where it stood at the end of the last answer, which an engine that was started anew has not seen. Empty for what has to be told
 * in any case.
 */
async function placeBefore(messages: Messages, directory: string): Promise<string | null> {
  const git = await readGit(directory);
  if (!git) return null;
  if (!git.branch || git.operation) return "";
  const last = messages.findLast(({ info }) => info.role === "assistant")?.info;
  const end = last?.role === "assistant" ? (last.time.completed ?? last.time.created) : Date.now();
  const moves = [...(await textAt(git.store, "logs/HEAD")).matchAll(MOVES)];
  const next = moves.find(([, seconds]) => Number(seconds) * 1000 > end);
  return placeOn(next?.[2] ?? git.branch);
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
