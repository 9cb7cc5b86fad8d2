import { existsSync } from "node:fs";
import path from "node:path";
import type { RevertedFile } from "../../shared/channels/index.ts";
import { distinct } from "../../shared/values/index.ts";
import { errorMessage, findFilesInUse, isFolderOrInside, isInsideFolder, realPathOf } from "../base/index.ts";
import type { EarlierFiles } from "./earlier-files.ts";
import {
  type Change,
  createChange,
  factsOf,
  isEditedMove,
  isOpen,
  nameIn,
  requestOf,
  textLeft,
} from "./file-change.ts";
import { digestOf, type EarlierFile, type FileContent, moveToFree, onDisk } from "./file-content.ts";
import {
  folderKeyOf,
  foldersFilledBy,
  foldersMovedBy,
  isWhollyMeant,
  takeFoldersBack,
} from "./folders-back.ts";
import { contentIfReadable, type VersionFiles } from "./found-files.ts";
import { findLosses } from "./last-look.ts";
import { MadeFolders, placeInFolder } from "./made-folders.ts";
import type { Makers } from "./makers.ts";
import type { RecordedChanges, RejectedChanges, StoredChanges } from "./recorded-changes.ts";
import { hasLines, isPartlyIn } from "./standing.ts";
import {
  type Attempt,
  bringAgain,
  errorOf,
  type RevertedChange,
  type RevertOptions,
  type TakenBack,
  type TakingBack,
  targetOf,
} from "./take-back.ts";
import { TrialFiles } from "./trial-files.ts";
import type { TypedLines } from "./typed-lines.ts";
import { byPlace, placesOf } from "./undone-changes.ts";
import { closeAsThen, findFolders, isCopyOfIgnored, type MovedFolder, readPlace } from "./versions/index.ts";

/** With `isTrial` nothing changes: the answer says what would. */
interface Trial {
  readonly isTrial?: boolean;
}

export interface TurnRevertOptions extends RevertOptions, Trial {
  /** What the turn's stored record says, for a turn from before the last restart. */
  recorded?(): StoredChanges;
}

export interface RejectOptions extends RevertOptions, Trial {
  readonly turnId?: string | undefined;
}

/** Gets the folders that have gone back with all that they hold, in this order, and all changes that went then. */
interface GoneBack {
  readonly folders: MovedFolder[];
  readonly changes: Change[];
}

interface TrialOptions extends RevertOptions, Staying {
  /** Gets what one reject takes away, by file. */
  readonly rejected?: Map<string, RejectedChanges>;
  readonly trial?: TrialFiles | undefined;
  /** Gets the files that have gone back to other places, as a trial has its own. */
  readonly moves?: Map<string, string>;
  /** Those that go back with all that they hold, as a trial has found, by `folderKeyOf`. */
  readonly wholeFolders?: ReadonlySet<string>;
  readonly goneBack?: GoneBack;
}

/** What a trial has shown to stay as it is. */
interface Staying {
  /** The places of files that hold others' work, which would go too. */
  readonly staying: ReadonlySet<string>;
  /** Folders that cannot go back whole, and would be torn in two, by `folderKeyOf`. */
  readonly stuck: ReadonlySet<string>;
}

interface Foreseen extends Staying {
  readonly results: RevertedFile[];
  /** The changes of which nothing would be left. */
  readonly taken: ReadonlySet<Change>;
  readonly wholeFolders: ReadonlySet<string>;
  /** What would stay under the new name of a folder whose files go back. */
  readonly leftBehind: readonly string[];
}

export interface FoldersAgain {
  readonly folders: readonly string[];
  /** Where something stands now that has gone back to its former place. */
  placeOf(file: string): string;
  undo(): void;
}

export type UndoAnswer =
  { ok: boolean; results: RevertedFile[] } | { ok: false; error: "NOTHING_TO_UNDO"; results: [] };

/** Stands for what a version holds. */
const HELD: EarlierFile = { content: undefined, putAt: async () => undefined };
const NONE: ReadonlySet<Change> = new Set();

interface Parts {
  readonly records: RecordedChanges;
  readonly makers: Makers;
  readonly earlier: EarlierFiles;
  readonly versions: VersionFiles;
  readonly typed: TypedLines;
}

/** Takes changes back when the user says so, and tells before what that would do. */
export class Rejects {
  readonly #parts: Parts;

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /**
   * Brings files back to before the turn's request, without `turnId` to before all that waits for the user: only that is a state
   * in which they have stood together. It goes turn by turn. The page is told of each change that is gone.
   */
  async reject(
    sessionId: string,
    filePaths: readonly string[],
    options: RejectOptions,
  ): Promise<RevertedFile[]> {
    const { leftBehind, taken, ...foreseen } = await this.#foresee(sessionId, (trial, known) =>
      this.#takeTurnsBack(sessionId, filePaths, { ...options, ...known, trial }),
    );
    const { staying, stuck, wholeFolders } = foreseen;
    const rest = options.turnId
      ? await this.#withRest(sessionId, foreseen.results, options)
      : foreseen.results;
    const results = withLeftBehind(rest, leftBehind);
    if (options.isTrial) return this.#withLeftInGit(sessionId, results, taken, options);
    const going = results.flatMap(({ filePath, ok }) => (ok ? filePath : []));
    const conversation = this.#parts.records.of(sessionId);
    conversation.beforeReject = distinct([...conversation.beforeReject, ...conversation.changes]);
    const rejected = new Map<string, RejectedChanges>();
    const goneBack: GoneBack = { folders: [], changes: [] };
    const done = await this.#takeTurnsBack(sessionId, going, {
      ...{ ...options, staying, stuck, rejected, moves: new Map(), wholeFolders, goneBack },
    });
    this.#follow(sessionId, goneBack);
    for (const [place, latest] of rejected)
      conversation.rejected.set(place, [latest, ...(conversation.rejected.get(place) ?? [])]);
    return this.#withLeftInGit(
      sessionId,
      results.map((file) => {
        const result = done.find(({ filePath }) => filePath === file.filePath) ?? file;
        const { restError, leftBehind } = file;
        return result.ok
          ? { ...result, ...(restError && { restError }), ...(leftBehind && { leftBehind }) }
          : result;
      }),
      taken,
    );
  }

  /** With whether the user could have what other tasks have done to the files taken back next. */
  async #withRest(
    sessionId: string,
    results: readonly RevertedFile[],
    options: RejectOptions,
  ): Promise<readonly RevertedFile[]> {
    const open = this.#parts.records.of(sessionId).changes.filter(isOpen);
    const named = open.find(({ entry }) => entry.turnId === options.turnId);
    const isOfTask = (change: Change) => named && requestOf(change) === requestOf(named);
    const turns = open.flatMap((change) => (isOfTask(change) ? change.entry.turnId : []));
    const shared = results.flatMap(({ filePath, ok }) => {
      const place = this.#parts.records.locate(sessionId, filePath);
      const isShared = open.some((change) => change.location === place && !isOfTask(change));
      return ok && isShared ? filePath : [];
    });
    if (shared.length === 0) return results;
    const all = { ...options, turnId: undefined };
    const { results: whole } = await this.#foresee(sessionId, (trial, known) =>
      this.#takeTurnsBack(sessionId, shared, { ...all, ...known, trial }),
    );
    return results.map((file) => {
      const { restError, turns: going = [] } = whole.find((one) => one.filePath === file.filePath) ?? {};
      return restError && going.every((turn) => turns.includes(turn)) ? { ...file, restError } : file;
    });
  }

  /** Git goes on with more than the files that go back, and the user thinks all is as before. `taken` are the changes that go. */
  async #withLeftInGit(
    sessionId: string,
    results: readonly RevertedFile[],
    taken: ReadonlySet<Change>,
    { isTrial = false }: Trial = {},
  ): Promise<RevertedFile[]> {
    const { records, versions } = this.#parts;
    const folder = records.folderOf(sessionId);
    if (!folder) return [...results];
    const placeOf = (filePath: string) => records.locate(sessionId, filePath) ?? filePath;
    const nameOf = (filePath: string) => nameIn(folder, { location: placeOf(filePath) });
    const own = results.filter(({ filePath }) => isInsideFolder(folder, placeOf(filePath)));
    const staysAt = new Set(own.flatMap(({ filePath, ok }) => (ok ? [] : placeOf(filePath))));
    const places = [...taken].flatMap(placesOf).filter((place) => isInsideFolder(folder, place));
    const going = distinct([
      ...own.flatMap(({ filePath, ok }) => (ok ? nameOf(filePath) : [])),
      // Git knows a moved file by each name that it had.
      ...places.flatMap((place) => (staysAt.has(place) ? [] : nameOf(place))),
    ]);
    const work = byPlace(
      records.conversations().flatMap(([, { changes }]) => changes.filter((change) => !taken.has(change))),
    );
    // What git has by now is none any more.
    const isWork = (file: string) => {
      const location = path.join(folder, file);
      return (
        work
          .get(location)
          ?.some(
            (change) => isOpen(change) || digestOf(contentIfReadable(location)) === change.entry.digest,
          ) ?? false
      );
    };
    const staying = await versions.takeRestStagedBack(folder, going, isWork, {
      isTrial,
    });
    const stagedBeside = staying.map((file) => path.join(folder, file));
    // To cancel what git has begun may be the way back for those that stay.
    const open = await versions.findOpenInGit(
      folder,
      own.map(({ filePath }) => nameOf(filePath)),
    );
    return results.map((file) => {
      const unfinished = open.get(nameOf(file.filePath));
      return {
        ...file,
        ...(unfinished && { unfinished }),
        ...(file.ok && stagedBeside.length > 0 && { stagedBeside }),
      };
    });
  }

  /**
   * Tries it out, and looks what would go with the assistant's work: no record of that may cost a line of the user's or a
   * colleague's. Their files stay, and it is tried again without them. So do those of a folder that would be torn in two.
   */
  async #foresee(
    sessionId: string,
    attempt: (trial: TrialFiles, known: Staying) => Promise<RevertedFile[]>,
    known: Staying = { staying: new Set(), stuck: new Set() },
  ): Promise<Foreseen> {
    const trial = new TrialFiles();
    const results = await attempt(trial, known);
    const torn = findTorn(trial);
    const stuck = torn.flatMap(({ key, isForOneFile }) => (isForOneFile ? [] : key));
    const found = stuck.length > 0 ? [] : await this.#findAtStake(sessionId, trial);
    const more = found.filter((place) => !known.staying.has(place));
    if (stuck.length === 0 && more.length === 0) {
      const { taken, wholeFolders } = trial;
      return { ...known, results, taken, wholeFolders, leftBehind: torn.flatMap(({ left }) => left) };
    }
    return this.#foresee(sessionId, attempt, {
      staying: new Set([...known.staying, ...more]),
      stuck: new Set([...known.stuck, ...stuck]),
    });
  }

  /** The places of the files from which others' work would go. */
  async #findAtStake(sessionId: string, trial: TrialFiles): Promise<string[]> {
    const folder = this.#parts.records.folderOf(sessionId) ?? "";
    const losses = findLosses(folder, trial);
    // What stays open can still bring back what it has taken away.
    const staying = new Set(
      this.#parts.records
        .of(sessionId)
        .changes.flatMap((change) => (isOpen(change) && !trial.taken.has(change) ? change.location : [])),
    );
    const stands = (place: string) => staying.has(place) || trial.digestOf(place) !== null;
    const places: string[] = [];
    for (const turnId of distinct(losses.map((loss) => loss.turnId))) {
      const own = losses.filter((loss) => loss.turnId === turnId);
      const before = { ...this.#beforeTurn(sessionId, turnId, trial), stands };
      for (const { location } of await this.#parts.versions.findAtStake(folder, own, before))
        places.push(location);
    }
    return places;
  }

  /** The version that a turn has found, and the time in which it has made its changes. */
  #beforeTurn(sessionId: string, turnId: string, trial: TrialFiles) {
    const times = this.#parts.records
      .ofTurn(sessionId, turnId)
      .flatMap((change) => (trial.taken.has(change) ? change.changedAt || Date.now() : []));
    return {
      revision: this.#versionBefore(sessionId, turnId),
      since: this.#parts.records.foldersOf(sessionId, turnId).workedSince ?? Math.min(...times),
      until: Math.max(...times),
    };
  }

  /** Its changes mostly name it. */
  #versionBefore(sessionId: string, turnId: string): string | null | undefined {
    const revision = this.#parts.records
      .ofTurn(sessionId, turnId)
      .flatMap(({ original }) => (original && "revision" in original ? original.revision : []))
      .find((one) => !isCopyOfIgnored(one));
    return revision
      ? readPlace(revision).version
      : this.#parts.versions.baselineOf(this.#parts.records.folderOf(sessionId) ?? "", turnId)?.revisionId;
  }

  /** What only goes back to its place is followed there. */
  async #closeAsBefore(sessionId: string, turnId: string, changes: readonly Change[]): Promise<void> {
    const folder = this.#parts.records.folderOf(sessionId);
    const version = this.#versionBefore(sessionId, turnId);
    const files = changes.flatMap((change) => {
      const { status, movedTo, movedFrom } = change.entry;
      if (status === "added" || movedTo || (movedFrom && !isEditedMove(change))) return [];
      return folder ? nameIn(folder, { location: movedFrom ?? change.location }) : [];
    });
    if (!folder || !version || files.length === 0) return;
    await closeAsThen(
      folder,
      files,
      async (file) => (await this.#parts.versions.readFiles(folder, version, [file])).get(file)?.content,
    );
  }

  async #takeTurnsBack(
    sessionId: string,
    filePaths: readonly string[],
    { turnId, ...options }: Omit<RejectOptions, "isTrial"> & TrialOptions,
  ): Promise<RevertedFile[]> {
    const isTrial = options.trial !== undefined;
    const { changes, mixed } = this.#parts.records.of(sessionId);
    const named = changes.find(({ entry }) => entry.turnId === turnId);
    const waiting = changes.filter(isOpen);
    const open = turnId
      ? waiting.filter((change) => named && requestOf(change) === requestOf(named))
      : waiting;
    /** Where the files stand, and through where they were moved. */
    const asked = new Set(filePaths.map((filePath) => this.#parts.records.locate(sessionId, filePath)));
    const places = new Set(asked);
    const errors = new Map<string, string>();
    /** Where each of the files stands after the turns that were taken back, and what the last of these has made of it. */
    const files = filePaths.map((filePath) => ({
      filePath,
      place: this.#parts.records.locate(sessionId, filePath) ?? "",
      became: undefined as Attempt["became"],
      error: undefined as string | undefined,
      isStaged: false,
      // A later task has deleted what an earlier one had made.
      wasGone: !existsSync(this.#parts.records.locate(sessionId, filePath) ?? ""),
      taken: [] as Change[],
      isGone: true,
      hasMerged: false,
      comesAgain: false,
      mayHoldTyped: false,
    }));
    for (const turn of distinct(open.map(({ entry }) => entry.turnId)).reverse()) {
      const found = open.filter(({ location, entry }) => entry.turnId === turn && places.has(location));
      // What may be the user's altogether stays under its earlier name, as it would have stayed without the renaming.
      const isApart = ({ location, entry }: Change) => entry.userWork === "unclear" && !asked.has(location);
      for (const { location } of found.filter(isApart)) places.delete(location);
      const meant = found.filter((change) => !isApart(change));
      const blockedBy = (change: Change) => placesOf(change).flatMap((place) => errors.get(place) ?? [])[0];
      const free = meant.filter((change) => !blockedBy(change));
      // A moved file stays whole, whichever of its places is taken.
      for (const change of meant) {
        const error = blockedBy(change);
        for (const place of error ? placesOf(change) : [])
          errors.set(place, errors.get(place) ?? error ?? "");
      }
      const attempts = await this.#rejectOfTurn(sessionId, free, options, meant);
      for (const { change, error } of attempts)
        for (const place of placesOf(change)) {
          places.add(place);
          if (error) errors.set(place, error);
          // The turn's own earlier work still stands on that of the turns before.
          else if (goesBackInPart(change)) places.delete(place);
        }
      const done = new Map(attempts.map((attempt) => [attempt.change.location, attempt]));
      for (const file of files) {
        const { change, became, error, isGone = false } = done.get(file.place) ?? {};
        if (change && options.trial && error === "FILE_CHANGED_SINCE")
          file.comesAgain = comesAgain(change, options.trial);
        const movedFrom = change?.entry.movedFrom;
        file.place = movedFrom ?? file.place;
        file.error ??= error;
        if (!change || error) continue;
        file.became = movedFrom || (file.wasGone && became === "removed") ? undefined : became;
        file.isStaged = placesOf(change).some((place) => done.get(place)?.isStaged);
        file.hasMerged ||= became === "merged";
        file.mayHoldTyped ||= placesOf(change).some((place) => done.get(place)?.mayHoldTyped);
        file.taken.push(change);
        file.isGone &&= isGone;
      }
    }
    const known = new Set(open.map(({ location }) => location));
    const taken = files.flatMap((file) => file.taken);
    const committed = isTrial ? await this.#findCommitted(sessionId, taken) : NONE;
    return files.map(({ filePath, became, isStaged, taken, mayHoldTyped, ...file }) => {
      const location = this.#parts.records.locate(sessionId, filePath) ?? "";
      const isNothing = taken.length > 0 && file.isGone;
      const failure = file.error ?? errors.get(location) ?? (isNothing ? "FILE_CHANGED_SINCE" : undefined);
      const error = known.has(location) ? failure : "NO_DIFF_RECORD";
      const isCommitted = taken.some((change) => committed.has(change));
      const turns = distinct(taken.map(({ entry }) => entry.turnId));
      if (!error && taken.some(goesBackInPart))
        return resultOf(filePath, null, { became: "half", turns, isCommitted, isStaged, mayHoldTyped });
      // What somebody has written on top of the latest change would be mixed up with the ones before.
      const isPartly =
        error === "FILE_CHANGED_SINCE"
          ? taken.length > 0 && !isNothing && !file.hasMerged && !file.comesAgain
          : !error && !turnId && mixed.has(location);
      const restError = error ?? undefined;
      if (isPartly)
        return resultOf(filePath, null, {
          ...{ became: "partly", turns, restError, isCommitted, isStaged, mayHoldTyped },
        });
      return resultOf(filePath, error, { became, isCommitted, isStaged, mayHoldTyped });
    });
  }

  /** These changes are of one turn. Takes the other places of moved files along. */
  async #rejectOfTurn(
    sessionId: string,
    free: readonly Change[],
    options: TrialOptions,
    meant: readonly Change[],
  ): Promise<readonly Attempt[]> {
    const places = new Set(free.map(({ location }) => location));
    const ofTurn = this.#parts.records.ofTurn(sessionId, free[0]?.entry.turnId ?? "");
    const changes = ofTurn.filter(
      (change) => isOpen(change) && placesOf(change).some((place) => places.has(place)),
    );
    const originals = new Map<Change, EarlierFile | undefined>();
    const earlierOf: TakingBack["earlierOf"] = (change, original) => {
      originals.set(change, original);
      return endsWithSave(change) ? original : (change.accepted ?? original);
    };
    const { attempts, reverted } = await this.#takeBack(sessionId, changes, options, { earlierOf, meant });
    if (options.rejected) noteRejected(options.rejected, reverted);
    for (const { change, error } of options.trial ? [] : attempts) {
      if (error) continue;
      this.#parts.records.tell(sessionId, change, { isUndone: true });
      if (!change.accepted || endsWithSave(change)) continue;
      const contents = { before: originals.get(change)?.content, after: change.accepted.content };
      // What the turn had done before somebody else's save nobody has judged yet.
      const isAccepted = !goesBackInPart(change);
      const kept = Object.assign(createChange({ ...factsOf(change), ...contents }), { isAccepted });
      this.#parts.records.of(sessionId).changes.push(kept);
      if (!isAccepted) this.#parts.records.tell(sessionId, kept);
    }
    return attempts;
  }

  /**
   * Brings every file of a turn back to before it, but for those that may be the user's altogether. One file that fails does not
   * stop the others.
   */
  async revertTurn(sessionId: string, turnId: string, options: TurnRevertOptions): Promise<RevertedFile[]> {
    this.#parts.records.recall(sessionId, turnId, options.recorded);
    const changes = this.#parts.records
      .ofTurn(sessionId, turnId)
      .filter(({ entry }) => entry.userWork !== "unclear");
    const { results, leftBehind, ...foreseen } = await this.#foresee(sessionId, (trial, known) =>
      this.#revert(sessionId, changes, { ...options, ...known, trial }),
    );
    const goneBack: GoneBack = { folders: [], changes: [] };
    const done = options.isTrial
      ? results
      : await this.#revert(sessionId, changes, { ...options, ...foreseen, goneBack });
    this.#follow(sessionId, goneBack);
    return this.#withLeftInGit(sessionId, withLeftBehind(done, leftBehind), foreseen.taken, options);
  }

  /** Other tasks' changes in these folders are known by their former places from now on. */
  #follow(sessionId: string, { folders, changes }: GoneBack): void {
    const { records } = this.#parts;
    const root = records.folderOf(sessionId) ?? "";
    const back = folders.map((folder) => ({ ...folder, followed: records.followFolder(root, folder) }));
    const conversation = records.of(sessionId);
    if (back.length > 0) conversation.foldersBack = [...conversation.foldersBack, { folders: back, changes }];
  }

  /**
   * Before files come again that the user had taken back: the folders that have gone back with them get their later names again.
   * Answers what undoes that. Throws where a folder has to stay.
   */
  async bringFoldersAgain(root: string, files: readonly string[]): Promise<FoldersAgain> {
    const latest = this.#parts.records
      .conversations()
      .flatMap(([, { rejected }]) => files.flatMap((file) => rejected.get(file)?.[0]?.changes ?? []));
    return this.#moveFoldersAgain(root, new Set(latest));
  }

  async #moveFoldersAgain(root: string, changes: ReadonlySet<Change>): Promise<FoldersAgain> {
    const { records, makers } = this.#parts;
    const moved = records.conversations().flatMap(([, conversation]) => {
      const meant = conversation.foldersBack.filter((back) => back.changes.some((one) => changes.has(one)));
      return meant.map((back) => ({ conversation, back }));
    });
    const done: (() => void)[] = [];
    const undo = () => {
      for (const step of done.toReversed()) step();
    };
    const isInUse = moved.length > 0 ? await findFilesInUse(root) : () => false;
    const move = (from: string, to: string) => {
      const asTakenBack = makers.asTakenBack().filter((file) => isInsideFolder(from, file));
      if (isInUse(realPathOf(from))) throw new Error("FILE_IN_USE");
      if (!moveToFree(from, to)) throw new Error("FILE_CHANGED_SINCE");
      for (const file of asTakenBack)
        for (const place of [placeInFolder(to, from, file), file]) makers.note(place, null);
    };
    try {
      for (const { conversation, back } of moved.toReversed()) {
        for (const folder of back.folders.toReversed()) {
          move(folder.from, folder.to);
          records.unfollow(folder.followed);
          done.push(() => {
            move(folder.to, folder.from);
            records.followFolder(root, folder);
          });
        }
        conversation.foldersBack = conversation.foldersBack.filter((one) => one !== back);
        done.push(() => {
          conversation.foldersBack = [...conversation.foldersBack, back];
        });
      }
    } catch (error) {
      undo();
      throw error;
    }
    const folders = moved.flatMap(({ back }) => back.folders);
    return {
      folders: folders.map(({ to }) => to),
      placeOf: (file) => folders.reduceRight((place, { from, to }) => placeInFolder(to, from, place), file),
      undo,
    };
  }

  async #revert(
    sessionId: string,
    changes: readonly Change[],
    { trial, ...options }: TrialOptions,
  ): Promise<RevertedFile[]> {
    const earlierOf: TakingBack["earlierOf"] = (change, original) => {
      if (change.entry.userWork === "between") throw new Error("FILE_CHANGED_SINCE");
      return original;
    };
    const more = { earlierOf, meant: changes };
    const { attempts, reverted } = await this.#takeBack(sessionId, changes, { ...options, trial }, more);
    if (!trial) this.#parts.records.of(sessionId).reverted.push(...reverted);
    const taken = attempts.flatMap(({ change, error }) => (error ? [] : change));
    const committed = trial ? await this.#findCommitted(sessionId, taken) : NONE;
    return attempts.map(({ change, error: failure, became, isStaged, isGone, mayHoldTyped }) => {
      const { filePath, movedFrom } = change.entry;
      const isCommitted = committed.has(change);
      const error = failure ?? (isGone ? "FILE_CHANGED_SINCE" : undefined);
      const fate = movedFrom ? undefined : became;
      return resultOf(filePath, error, { became: fate, isCommitted, isStaged, mayHoldTyped });
    });
  }

  /** A trial need not read the version of a file that a single turn has changed and nobody since: that takes seconds for many. */
  #isSureToGoBack(sessionId: string, { location, original, entry }: Change, trial: TrialFiles): boolean {
    const isHeld = original !== null && "revision" in original;
    const changes = this.#parts.records.of(sessionId).changes.filter((other) => other.location === location);
    const isSure = isHeld && changes.length === 1 && trial.digestOf(location) === entry.digest;
    return isSure && !this.#parts.typed.mayBeIn(location);
  }

  /** Those that the last commit has too, be it in part: it keeps them when they are taken back. */
  async #findCommitted(sessionId: string, changes: readonly Change[]): Promise<ReadonlySet<Change>> {
    const folder = this.#parts.records.folderOf(sessionId) ?? "";
    const read = ({ entry, location }: Change) => {
      const present = contentIfReadable(location) ?? null;
      return digestOf(present) === entry.digest ? present : textLeft(entry);
    };
    const own = changes.filter(({ location }) => isInsideFolder(folder, location));
    const contents = own.map((change) => ({
      change,
      file: nameIn(folder, change),
      since: this.#parts.records.foldersOf(sessionId, change.entry.turnId).workedSince ?? change.changedAt,
      read: () => read(change),
      ...(hasLines(change.entry) && {
        isPartlyIn: (committed: Buffer) => isPartlyIn(change.entry, committed),
      }),
    }));
    return new Set((await this.#parts.versions.committed(folder, contents)).map(({ change }) => change));
  }

  /** These changes are of one turn. Forgets each where that has worked. */
  async #takeBack(
    sessionId: string,
    changes: readonly Change[],
    { trial, staying, stuck, moves = new Map(), wholeFolders, goneBack, ...options }: TrialOptions,
    { earlierOf, meant }: Pick<TakingBack, "earlierOf"> & { readonly meant: readonly Change[] },
  ): Promise<TakenBack> {
    const turnId = changes[0]?.entry.turnId ?? "";
    const ofTurn = this.#parts.records.ofTurn(sessionId, turnId);
    // What cannot go back itself goes along with its folder, and the deed no longer asks for it.
    const root = this.#parts.records.folderOf(sessionId) ?? "";
    const since = this.#parts.records.foldersOf(sessionId, turnId).workedSince;
    const all = [...foldersMovedBy(changes), ...foldersFilledBy(changes, since)]
      .filter(({ from, to }) => [from, to].some((folder) => isInsideFolder(root, folder)))
      .toSorted((one, other) => one.from.length - other.from.length);
    const gone = all.filter(({ to }) => !(trial ? trial.isThere(to) : existsSync(to)));
    const standing = gone.length > 0 ? await findFolders(root) : new Map<string, string>();
    const placeNow = (folder: MovedFolder) =>
      gone.includes(folder) ? standing.get(folder.id ?? "") : folder.to;
    const moved = all.filter((folder) => placeNow(folder) !== folder.from);
    // Where somebody has moved it on, its files would come a second time.
    const isStuck = (folder: MovedFolder) =>
      stuck.has(folderKeyOf(folder)) || ![undefined, folder.to].includes(placeNow(folder));
    const folders = moved.filter(
      (folder) =>
        !isStuck(folder) && (wholeFolders?.has(folderKeyOf(folder)) ?? isWhollyMeant(folder, ofTurn, meant)),
    );
    for (const folder of folders) trial?.wholeFolders.add(folderKeyOf(folder));
    const originalsOf: TakingBack["originalsOf"] = async (some, { isNeeded = false } = {}) => {
      const held = new Set(
        trial && !isNeeded ? some.filter((change) => this.#isSureToGoBack(sessionId, change, trial)) : [],
      );
      const unsure = some.filter((change) => !held.has(change));
      const originals = await this.#parts.earlier.of(sessionId, unsure);
      if (!trial) await this.#parts.earlier.addDates(sessionId, originals);
      for (const change of held) originals.set(change, HELD);
      return originals;
    };
    if (!trial) await this.#closeAsBefore(sessionId, turnId, changes);
    const { makers } = this.#parts;
    const asTakenBack = new Set(changes.filter(({ location }) => !trial && makers.isAsTakenBack(location)));
    const taken = await takeFoldersBack(
      changes,
      { meant: folders, stuck: moved.filter(isStuck) },
      {
        ...{ ...options, originalsOf, earlierOf },
        files: trial ?? onDisk,
        folders: trial ? new MadeFolders("") : this.#parts.records.foldersOf(sessionId, turnId),
        mayChange: (place) => !staying.has(place),
        typed: this.#parts.typed.during(trial ?? onDisk, trial?.moves ?? moves),
        unstage: (reverted, placeNow) => this.#unstage(sessionId, reverted, { trial, placeNow }),
      },
    );
    const changed = new Set(ofTurn.map(({ location }) => location));
    for (const folder of moved) {
      if (taken.foldersBack?.some(({ from }) => from === folder.from)) continue;
      const isForOneFile = meant.length === 1 && !folders.includes(folder);
      trial?.movedFolders.set(folderKeyOf(folder), { ...folder, changed, isForOneFile });
    }
    goneBack?.folders.push(...(taken.foldersBack ?? []));
    goneBack?.changes.push(...taken.reverted.map(({ change }) => change));
    for (const { change } of trial ? taken.reverted : []) trial?.taken.add(change);
    for (const { change } of trial ? [] : taken.reverted) {
      makers.note(change.location, null);
      this.#parts.records.drop(sessionId, change);
    }
    const noteStanding = (revert: RevertedChange) => ({
      ...revert,
      wasTakenBack: asTakenBack.has(revert.change),
    });
    return { ...taken, reverted: taken.reverted.map(noteStanding) };
  }

  async #unstage(
    sessionId: string,
    reverted: readonly RevertedChange[],
    {
      trial,
      placeNow = (place) => place,
    }: {
      readonly trial: TrialFiles | undefined;
      readonly placeNow?: ((place: string) => string) | undefined;
    },
  ): Promise<ReadonlySet<string>> {
    const folder = this.#parts.records.folderOf(sessionId) ?? "";
    /** A repository that has gone back with its folder knows its files by their places there, and nothing of the move. */
    const placeInGit = (location: string) => {
      const now = placeNow(location);
      return !trial && now !== location && isInRepositoryOf(now, location) ? now : location;
    };
    const hasGoneAlong = ({ change: { location, entry }, removed }: RevertedChange) =>
      !removed && (placeInGit(location) !== location || placeInGit(entry.movedTo ?? "") === location);
    const own = reverted.filter((one) => isInsideFolder(folder, one.change.location) && !hasGoneAlong(one));
    const [first] = own;
    if (!folder || !first) return new Set();
    const files = own.map(({ change, removed }) => {
      const { movedFrom, digest } = change.entry;
      const contentLeft = (): FileContent | undefined => {
        if (!removed) return movedFrom ? (trial ?? onDisk).read(movedFrom).content : null;
        const { content } = removed.file;
        return digestOf(content) === digest ? content : undefined;
      };
      const [file, stagedAs] = [
        nameIn(folder, { location: placeInGit(change.location) }),
        nameIn(folder, change),
      ];
      return {
        ...{ file, stagedAs },
        was: contentLeft,
        becomes: async () => {
          if (movedFrom) return null;
          if (removed?.left !== undefined) return removed.left;
          return (await this.#parts.earlier.of(sessionId, [change])).get(change)?.content;
        },
      };
    });
    const staged = await this.#parts.versions.takeStagedBack(
      folder,
      first.change.entry.turnId,
      files,
      trial?.staged,
    );
    return new Set(
      files.flatMap(({ file, stagedAs }) => (staged.has(file) ? path.join(folder, stagedAs) : [])),
    );
  }

  /**
   * Takes a revert back, once for each file. One that could not be written can be tried again. The turn's changes can
   * then be reverted anew.
   */
  async undoRevert(sessionId: string, turnId: string, options: RevertOptions): Promise<UndoAnswer> {
    const conversation = this.#parts.records.of(sessionId);
    const reverted = conversation.reverted.filter(({ change }) => change.entry.turnId === turnId);
    if (reverted.length === 0) return { ok: false, error: "NOTHING_TO_UNDO", results: [] };
    const folder = this.#parts.records.folderOf(sessionId) ?? "";
    const again = await this.#moveFoldersAgain(folder, new Set(reverted.map(({ change }) => change))).catch(
      errorMessage,
    );
    if (typeof again === "string")
      return { ok: false, results: reverted.map(({ change }) => resultOf(change.location, again)) };
    const isWithFolder = (place: string) =>
      again.folders.some((one) => isFolderOrInside(one, place)) && existsSync(place);
    const results: RevertedFile[] = [];
    for (const revert of reverted) {
      const { change, removed } = revert;
      const { filePath, movedTo, status } = change.entry;
      const error = await errorOf(() => {
        const placeOf = (place: string) => targetOf(place, options, { isMoved: !removed });
        const target = placeOf(status === "deleted" && removed ? again.placeOf(filePath) : filePath);
        if (removed) bringAgain(target, removed);
        // The other of its two places comes next, and has the file then.
        else if (
          movedTo ? !isWithFolder(movedTo) && !moveToFree(target, placeOf(movedTo)) : !existsSync(target)
        )
          throw new Error("FILE_CHANGED_SINCE");
        conversation.reverted = conversation.reverted.filter((other) => other !== revert);
        if (revert.wasTakenBack) this.#parts.makers.note(change.location, null);
        // The user has judged it.
        conversation.changes.push(Object.assign(change, { isAccepted: true }));
      });
      results.push(resultOf(filePath, error));
    }
    return { ok: results.every(({ ok }) => ok), results };
  }
}

/** Whether a place belongs to a repository that the other one is outside of. */
function isInRepositoryOf(place: string, other: string): boolean {
  const folder = path.dirname(place);
  if (isFolderOrInside(folder, other)) return false;
  return existsSync(path.join(folder, ".git")) || isInRepositoryOf(folder, other);
}

/** The folders of which files would go back, while others stay of which nobody has asked the user. */
function findTorn(trial: TrialFiles) {
  const places = [...trial.taken].flatMap(({ location, entry }) => (entry.movedFrom ? location : []));
  return [...trial.movedFolders].flatMap(([key, { to, changed, isForOneFile }]) => {
    const left = places.some((place) => isFolderOrInside(to, place)) ? trial.leftIn(to, changed) : [];
    return left.length > 0 ? { key, left, isForOneFile } : [];
  });
}

const withLeftBehind = (results: readonly RevertedFile[], leftBehind: readonly string[]): RevertedFile[] =>
  results.map((file) => (file.ok && leftBehind.length > 0 ? { ...file, leftBehind } : file));

/** Whether a change that cannot go would only be back in its file, since what had taken it out is gone. */
function comesAgain({ entry, location }: Change, trial: TrialFiles): boolean {
  if (!hasLines(entry) || isPartlyIn(entry, contentIfReadable(location) ?? null)) return false;
  return isPartlyIn(entry, trial.read(location).content ?? null);
}

/** The user may bring it back. Turns go back one after the other, the latest first. */
function noteRejected(rejected: Map<string, RejectedChanges>, reverted: readonly RevertedChange[]): void {
  for (const { change, removed, wasTakenBack = false } of reverted) {
    const stood = removed ? digestOf(removed.file.content) : change.entry.digest;
    const later = rejected.get(change.location);
    if (later) rejected.set(change.location, { ...later, changes: [change, ...later.changes] });
    // Nobody could tell whether a large file is back, unless its folder is.
    else if (stood !== undefined || change.entry.movedFolders)
      rejected.set(change.location, { stood, wasTakenBack, changes: [change] });
  }
}

/** Somebody else has saved the file since the turn last changed it. Only together with that can its work go. */
const endsWithSave = ({ entry, accepted }: Change): boolean =>
  entry.userWork === "between" && accepted !== undefined && digestOf(accepted.content) === entry.digest;

/** Only what the turn has done since somebody else's save goes, and what it had done before stays. */
const goesBackInPart = (change: Change): boolean =>
  change.entry.userWork === "between" && !endsWithSave(change);

const resultOf = (
  filePath: string,
  error: string | null | undefined,
  {
    became,
    turns,
    restError,
    isCommitted,
    isStaged,
    mayHoldTyped,
  }: Omit<RevertedFile, "filePath" | "ok" | "error"> = {},
): RevertedFile =>
  error
    ? { filePath, ok: false, error }
    : {
        ...{ filePath, ok: true },
        ...(became && { became }),
        ...(turns && { turns }),
        ...(restError && { restError }),
        ...(isCommitted && { isCommitted }),
        ...(isStaged && { isStaged }),
        ...(mayHoldTyped && { mayHoldTyped }),
      };
