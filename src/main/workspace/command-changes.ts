/*
 * Follows a command from its start to its end and records what it has changed as work of its turn.
 * hold waits for its place among other commands, notes how files and folders stand, and answers a
 * function to call when the command is over. That function compares, records, and joins what the
 * model must know into one text. Changes outside the folder are recorded through a callback that
 * hold hands over. Before a push, findUnsent uses the same shared records to tell the user's work
 * apart.
 */
import { existsSync } from "node:fs";
import path from "node:path";
import { setImmediate as nextRound } from "node:timers/promises";
import { withinTime } from "../../shared/time-limit/index.ts";
import { distinct, fieldsOf, firstNames, listOf, textOf } from "../../shared/values/index.ts";
import {
  errorMessage,
  getLogger,
  isFolderOrInside,
  isInsideFolder,
  isOnlyWhileOpen,
  realPathOf,
  wasOpenInEditor,
} from "../base/index.ts";
import type { BeforeJobs } from "./before-jobs.ts";
import type { ByHand } from "./by-hand.ts";
import { lastChangeOf, mayHaveMade, namesFile, readCommand, usersPartIn } from "./changing-call.ts";
import type { CommandOrder } from "./command-order.ts";
import { describeCutNumbers, isWorkbook } from "./cut-numbers.ts";
import { factsOf, isEditedMove, NO_FILE, nameIn } from "./file-change.ts";
import { areOnOneDisk, digestOf } from "./file-content.ts";
import { nameFiles } from "./file-verdicts.ts";
import type { FolderChanges } from "./folder-changes.ts";
import { contentIfReadable, type VersionFiles } from "./found-files.ts";
import { countJobWrites, type JobAtWork } from "./job-losses.ts";
import { describeLostSigns, isWrittenText } from "./lost-signs.ts";
import {
  type Command,
  type CommandsTurn,
  isWorkOf,
  type Makers,
  type StartingCommand,
  standsSince,
} from "./makers.ts";
import type { OthersWork } from "./others-work.ts";
import type { RecordedChanges } from "./recorded-changes.ts";
import {
  type ChangedOutside,
  type EndOfCommand,
  findFolders,
  findMovedFolders,
  MAYBE_OTHERS,
  type PlannedPush,
  type UnsentWork,
} from "./versions/index.ts";
import { workIn } from "./work-places.ts";

/** A command's result waits so long for what it has changed: another conversation may just be saving the folder. */
const COMPARISON_WAIT_MS = 6000;
/**
 * Counts texts only, as workbooks are all watched: a turn with 130 texts and 3 workbooks has 103
 * files looked at.
 */
const MOST_WATCHED_TEXTS = 100;
const log = getLogger("file-changes");

interface Parts {
  readonly records: RecordedChanges;
  readonly makers: Makers;
  readonly others: OthersWork;
  readonly folders: FolderChanges;
  readonly beforeJobs: BeforeJobs;
  readonly byHand: ByHand;
  readonly versions: VersionFiles;
  readonly order: CommandOrder;
  /**
   * A function and not a list, so that the jobs can be asked for while a command runs.
   */
  readonly findJobsAtWork: () => readonly JobAtWork[];
}

/** What each command does, from its start to its end. */
export class CommandChanges {
  readonly #parts: Parts;
  /**
   * Comparisons that still run, also those for which their command's result no longer waits. Each
   * takes itself out when it settles.
   */
  readonly #comparing = new Set<Promise<unknown>>();
  /** Until when each conversation's model knows what the user has taken back. */
  readonly #toldUntil = new Map<string, number>();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /**
   * Waits for the comparisons that run at the time of the call, not for later ones. A failed one
   * does not reject this, as it has become an empty list by then.
   */
  async whenCompared(): Promise<void> {
    await Promise.all(this.#comparing);
  }

  /**
   * Around a command, as around a tool that writes: before it, what others have written is told apart from the turn's work,
   * and at its end what it has changed is recorded. Answers what ends this, and then tells the model what was lost.
   */
  async hold(folder: string, touched: readonly string[], starting: StartingCommand): Promise<EndOfCommand> {
    const { sessionId, turnId } = starting;
    const { makers } = this.#parts;
    const reading = readCommand(starting.input, folder);
    const { input } = reading;
    const files = reading.files.filter((file) => isInsideFolder(folder, file));
    // May wait here for commands of other turns in this folder. Until end is called, such commands
    // may in turn wait for this one.
    const end = await this.#parts.order.enter({ ...reading, turnId, folder, files });
    // Has to come before places is put together, which reads the outside places from the same
    // record.
    for (const place of touched)
      if (!isInsideFolder(folder, place)) this.#parts.records.foldersOf(sessionId, turnId).noteOutside(place);
    if (!reading.onlyReads) await this.#parts.byHand.whenKnown();
    const places = {
      named: reading.places,
      outside: this.#parts.records.foldersOf(sessionId, turnId).outside,
    };
    // Runs beside holdUnkept and is awaited before hold answers, so it shows the folders as they
    // were before the command. The catch stands here because a failure during the other waits
    // would be an unhandled rejection. Without a result, no folder counts as moved.
    const standing = reading.onlyReads ? undefined : findFolders(folder, places).catch(() => undefined);
    // Two of these callbacks use command, which is declared further down, so they may be called
    // only once makers.begin has answered. Earlier calls would throw.
    const letGo = await this.#parts.versions
      .holdUnkept(folder, touched, starting, {
        othersOf: (files) => this.#parts.others.take({ ...starting, folder }, files),
        mayBeOthers: (files) => this.#parts.others.mayHaveSaved({ ...starting, folder }, files),
        savedBeside: () => this.#parts.others.savedBeside({ ...starting, folder }),
        findTurnsWork: () => this.#parts.others.turnsWork({ ...starting, folder }),
        // The file comes relative to the folder. The digests go in the order from, made, the
        // reverse of the arguments.
        whoseIs: (file, made, from) =>
          this.#parts.others.whoseIs(sessionId, path.join(folder, file), [digestOf(from), digestOf(made)]),
        findAtWork: () => this.#parts.others.atWork({ ...starting, folder }),
        isLeftByOthers: (location) => makers.leftBy(command, location) === "others",
        noteOutside: (changed) => this.#recordOutside(folder, command, changed),
      })
      .catch((error) => {
        // The command will not start, so others must not wait for it.
        end();
        throw error;
      });
    const { outputFiles, cwd } = fieldsOf(starting.input);
    // With the folder /work, the cwd "out" and the file "a.csv" this gives /work/out/a.csv. An
    // absolute file stands for itself.
    const awaited = listOf(outputFiles).map((file) => path.resolve(folder, textOf(cwd), textOf(file)));
    if (awaited.length > 0)
      await withinTime(
        this.#parts.beforeJobs.start(folder, turnId, awaited),
        COMPARISON_WAIT_MS,
        () => undefined,
      );
    const countWritten = countJobWrites(this.#parts.findJobsAtWork, folder);
    const command = this.#parts.makers.begin({
      ...{ ...starting, folder, input, onlyReads: reading.onlyReads },
      // What starts a job names its files too.
      beforeJobs: awaited.length > 0 ? new Map() : this.#parts.beforeJobs.untouched(),
    });
    const foldersBefore = await standing;
    // How the turn's earlier files stand before the command, to see at its end which of them are
    // written anew.
    const before = new Map(this.#readableOf(starting).map((file) => [file, standsSince(file)]));
    return async (ended) => {
      const saved = this.#parts.versions.savedSince(folder, command.startedAt);
      const newFiles = this.#parts.versions.newFilesIn(folder);
      const told = letGo(ended);
      // Set before the first wait, so that the time for comparing is not counted as the command's.
      command.endedAt = Date.now();
      command.jobsWrote = countWritten();
      this.#parts.others.keepFor(folder, turnId);
      // A failure in either step is logged and gives an empty list, so the model still gets the
      // command's result. The last callback may use taking, since it runs only after the
      // assignment.
      const taking = this.#noteMovedFolders(command, foldersBefore, places)
        .then(() =>
          this.#parts.folders.look(sessionId, folder, {
            turnId,
            calls: [command],
            baseline: () => null,
            names: (fileName) => namesFile(command, fileName),
            isRunning: true,
            saved,
            newFiles,
            // Has three answers: false where this command did not run at the file's last change or
            // cannot have made it, true where isWorkOf grants it to the turn, and null where it is
            // possible but not sure.
            hasRunAlone: (location) => {
              const ran = this.#parts.makers.commandsAt(lastChangeOf(location), folder, location);
              const isPossible = ran.includes(command) && mayHaveMade(command, location);
              return isPossible && (isWorkOf(turnId, ran, location) || null);
            },
          }),
        )
        .catch((error) => {
          log.warn("the changes of a command are not recorded: %s", errorMessage(error));
          return [];
        })
        .finally(() => this.#comparing.delete(taking));
      this.#comparing.add(taking);
      // When the time is up, only the waiting ends. The comparison goes on and still records, but
      // its unclear files are not told in this result.
      const unclear = await withinTime(taking, COMPARISON_WAIT_MS, () => []);
      for (const { location } of this.#parts.records.ofTurn(sessionId, turnId)) {
        const stoodSince = command.beforeJobs.get(location);
        if (stoodSince && stoodSince !== standsSince(location))
          void this.#parts.beforeJobs.follow(folder, location, stoodSince);
      }
      // A file that the turn has first changed in this command is missing from before. Its
      // undefined differs from a known state, so it counts as changed too.
      const changed = this.#readableOf(starting).filter(
        (file) => before.get(file) !== standsSince(file) && makers.leftBy(command, file) !== "others",
      );
      const made = this.#parts.makers.madeSince(turnId, command.startedAt);
      const written = distinct([...changed, ...made]);
      const cut = await describeCutNumbers(folder, written.filter(isWorkbook));
      const lost = describeLostSigns(folder, written.filter(isWrittenText));
      // Only after the written files have been read for the two descriptions above, as a waiting
      // command might write over them.
      end();
      const unsure = describeUnclear(folder, unclear);
      const lostOrInGit = await told;
      // Goes only with a report: where letGo tells nothing, there is nothing that others may have
      // done.
      const beside = lostOrInGit && makers.haveOthersRunBeside(command) ? MAYBE_OTHERS : "";
      const news = [lostOrInGit, beside, unsure, cut, lost, this.#tellTakenBack(folder, starting)];
      return news.filter(Boolean).join("\n");
    };
  }

  async #noteMovedFolders(
    { sessionId, turnId, folder }: Command,
    before: Awaited<ReturnType<typeof findFolders>> | undefined,
    places: Parameters<typeof findFolders>[1],
  ): Promise<void> {
    const moved = before ? await findMovedFolders(folder, before, places) : [];
    this.#parts.records.foldersOf(sessionId, turnId).noteMovedFolders(moved);
  }

  /** What the turn has changed and its commands may write again. Of texts, which may be thousands, the latest. */
  #readableOf({ sessionId, turnId }: StartingCommand): string[] {
    const files = this.#parts.records.ofTurn(sessionId, turnId).map(({ location }) => location);
    // Taking from the end gives the latest only while ofTurn lists the oldest first. Files that
    // are neither workbooks nor texts are not watched.
    return [...files.filter(isWorkbook), ...files.filter(isWrittenText).slice(-MOST_WATCHED_TEXTS)];
  }

  /** Before a command that pushes: what that sends of the user's work, also of what they have just saved. */
  async findUnsent(turn: CommandsTurn, pushes: readonly PlannedPush[]): Promise<UnsentWork> {
    const { versions, others, byHand, records } = this.#parts;
    await byHand.whenKnown();
    if (pushes.some(({ mayCommit }) => mayCommit))
      await versions.takeOthersWork(turn.folder, turn, (touched) => others.take(turn, touched));
    const unsent = await versions.findUnsent(turn.folder, pushes, turn.turnId, {
      findTurnsWork: () => others.turnsWork(turn),
      atWork: others.atWork(turn),
      saved: others.savedBeside(turn),
    });
    const unclear = records
      .of(turn.sessionId)
      .changes.flatMap((one) => (one.entry.userWork === "unclear" ? nameIn(turn.folder, one) : []))
      .concat(unsent.unclear ?? []);
    // Of all unclear files only the committed ones stay: with a.ts and b.ts unclear and b.ts alone
    // committed, this is b.ts.
    return { ...unsent, unclear: unsent.committed.filter((file) => unclear.includes(file)) };
  }

  /**
   * The user has opened these places to the command, so what changes there meanwhile is its work, named or not, unless something
   * speaks for somebody else. A place is recorded without links: one that comes later must lead no file elsewhere.
   */
  async #recordOutside(folder: string, command: Command, found: readonly ChangedOutside[]): Promise<void> {
    const placeOf = (file: string) => (isFolderOrInside(folder, file) ? file : realPathOf(file));
    const changed = found.map(({ movedTo, ...one }) => ({
      ...{ ...one, file: placeOf(one.file) },
      ...(movedTo && { movedTo: placeOf(movedTo) }),
    }));
    const mayBeWork = workIn(folder, command.sessionId);
    const isWork = (location: string) => mayBeWork(location) && !isOnlyWhileOpen(location);
    // Places with a change of their own in this list. A file moved onto one of them gets no second
    // record there.
    const taken = new Set(changed.map(({ file }) => file));
    for (const one of changed) {
      // Lets other work of the process run between two files, as recording one does not pause.
      await nextRound();
      // Any answer of usersPartIn but "unclear" is enough. Only an unclear one brings in the
      // weaker signs of #mayBeOthers.
      const isItsWork =
        this.#parts.makers.leftBy(command, one.file) !== "others" &&
        (usersPartIn(command, one.file) !== "unclear" || !this.#mayBeOthers(command, one));
      const hasNewPlace = one.movedTo !== undefined && isWork(one.movedTo) && !taken.has(one.movedTo);
      if (isItsWork && isWork(one.file)) this.#recordOneOutside(folder, command, one, hasNewPlace);
    }
  }

  #mayBeOthers({ sessionId, startedAt }: Command, { file, movedTo }: ChangedOutside): boolean {
    // An open editor speaks for the user only where the file has changed in its place, not where
    // it has moved.
    if (!movedTo && wasOpenInEditor(file)) return true;
    return this.#parts.others.changesAt(sessionId, file, startedAt).length > 0;
  }

  /** As in the workspace, both places of a moved file tell of it. The turn may have moved it before, and back now. */
  #recordOneOutside(
    folder: string,
    { sessionId, turnId, id: toolId }: Command,
    { file, before: found, movedTo }: ChangedOutside,
    hasNewPlace: boolean,
  ): void {
    const { records } = this.#parts;
    const changeAt = (place: string) =>
      records.ofTurn(sessionId, turnId).find(({ location }) => location === place);
    const last = changeAt(file);
    // Where the turn moved a to b before, and b goes to c now, from is a, and the records will
    // tell of one move from a to c.
    const { movedFrom: from = file } = last?.entry ?? {};
    // An earlier change keeps its original, so that the turn is compared with what stood there
    // first. A file that had only moved has no such content, and starts from what was found now.
    const facts =
      last && (!last.entry.movedFrom || isEditedMove(last))
        ? { ...factsOf(last), toolId, movedFrom: undefined, before: last.original?.content }
        : {
            ...{ turnId, toolId, original: null, originalDigest: digestOf(found) },
            ...{ accepted: undefined, before: found },
          };
    // Both records of the earlier move go before new ones are made, or one file would have two
    // moves.
    for (const change of from === file ? [] : [last, changeAt(from)]) {
      if (!change) continue;
      records.drop(sessionId, change);
      records.tell(sessionId, change, { isUndone: true });
    }
    const now = movedTo ?? (existsSync(file) ? file : undefined);
    const isEdited = facts.originalDigest !== undefined;
    // The file stands at its first place again, or never left it. If it went from a to b and back
    // without an edit, dropping the old records was all.
    if (now === from) {
      if (isEdited || from === file)
        records.record(sessionId, { ...facts, location: from, after: contentIfReadable(from) });
      return;
    }
    const isOnlyMoved = now !== undefined && !isEdited && (!movedTo || hasNewPlace);
    // Between two disks a move is a copy and a removal, so it does not get this mark.
    const fate = isOnlyMoved && areOnOneDisk(now, from) ? { outside: "moved" as const } : {};
    // All lines of a moved file would stand there as removed, and as added.
    const gone = now === undefined ? {} : { before: undefined, movedTo: now };
    records.record(sessionId, { ...facts, ...fate, location: from, after: null, ...gone });
    // A removed file has no second place. One that went where no record belongs is told of at its
    // old place only.
    if (now === undefined || (movedTo && !hasNewPlace)) return;
    // A file that has only moved is new at its place, as if nothing had stood there. An edited one
    // keeps its original to be compared with.
    const before = isEdited ? {} : { original: NO_FILE, originalDigest: null, before: undefined };
    // To read a thousand photos that have only moved would take seconds.
    const after = isEdited || isInsideFolder(folder, now) ? contentIfReadable(now) : undefined;
    records.record(sessionId, { ...facts, ...before, ...fate, after, location: now, movedFrom: from });
  }

  /** For a model at work, which would go on with lines that are gone. The next message tells those that have ended. */
  #tellTakenBack(folder: string, { sessionId, turnStartedAt }: StartingCommand): string {
    // With a turn that began at 1000 and a last telling at 1500, only what was taken back since
    // 1500 is told.
    const since = Math.max(turnStartedAt, this.#toldUntil.get(sessionId) ?? 0);
    this.#toldUntil.set(sessionId, Date.now());
    const isOpen = workIn(folder, sessionId);
    const { rejected } = this.#parts.records.of(sessionId);
    const files = this.#parts.makers
      .takenBackSince(since)
      .filter((file) => isInsideFolder(folder, file) && (isOpen(file) || rejected.has(file)));
    if (files.length === 0) return "";
    return (
      `[Tovix: while you work, the user has taken changes back in ${nameFiles(folder, files)}. What stands there now is ` +
      "what they want: read it before you build on it, and do not make the changes again unasked.]"
    );
  }
}

/** For the model, which alone knows. A file that is named here would count as the command's. */
function describeUnclear(folder: string, files: readonly string[]): string {
  if (files.length === 0) return "";
  // The folder itself gives an empty relative path, shown as ".": a.txt and out/b.txt give "." and
  // "out".
  const folders = distinct(files.map((file) => path.relative(folder, path.dirname(file)) || "."));
  return (
    "[Tovix: other work went on in the workspace while this ran, and either may have made the new files in " +
    `${firstNames(folders.map((one) => JSON.stringify(one)))}. Only those that your answer names are shown to the user as ` +
    "results: name the results of this command there, each with its path in backticks.]"
  );
}
