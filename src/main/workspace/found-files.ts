import { existsSync } from "node:fs";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import type { FileChange, WorkspaceVersionBaseline } from "../../shared/records/index.ts";
import {
  decodeText,
  errorMessage,
  getLogger,
  isFolderOrInside,
  isInsideFolder,
  isPlainText,
  statOrNull,
} from "../base/index.ts";
import { userFolders } from "../config/index.ts";
import { findUsersParts, type MarkedChange, markChange, tellsOfPlace } from "./alike-changes.ts";
import {
  type ChangingCall,
  callThatBrought,
  type FolderWork,
  isOlderThan,
  spellsOut,
  usersPartIn,
} from "./changing-call.ts";
import { nameIn } from "./file-change.ts";
import { type EarlierFile, type FileContent, isSameContent, readFileAsItIs } from "./file-content.ts";
import { placeInFolder } from "./made-folders.ts";
import { closestWork, othersWorkIn } from "./users-work.ts";
import {
  MOMENT_MS,
  type MovedFolder,
  placeIn,
  type TouchedFile,
  type WorkspaceVersionService,
} from "./versions/index.ts";

export type VersionFiles = Pick<
  WorkspaceVersionService,
  | "whenUnchanging"
  | "touchedSince"
  | "ignoredLostSince"
  | "ignoredChangedSince"
  | "readFiles"
  | "history"
  | "writtenTimes"
  | "holdUnkept"
  | "findUnsent"
  | "baselineOf"
  | "takeOthersWork"
  | "findOnlyMade"
  | "committed"
  | "settled"
  | "committedSince"
  | "hasTakenOut"
  | "findAside"
  | "putAside"
  | "heldByGit"
  | "findAtStake"
  | "findCopies"
  | "noteAccepted"
  | "findOutside"
  | "takeStagedBack"
  | "takeRestStagedBack"
  | "findOpenInGit"
  | "keepBeside"
  | "keepReplaced"
  | "baselineAt"
  | "describeLossSince"
  | "saveBesideJobs"
  | "savedSince"
  | "newFilesIn"
  | "nextNameOf"
>;

/** How a turn that ends can have changed its folder. */
export interface EndedWork extends FolderWork {
  readonly turnId: string;
  /** Asked when no version is being saved any more. */
  baseline(): WorkspaceVersionBaseline | null;
  /** Whether the turn's calls speak of a file with this name. */
  names(fileName: string): boolean;
  /** Whether its commands took files of the user's away from outside of the workspace. */
  takesFromOutside?(): boolean;
  /** By the end of the application. The user may have worked in the folder before its next start. */
  readonly isBrokenOff?: boolean | undefined;
  /** The turn goes on: only what was changed or made in its place counts. What has moved or gone may do so again. */
  readonly isRunning?: boolean | undefined;
  /**
   * Then only: whether the command that has just ended was alone at work on the file when it changed. Null where one of
   * another turn may have changed it too.
   */
  hasRunAlone?(location: string): boolean | null;
  /** Then only: what the folder's files have held while that ran, as far as it was read. */
  readonly saved?: ReturnType<WorkspaceVersionService["savedSince"]>;
  /** Then only: when the new files had come to their places, as far as that was seen. */
  readonly newFiles?: ReturnType<WorkspaceVersionService["newFilesIn"]>;
}

/** A file that a turn has changed without naming it. */
export interface FoundFile {
  readonly location: string;
  /** The call that ran when it last changed. */
  readonly toolId: string;
  /** Undefined where nobody holds it, or for the many files of an unpacked archive. */
  readonly before: FileContent | undefined;
  /** Undefined for a file that is too large to be read. */
  readonly after: FileContent | undefined;
  /** Or somewhere else, in no version: nobody knows where it would have to go back to, and it may be the only copy. */
  readonly wasThere: boolean;
  /** It stands again where it stood before the turns that have taken it away. */
  readonly isBack: boolean;
  /** The version that holds the file as it was. */
  readonly revision: string | undefined;
  /** Where the same content has appeared, for a file that is gone. */
  readonly movedTo?: string;
  /** Where a new file stood before. */
  readonly movedFrom?: string;
  /** Where it stood before the user gave its folder another name or place. */
  readonly formerPlace?: string;
  readonly userWork?: FileChange["userWork"];
  readonly hasOthersLines?: boolean;
}

/** Unpacking an archive makes thousands of files, and each stands in the stored record of the turn. */
const NAMED_FILES = 1000;
/** The lines of so many files, with so many bytes in all, are compared. */
const COMPARED_FILES = 100;
const COMPARED_BYTES = 2 * 2 ** 20;

/** Larger new ones wait for the turn's end. Of what was there, the user may have saved something else by then. */
export const MAX_TEXT_BYTES = 512 * 1024;

const LOOKED_AT_IN_A_ROUND = 100;

/** Of what git ignores, a build changes more of one kind, such as object files. */
const MOST_OF_A_KIND = 20;

/** What others have in a file that may have begun with any of these contents. */
type FindOthers = (begun: readonly FileContent[], after: Buffer) => ReturnType<typeof othersWorkIn>;

export interface Search extends EndedWork {
  /** When the turn began to work. */
  readonly begun: number;
  /** The folders elsewhere in which its commands may have put something, with what had stood there before. */
  readonly outside?: ReadonlyMap<string, readonly string[]>;
  /** Those that its commands have moved with all that they hold. */
  readonly movedFolders?: readonly MovedFolder[];
  isUnknown(location: string): boolean;
  /** Told where something has brought back what the user had there. False where more has happened to the file since. */
  noteBack?(location: string, users: Buffer): boolean;
  /**
   * Told of each file of which the turn has a change already: what others had of it may have come in since. `found` is the file
   * as the turn has found it.
   */
  compareAgain?(location: string, findOthers: FindOthers, found: FileContent | undefined): Promise<void>;
  /** Whether the assistant's calls or jobs were at work then. */
  isOwnTime?(time: number): boolean;
  /** Whether the turn has a change of it already. */
  isRecorded(location: string): boolean;
  /** Whether that can be recorded anew: the user has neither judged it nor written there. */
  isUntouched?(location: string): boolean;
  /** Whether the turn has a change already that tells of both names. */
  isKnownMove?(from: string, to: string): boolean;
  /** The turn's call that has changed it. Null where other work may have done that as well. */
  callOf(location: string, facts: Pick<TouchedFile, "wasThere" | "movedTo">): ChangingCall | null | undefined;
  /** Whether the call speaks of the file, or a command that ran with it. */
  isNamed(location: string, call: ChangingCall): boolean;
  /** Whether somebody else is at work in the file, whatever a command has done meanwhile. */
  isInOthersHands?(location: string): boolean;
  /** How many bytes background jobs can have written as it changed. Undefined where none may have changed it. */
  mostOfJobs?(location: string): number | undefined;
  /** Gets the files of which nobody knows whose they are. */
  leave(location: string, facts: Pick<TouchedFile, "wasThere">): void;
  /** Gets the files that have come to their places since the turn began, and the names of the `older` ones that have changed. */
  see?(locations: readonly string[], older: readonly string[]): Promise<void>;
  /** Told at a turn's end of each file to which git has given another name, as a pull does. */
  follow?(from: string, to: string): void;
  /** Gets one file after the other: a film's pictures together are larger than the memory. */
  take(file: FoundFile): void;
}

/** What the search for new and changed files leaves out, as git ignores it. */
interface LeftOut {
  readonly file: string;
  readonly revision: string;
  /** Its place before its folder has moved. */
  readonly heldAs?: string;
  findTimes?(): Promise<Record<"before" | "now", readonly number[]>>;
}

/**
 * Finds what differs in the folder since the turn began and changed while one of its calls ran. Answers how many files
 * there are beyond those that were taken.
 */
export async function findChangedFiles(
  versions: VersionFiles,
  folder: string,
  {
    baseline,
    names,
    takesFromOutside,
    isRunning = false,
    begun,
    outside = new Map(),
    movedFolders = [],
    isUnknown,
    noteBack = () => true,
    compareAgain,
    isOwnTime = () => false,
    isRecorded,
    isUntouched = () => false,
    isKnownMove = () => false,
    callOf,
    isNamed,
    isInOthersHands = () => false,
    mostOfJobs = () => undefined,
    leave,
    see,
    follow,
    take,
    ...work
  }: Search,
): Promise<number> {
  await versions.whenUnchanging(folder);
  const { revisionId: revision, capturedAt = 0 } = baseline() ?? {};
  if (!revision) return 0;
  const touched: (TouchedFile & Pick<FoundFile, "location"> & { readonly call: ChangingCall })[] = [];
  const time = isRunning ? work.calls[0]?.startedAt : undefined;
  const isKnown = (from: string, to: string) => isKnownMove(path.join(folder, from), path.join(folder, to));
  const mayBePaired = (from: string, to: string) =>
    isKnown(from, to) ||
    [from, to].every((file) => {
      const location = path.join(folder, file);
      return isRecorded(location) ? !isRunning && isUntouched(location) : isUnknown(location);
    });
  const differing = await versions.touchedSince(folder, revision, { capturedAt, ...(time && { time }) });
  for (const { path: place, heldAs, isRenamedByGit } of differing)
    if (heldAs && isRenamedByGit && !isRunning) follow?.(path.join(folder, heldAs), path.join(folder, place));
  const different = withRenamed(differing, { revision, mayBePaired });
  await see?.(
    differing.flatMap((file) => (file.wasThere ? [] : path.join(folder, file.path))),
    differing.flatMap((file) => (file.wasThere ? file.path : [])),
  );
  const byPlace = new Map(different.map((file) => [file.path, file]));
  const movedHere = new Map(different.flatMap((file) => (file.movedTo ? [[file.movedTo, file]] : [])));
  const answers = new Map<TouchedFile, ReturnType<Search["callOf"]>>();
  const callFor = (file: TouchedFile) => {
    const location = path.join(folder, file.path);
    if (answers.has(file) || !isUnknown(location)) return answers.get(file);
    const changing = callOf(location, file);
    // Any other file that is new in a folder where commands work may be one that the user has saved there in between.
    const isBrought = changing === undefined && !file.wasThere && movedHere.has(file.path);
    const call = isBrought ? callThatBrought(location, folder, work) : changing;
    answers.set(file, call);
    return call;
  };
  /** A tool that names its file is none of the calls, and one of these has given that its other name. */
  const callForRecorded = (file: TouchedFile, other: TouchedFile | undefined) =>
    callFor(file) ?? (other && callFor(other)) ?? work.calls.at(-1);
  const isPaired = (file: TouchedFile) => isOwnRename(file) || isOwnRename(byPlace.get(file.movedTo ?? ""));
  /** Whoever has written to a renamed file since, the turn has given it its name. */
  const hasRenamed = (...places: readonly TouchedFile[]) =>
    places.some(callFor) && !places.some((one) => callFor(one) === null);
  const isWithin = ({ from, to }: MovedFolder) => [from, to].every((place) => isInsideFolder(folder, place));
  const movedWithin = movedFolders.filter(isWithin);
  /** Where it stands in a folder that has left the workspace. */
  const placeOutside = (location: string) =>
    movedFolders
      .flatMap((one) => (isWithin(one) ? [] : placeInFolder(one.to, one.from, location)))
      .find((place) => place !== location && existsSync(place));
  /** Where it stands in its folder still, which has moved, and where versions leave it out. */
  const placeWithin = (file: string) =>
    movedWithin
      .map(({ from, to }) => placeInFolder(to, from, path.join(folder, file)))
      .map((location) => nameIn(folder, { location }))
      .find((place) => place !== file && !byPlace.has(place) && existsSync(path.join(folder, place)));
  const isWithFolder = ({ path: file, movedTo }: Pick<TouchedFile, "path" | "movedTo">) =>
    !movedTo && placeWithin(file) !== undefined && !existsSync(path.join(folder, file));
  for (const [index, file] of different.entries()) {
    if (index % LOOKED_AT_IN_A_ROUND === 0) await nextRound();
    const location = path.join(folder, file.path);
    const isKnownPair = isPaired(file) && isKnown(file.heldAs ?? file.path, file.movedTo ?? file.path);
    const isAnew = isPaired(file) && isRecorded(location) && !isKnownPair;
    if (!(isAnew || isUnknown(location)) || file.inGit === "brought" || isWithFolder(file)) continue;
    // What only has another place was there before the turn, so it is no new file, and nothing is gone. One answer holds for
    // both places: half of a move that is taken back leaves the user with two files, or with none.
    const other = file.wasThere ? byPlace.get(file.movedTo ?? "") : movedHere.get(file.path);
    const isRenamedByTurn = !isRunning && isPaired(file) && other !== undefined && hasRenamed(file, other);
    const isOthers = other && !isRecorded(path.join(folder, other.path)) && !callFor(other);
    if (isOthers && !isRenamedByTurn) continue;
    const isOwnName = isAnew || isKnownPair || isRenamedByTurn;
    const call = isOwnName ? callForRecorded(file, other) : callFor(file);
    if (call === null) leave(location, file);
    if (call) touched.push({ ...file, location, call });
  }
  const lost = (isRunning ? [] : await versions.ignoredLostSince(folder, revision, capturedAt)).filter(
    ({ file }) => !isWithFolder({ path: file }),
  );
  const areLost = new Set(lost.map(({ file }) => file));
  const placeNow = (file: string) => (isRunning ? undefined : placeWithin(file)) ?? file;
  const changed = (await versions.ignoredChangedSince(folder, capturedAt, placeNow)).filter(
    ({ file }) => !areLost.has(file),
  );
  // Of a project within the workspace, the version has what git ignores as well.
  const along = (isRunning ? [] : different.filter(isWithFolder)).flatMap(({ path: heldAs }) => {
    const file = placeWithin(heldAs);
    return file ? { file, heldAs, revision: placeIn(revision, heldAs) } : [];
  });
  const left: readonly LeftOut[] = [...lost, ...along, ...withoutBuilt(changed, names)];
  for (const { file, heldAs, revision: copy, findTimes } of left) {
    const location = path.join(folder, file);
    const kept = { wasThere: true, isKept: true, isBack: false };
    const call = isUnknown(location) && callOf(location, kept);
    // To put the user's settings back in the place of what a command or a job had written there changes nothing of theirs.
    const { before = [], now = [] } = (call && (await findTimes?.())) || {};
    if (before.every(isOwnTime) && !now.every(isOwnTime)) continue;
    if (call) touched.push({ path: file, ...kept, location, call, copy, heldAs });
  }
  // One in which versions hold no file stands for itself, and goes back as it went.
  for (const { from, to } of isRunning ? [] : movedWithin) {
    const isInside = ({ location, copy }: (typeof touched)[number]) =>
      !copy && isFolderOrInside(to, location);
    const isNamed = differing.some(({ path: file }) => isFolderOrInside(to, path.join(folder, file)));
    const call = callOf(to, { wasThere: false });
    if (isNamed || touched.some(isInside) || !call || !isUnknown(from) || !isUnknown(to)) continue;
    const [former, present] = [from, to].map((one) => path.relative(folder, one).split(path.sep).join("/"));
    const facts = { isKept: false, isBack: false, call };
    touched.push(
      { ...facts, path: former ?? "", location: from, wasThere: true, movedTo: present },
      { ...facts, path: present ?? "", location: to, wasThere: false },
    );
  }
  const readEarlier = (files: readonly string[]) =>
    versions.readFiles(folder, revision, files).catch((error) => {
      getLogger("file-changes").warn("no earlier contents of %s: %s", folder, errorMessage(error));
      return new Map<string, EarlierFile>();
    });
  const unnamed = touched.filter(
    ({ location, call, movedTo }) =>
      !movedTo &&
      !isNamed(location, call) &&
      (usersPartIn(call, location, false) || mostOfJobs(location) !== undefined),
  );
  const marked = await markChanges(folder, unnamed.slice(0, NAMED_FILES), readEarlier);
  const usersParts = findUsersParts(marked);
  const isAlike = (location: string) => usersParts.has(location) && !usersParts.get(location);
  const written = new Map(marked.map((one) => [one.location, one.written]));
  const writtenAlike = marked.reduce((sum, one) => sum + (isAlike(one.location) ? one.written : 0), 0);
  /** A job that has written less has not changed the file. What is alike, one program has done to all of them. */
  const leastFor = (location: string) => {
    const own = written.get(location) ?? 0;
    return own > 0 && isAlike(location) ? writtenAlike : own;
  };
  const origins = new Map(touched.map(({ path: from, movedTo }) => [movedTo, from]));
  const compared = touched
    // Of what git ignores no lines are shown, which would be stored with the turn: it may be a secret.
    .filter(({ isKept, movedTo, copy }) => isKept && !movedTo && !copy)
    .slice(0, COMPARED_FILES)
    .map((file) => file.path);
  const areTouched = new Set(touched.map((file) => file.path));
  const again = different
    .filter(
      ({ path: file, movedTo }) => !movedTo && !areTouched.has(file) && isRecorded(path.join(folder, file)),
    )
    .slice(0, COMPARED_FILES);
  const read = [...compared, ...again.flatMap((file) => (file.isKept && !file.copy ? file.path : []))];
  const earlier = await readEarlier(read);
  for (const { path: file, heldAs, copy } of [...touched.slice(0, COMPARED_FILES), ...again])
    if (heldAs && copy)
      for (const [name, content] of await versions.readFiles(folder, copy, [file]))
        earlier.set(name, content);
  const hasMoved = takesFromOutside?.() ?? isRunning;
  const copied = new Set(touched.flatMap(({ path: file, copy }) => (copy ? file : [])));
  // What is left of a film that was moved and then written into stands under a new name. In the trash, it would be lost too.
  const mayBeWritten = touched.some(
    ({ path: file, location, wasThere, isKept, movedTo }) =>
      wasThere && !isKept && !movedTo && !copied.has(file) && !existsSync(location),
  );
  const older = touched.flatMap(({ path: file, location, wasThere, isBack }) => {
    const isNew = !wasThere && !isBack && !origins.has(file);
    return isNew && isOlderThan(begun, location, { hasMoved, mayBeWritten }) ? file : [];
  });
  // A backup mostly has the date of its original, or is that itself, with another file in its place.
  const copies = await versions.findCopies(folder, { revision, capturedAt }, older);
  const fromElsewhere = new Set(older.filter((file) => !copies.has(file)));
  const isGone = ({ location, wasThere, movedTo }: (typeof touched)[number]) =>
    wasThere && !movedTo && !existsSync(location);
  const departed = isRunning ? [] : touched.filter(isGone).map((file) => file.path);
  // A new file may be what somebody has made of it under another name.
  const isAnyGone = different.some(
    ({ path: file, isKept, movedTo }) => isKept && !movedTo && !existsSync(path.join(folder, file)),
  );
  const elsewhere = await versions.findOutside(folder, revision, departed, {
    folders: [...outside.keys(), ...userFolders()],
    since: begun,
    older: new Set([...outside.values()].flat()),
  });
  let [found, bytes, rest] = [0, 0, 0];
  for (const [index, file] of touched.entries()) {
    const { path: relative, location, call, isKept, copy } = file;
    // Nobody but the two sides has written a line of it.
    if (file.inGit === "conflict") continue;
    const movedTo = file.movedTo
      ? path.join(folder, file.movedTo)
      : (placeOutside(location) ?? elsewhere.get(relative));
    if (found === NAMED_FILES) {
      rest = touched.length - index;
      break;
    }
    // Each file is read and compared in the main process, which has more to do.
    await nextRound();
    const after = file.readWhole
      ? await file.readWhole().catch(() => undefined)
      : contentIfReadable(location);
    const isEdited = isOwnRename(file);
    const stood = file.wasThere || isEdited ? earlier.get(relative)?.content : null;
    const isOnlyMoved = !isEdited && !file.wasThere && origins.has(relative);
    // It has stood in its former place. What this one has held at another time tells nothing of it.
    const back = isOnlyMoved ? undefined : await othersWorkIn(versions, folder, file, { stood, after });
    // What git has merged in is theirs, whatever else has happened to the file.
    const isTheirs = isEdited || !back?.content || noteBack(location, back.content) || !back.revision;
    const others = isTheirs ? back : undefined;
    const wasThere = file.wasThere || isEdited || others !== undefined;
    const before = others ? others.content : stood;
    const isSame = before !== undefined && after !== undefined && isSameContent(before, after);
    if (isSame && !isEdited) continue;
    const movedFrom = wasThere && !isEdited ? undefined : origins.get(relative);
    const isBack = file.isBack && !wasThere && !movedFrom;
    const wasElsewhere = !wasThere && !movedFrom && (isBack || fromElsewhere.has(relative));
    const isMoved = wasElsewhere || Boolean(movedTo ?? movedFrom);
    const isOwn = isEdited || isNamed(location, call);
    const places = [location, movedTo ?? path.join(folder, movedFrom ?? relative)];
    const isOwnMove = isMoved && places.some((place) => tellsOfPlace(call, folder, place));
    // A job works at any moment, and on several files at once. One that it may have moved is told by its new place.
    const ofJobs = isOwn || isOwnMove ? undefined : mostOfJobs(movedTo ?? location);
    const isUnclear = ofJobs !== undefined && ofJobs >= leastFor(location);
    const mayBeUsers = after !== null && (!isMoved || isEdited);
    const mayHoldUsers =
      usersPartIn(call, location, isOwn) !== undefined && !(isOwn && spellsOut(call, { before, after }));
    const unnamed = mayHoldUsers && isInOthersHands(location) ? "unclear" : usersParts.get(location);
    const users = mayHoldUsers ? (isOwn ? "perhaps" : unnamed) : undefined;
    // A new file that a call speaks of is that call's, unless something speaks for a second hand.
    const mayBeShared =
      (isAnyGone || isWrittenAgain(location, work.newFiles?.get(relative))) && isText(after);
    const inNew = users === "perhaps" ? (mayBeShared ? "unclear" : undefined) : users;
    const perhapsUsers = mayBeUsers ? (wasThere ? users : inNew) : undefined;
    const userWork = isUnclear ? "unclear" : perhapsUsers;
    // The user may go on under the new name. What comes back from a stash does so while no call runs.
    const mayWait = !isPaired(file) && (isMoved || !after || (!wasThere && after.length > MAX_TEXT_BYTES));
    if (isRunning && mayWait && !file.readWhole) continue;
    found += 1;
    if (!isMoved || isEdited) bytes += (before?.length ?? 0) + (after?.length ?? 0);
    take({
      location,
      toolId: call.id,
      wasThere: wasThere || wasElsewhere,
      isBack,
      after,
      // All lines of a moved file would stand there as removed, and as added.
      before: (isMoved && !isEdited) || bytes > COMPARED_BYTES ? undefined : before,
      revision: others ? others.revision : (copy ?? (isKept ? revision : undefined)),
      // What is gone or stands elsewhere comes back whole.
      ...(userWork && { userWork }),
      ...(others && others.content === undefined && { hasOthersLines: true }),
      ...(movedTo && { movedTo }),
      ...(movedFrom && { movedFrom: path.join(folder, movedFrom) }),
      ...(file.heldAs && !isEdited && { formerPlace: path.join(folder, file.heldAs) }),
    });
  }
  for (const file of again)
    await compareAgain?.(
      path.join(folder, file.path),
      (begun, after) => closestWork(versions, folder, file, { begun, after }),
      earlier.get(file.path)?.content,
    );
  return rest;
}

/** How many bytes a program has to write for that: it adds to the end of a file, or writes it anew. */
function bytesWritten(location: string, before: FileContent | undefined, after: FileContent | undefined) {
  if (before === null) {
    const stats = statOrNull(location);
    // One that has changed since it was written may have been moved there, which takes none.
    return stats && stats.ctimeMs === stats.mtimeMs ? stats.size : 0;
  }
  if (!before || !after) return 0;
  return after.length - (after.subarray(0, before.length).equals(before) ? before.length : 0);
}

/** A while after it was made, or after a file had come to this place: many editors put another one there as they save. */
function isWrittenAgain(location: string, cameAt = Number.POSITIVE_INFINITY): boolean {
  const { mtimeMs = 0, birthtimeMs = 0 } = statOrNull(location) ?? {};
  return mtimeMs - Math.min(birthtimeMs || cameAt, cameAt) >= MOMENT_MS;
}

const isText = (content: FileContent | undefined): boolean =>
  content ? isShort(content) && isPlainText(decodeText(content)) : false;

const isShort = (content: FileContent | undefined): boolean =>
  (content?.length ?? Number.POSITIVE_INFINITY) <= MAX_TEXT_BYTES;

/** Reads no more at once than the memory holds. */
async function markChanges(
  folder: string,
  files: readonly (TouchedFile & Pick<FoundFile, "location"> & { readonly call: ChangingCall })[],
  readEarlier: (files: readonly string[]) => Promise<ReadonlyMap<string, EarlierFile>>,
): Promise<readonly (MarkedChange & { readonly written: number })[]> {
  const marked: (MarkedChange & { readonly written: number })[] = [];
  for (let at = 0; at < files.length; at += COMPARED_FILES) {
    const some = files.slice(at, at + COMPARED_FILES);
    const kept = some.flatMap((file) => (file.isKept && !file.copy ? file.path : []));
    const earlier = await readEarlier(kept);
    for (const { path: relative, location, wasThere, call } of some) {
      await nextRound();
      const before = wasThere ? earlier.get(relative)?.content : null;
      const after = isShort(before) ? contentIfReadable(location) : undefined;
      const change = markChange(location, before, isShort(after) ? after : undefined, { call, folder });
      marked.push({ ...change, written: bytesWritten(location, before, after) });
    }
  }
  return marked;
}

/** The turn has given it another name, and written to it. */
const isOwnRename = (file: TouchedFile | undefined): boolean => file?.heldAs !== undefined && !file.wasThere;

/**
 * Where a file or folder got its new name while no command ran, the user has given it that, and else git may have. Only what was
 * written there is left then: it goes back where it stands now. Otherwise both names are those of one moved file.
 */
function withRenamed(
  files: readonly TouchedFile[],
  { revision, mayBePaired }: { readonly revision: string; mayBePaired(from: string, to: string): boolean },
): readonly TouchedFile[] {
  const written = new Set(
    files.filter(
      ({ heldAs, isRenamedByGit, isRenamedBetween }) => heldAs && (isRenamedByGit || isRenamedBetween),
    ),
  );
  const own = new Map(
    files.flatMap((file) => {
      const { path: place, heldAs } = file;
      return heldAs && !written.has(file) && mayBePaired(heldAs, place) ? [[heldAs, place]] : [];
    }),
  );
  const inFolders = [...written].filter(
    ({ path: place, heldAs = "", isRenamedByGit }) =>
      !isRenamedByGit && path.posix.basename(place) === path.posix.basename(heldAs),
  );
  const folders = new Set(inFolders.map((file) => path.posix.dirname(file.path)));
  const former = new Set([...written].map(({ heldAs }) => heldAs));
  const moved = files.filter(({ movedTo }) => movedTo && folders.has(path.posix.dirname(movedTo)));
  for (const { path: place, movedTo } of moved) former.add(place).add(movedTo);
  return files.flatMap((file) => {
    if (former.has(file.path)) return [];
    const { heldAs } = file;
    const movedTo = own.get(file.path);
    if (movedTo) return { ...file, movedTo };
    const copy = heldAs && placeIn(revision, heldAs);
    if (heldAs && written.has(file)) return { ...file, wasThere: true, isKept: true, copy };
    // What its new place has held at another time was another file.
    const past = { isBack: false, usersIn: undefined, readPassedOver: undefined };
    return heldAs && own.has(heldAs) ? { ...file, ...past, copy } : { ...file, heldAs: undefined };
  });
}

/** Many of one kind count when the turn's calls speak of them, each by its name or all as in `*.csv`. */
function withoutBuilt<File extends { readonly file: string }>(
  files: readonly File[],
  names: EndedWork["names"],
): File[] {
  const kindOf = ({ file }: File) => path.extname(file) || path.basename(file);
  const counts = new Map<string, number>();
  for (const file of files) counts.set(kindOf(file), (counts.get(kindOf(file)) ?? 0) + 1);
  return files.filter((one) => {
    const isFew = (counts.get(kindOf(one)) ?? 0) <= MOST_OF_A_KIND;
    return isFew || names(`*${kindOf(one)}`) || names(path.basename(one.file));
  });
}

export function contentIfReadable(location: string): FileContent | undefined {
  try {
    return readFileAsItIs(location).content;
  } catch {
    // The change is named all the same.
    return undefined;
  }
}
