/*
 * The files that were there when a conversation's commands ran. How a command is spelled doesn't tell what it has read: a loop puts
 * names together, and a script lists a folder. So each of them may have been read, and what others change there is news.
 */

import { execFile } from "node:child_process";
import { readdir, stat } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { placeOf } from "../file-tools.ts";
import { RecentlyUsed } from "../recently-used.ts";
import type { CallIdentity } from "./known-files.ts";
import { hasJustChanged } from "./live-file.ts";

/** Each step looks at all of them. */
const MOST_FILES = 1000;
/** Beyond that, the model is only told that there are many. */
const MOST_TOLD = 100;

interface ReachedFile {
  readonly stamp: string;
  readonly changedAt: number;
  /** Others have changed it, and no command has found it at rest since. A log would be told in every step. */
  readonly isNoted?: boolean;
  /** Commands of the conversation write to it. */
  readonly isOwn?: boolean;
}

type ReachedFiles = Map<string, ReachedFile>;

const conversations = new RecentlyUsed(128, () => ({
  files: new Map() as ReachedFiles,
  /** Reads the folders. In a large workspace that takes longer than a step should wait. */
  listing: Promise.resolve(),
  /** Not told yet. True where the conversation's own command may have done it. */
  changed: new Map<string, boolean>(),
}));

/** By call, in all conversations of the engine. */
const running = new Map<
  string,
  Pick<CallIdentity, "sessionID"> & {
    readonly workspace: string;
    readonly folder: string;
    /** Meanwhile another conversation worked there: either may have changed a file. */
    isBeside: boolean;
  }
>();

/** Before the command starts in `folder`: what has changed until then, others have done. */
export async function commandBegins(
  { sessionID, callID }: CallIdentity,
  workspace: string,
  folder: string,
): Promise<void> {
  const isFirst = ![...running.values()].some((one) => one.sessionID === sessionID);
  const isBeside = worksBeside(sessionID, workspace);
  running.set(callID, { sessionID, workspace, folder, isBeside });
  if (!isFirst) return;
  await noteChanges(sessionID);
  const conversation = conversations.use(sessionID);
  if (conversation.files.size === 0) conversation.listing = takeIn(conversation.files, folder);
}

export async function commandEnds(callID: string): Promise<void> {
  const command = running.get(callID);
  if (!command) return;
  running.delete(callID);
  const conversation = conversations.use(command.sessionID);
  const { files, changed } = conversation;
  await conversation.listing;
  const news = await lookAgain(files);
  for (const [file, one] of files) {
    if (!news.has(file)) {
      if (one.isNoted) files.set(file, { ...one, isNoted: false });
      continue;
    }
    // What changed long before the end may be the user's.
    const isUnclear = !one.isOwn && !hasJustChanged(one);
    const isNews = !one.isNoted && (command.isBeside || isUnclear);
    if (isNews) changed.set(file, true);
    files.set(file, { ...one, isNoted: one.isNoted || isNews, isOwn: one.isOwn || !command.isBeside });
  }
  conversation.listing = takeIn(files, command.folder);
}

/** When a conversation writes to the workspace. Answers whether commands of others run there. */
export function worksBeside(sessionID: string, workspace: string): boolean {
  const others = [...running.values()].filter(
    (one) => one.workspace === workspace && one.sessionID !== sessionID,
  );
  for (const other of others) other.isBeside = true;
  return others.length > 0;
}

/** One that was stopped has no end of its own. */
export function forgetCommands(sessionID: string): void {
  for (const [callID, command] of running) if (command.sessionID === sessionID) running.delete(callID);
}

/** What has changed since a command could have read it, once. True where the conversation's own command may have done it. */
export async function takeChanged(sessionID: string): Promise<ReadonlyMap<string, boolean>> {
  await noteChanges(sessionID);
  const { changed } = conversations.use(sessionID);
  const told = new Map([...changed].slice(0, MOST_TOLD));
  changed.clear();
  return told;
}

/** While no command of the conversation runs, all that changes is done by others. */
async function noteChanges(sessionID: string): Promise<void> {
  const { files, changed } = conversations.use(sessionID);
  for (const [file, one] of await lookAgain(files)) {
    if (one.isNoted) continue;
    changed.set(file, false);
    files.set(file, { ...one, isNoted: true });
  }
}

/** The same for commands that ran there before the engine was started anew. Then only the times tell. */
export async function changedSince(sessionID: string, folder: string, time: number): Promise<string[]> {
  const { files } = conversations.use(sessionID);
  await takeIn(files, folder);
  return [...files].flatMap(([file, { changedAt }]) => (changedAt > time ? file : [])).slice(0, MOST_TOLD);
}

/** Answers those that have changed since the last look. Forgets those that are gone. */
async function lookAgain(files: ReachedFiles): Promise<ReachedFiles> {
  const changed: ReachedFiles = new Map();
  const look = async ([file, known]: readonly [string, ReachedFile]) => {
    const now = await stateOf(file);
    if (!now) files.delete(file);
    if (!now || now.stamp === known.stamp) return;
    const one = { ...known, ...now };
    files.set(file, one);
    changed.set(file, one);
  };
  await Promise.all([...files].map(look));
  return changed;
}

async function takeIn(files: ReachedFiles, folder: string): Promise<void> {
  const found = (await filesBelow(placeOf(folder), MOST_FILES)).filter((file) => !files.has(file));
  const add = async (file: string) => {
    const state = await stateOf(file);
    if (state) files.set(file, state);
  };
  await Promise.all(found.map(add));
  for (const file of [...files.keys()].slice(0, Math.max(0, files.size - MOST_FILES))) files.delete(file);
}

const GIT_TIMEOUT_MS = 2000;

/** Those of the files in a folder that Git leaves out. Programs make them anew, as Python does after each change. */
export async function ignoredIn(folder: string, files: readonly string[]): Promise<readonly string[]> {
  const inside = files.filter((file) => file.startsWith(placeOf(folder) + path.sep));
  if (inside.length === 0) return [];
  const command = ["-C", folder, "check-ignore", "-z", "--stdin"];
  const asked = promisify(execFile)("git", command, { timeout: GIT_TIMEOUT_MS });
  // Without Git nobody reads it.
  asked.child.stdin?.on("error", () => undefined).end(inside.join("\0"));
  // It also fails where none of them is ignored.
  const found = await asked.catch(() => null);
  return found?.stdout.split("\0") ?? [];
}

/** Where a file may be that was moved or renamed since: that changes neither its kind nor what it holds. */
export async function filesLike(file: string, workspace: string, since: number): Promise<string[]> {
  const files = await filesBelow(placeOf(workspace), MOST_FILES);
  const alike = files.filter((one) => path.extname(one) === path.extname(file));
  const states = await Promise.all(alike.map(stateOf));
  return alike.filter((_, index) => (states[index]?.changedAt ?? 0) > since);
}

/** The nearest first. The folders in it share the room that is left, so that no large one takes it all. */
async function filesBelow(folder: string, most: number): Promise<string[]> {
  const listed = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const entries = listed.filter(({ name }) => !name.startsWith("."));
  const placesOf = (wanted: typeof entries) => wanted.map(({ name }) => path.join(folder, name));
  const found = placesOf(entries.filter((entry) => entry.isFile())).slice(0, most);
  const folders = placesOf(entries.filter((entry) => entry.isDirectory()));
  for (const [index, inside] of folders.entries()) {
    const room = Math.floor((most - found.length) / (folders.length - index));
    if (room > 0) found.push(...(await filesBelow(inside, room)));
  }
  return found;
}

/** Null for what is no file. A link to it, as versions make them, changes neither. */
const stateOf = (file: string): Promise<ReachedFile | null> =>
  stat(file).then(
    (found) =>
      found.isFile() ? { stamp: `${found.mtimeMs}:${found.size}`, changedAt: found.ctimeMs } : null,
    () => null,
  );
