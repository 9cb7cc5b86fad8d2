import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import {
  EARLIER_FOLDER,
  isPathIn,
  PASSED_OVER_LIST,
  SAVED_VERSIONS,
} from "../../../shared/engine-plugins/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import {
  decodeText,
  ensureWorkFolder,
  isOnlyWhileOpen,
  isPlainText,
  looksLikeText,
  realPathOf,
  WORK_FOLDER,
} from "../../base/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { contentOf, examine, mapFew, unlessMissing } from "./disk.ts";
import { PICTURE, withDocumentTexts } from "./document-texts.ts";
import { findInRenamed } from "./moved-folders.ts";
import type { PastContent } from "./past-contents.ts";
import type { KeptFile, StoredFiles, VersionStore } from "./store.ts";
import { examineFiles, type ProtectedFile } from "./walk.ts";

/** A version's files, as each command is held against them. */
export interface VersionListing extends StoredFiles {
  readonly id: string;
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
  /** Files that something else was written over, of which the model knows, with the time of that and with what they held. */
  readonly toldOver: Set<string>;
}

type HeldFiles = Pick<VersionListing, "id" | "stored">;

/** File systems keep times less exactly than clocks. */
const TOLERANCE_MS = 1000;
/** A text that was moved and rewritten is found by its lines, as far as that takes no time. */
export const COMPARED_BYTES = 256 * 1024;
/** Documents are larger than their texts. */
export const DOCUMENT_BYTES = 8 * 2 ** 20;
const MOST_READ_BYTES = 64 * 2 ** 20;
const MOST_COMPARED = 2000;
const MOST_READ = 200;
/** What is not named here, nobody looks for. */
const NAMED_FILES = 100;
/** Less than this is soon written again, and a value of one line is mostly changed on purpose. */
const LEAST_LETTERS = 20;
/** What git writes around the two sides of a conflict. */
const CONFLICT_MARK = /^(?:<{7} |\|{7}|>{7} )/;
const WORDS =
  /(?=([\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]{2}))|((?:(?![\p{sc=Han}\p{sc=Hira}\p{sc=Kana}])[\p{L}\p{N}])+)/gu;
/** Copies of lost files go there, below the work folder. */
export const COPIES = "lost-files";

/** Who writes a file anew may leave its headings. */
export const isEmptied = (before: { readonly size: number }, now: { readonly size: number }): boolean =>
  now.size <= before.size / 10;

export async function listVersion(store: VersionStore, root: string, id: string): Promise<VersionListing> {
  const files = await store.filesOf(id);
  const folders = new Map<string, string[]>();
  for (const file of files.stored.keys()) {
    const folder = path.posix.dirname(file);
    const names = folders.get(folder);
    if (names) names.push(path.posix.basename(file));
    else folders.set(folder, [path.posix.basename(file)]);
  }
  const projects = await findProjects(root, folders.keys());
  const known = { gone: new Set<string>(), told: new Set<string>(), toldBack: new Set<string>() };
  return { ...files, id, folders, projects, ...known, toldOver: new Set() };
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

/** Which files may differ from the version, and which of these hold content that is nowhere in the workspace any more. */
async function lookForContents(
  store: VersionStore,
  root: string,
  { stored }: HeldFiles,
  touched: readonly string[],
) {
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

/** The lines of texts, each by its letters: a formatter changes the rest. */
export const linesOfAll = (texts: Iterable<Buffer>): ReadonlyMap<string, string> =>
  new Map([...texts].flatMap((text) => [...linesOf(text)]));

/** What files hold, by their path, as far as that is to be compared. */
export async function readTexts(files: readonly ProtectedFile[]): Promise<ReadonlyMap<string, Buffer>> {
  const short = files.filter(({ size, isClosed }) => size <= COMPARED_BYTES && !isClosed);
  const read = await mapFew(short.slice(0, MOST_READ), async ({ relative, absolute }) => {
    const content = await contentOf(absolute);
    return content ? ([[relative, content]] as const) : [];
  });
  return new Map(read.flat());
}

/** What versions held in the place of these files, by the file, as far as there is room for it. */
export async function readBefore(
  store: VersionStore,
  files: readonly RewrittenFile[],
): Promise<ReadonlyMap<RewrittenFile, Buffer | undefined>> {
  let left = MOST_READ_BYTES;
  const short = files
    .filter(({ file, version }) => {
      const size = version.stored.get(file)?.size ?? 0;
      if (size > Math.min(left, DOCUMENT_BYTES)) return false;
      left -= size;
      return true;
    })
    .slice(0, MOST_READ);
  const read = await mapFew([...new Set(short.map(({ version }) => version))], async (version) => {
    const own = short.filter((one) => one.version === version);
    const names = own.map(({ file }) => file);
    const contents = await readStored(store, version.id, names, version.stored);
    return own.map((one) => [one, contents.get(one.file)?.content] as const);
  });
  return new Map(read.flat());
}

/** More would hold up the main process, which takes them out of git's output. */
const READ_AT_ONCE_BYTES = 2 ** 20;

export async function readStored(
  store: VersionStore,
  id: string,
  paths: readonly string[],
  known?: StoredFiles["stored"],
): Promise<Map<string, KeptFile>> {
  const stored = known ?? (await store.filesOf(id)).stored;
  const held = paths.filter((one) => stored.has(one));
  if (held.length === 0) return new Map();
  const digestOf = (file: string) => stored.get(file)?.digest ?? "";
  const bytes = held.reduce((sum, one) => sum + (stored.get(one)?.size ?? 0), 0);
  if (store.read && bytes <= READ_AT_ONCE_BYTES) {
    const contents = await store.read(distinct(held.map(digestOf)));
    return new Map(
      held.map((one) => [one, { content: contents.get(digestOf(one)), mode: stored.get(one)?.mode }]),
    );
  }
  const scratch = await mkdtemp(path.join(tmpdir(), "tovix-version-"));
  try {
    const unpacked = path.join(scratch, "files");
    await store.unpack(id, held, unpacked);
    const files = await mapFew(held, async (one) => {
      const content = await readFile(path.join(unpacked, one));
      return [one, { content, mode: stored.get(one)?.mode }] as const;
    });
    return new Map(files);
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
}

/** Those of the files whose content a commit or a stash has. */
type HeldByGit = <Gone extends { readonly file: string; readonly before: string }>(
  files: readonly Gone[],
) => Promise<readonly Gone[]>;

/**
 * The files of the version whose content is nowhere in the workspace any more, because they were removed or another of
 * its files was moved into their place. A file that was written to is none of these, be it under a new name, or in a folder
 * with one.
 */
export async function findLost(
  store: VersionStore,
  root: string,
  { listing, savedAt }: { readonly listing: VersionListing; readonly savedAt: number },
  heldByGit: HeldByGit,
): Promise<string[]> {
  const touched = await store.touchedSince(listing.id);
  const { present, digests, known, missing } = await lookForContents(store, root, listing, touched);
  const renamed = await findInRenamed(root, touched, { stored: listing.stored, savedAt });
  const digestOf = (file: string) => listing.stored.get(file)?.digest;
  const moved = new Set(known.filter((file) => !digests.has(file)).map(digestOf));
  const suspects = missing.flatMap((file) => {
    const isGone = !digests.has(file) || moved.has(digests.get(file) ?? "");
    return isGone && !renamed.has(file) && !listing.told.has(file)
      ? { file, before: digestOf(file) ?? "" }
      : [];
  });
  const held = new Set(await heldByGit(suspects));
  const lost = suspects.flatMap((one) => (held.has(one) ? [] : one.file));
  const isShort = ({ size }: { readonly size: number }) => size <= COMPARED_BYTES;
  const written = present.filter((file) => isShort(file) && !moved.has(digests.get(file.relative) ?? ""));
  const compared = lost.filter((file) => isShort(listing.stored.get(file) ?? { size: 0 }));
  if (compared.length === 0 || compared.length * written.length > MOST_COMPARED) return lost;
  const contents = await readStored(
    store,
    listing.id,
    [...compared, ...written.map(({ relative }) => relative)],
    listing.stored,
  );
  return withDocumentTexts(async (asText) => {
    const linesOfFile = async (content: Buffer | null | undefined) => {
      const text = await asText(content);
      // It says nothing of what the picture shows.
      return linesIn(text === PICTURE ? null : text);
    };
    const linesBefore = (file: string) => linesOfFile(contents.get(file)?.content);
    const gained = await mapFew(written, async ({ relative, absolute }) =>
      takeAway(await linesOfFile(await contentOf(absolute)), await linesBefore(relative)),
    );
    const former = await mapFew(compared, async (file) => [file, await linesBefore(file)] as const);
    const found = findLikeness(new Map(former), gained);
    return lost.filter((file) => !found.has(file));
  });
}

/** For each line, how many letters of the text stand in it. A formatter changes the rest. */
export type Lines = Map<string, number>;

/** With signs such as an emoji or "<=", which no formatter changes. Of lines like "=====" nothing is left. */
export const lettersOf = (line: string): string =>
  /[\p{L}\p{N}\p{So}]/u.test(line) ? line.replace(/[^\p{L}\p{N}\p{S}]+/gu, "") : "";

function linesIn(content: Buffer | null | undefined): Lines {
  const lines: Lines = new Map();
  const text = content ? decodeText(content) : "";
  for (const line of isPlainText(text) ? text.split("\n") : []) {
    const letters = lettersOf(line);
    if (letters) lines.set(letters, (lines.get(letters) ?? 0) + letters.length);
  }
  return lines;
}

/** The lines of a text, each by its letters. */
type ReadonlyLines = Pick<ReadonlyMap<string, string>, "has">;

function linesOf(content: Buffer | null | undefined): Map<string, string> {
  const text = content ? decodeText(content) : "";
  const lines = looksLikeText(text) ? text.split("\n") : [];
  return new Map(lines.map((line) => [lettersOf(line), line] as const).filter(([letters]) => letters));
}

/** How many letters of the lines stand in each word, or pair of signs where no space parts the words. */
export function wordsIn(lines: readonly (readonly [string, string])[]): Lines {
  const words: Lines = new Map();
  for (const [, line] of lines)
    for (const [, pair, word = pair] of line.matchAll(WORDS))
      if (word) words.set(word, (words.get(word) ?? 0) + word.length);
  return words;
}

/** The words that lines have more often than those in whose place they stand. */
export function wordsBrought(lines: readonly string[], before: readonly string[]): ReadonlySet<string> {
  const [words = new Map(), former = new Map()] = [lines, before].map((some) =>
    wordsIn(some.map((line) => ["", line])),
  );
  return new Set([...takeAway(words, former)].flatMap(([word, size]) => (size > 0 ? word : [])));
}

export const sizeOf = (lines: Lines): number => [...lines.values()].reduce((sum, size) => sum + size, 0);

export function takeAway(from: Lines, lines: Lines): Lines {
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
  /**
   * "madeAnew": only what the user had changed there is gone. "takenBack": a task had made what is gone. "letGo": only a stash or a
   * branch had it.
   */
  readonly loss?: "madeAnew" | "takenBack" | "letGo";
}

/** Of the files whose content is nowhere in the workspace any more, those that are meant, by what stands in their place now. */
export async function findRewritten(
  store: VersionStore,
  root: string,
  version: HeldFiles,
  touched: readonly string[],
  isMeant: (file: string, present: ProtectedFile | undefined) => boolean,
): Promise<RewrittenFile[]> {
  const { present, missing } = await lookForContents(store, root, version, touched);
  const standing = new Map(present.map((file) => [file.relative, file]));
  const rewritten = missing.filter((file) => isMeant(file, standing.get(file)));
  return mapFew(rewritten, async (file) => {
    const one = standing.get(file);
    const now = (one && (await store.digestOfFile(one))) ?? "";
    const { changedAt = 0, writtenAt = 0 } = one ?? {};
    return { file, changedAt, writtenAt, version, now, before: version.stored.get(file)?.digest ?? "" };
  });
}

/** What is known of files that something was written over. */
interface Origins {
  /** Those that hold a copy of something from before the turn now. */
  readonly older: ReadonlySet<RewrittenFile>;
  /** Those that held what no task had made. */
  readonly users: ReadonlySet<RewrittenFile>;
  /** Those that held what a task had made, and the user has not accepted. */
  readonly tasks: ReadonlySet<RewrittenFile>;
}

/**
 * A copy holds what the file held itself before `begun`, when `last` was the newest version, what another file of the version
 * holds, or what is older by its date. To have the file's own earlier content back in the place of what the assistant has made
 * loses nothing of the user, and `hasHeld` knows that of large files. What others have `saved` since then is the user's as well,
 * though no version of the history has it.
 */
export async function findOrigins(
  store: VersionStore,
  rewritten: readonly RewrittenFile[],
  {
    begun,
    last,
    saved,
    hasHeld,
  }: {
    readonly begun: number;
    readonly last: string;
    readonly saved: ReadonlySet<RewrittenFile>;
    readonly hasHeld: (file: string) => Promise<boolean>;
  },
): Promise<Origins> {
  const contents = await store.pastContents(new Set(rewritten.map(({ file }) => file)), last);
  const pastOf = ({ file }: RewrittenFile) => contents.get(file) ?? [];
  // A task had made this of that text before, and the user has taken it back since: now they want it after all.
  const isMadeAgain = (one: RewrittenFile) => {
    const made = pastOf(one).findIndex(({ digest, isUsers }) => digest === one.now && !isUsers);
    return made >= 0 && pastOf(one).some(({ digest }, index) => index > made && digest === one.before);
  };
  const fresh = rewritten.filter((one) => !isMadeAgain(one));
  const users = new Set(
    fresh.filter(
      (one) => saved.has(one) || pastOf(one).some(({ digest, isUsers }) => digest === one.before && isUsers),
    ),
  );
  const versions = new Set(rewritten.map(({ version }) => version));
  const elsewhere = new Set(
    [...versions].flatMap(({ stored }) => [...stored.values()].map(({ digest }) => digest)),
  );
  const older = await mapFew(fresh, async (one) => {
    const isCopy = one.writtenAt < begun - TOLERANCE_MS || elsewhere.has(one.now);
    const isBack = pastOf(one).some(({ digest }) => digest === one.now);
    if (users.has(one)) return isCopy || isBack ? one : [];
    return isCopy && !isBack && !(await hasHeld(one.file)) ? one : [];
  });
  const isOfTask = (one: RewrittenFile) =>
    pastOf(one).some(({ digest, isUsers }) => digest === one.before && !isUsers);
  return { older: new Set(older.flat()), users, tasks: new Set(rewritten.filter(isOfTask)) };
}

/** A file that something was written over. */
interface OverwrittenText {
  readonly before: Buffer | undefined;
  readonly now: Buffer | null | undefined;
  /** How the command has found it, where the turn had worked on it by then. */
  readonly found: Buffer | undefined;
  /** It holds a copy of something older now. */
  readonly isOlder: boolean;
  readonly isUsers: boolean;
}

/**
 * Whether work is lost with what a file held: lines that no commit has, and that stand neither there now nor elsewhere. An
 * older copy has cost all that came after it. Anything else may be an edit, which leaves most of the lines, or at least of
 * their words.
 */
export function isWorkLost(
  { before, now, found, isOlder, isUsers }: OverwrittenText,
  { committed, elsewhere }: { readonly committed: ReadonlyLines; readonly elsewhere: ReadonlyLines },
): boolean {
  const lines = linesOf(before);
  if (!before || lines.size === 0) return isOlder;
  // Laid out anew, as by a formatter, it is all there still.
  if (now && lettersOf(decodeText(now)) === lettersOf(decodeText(before))) return false;
  const present = linesOf(now);
  const own = [...lines].filter(([letters, line]) => !committed.has(letters) && !CONFLICT_MARK.test(line));
  const isGone = ([letters]: readonly [string, string]) => !present.has(letters) && !elsewhere.has(letters);
  if (isOlder || !isUsers) return isOlder && own.some(isGone);
  const inWork = found && linesOf(found);
  const open = own.filter(([letters]) => inWork?.has(letters) ?? true);
  const gone = wordsIn(open.filter(isGone));
  const fresh = wordsIn([...present].filter(([letters]) => !lines.has(letters)));
  const lost = sizeOf(gone) * (1 - shareIn(fresh, gone));
  return lost > LEAST_LETTERS && lost > sizeOf(wordsIn(open)) / 2;
}

/** Whether a text has more lines from another one than from what stood in its place: then it is no edit of that. */
export function isMadeFrom(
  other: Buffer,
  now: Buffer | null,
  { before }: { readonly before: Buffer | undefined },
): boolean {
  const [from, earlier] = [linesOf(other), linesOf(before)];
  const present = [...linesOf(now).keys()];
  return present.filter((line) => from.has(line)).length > present.filter((line) => earlier.has(line)).length;
}

/** Of calls that run side by side, and of jobs, each finds what any of them has done. */
export const tellOnce = <File extends Pick<RewrittenFile, "file" | "changedAt" | "before">>(
  files: readonly File[],
  { toldOver }: VersionListing,
  all: readonly VersionListing[],
): File[] =>
  files.filter(({ file, changedAt, before }) => {
    const key = `${changedAt} ${file}`;
    const isNew = !all.some((listing) => listing.toldOver.has(key));
    toldOver.add(key).add(`${before} ${file}`);
    return isNew;
  });

/** Whether the model knows that this content of the file is gone, or a part of it. */
export const isToldOver = ({ file, before }: RewrittenFile, { toldOver }: VersionListing): boolean =>
  toldOver.has(`${before} ${file}`);

/** Which files were rewritten that had gone before the version, and have come back. */
export async function findRewrittenBack(
  store: VersionStore,
  root: string,
  { stored, toldBack }: VersionListing,
  touched: readonly string[],
): Promise<RewrittenFile[]> {
  const fresh = new Set(touched.filter((file) => !stored.has(file) && !toldBack.has(file)));
  const held = fresh.size > 0 ? await store.lastHeld?.(fresh) : undefined;
  const rewritten = await mapFew([...(held ?? [])], async ([last, files]) => {
    const version = { id: last, stored: (await store.filesOf(last)).stored };
    const isMeant = (file: string, present?: ProtectedFile) => present !== undefined && files.includes(file);
    return findRewritten(store, root, version, await store.touchedSince(last), isMeant);
  });
  return rewritten.flat();
}

const quoted = (word: string) => `'${word.replaceAll("'", `'\\''`)}'`;

const LOSSES = {
  gone: {
    what: "the content of these files is nowhere in the workspace any more",
    why: "They were deleted, moved elsewhere or rewritten under a new name, or another file was moved to theirs.",
    putBack: "put them back under names that are free",
    otherwise: 'what became of them, and that "Versions" still has them as they were',
  },
  /** While a command or a job ran, of which the model knows what it writes. */
  passedOver: {
    what: "while this command or a background job ran, these files were written without what had been saved there since",
    why:
      "A program does that when it has read them before. Where none of yours writes there, the user has taken it back, and " +
      "nothing is to be done.",
    putBack: "put back what is missing there, beside what the program was to change",
    otherwise: "nothing about this",
  },
  /** Since a job began that has outlasted its turn. */
  goneMeanwhile: {
    what: "since this job began, these files have gone from the workspace, and their content with them",
    why: "The user may have deleted them, or the job or another command.",
    putBack: "once the user has agreed, put them back under names that are free",
    otherwise: "that they are gone, unless the user has deleted them",
  },
  writtenOver: {
    what: "while this command ran, work that stands nowhere else was written over or thrown away, in these files",
    why: "What they held before, any work of the user in it too, is in no commit, no stash and no other file.",
    putBack: "put back what is missing there",
    // What the user has written during the turn is in none of the listed versions.
    otherwise:
      'what has taken its place, and that to reject these files under "File changes" undoes that, unless the user has ' +
      "asked for just this",
  },
  letGo: {
    what: "a stash or a branch has gone, and with it work that stands nowhere else, in these files",
    why: "Any work of the user in it has gone too.",
    putBack: "put back what is missing there",
    otherwise: "what is lost with that, unless the user has asked for just this",
  },
  /** Mostly because the user has asked for just that. */
  takenBack: {
    what: "this command has taken out of these files what an earlier task had made there",
    why: "No commit, no stash and no other file has that.",
    putBack: "put back what is missing there",
    otherwise: "nothing about this",
  },
  /** Whether the user has asked for that, the model knows. */
  madeAnew: {
    what: "this command has written these files anew without what the user had changed in them since a task made them",
    why: "A script that makes a file a second time knows nothing of that.",
    putBack: "put back what the user had changed there, and tell them",
    otherwise: "nothing about this",
  },
  /** What others may have saved, or a command: nobody but the model can tell. */
  thrownAway: {
    what: "this command has thrown away what was saved in these files while you were at work",
    why: "The user may have saved it, and no commit, no stash and no other file has it.",
    putBack: "put back what your own commands had not written, and tell the user",
    otherwise: "nothing about this",
  },
  writtenMeanwhile: {
    what: "since this job began, work that stands nowhere else was written over or thrown away, in these files",
    why: "The job may have done that, or the user, or a call of yours, and then it was meant.",
    putBack: "once the user has agreed, put back what is missing there",
    otherwise: "what has taken its place, unless that was meant",
  },
};

/** For the model, which alone knows what its command was to do. */
export const MAYBE_OTHERS =
  "[Tovix: a command of another conversation ran at the same time, and may have done that, as the user has asked there. " +
  "Undo only what your own command has done, and tell the user of the rest.]";

interface KeptVersion {
  readonly store: VersionStore;
  readonly root: string;
  readonly id: string;
}

/**
 * For the model: brings copies of a version's files into a new folder below the work folder. Beside those from another time,
 * they would all be put back together.
 */
function copyingCommand({ store, root, id }: KeptVersion, files: readonly string[]): string {
  ensureWorkFolder(root, COPIES);
  const folder = `${WORK_FOLDER}/${COPIES}/${new Date().toISOString().replaceAll(":", "-")}`;
  const named = files.slice(0, NAMED_FILES).map(quoted).join(" ");
  return `mkdir -p ${folder} && ${store.archiveCommand(id, named)} | tar -x -C ${folder}`;
}

/** Where something is private, no command can read the saved versions, which hold it too. */
const areVersionsClosed = (root: string, places: readonly string[]): boolean =>
  SAVED_VERSIONS.some((name) => places.includes(realPathOf(path.join(root, name))));

/** A private file that the user has moved or deleted is theirs alone, and its name may tell something. */
export const withoutPrivate = (root: string, places: readonly string[], files: readonly string[]): string[] =>
  files.filter((file) => !places.some((place) => isPathIn(place, realPathOf(path.join(root, file)))));

export function nameSome(files: readonly string[]): string {
  const named = files.slice(0, NAMED_FILES).map((file) => JSON.stringify(file));
  const more = files.length > named.length ? ` and ${files.length - named.length} more` : "";
  return named.join(", ") + more;
}

/** The loss of a file's content, of which a version has a copy. */
export interface Loss extends PastContent {
  readonly kind: keyof typeof LOSSES;
  /** Of what was saved meanwhile, the digest of what stood there before that. */
  readonly from?: string;
}

/**
 * For the model: of each file only what is known best. Where something is known to be lost, nobody says of what was saved there
 * meanwhile that the user may have taken it back. That copy alone is told when it was made of the other one.
 */
export function describeLosses(version: Omit<KeptVersion, "id">, losses: readonly Loss[]): string[] {
  const known = new Map(losses.flatMap(({ file, kind }) => (kind === "passedOver" ? [] : [[file, kind]])));
  const replaced = new Set(losses.map(({ file, from }) => `${from} ${file}`));
  const contents = new Set<string>();
  const told = losses
    .filter(({ file, before }) => !replaced.has(`${before} ${file}`))
    // Several versions may have it.
    .filter(({ file, before }) => contents.size < contents.add(`${before} ${file}`).size)
    .map((one) => ({ ...one, kind: known.get(one.file) ?? one.kind }));
  return distinct(told.map(({ kind }) => kind)).flatMap((kind) => {
    const alike = told.filter((one) => one.kind === kind);
    return distinct(alike.map((one) => one.version)).map((id) => {
      const files = alike.flatMap((one) => (one.version === id ? one.file : []));
      return describeLoss({ ...version, id }, kind, files);
    });
  });
}

/** With a command that brings copies of the lost files. */
function describeLoss(version: KeptVersion, kind: keyof typeof LOSSES, lost: readonly string[]): string {
  const { places } = lost.length > 0 ? findPrivatePlaces(version.root) : { places: [] };
  // The application writes its lists of private files itself, and "Versions" brings none back.
  const isList = (file: string) => path.posix.basename(file) === PASSED_OVER_LIST;
  const files = withoutPrivate(version.root, places, lost).filter((file) => !isList(file));
  if (files.length === 0) return "";
  const { what, why, putBack, otherwise } = LOSSES[kind];
  const named = files.slice(0, NAMED_FILES);
  const remedy = areVersionsClosed(version.root, places)
    ? `\`read\` \`${EARLIER_FOLDER}/PATH\` for each of them, which brings copies from before, and ${putBack}`
    : `get copies with \`${copyingCommand(version, named)}\`, and ${putBack}`;
  return (
    `[Tovix: ${what}: ${nameSome(files)}. ${why} If that was not meant, ` +
    `${remedy}. ` +
    `Otherwise say in your answer ${otherwise}.]`
  );
}
