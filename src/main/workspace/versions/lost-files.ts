import { readdir } from "node:fs/promises";
import path from "node:path";
import { isPathIn } from "../../../shared/engine-plugins/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import {
  decodeText,
  ensureWorkFolder,
  isPlainText,
  realPathOf,
  repositoriesIn,
  WORK_FOLDER,
} from "../../base/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { contentOf, examine, mapFew, unlessMissing } from "./disk.ts";
import type { StoredFile, VersionStore } from "./store.ts";
import { examineFiles, type ProtectedFile } from "./walk.ts";

/** A version's files, as each command is held against them. */
export interface VersionListing {
  readonly id: string;
  readonly stored: ReadonlyMap<string, StoredFile>;
  readonly leftOut: readonly string[];
  /** The names in each folder that holds files of the version. */
  readonly folders: ReadonlyMap<string, readonly string[]>;
  /** Those folders below the workspace that have a repository of their own. */
  readonly projects: readonly string[];
  /** The files that were found gone. */
  readonly gone: Set<string>;
  /** Those of them that the model knows to be lost. */
  readonly told: Set<string>;
  /** Files that had gone before the version, and of which the model knows that they have come back without some work. */
  readonly toldBack: Set<string>;
  /** Files that something else was written over, with the time of that, of which the model knows. */
  readonly toldOver: Set<string>;
}

type HeldFiles = Pick<VersionListing, "id" | "stored">;

/** File systems keep times less exactly than clocks. */
const TOLERANCE_MS = 1000;
/** A text that was moved and rewritten is found by its lines, as far as that takes no time. */
const COMPARED_BYTES = 256 * 1024;
const MOST_COMPARED = 2000;
/** What is not named here, nobody looks for. */
const NAMED_FILES = 100;
/** What LibreOffice, Word, Vim and SQLite keep beside a file while they have it open, and remove when they close it. */
const WHILE_OPEN = /^(?:\.~lock\..+#|~\$.+|\..+\.sw[a-p]|.+\.\w+-(?:wal|shm|journal))$/;
/** Copies of lost files go there, below the work folder. */
export const COPIES = "lost-files";

export const isOnlyWhileOpen = (file: string): boolean => WHILE_OPEN.test(path.posix.basename(file));

/** Who writes a file anew may leave its headings. */
export const isEmptied = (before: { readonly size: number }, now: { readonly size: number }): boolean =>
  now.size <= before.size / 10;

export async function listVersion(store: VersionStore, root: string, id: string): Promise<VersionListing> {
  const { stored, leftOut } = await store.filesOf(id);
  const folders = new Map<string, string[]>();
  for (const file of stored.keys()) {
    const folder = path.posix.dirname(file);
    const names = folders.get(folder);
    if (names) names.push(path.posix.basename(file));
    else folders.set(folder, [path.posix.basename(file)]);
  }
  const projects = await findProjects(root, folders.keys());
  const known = { gone: new Set<string>(), told: new Set<string>(), toldBack: new Set<string>() };
  return { id, stored, leftOut, folders, projects, ...known, toldOver: new Set() };
}

async function findProjects(root: string, folders: Iterable<string>): Promise<string[]> {
  const all = new Set<string>();
  for (const folder of folders)
    for (let step = folder; step !== "." && !all.has(step); step = path.posix.dirname(step)) all.add(step);
  const found = await mapFew([...all], async (folder) =>
    (await examine(path.join(root, folder, ".git"))) ? folder : [],
  );
  return found.flat();
}

/** Reads only folders that have changed since then: a name that goes changes its folder. */
export async function goneSince(root: string, since: number, { folders }: VersionListing): Promise<string[]> {
  const gone = await mapFew([...folders], async ([folder, names]) => {
    const place = path.join(root, folder);
    const stats = await examine(place);
    if (stats && stats.mtimeMs < since - TOLERANCE_MS) return [];
    const present = new Set(await unlessMissing(readdir(place)));
    return names.filter((name) => !present.has(name)).map((name) => path.posix.join(folder, name));
  });
  return gone.flat();
}

/** Whoever has brought a file back may lose it again. */
export async function forgetReturned(root: string, { gone, told }: VersionListing): Promise<void> {
  await mapFew([...gone], async (file) => {
    if (!(await examine(path.join(root, file)))) return;
    gone.delete(file);
    told.delete(file);
  });
}

/** Git changes these when it brings another state of the files: what goes then is in the user's own repository. */
const SWITCHED = ["HEAD", "ORIG_HEAD", "refs/stash"];

/** Tells of each file whether it lies in a repository that has brought another state since then, and so taken any of these. */
export async function findSwitched(
  root: string,
  gone: readonly string[],
  since: number,
): Promise<(file: string) => boolean> {
  const repositoryOf = repositoriesIn(root);
  const found = distinct(gone.map((file) => repositoryOf(path.join(root, file))));
  const switched = await mapFew(found, async (repository) => {
    const marks = repository ? SWITCHED.map((name) => path.join(repository.store, name)) : [];
    const isNew = (await mapFew(marks, examine)).some((stats) => stats !== null && stats.mtimeMs >= since);
    return isNew ? repository : [];
  });
  const all = new Set(switched.flat());
  return (file) => all.has(repositoryOf(path.join(root, file)));
}

/**
 * Whether git may have put files into place that nobody asked it to carry over: `git checkout FILE` and its like. A switch
 * to another branch leaves uncommitted work alone, and a stash keeps it.
 */
export async function mayHaveSetBack(repository: string, since: number): Promise<boolean> {
  const [index, ...others] = await mapFew(["index", "HEAD", "refs/stash"], async (name) => {
    const stats = await examine(path.join(repository, name));
    return stats !== null && stats.mtimeMs >= since;
  });
  return index === true && !others.includes(true);
}

/** Which files may differ from the version, and which of these hold content that is nowhere in the workspace any more. */
async function lookForContents(store: VersionStore, root: string, { id, stored }: HeldFiles) {
  const touched = await store.touchedSince(id);
  const sizes = new Set(touched.map((file) => stored.get(file)?.size));
  const present = await examineFiles(root, touched);
  const digests = new Map(
    await mapFew(present, async (file) => {
      const digest = sizes.has(file.size) ? await store.digestOfFile(file) : null;
      return [file.relative, digest] as const;
    }),
  );
  const isTouched = new Set(touched);
  const standing = new Set(digests.values());
  for (const [file, { digest }] of stored) if (!isTouched.has(file)) standing.add(digest);
  const known = touched.filter((file) => stored.get(file)?.size && !isOnlyWhileOpen(file));
  const missing = known.filter((file) => !standing.has(stored.get(file)?.digest ?? ""));
  return { present, digests, known, missing };
}

/** Reads files of the version. */
export type ReadStored = (
  files: readonly string[],
) => Promise<ReadonlyMap<string, { readonly content: Buffer | undefined }>>;

/**
 * The files of the version whose content is nowhere in the workspace any more, because they were removed or another of
 * its files was moved into their place. A file that was written to is none of these, be it under a new name.
 */
export async function findLost(
  store: VersionStore,
  root: string,
  listing: VersionListing,
  readStored: ReadStored,
): Promise<string[]> {
  const { present, digests, known, missing } = await lookForContents(store, root, listing);
  const digestOf = (file: string) => listing.stored.get(file)?.digest;
  const moved = new Set(known.filter((file) => !digests.has(file)).map(digestOf));
  const lost = missing.filter(
    (file) => !listing.told.has(file) && (!digests.has(file) || moved.has(digests.get(file) ?? "")),
  );
  const isShort = ({ size }: { readonly size: number }) => size <= COMPARED_BYTES;
  const written = present.filter((file) => isShort(file) && !moved.has(digests.get(file.relative) ?? ""));
  const compared = lost.filter((file) => isShort(listing.stored.get(file) ?? { size: 0 }));
  if (compared.length === 0 || compared.length * written.length > MOST_COMPARED) return lost;
  const contents = await readStored([...compared, ...written.map(({ relative }) => relative)]);
  const linesBefore = (file: string) => linesIn(contents.get(file)?.content);
  const gained = await mapFew(written, async ({ relative, absolute }) =>
    takeAway(linesIn(await contentOf(absolute)), linesBefore(relative)),
  );
  const found = findLikeness(new Map(compared.map((file) => [file, linesBefore(file)])), gained);
  return lost.filter((file) => !found.has(file));
}

/** For each line, how many letters of the text stand in it. A formatter changes the rest. */
type Lines = Map<string, number>;

function linesIn(content: Buffer | null | undefined): Lines {
  const lines: Lines = new Map();
  const text = content ? decodeText(content) : "";
  for (const line of isPlainText(text) ? text.split("\n") : []) {
    const letters = line.replace(/[^\p{L}\p{N}]+/gu, "");
    if (letters) lines.set(letters, (lines.get(letters) ?? 0) + letters.length);
  }
  return lines;
}

function takeAway(from: Lines, lines: Lines): Lines {
  for (const [line, size] of lines) from.set(line, Math.max((from.get(line) ?? 0) - size, 0));
  return from;
}

function shareIn(text: Lines, lines: Lines): number {
  let [all, held] = [0, 0];
  for (const [line, size] of lines) {
    all += size;
    held += Math.min(size, text.get(line) ?? 0);
  }
  return all && held / all;
}

/** The files of which most stands in one of the texts. What is there once is no second file's. */
function findLikeness(files: ReadonlyMap<string, Lines>, texts: readonly Lines[]): ReadonlySet<string> {
  const pairs = [...files].flatMap(([file, lines]) =>
    texts.map((text) => ({ file, lines, text, share: shareIn(text, lines) })),
  );
  const found = new Set<string>();
  for (const { file, lines, text } of pairs.toSorted((one, other) => other.share - one.share)) {
    if (found.has(file) || shareIn(text, lines) <= 0.5) continue;
    found.add(file);
    takeAway(text, lines);
  }
  return found;
}

/** A file of a version that holds something else now. */
export interface RewrittenFile {
  readonly file: string;
  readonly changedAt: number;
  /** A copy may bring the date of its content along. */
  readonly writtenAt: number;
  readonly version: HeldFiles;
  /** The digests of both contents. */
  readonly now: string;
  readonly before: string;
}

/** The files whose content is nowhere in the workspace any more, because something else was written in their place. */
export async function findRewritten(
  store: VersionStore,
  root: string,
  version: HeldFiles,
  isMeant: (file: ProtectedFile) => boolean,
): Promise<RewrittenFile[]> {
  const { present, missing } = await lookForContents(store, root, version);
  const lacking = new Set(missing);
  const rewritten = present.filter((file) => file.size > 0 && lacking.has(file.relative) && isMeant(file));
  return mapFew(rewritten, async (file) => {
    const before = version.stored.get(file.relative)?.digest ?? "";
    const now = (await store.digestOfFile(file)) ?? "";
    const { relative, changedAt, writtenAt } = file;
    return { file: relative, changedAt, writtenAt, version, now, before };
  });
}

/**
 * Those of the files that hold no new work now, but a copy of something from before `begun`: what they held themselves then,
 * what another file of the version holds, or what is older by its date.
 */
export async function findOlderCopies(
  store: VersionStore,
  rewritten: readonly RewrittenFile[],
  begun: number,
): Promise<RewrittenFile[]> {
  if (rewritten.length === 0) return [];
  const earlier = await store.usersContents(new Set(rewritten.map(({ file }) => file)), begun);
  const elsewhere = new Set(
    rewritten.flatMap(({ version }) => [...version.stored.values()].map(({ digest }) => digest)),
  );
  return rewritten.filter(
    ({ file, writtenAt, now }) =>
      writtenAt < begun - TOLERANCE_MS || elsewhere.has(now) || earlier.get(file)?.includes(now),
  );
}

/** Of calls that run side by side, each finds what any of them has done. */
export const tellOnce = <File extends Pick<RewrittenFile, "file" | "changedAt">>(
  files: readonly File[],
  { toldOver }: VersionListing,
): File[] =>
  files.filter(({ file, changedAt }) => {
    const key = `${changedAt} ${file}`;
    const isNew = !toldOver.has(key);
    toldOver.add(key);
    return isNew;
  });

/** Which files were rewritten that had gone before the version, and have come back. */
export async function findRewrittenBack(
  store: VersionStore,
  root: string,
  { id, stored, toldBack }: VersionListing,
): Promise<RewrittenFile[]> {
  const touched = await store.touchedSince(id);
  const fresh = new Set(touched.filter((file) => !stored.has(file) && !toldBack.has(file)));
  const held = fresh.size > 0 ? await store.lastHeld?.(fresh) : undefined;
  const rewritten = await mapFew([...(held ?? [])], async ([last, files]) => {
    const version = { id: last, stored: (await store.filesOf(last)).stored };
    return findRewritten(store, root, version, ({ relative }) => files.includes(relative));
  });
  return rewritten.flat();
}

const quoted = (word: string) => `'${word.replaceAll("'", `'\\''`)}'`;

const LOSSES = {
  gone: {
    what: "the content of these files of the user is nowhere in the workspace any more",
    why: "They were deleted, moved elsewhere or rewritten under a new name, or another file was moved to theirs.",
    putBack: "put them back under names that are free",
    otherwise: 'what became of them, and that "Versions" still has them as they were',
  },
  /** Since a job began that has outlasted its turn. */
  goneMeanwhile: {
    what: "since this job began, these files have gone from the workspace, and their content with them",
    why: "The user may have deleted them, or the job or another command.",
    putBack: "once the user has agreed, put them back under names that are free",
    otherwise: "that they are gone, unless the user has deleted them",
  },
  setBack: {
    what: "changes that were not committed have been thrown away, in these files",
    why: "They hold what the repository has. What they held before, any work of the user in it too, is nowhere in the workspace any more.",
    putBack: "put them back in their place",
    otherwise: 'that these changes are gone, and that "Versions" still has them',
  },
  copiedOver: {
    // By its date it may be newer: the user often wants the next draft under the old name.
    what: "while this command ran, something that was there before this task, maybe under another name, has taken the place of what stood in these files",
    why: "What they held before, any newer work of the user in it too, is nowhere in the workspace any more.",
    putBack: "put back what is newer there",
    // What the user has written during the turn is in none of the listed versions.
    otherwise: 'what has taken their place, and that to reject them under "File changes" undoes that',
  },
};

interface KeptVersion {
  readonly store: VersionStore;
  readonly root: string;
  readonly id: string;
}

/**
 * For the model: brings copies of a version's files into a new folder below the work folder. Beside those from another time,
 * they would all be put back together.
 */
export function copyingCommand({ store, root, id }: KeptVersion, files: readonly string[]): string {
  ensureWorkFolder(root, COPIES);
  const folder = `${WORK_FOLDER}/${COPIES}/${new Date().toISOString().replaceAll(":", "-")}`;
  const named = files.slice(0, NAMED_FILES).map(quoted).join(" ");
  return `mkdir -p ${folder} && ${store.archiveCommand(id, named)} | tar -x -C ${folder}`;
}

/** For the model, with a command that brings copies of the lost files. */
export function describeLoss(
  version: KeptVersion,
  kind: keyof typeof LOSSES,
  lost: readonly string[],
): string {
  const { places } = lost.length > 0 ? findPrivatePlaces(version.root) : { places: [] };
  // A private file that the user has moved or deleted is theirs alone, and its name may tell something.
  const isPrivate = (file: string) =>
    places.some((place) => isPathIn(place, realPathOf(path.join(version.root, file))));
  const files = lost.filter((file) => !isPrivate(file));
  if (files.length === 0) return "";
  const { what, why, putBack, otherwise } = LOSSES[kind];
  const named = files.slice(0, NAMED_FILES);
  const more = files.length > named.length ? ` and ${files.length - named.length} more` : "";
  return (
    `[Tovix: ${what}: ${named.map((file) => JSON.stringify(file)).join(", ")}${more}. ${why} If that was not meant, ` +
    `get copies with \`${copyingCommand(version, named)}\`, and ${putBack}. ` +
    `Otherwise say in your answer ${otherwise}.]`
  );
}
