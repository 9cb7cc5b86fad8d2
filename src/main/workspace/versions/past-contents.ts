/* What stood in files once, and has to be known for longer than it stands there. Kept beside the versions, for a restart. */
import { constants } from "node:fs";
import { appendFile, readFile } from "node:fs/promises";
import path from "node:path";
import { distinct } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, writeFileAtomic } from "../../base/index.ts";
import { mapFew, unlessMissing } from "./disk.ts";
import type { FoundContent, VersionStore } from "./store.ts";
import { examineFiles } from "./walk.ts";

export interface PastContent {
  readonly file: string;
  /** The digest of the content. */
  readonly before: string;
  /** One that holds it; empty where it is found by the content. */
  readonly version: string;
}

/**
 * "users": what is the user's, though a task's version was the first to hold it. "tasks": what a task has left that was
 * stopped, of which no version was saved. "excused": what commands have taken from files while a commit or a stash had it.
 * "replaced": what a turn had gone on from before git took the file away, so that nobody misses it when that is back. "passedOver":
 * what the user had saved while something ran that has written over it, with the digest of what they had made that of as
 * `version`. "stashes": those that commands have made, by their ids. "lost": what commands and jobs have cost, and no version of the
 * history has. "commits": those that commands have made, by their ids, each with the files in which it has the user's work, or with
 * none, and as `version` what `UsersPart` says of it, nothing for "open". "commands": when these ran, each with its end as
 * `version` and its start as `before`. "waiting": when the turn began that has left a stash which git takes out only after a merge or
 * the like.
 */
type Kind =
  | ("users" | "tasks" | "excused" | "replaced" | "passedOver" | "stashes" | "lost" | "commits")
  | ("commands" | "waiting");
type Place = Pick<VersionStore, "folder">;

const MOST = 5000;
const END = "\0";
const { O_APPEND, O_CREAT, O_WRONLY, O_NOFOLLOW } = constants;

const placeOf = ({ folder }: Place, kind: Kind): string => path.join(folder, `${kind}-contents`);

export const recordOf = ({ version, before, file }: PastContent): string => `${version} ${before} ${file}`;

/** As `recordOf` writes them, the latest last. */
export async function readPast(store: Place, kind: Kind): Promise<ReadonlySet<string>> {
  const text = (await unlessMissing(readFile(placeOf(store, kind), "utf8"))) ?? "";
  const records = text.split(END).filter(Boolean);
  if (records.length > 2 * MOST) writePast(store, kind, records.slice(-MOST));
  return new Set(records);
}

/** What the user had saved in a file while something ran that has written over it, and what they had made that of; empty for no file. */
export interface PassedOver {
  readonly saved: string;
  readonly from: string;
}

/** By the file, the latest first. All by their digests. */
export async function readPassedOver(store: Place): Promise<ReadonlyMap<string, readonly PassedOver[]>> {
  const contents = new Map<string, PassedOver[]>();
  for (const record of await readPast(store, "passedOver")) {
    const [from = "", saved = "", ...words] = record.split(" ");
    const file = words.join(" ");
    contents.set(file, [{ saved, from }, ...(contents.get(file) ?? [])]);
  }
  return contents;
}

/** What is said of a user's part in a commit, the strongest last. */
const PARTS = ["committed", "unclear", "open"] as const;

/** A file in which a commit has work of the user's. */
export interface UsersPart {
  readonly file: string;
  /**
   * "open": a command has committed what they had not. "unclear": nobody knows whether that is theirs. "committed": they have done so
   * themselves, and know of it.
   */
  readonly was: (typeof PARTS)[number];
}

/** Each file once. */
export function joinParts(parts: readonly UsersPart[]): readonly UsersPart[] {
  const sorted = PARTS.flatMap((was) => parts.filter((part) => part.was === was));
  return [...new Map(sorted.map((part) => [part.file, part])).values()];
}

/** By the version that has them, the files that held what is lost. */
export async function readLost(store: Place): Promise<ReadonlyMap<string, readonly string[]>> {
  const lost = new Map<string, string[]>();
  for (const record of await readPast(store, "lost")) {
    const [version = "", , ...words] = record.split(" ");
    // The records may have come with a stranger's folder.
    if (/^[\da-f]{40,64}$/.test(version))
      lost.set(version, distinct([...(lost.get(version) ?? []), words.join(" ")]));
  }
  return lost;
}

/** By the commits that commands have made, the files in which these have the user's work, or may have it. */
export async function readCommits(store: Place): Promise<ReadonlyMap<string, readonly UsersPart[]>> {
  const commits = new Map<string, UsersPart[]>();
  for (const record of await readPast(store, "commits")) {
    const [mark, id = "", ...words] = record.split(" ");
    const [file, was] = [words.join(" "), PARTS.find((one) => one === mark) ?? "open"];
    commits.set(id, [...(commits.get(id) ?? []), ...(file ? [{ file, was }] : [])]);
  }
  return commits;
}

/** Infinity where no stash waits. */
export async function stashWaitsSince(store: Place): Promise<number> {
  const [since] = await readPast(store, "waiting");
  return Number(since) || Number.POSITIVE_INFINITY;
}

/** Adds them to the end, since a user may accept a thousand files one by one. Never throws: a loss is told all the same. */
export async function notePast(store: Place, kind: Kind, contents: readonly PastContent[]): Promise<void> {
  if (contents.length === 0) return;
  // The folder may be a stranger's, and a link in it lead anywhere.
  const flag = O_APPEND | O_CREAT | O_WRONLY | O_NOFOLLOW;
  await appendFile(placeOf(store, kind), asText(contents.map(recordOf)), { flag }).catch((error) =>
    getLogger("workspace-version").warn("past contents are not kept: %s", errorMessage(error)),
  );
}

export function writePast(store: Place, kind: Kind, records: readonly string[]): void {
  writeFileAtomic(placeOf(store, kind), asText(records), { isExpendable: true });
}

const asText = (records: readonly string[]): string => records.map((one) => one + END).join("");

/** Stands in place of a version: a task has made it, and the user has accepted that. */
const ACCEPTED = "accepted";

/** Notes whose it is what these files hold, whoever brings it back. */
export async function noteHeld(
  store: VersionStore,
  root: string,
  kind: "users" | "tasks" | typeof ACCEPTED,
  files: readonly string[],
): Promise<void> {
  const isAccepted = kind === ACCEPTED;
  const contents = await mapFew(await examineFiles(root, files), async (file) => {
    const before = await store.digestOfFile(file);
    return before ? { file: file.relative, before, version: isAccepted ? ACCEPTED : "" } : [];
  });
  await notePast(store, isAccepted ? "users" : kind, contents.flat());
}

/** Notes that a task has made what these files hold in the newest version, unless they had held that before. */
export async function noteMade(
  store: VersionStore,
  root: string,
  newest: string,
  files: readonly string[],
): Promise<void> {
  if (files.length === 0) return;
  const contents = await store.pastContents(new Set(files), newest);
  const made = files.filter((file) => {
    const [now, ...earlier] = contents.get(file) ?? [];
    return now && !earlier.some(({ digest }) => digest === now.digest);
  });
  await noteHeld(store, root, "tasks", made);
}

/** Tells whose a content is, by the version that was the first to hold it. */
export async function readOwners(store: Place) {
  const [users, tasks] = [await readPast(store, "users"), await readPast(store, "tasks")];
  return (
    file: string,
    before: string,
    { isOfTask }: { readonly isOfTask: boolean },
  ): Pick<FoundContent, "isUsers" | "isMade"> => {
    const record = recordOf({ file, before, version: "" });
    const isMade = (isOfTask || tasks.has(record)) && !users.has(record);
    return { isMade, isUsers: !isMade || users.has(recordOf({ file, before, version: ACCEPTED })) };
  };
}
