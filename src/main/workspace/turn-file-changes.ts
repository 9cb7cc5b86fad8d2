import { existsSync } from "node:fs";
import type { RevertedFile } from "../../shared/channels/index.ts";
import type { FileComparison, TurnRecord } from "../../shared/records/index.ts";
import { distinct, fieldsOf, listOf } from "../../shared/values/index.ts";
import { BeforeJobs } from "./before-jobs.ts";
import { type AskWhether, ByHand } from "./by-hand.ts";
import { lastChangeOf, namesFile } from "./changing-call.ts";
import { CommandChanges } from "./command-changes.ts";
import { CommandOrder } from "./command-order.ts";
import { compareFiles, NOTHING_COMPARED } from "./document-lines.ts";
import { EarlierFiles } from "./earlier-files.ts";
import { type FileDiffEntry, isOpen } from "./file-change.ts";
import { digestOf } from "./file-content.ts";
import { FolderChanges } from "./folder-changes.ts";
import { contentIfReadable, type EndedWork, type VersionFiles } from "./found-files.ts";
import { JobChanges } from "./job-changes.ts";
import { type JobAtWork, JobLosses } from "./job-losses.ts";
import { Makers, type StartingCommand } from "./makers.ts";
import { MergedWork } from "./merged-work.ts";
import { type FindTask, OthersWork } from "./others-work.ts";
import type { OwnFiles } from "./own-files.ts";
import { RecordedChanges, type RecordedChangesOptions } from "./recorded-changes.ts";
import {
  type FoldersAgain,
  type RejectOptions,
  Rejects,
  type TurnRevertOptions,
  type UndoAnswer,
} from "./rejects.ts";
import { Review } from "./review.ts";
import type { RevertOptions } from "./take-back.ts";
import { ToolChanges } from "./tool-changes.ts";
import { TypedLines } from "./typed-lines.ts";
import { type UncomparedTurn, UncomparedTurns } from "./uncompared-turns.ts";
import type { EndOfCommand } from "./versions/index.ts";

export interface TurnFileChangesOptions extends RecordedChangesOptions {
  readonly versions: VersionFiles;
  /** So long a command waits for another conversation's that names the same file. */
  readonly longestWritingMs?: number | undefined;
  readonly findJobsAtWork?: () => readonly JobAtWork[];
  readonly findTask?: FindTask;
  readonly askWhether?: AskWhether;
  /** Whether the application ends: then commands may write on after their turn's end, and nobody sees it. */
  readonly isClosing?: () => boolean;
  readonly ownFiles: Pick<
    OwnFiles,
    "findJobs" | "madeByJobs" | "note" | "noteWork" | "withoutJobs" | "workIn"
  >;
}

/**
 * What turns do to files, so that the user can review it and take it back: what the writing tools do as they run, and
 * at the turn's end whatever else differs in its folder. After a restart, what the latest turn changed is still up for
 * review, and any turn is taken back by its stored record. Never fails the turn that it watches.
 */
export class TurnFileChanges {
  readonly #ownFiles: TurnFileChangesOptions["ownFiles"];
  readonly #records: RecordedChanges;
  readonly #earlier: EarlierFiles;
  readonly #makers = new Makers();
  readonly #review: Review;
  readonly #tools: ToolChanges;
  readonly #order: CommandOrder;
  readonly #commands: CommandChanges;
  readonly #jobs: JobChanges;
  readonly #jobLosses: JobLosses;
  readonly #folders: FolderChanges;
  readonly #byHand: ByHand;
  readonly #merged: MergedWork;
  readonly #rejects: Rejects;
  readonly #uncompared = new UncomparedTurns();
  readonly #comparing = new Map<string, Promise<unknown>>();
  readonly #isClosing: () => boolean;

  constructor({
    versions,
    ownFiles,
    longestWritingMs,
    findJobsAtWork = () => [],
    findTask = () => null,
    askWhether,
    isClosing = () => false,
    ...options
  }: TurnFileChangesOptions) {
    const records = new RecordedChanges(options);
    const makers = this.#makers;
    const earlier = new EarlierFiles({ records, versions });
    const typed = new TypedLines();
    const others = new OthersWork({ records, makers, versions, typed, ownFiles, findTask });
    const review = new Review({ records, earlier, versions });
    const beforeJobs = new BeforeJobs(versions);
    const byHand = new ByHand({ records, makers, typed, askWhether });
    const folders = new FolderChanges({
      ...{ records, makers, others, earlier, review, versions, byHand, typed, ownFiles },
    });
    const order = new CommandOrder(longestWritingMs);
    this.#order = order;
    this.#ownFiles = ownFiles;
    this.#isClosing = isClosing;
    this.#records = records;
    this.#earlier = earlier;
    this.#review = review;
    this.#folders = folders;
    this.#byHand = byHand;
    this.#merged = new MergedWork({ records, earlier, review, versions, makers });
    this.#tools = new ToolChanges({ records, makers, others, beforeJobs, versions, typed });
    this.#commands = new CommandChanges({
      ...{ records, makers, others, folders, beforeJobs, byHand, versions, order, findJobsAtWork },
    });
    this.#jobs = new JobChanges({ records, folders, beforeJobs, versions, ownFiles });
    const whenCompared = () => this.#commands.whenCompared();
    this.#jobLosses = new JobLosses({ records, makers, versions, findJobsAtWork, whenCompared });
    this.#rejects = new Rejects({ records, makers, earlier, versions, typed });
  }

  captureBeforeSnapshot(...call: Parameters<ToolChanges["captureBeforeSnapshot"]>): void {
    this.#tools.captureBeforeSnapshot(...call);
  }

  captureAgain(...call: Parameters<ToolChanges["captureAgain"]>): void {
    this.#tools.captureAgain(...call);
  }

  emitDiffForTool(...call: Parameters<ToolChanges["emitDiffForTool"]>): void {
    this.#tools.emitDiffForTool(...call);
  }

  holdUnkept(folder: string, places: readonly string[], starting: StartingCommand): Promise<EndOfCommand> {
    return this.#commands.hold(folder, places, starting);
  }

  findUnsent(...command: Parameters<CommandChanges["findUnsent"]>): ReturnType<CommandChanges["findUnsent"]> {
    return this.#commands.findUnsent(...command);
  }

  describeLossSince(...command: Parameters<JobLosses["describeLossSince"]>): Promise<string> {
    return this.#jobLosses.describeLossSince(...command);
  }

  withoutMade(folder: string, files: readonly string[]): readonly string[] {
    return this.#makers.withoutMade(folder, files);
  }

  /** What went there is no loss of a command that has run meanwhile. */
  takenBackSince(time: number): readonly string[] {
    return this.#makers.takenBackSince(time);
  }

  takeJobChanges(sessionId: string, turnId: string, jobIds: readonly string[]): Promise<unknown> | undefined {
    return this.#jobs.take(sessionId, turnId, jobIds);
  }

  /** At a turn's end, once: records what scripts, commands and helpers have changed in its folder. A second call waits for that. */
  async takeFolderChanges(sessionId: string, work: EndedWork): Promise<void> {
    const folder = this.#records.folderOf(sessionId);
    const { comparedTurns } = this.#records.of(sessionId);
    if (!folder) return;
    if (comparedTurns.has(work.turnId)) {
      await this.#comparing.get(work.turnId);
      return;
    }
    comparedTurns.add(work.turnId);
    this.#records.noteChange(sessionId);
    const comparison = this.#compareFolder(sessionId, folder, work);
    this.#comparing.set(work.turnId, comparison);
    try {
      await comparison;
      if (!this.#isClosing()) this.#uncompared.end({ sessionId, turnId: work.turnId });
    } finally {
      this.#comparing.delete(work.turnId);
    }
    await this.#review.endPutBack(sessionId, work.turnId);
    await this.endCommitted(sessionId);
  }

  /** Before a turn ends whose folder nobody has compared yet. */
  noteUncompared(turn: UncomparedTurn): void {
    if (this.#records.folderOf(turn.sessionId)) this.#uncompared.note(turn);
  }

  /** Those that an earlier run of the application has left. */
  uncomparedTurns(): readonly UncomparedTurn[] {
    return this.#uncompared.all;
  }

  async #compareFolder(sessionId: string, folder: string, work: EndedWork): Promise<void> {
    const { turnId, calls } = work;
    if (calls.length === 0) {
      this.#review.endUndone(sessionId, this.#records.ofTurn(sessionId, turnId));
      return;
    }
    await this.#order.whenEnded(turnId);
    this.#ownFiles.noteWork(
      folder,
      calls.filter((call) => !call.startsJob),
    );
    const hasStartedJob = calls.some(({ input }) => listOf(fieldsOf(input).outputFiles).length > 0);
    const jobs = hasStartedJob ? this.#ownFiles.findJobs() : [];
    // No other turn will tell of these.
    const silent = jobs.filter(
      (job) => job.turnId === turnId && !job.tellsEnd && job.ended < Number.POSITIVE_INFINITY,
    );
    await this.#jobs.take(
      sessionId,
      turnId,
      silent.map(({ id }) => id),
    );
    const tellAll = this.#records.holdTelling(sessionId);
    try {
      await this.#folders.look(sessionId, folder, work);
      await this.#byHand.whenKnown();
      await this.#review.completeDigests(sessionId);
      // Work that a stash has given back counts too.
      await this.#review.endCommitted(sessionId);
      await this.#merged.take(sessionId, folder, work);
      this.#review.endUndone(sessionId, this.#records.ofTurn(sessionId, turnId));
    } finally {
      tellAll();
    }
    // Contents that only the running turn needed would live as long as the conversation.
    for (const change of this.#records.ofTurn(sessionId, turnId)) {
      const { original, isAccepted } = change;
      if (original && "revision" in original) change.original = { revision: original.revision };
      if (isAccepted) change.accepted = undefined;
    }
  }

  getDiffsForTurn(sessionId: string, turnId: string): FileDiffEntry[] {
    return this.#records.ofTurn(sessionId, turnId).map(({ entry }) => entry);
  }

  /** What a file held before the turn that has changed it. Null where nobody knows. */
  async readBefore(sessionId: string, turnId: string, file: string): Promise<Buffer | null> {
    const change = this.#records.ofTurn(sessionId, turnId).find(({ entry }) => entry.filePath === file);
    const earlier = change && (await this.#earlier.of(sessionId, [change])).get(change);
    return earlier?.content ?? null;
  }

  /** What a turn has changed in a document, while that waits for the user's word. None where it is not known. */
  async compareDocument(sessionId: string, filePath: string, turnId: string): Promise<FileComparison> {
    const change = this.#records
      .ofTurn(sessionId, turnId)
      .find((one) => isOpen(one) && one.entry.filePath === filePath);
    if (!change) return NOTHING_COMPARED;
    const earlier = change.accepted ?? (await this.#earlier.of(sessionId, [change])).get(change);
    const before = earlier?.content;
    const now = await this.#earlier.asLeft(sessionId, change);
    return before === undefined || now === undefined ? NOTHING_COMPARED : await compareFiles(before, now);
  }

  /** Whether a command of the conversation that names the file has written it last. It may run still. */
  hasCommandWritten(sessionId: string, file: string): boolean {
    return this.#makers
      .commandsAt(lastChangeOf(file), this.#records.folderOf(sessionId) ?? "")
      .some((command) => command.sessionId === sessionId && namesFile(command, file));
  }

  /** Whether a call of the turn has written the file last, as far as anybody knows. A command may run still. */
  hasTurnWritten(folder: string, turnId: string, file: string): boolean {
    const maker = this.#makers.of(file, []);
    if (maker !== undefined && maker !== turnId) return false;
    const commands = this.#makers.commandsAt(lastChangeOf(file), folder, file);
    const own = commands.filter((command) => command.turnId === turnId);
    if (own.some((command) => namesFile(command, file))) return true;
    const changes = own.slice(0, 1).flatMap(({ sessionId }) => this.#records.ofTurn(sessionId, turnId));
    const { entry } = changes.find(({ location }) => location === file) ?? {};
    if (!entry) return maker === turnId;
    return entry.userWork !== "unclear" && entry.digest === digestOf(contentIfReadable(file));
  }

  /** Whether the file stands as a turn has left it, of whichever conversation, and nothing speaks for a part of the user's. */
  isLeftByTurn(file: string): boolean {
    const own = this.#records
      .conversations()
      .flatMap(([, { changes }]) =>
        changes.filter(
          ({ location, entry }) => location === file && (!entry.userWork || entry.userWork === "perhaps"),
        ),
      );
    if (own.length === 0) return false;
    // To read a thousand photos would take seconds.
    const maker = this.#makers.of(file, []);
    if (own.some(({ entry }) => entry.turnId === maker)) return true;
    const present = digestOf(contentIfReadable(file));
    return own.some(({ entry }) => present && entry.digest === present);
  }

  /** The files that still hold what turns have done. Of one from before the last restart its stored record tells. */
  filesLeftBy(sessionId: string, turns: readonly Pick<TurnRecord, "turnId" | "fileChanges">[]): string[] {
    const { knownTurns } = this.#records.of(sessionId);
    const changes = turns.flatMap(({ turnId, fileChanges }) =>
      knownTurns.has(turnId) ? this.getDiffsForTurn(sessionId, turnId) : fileChanges,
    );
    return distinct(changes.map(({ filePath, movedTo }) => movedTo ?? filePath));
  }

  openChanges(sessionId: string): FileDiffEntry[] {
    return this.#review.open(sessionId);
  }

  /** How many files stay whatever the user rejects, since others may have made or changed them as well. */
  countUnclear(sessionId: string): number {
    const known = new Set(
      this.#records.conversations().flatMap(([, { changes }]) => changes.map(({ location }) => location)),
    );
    const { unclear, justSaved } = this.#records.of(sessionId);
    return distinct([...unclear, ...justSaved]).filter(
      (location) => !known.has(location) && existsSync(location),
    ).length;
  }

  removeAcceptedDiff(sessionId: string, filePath: string): void {
    this.#review.accept(sessionId, filePath);
  }

  /** Takes off the list what git has by now, or what stands again as it did before. */
  async endCommitted(sessionId: string): Promise<void> {
    await this.#review.endCommitted(sessionId);
    const { comparedTurns } = this.#records.of(sessionId);
    if (this.#makers.isAtWork(sessionId, comparedTurns)) return;
    await this.#review.followMoved(sessionId);
    await this.#review.endAsBefore(sessionId);
  }

  /** Whether nobody has written there since the user last took changes back. */
  isAsTakenBack(file: string): boolean {
    return this.#makers.isAsTakenBack(file);
  }

  /** When the user has had a version of the folder back, or a file of one, since then. */
  endRestored(folder: string, since: number, foldersAgain: readonly string[] = []): void {
    for (const [sessionId] of this.#records.conversations()) {
      if (this.#records.folderOf(sessionId) !== folder) continue;
      for (const place of this.#review.endRestored(sessionId, since, foldersAgain))
        this.#makers.note(place, null);
    }
  }

  /**
   * Brings the file back to what the user has accepted or written last during this turn, else to before the latest request
   * for which it was changed. Throws what kept it from that. A moved file goes back as a whole, whichever of its two places is meant.
   */
  async rejectChange(
    sessionId: string,
    filePath: string,
    options: RevertOptions,
  ): Promise<RevertedFile | undefined> {
    const turnId = this.#records.findOpen(sessionId, filePath)?.entry.turnId;
    const [result] = await this.rejectChanges(sessionId, [filePath], { ...options, turnId });
    if (result?.error) throw new Error(result.error);
    return result;
  }

  /** What a command has just done is looked at first: a pull may have brought others' lines. */
  async rejectChanges(
    sessionId: string,
    filePaths: readonly string[],
    options: RejectOptions,
  ): Promise<RevertedFile[]> {
    await this.#commands.whenCompared();
    return this.#rejects.reject(sessionId, filePaths, options);
  }

  async revertTurnChanges(
    sessionId: string,
    turnId: string,
    options: TurnRevertOptions,
  ): Promise<RevertedFile[]> {
    await this.#commands.whenCompared();
    return this.#rejects.revertTurn(sessionId, turnId, options);
  }

  /** Before files come again that the user had taken back, with the folders that have gone back with them. */
  bringFoldersAgain(...again: Parameters<Rejects["bringFoldersAgain"]>): Promise<FoldersAgain> {
    return this.#rejects.bringFoldersAgain(...again);
  }

  undoRevertTurn(sessionId: string, turnId: string, options: RevertOptions): Promise<UndoAnswer> {
    return this.#rejects.undoRevert(sessionId, turnId, options);
  }

  /** For conversations that are deleted. */
  clearDiffsForSession(sessionId: string): void {
    this.#records.forget(sessionId);
    for (const turn of this.#uncompared.all) if (turn.sessionId === sessionId) this.#uncompared.end(turn);
  }

  /** When the application ends. Whoever goes on with the files afterwards finds them told apart from the turn's work. */
  async close(): Promise<void> {
    this.#write();
    await Promise.allSettled(this.#comparing.values());
    this.#write();
  }

  #write(): void {
    this.#records.close();
    this.#makers.write();
  }
}
