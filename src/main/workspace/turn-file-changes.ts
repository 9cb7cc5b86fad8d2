import { existsSync } from "node:fs";
import path from "node:path";
import type { FileDiff, RevertedFile } from "../../shared/channels/index.ts";
import { isPathIn, PASSED_OVER_LIST } from "../../shared/engine-plugins/index.ts";
import { GENERATED_ASSETS_FOLDER } from "../../shared/generated-media/index.ts";
import type { WorkspaceVersionBaseline } from "../../shared/records/index.ts";
import { withinTime } from "../../shared/time-limit/index.ts";
import { isFileWritingTool, writtenPaths } from "../../shared/turn/index.ts";
import { distinct, fieldsOf, firstNames, listOf, textOf } from "../../shared/values/index.ts";
import {
  errorMessage,
  getLogger,
  isFolderOrInside,
  isInsideFolder,
  realPathOf,
  statOrNull,
  WORK_FOLDER,
} from "../base/index.ts";
import { userDataPath } from "../config/index.ts";
import { findPrivatePlaces } from "../files/index.ts";
import { BeforeJobs } from "./before-jobs.ts";
import {
  type ChangingCall,
  callAt,
  callThatChanged,
  lastChangeOf,
  namesFile,
  readCommand,
} from "./changing-call.ts";
import { CommandOrder } from "./command-order.ts";
import {
  type Change,
  type ChangeFacts,
  createChange,
  type FileDiffEntry,
  factsOf,
  isOpen,
  recordedChange,
  textLeft,
  withoutChange,
} from "./file-change.ts";
import {
  digestOf,
  type EarlierFile,
  type FileContent,
  moveToFree,
  onDisk,
  readFileAsItIs,
} from "./file-content.ts";
import {
  contentIfReadable,
  type EndedWork,
  type FoundFile,
  findChangedFiles,
  type Search,
  type VersionFiles,
} from "./found-files.ts";
import { MadeFolders } from "./made-folders.ts";
import { OpenChanges } from "./open-changes.ts";
import type { OwnFiles } from "./own-files.ts";
import { hasLines, isPartlyIn, standingOf } from "./standing.ts";
import {
  type Attempt,
  bringAgain,
  errorOf,
  READ_TOGETHER,
  type RevertedChange,
  type RevertOptions,
  type TakenBack,
  type TakingBack,
  takeBack,
  targetOf,
} from "./take-back.ts";
import { TrialFiles } from "./trial-files.ts";
import { byPlace, findUndone, isNext, placesOf, withLinked } from "./undone-changes.ts";
import {
  CLOCK_STEP_MS,
  changeTimeOf,
  type FileSinceTurn,
  type Standing,
  type TurnOfCommand,
} from "./versions/index.ts";

export interface TurnFileChangesOptions {
  /** Where the conversation's tools run: they may name files relative to it. */
  workspaceFolder(sessionId: string): string | null;
  push(change: FileDiff): void;
  readonly versions: VersionFiles;
  /** So long a command waits for another conversation's that names the same file. */
  readonly longestWritingMs?: number | undefined;
  readonly ownFiles: Pick<OwnFiles, "findJobs" | "madeByJobs" | "note" | "noteWork" | "withoutJobs">;
}

/** With `isTrial` nothing changes: the answer says what would. */
interface Trial {
  readonly isTrial?: boolean;
}

export interface TurnRevertOptions extends RevertOptions, Trial {
  /** What the turn's stored record says, for a turn from before the last restart. */
  recorded?(): { readonly changes: readonly FileDiffEntry[]; readonly startedAt?: number | null | undefined };
}

interface RejectOptions extends RevertOptions, Trial {
  readonly turnId?: string | undefined;
}

interface TrialOptions extends RevertOptions {
  readonly trial?: TrialFiles | undefined;
}

export type UndoAnswer =
  { ok: boolean; results: RevertedFile[] } | { ok: false; error: "NOTHING_TO_UNDO"; results: [] };

interface NamedFile extends EarlierFile {
  readonly readAt: number;
  readonly changedAt: number;
  readonly location: string;
}

interface ConversationChanges {
  /** By tool call, from its start to its end. */
  readonly running: Map<string, NamedFile[]>;
  /** Of the latest turn, those that may have changed more than they name. */
  calls: readonly ChangingCall[];
  /** One for each turn and file, in the order in which they were first seen. */
  changes: Change[];
  reverted: RevertedChange[];
  /** Turns of which all is known here. Of others only their stored record tells. */
  readonly knownTurns: Set<string>;
  /** Turns whose folder was looked at after their end. */
  readonly comparedTurns: Set<string>;
  /**
   * Files that changed while commands of this and of another conversation ran, each with its latest such turn. What the
   * turn may have written then is in none of its changes, and stays when these are taken back.
   */
  readonly mixed: Map<string, string>;
  /** By turn. */
  readonly folders: Map<string, MadeFolders>;
}

/** A command that a turn is about to run. */
export interface StartingCommand extends TurnOfCommand {
  readonly sessionId: string;
  readonly id: string;
  readonly input: object;
}

type CommandsTurn = Omit<StartingCommand, "id" | "input"> & { readonly folder: string };

/** From its start on. */
interface Command extends StartingCommand, CommandsTurn {
  readonly startedAt: number;
  /** Infinite while it runs. */
  endedAt: number;
  /** What a background job was to write and had not yet. */
  readonly beforeJobs: ReturnType<BeforeJobs["untouched"]>;
}

const NO_TURN = "_orphan";
/** Made what nobody knows whose it is. */
const UNCLEAR = "";
/** Each is kept with its words, and only the files of the present turns are held against them. */
const MOST_COMMANDS = 200;
/** A command's result waits so long for what it has changed: another conversation may just be saving the folder. */
const COMPARISON_WAIT_MS = 6000;
const NO_FILE: EarlierFile = { content: null };
/** Stands for what a version holds. */
const HELD: EarlierFile = { content: undefined, putAt: async () => undefined };
const NONE: ReadonlySet<Change> = new Set();
const log = getLogger("file-changes");

/**
 * What turns do to files, so that the user can review it and take it back: what the writing tools do as they run, and
 * at the turn's end whatever else differs in its folder. After a restart, what the latest turn changed is still up for
 * review, and any turn is taken back by its stored record. Never fails the turn that it watches.
 */
export class TurnFileChanges {
  readonly #options: TurnFileChangesOptions;
  readonly #conversations = new Map<string, ConversationChanges>();
  /**
   * Whose turn has made what stands in a place since then. Null where the user has taken changes back: no turn whose
   * commands ran meanwhile has done that.
   */
  readonly #makers = new Map<string, { turnId: string | null; at: number; leftAt: number | null }>();
  /** The latest, of all conversations. */
  #commands: readonly Command[] = [];
  readonly #order: CommandOrder;
  readonly #beforeJobs: BeforeJobs;
  /** By turn, and in that by the job's id. */
  readonly #jobsTold = new Map<string, Map<string, Promise<void>>>();
  readonly #open = new OpenChanges((sessionId) => {
    // One that was deleted leaves nothing behind.
    if (!this.#options.workspaceFolder(sessionId)) return [];
    const { changes, mixed, folders } = this.#of(sessionId);
    return changes.flatMap((change) => {
      const isMixed = mixed.has(change.location);
      const { entry, accepted, isAccepted, isSettled, isOwnGone } = change;
      if (isAccepted) return [];
      return {
        ...entry,
        workedSince: folders.get(entry.turnId)?.workedSince,
        ...(isMixed && { isMixed }),
        ...(isOwnGone && { isOwnGone }),
        ...(isSettled && { isSettled }),
        ...(accepted?.content !== undefined && { accepted: accepted.content?.toString("base64") ?? null }),
      };
    });
  });

  constructor(options: TurnFileChangesOptions) {
    this.#options = options;
    this.#order = new CommandOrder(options.longestWritingMs);
    this.#beforeJobs = new BeforeJobs(options.versions);
  }

  /** Before a tool runs. What was read first for a call stays: a repeated report may come after the writing. */
  captureBeforeSnapshot(sessionId: string, toolId: string, toolName: string, input: unknown): void {
    if (!isFileWritingTool(toolName)) return;
    const { running } = this.#of(sessionId);
    const known = running.get(toolId) ?? [];
    const named = writtenPaths(input).flatMap((filePath) => {
      const location = this.#locate(sessionId, filePath);
      if (!location || this.#isNoWork(sessionId, location)) return [];
      return known.find((file) => file.location === location) ?? readNamed(location);
    });
    if (named.length > 0) running.set(toolId, named);
  }

  /** When a call's card is answered: what the user has saved while it was open is not the call's work. */
  captureAgain(sessionId: string, toolId: string): void {
    const { running } = this.#of(sessionId);
    const named = running.get(toolId);
    if (named)
      running.set(
        toolId,
        named.flatMap(({ location }) => readNamed(location)),
      );
  }

  /**
   * After a tool has run: records what it changed and shows it to the page. `calls` tell whether a file that differs from
   * how the turn left it was changed by a command in between, or by the user. A call that has failed may have changed
   * nothing: it is refused when the user has saved the file meanwhile, and what they saved stays when a next one succeeds.
   */
  emitDiffForTool(
    sessionId: string,
    toolId: string,
    turnId: string | null = null,
    {
      calls = [],
      hasFailed = false,
    }: { readonly calls?: readonly ChangingCall[]; readonly hasFailed?: boolean } = {},
  ): void {
    const { running } = Object.assign(this.#of(sessionId), { calls });
    const named = running.get(toolId) ?? [];
    running.delete(toolId);
    for (const { location, readAt, changedAt, ...before } of named) {
      this.#foldersOf(sessionId, turnId || NO_TURN).noteWork(readAt);
      try {
        const { content: after } = readFileAsItIs(location);
        const digest = digestOf(before.content);
        if (digestOf(after) === digest) continue;
        const earlier = this.#changesOf(sessionId, turnId || NO_TURN).find(
          (change) => change.location === location,
        );
        const isOthers =
          earlier?.rewritten ||
          (digest !== earlier?.entry.digest &&
            (!callAt(changedAt, { calls }) ||
              this.#isOfOther(sessionId, location, { digest, since: earlier?.changedAt })));
        const facts = !earlier
          ? { location, original: before, originalDigest: digest, accepted: undefined }
          : isOthers
            ? besideWork(earlier, before, !isOpen(earlier))
            : { ...factsOf(earlier), ...(!isOpen(earlier) && { accepted: before }) };
        const original = facts.original && "content" in facts.original ? facts.original : before;
        const change = this.#record(sessionId, {
          ...(hasFailed && { userWork: "perhaps" }),
          ...facts,
          // The lines are those that a reject takes back, not only the last ones that were written.
          ...{ turnId: turnId || NO_TURN, toolId, before: (facts.accepted ?? original).content, after },
        });
        if (hasFailed) change.rewritten = { ...before, content: after };
        const latest = this.#findOpen(sessionId, location);
        if (latest) this.#endUndone(sessionId, [latest]);
        const folder = this.#options.workspaceFolder(sessionId);
        if (folder) this.#keepForOthers(folder, turnId);
        if (folder) void this.#beforeJobs.follow(folder, location, changedAt);
      } catch (error) {
        log.warn("the change of %s is not recorded: %s", location, errorMessage(error));
      }
    }
  }

  /**
   * Around a command, as around a tool that writes: before it, what others have written is told apart from the turn's work,
   * and at its end what it has changed is recorded. Answers what ends this, and then tells the model what was lost.
   */
  async holdUnkept(
    folder: string,
    places: readonly string[],
    starting: StartingCommand,
  ): Promise<() => Promise<string>> {
    const { sessionId, turnId } = starting;
    const reading = readCommand(starting.input, folder);
    const { input } = reading;
    const files = reading.files.filter((file) => isInsideFolder(folder, file));
    const end = await this.#order.enter({ ...reading, turnId, folder, files });
    const letGo = await this.#options.versions
      .holdUnkept(folder, places, starting, (touched) =>
        this.#takeOthersWork({ ...starting, folder }, touched),
      )
      .catch((error) => {
        end();
        throw error;
      });
    const { outputFiles, cwd } = fieldsOf(starting.input);
    const awaited = listOf(outputFiles).map((file) => path.resolve(folder, textOf(cwd), textOf(file)));
    if (awaited.length > 0)
      await withinTime(this.#beforeJobs.start(folder, turnId, awaited), COMPARISON_WAIT_MS, () => undefined);
    const command = {
      ...{ ...starting, folder, input },
      ...{ startedAt: Date.now(), endedAt: Number.POSITIVE_INFINITY },
      // What starts a job names its files too.
      beforeJobs: awaited.length > 0 ? new Map() : this.#beforeJobs.untouched(),
    };
    this.#commands = [...this.#commands, command].slice(-MOST_COMMANDS);
    return async () => {
      const told = letGo();
      command.endedAt = Date.now();
      this.#keepForOthers(folder, turnId);
      const taking = this.#takeChanges(sessionId, folder, {
        turnId,
        calls: [command],
        baseline: () => null,
        names: (fileName) => namesFile(command, fileName),
        isRunning: true,
        hasRunAlone: (location) => {
          const ran = this.#commandsAt(lastChangeOf(location), folder);
          return ran.includes(command) && (isWorkOf(turnId, ran, location) || null);
        },
      }).catch((error) => {
        log.warn("the changes of a command are not recorded: %s", errorMessage(error));
        return [];
      });
      const unclear = await withinTime(taking, COMPARISON_WAIT_MS, () => []);
      for (const { location } of this.#changesOf(sessionId, turnId)) {
        const stoodSince = command.beforeJobs.get(location);
        if (stoodSince && stoodSince !== standsSince(location))
          void this.#beforeJobs.follow(folder, location, stoodSince);
      }
      end();
      return [await told, describeUnclear(folder, unclear)].filter(Boolean).join("\n");
    };
  }

  /** Those that no command has made that names them. */
  withoutMade(folder: string, files: readonly string[]): readonly string[] {
    return files.filter((name) => {
      const file = path.resolve(folder, name);
      const madeAt = statOrNull(file)?.birthtimeMs ?? 0;
      return !this.#commandsAt(madeAt, folder).some((one) => namesFile(one, file));
    });
  }

  #commandsAt(time: number, folder: string): readonly Command[] {
    return this.#commands.filter(
      (one) => one.folder === folder && time >= one.startedAt - CLOCK_STEP_MS && time < one.endedAt + 1,
    );
  }

  /** What a turn has just written is not the work of another one whose command still runs, and may write there next. */
  #keepForOthers(folder: string, turnId: string | null): void {
    const running = this.#commandsAt(Date.now(), folder);
    const others = running.filter((one) => one.turnId !== turnId);
    for (const turn of new Map(others.map((one) => [one.turnId, one])).values())
      void this.#options.versions.takeOthersWork(folder, turn, (files) => this.#takeOthersWork(turn, files));
  }

  /** Puts what others have written to the turn's files into what these go back to. Answers their other files. */
  #takeOthersWork(turn: CommandsTurn, files: readonly FileSinceTurn[]): FileSinceTurn[] {
    const { sessionId, turnId, folder } = turn;
    const changes = new Map(this.#changesOf(sessionId, turnId).map((change) => [change.location, change]));
    return this.#othersOf(turn, files).filter(({ absolute, changedAt, isGone }) => {
      const change = changes.get(absolute);
      const hasRun = this.#commandsAt(changedAt, folder).some((one) => one.turnId === turnId);
      if (!change && hasRun) this.#of(sessionId).mixed.set(absolute, turnId);
      if (!change || isGone) return !change;
      const now = readFileAsItIs(absolute);
      if (digestOf(now.content) === change.entry.digest) return false;
      const facts = besideWork(change, now, change.isAccepted);
      const before = facts.accepted ?? facts.original;
      const shown = before && "content" in before ? before.content : undefined;
      if (facts.userWork === "between") change.rewritten = now;
      else this.#record(sessionId, { ...facts, before: shown, after: now.content }, change);
      return false;
    });
  }

  /** Those that the turn has not written last, as far as anybody knows. */
  #othersOf(
    { sessionId, turnId, turnStartedAt, folder }: CommandsTurn,
    files: readonly FileSinceTurn[],
  ): FileSinceTurn[] {
    const { calls, running } = this.#of(sessionId);
    // When commands ran is known more exactly.
    const ownCalls = calls.filter(({ id }) => !this.#commands.some((one) => one.id === id));
    // Of what a tool has just written, its end may not have told yet.
    const inWork = new Set([...running.values()].flat().map(({ location }) => location));
    const isOwn = ({ absolute, changedAt }: FileSinceTurn) =>
      isWorkOf(turnId, this.#commandsAt(changedAt, folder), absolute) ||
      inWork.has(absolute) ||
      this.#makerOf(absolute, []) === turnId ||
      callAt(changedAt, { calls: ownCalls }) !== undefined;
    const isKnown = (file: FileSinceTurn) =>
      this.#isOfOther(sessionId, file.absolute, { since: turnStartedAt });
    const unknown = files.filter((file) => !isKnown(file) && !isOwn(file));
    return [...files.filter(isKnown), ...this.#options.ownFiles.withoutJobs(unknown)];
  }

  /** At a turn's end, once: records what scripts, commands and helpers have changed in its folder. */
  async takeFolderChanges(sessionId: string, work: EndedWork): Promise<void> {
    const folder = this.#options.workspaceFolder(sessionId);
    const { comparedTurns } = this.#of(sessionId);
    if (!folder || comparedTurns.has(work.turnId)) return;
    comparedTurns.add(work.turnId);
    if (work.calls.length > 0) await this.#compareFolder(sessionId, folder, work);
    await this.endCommitted(sessionId);
  }

  async #compareFolder(sessionId: string, folder: string, work: EndedWork): Promise<void> {
    const { turnId, calls } = work;
    this.#options.ownFiles.noteWork(folder, calls);
    const hasStartedJob = calls.some(({ input }) => listOf(fieldsOf(input).outputFiles).length > 0);
    const jobs = hasStartedJob ? this.#options.ownFiles.findJobs() : [];
    // No other turn will tell of these.
    const silent = jobs.filter(
      (job) => job.turnId === turnId && !job.tellsEnd && job.ended < Number.POSITIVE_INFINITY,
    );
    await this.takeJobChanges(
      sessionId,
      turnId,
      silent.map(({ id }) => id),
    );
    await this.#takeChanges(sessionId, folder, work);
    // Contents that only the running turn needed would live as long as the conversation.
    for (const change of this.#changesOf(sessionId, turnId)) {
      const { original, isAccepted } = change;
      if (original && "revision" in original) change.original = { revision: original.revision };
      if (isAccepted) change.accepted = undefined;
    }
    await this.#completeDigests(sessionId);
    this.#endUndone(sessionId, this.#changesOf(sessionId, turnId));
  }

  /** Answers the new files of which only the model knows whose they are. */
  async #takeChanges(sessionId: string, folder: string, work: EndedWork): Promise<readonly string[]> {
    const { versions, ownFiles } = this.#options;
    const { turnId, calls, isRunning, hasRunAlone = () => true } = work;
    // Others may go on to work meanwhile, and the turn's follows them.
    let heldAgainst: WorkspaceVersionBaseline | undefined;
    const baseline = () => {
      const found = versions.baselineOf(folder, turnId) ?? work.baseline();
      heldAgainst = found ? { ...found } : undefined;
      return found;
    };
    this.#foldersOf(sessionId, turnId).noteWork(calls[0]?.startedAt ?? Date.now());
    const known = new Set(this.#changesOf(sessionId, turnId).map(({ location }) => location));
    const hasJobMade = ownFiles.madeByJobs(folder, work);
    // Until the job writes there, a command that names the file and runs as it changes has done that.
    const isOfJob = (location: string, changedAt: number) =>
      !this.#commandsAt(changedAt, folder).some(
        (one) => one.turnId === turnId && one.beforeJobs.has(location) && namesFile(one, location),
      ) && hasJobMade(location, changedAt);
    await this.#completeChanges(
      sessionId,
      work,
      (location) => hasRunAlone(location) === true && isOfJob(location, lastChangeOf(location)) !== true,
    );
    const callOf: Search["callOf"] = (location, { wasThere }) => {
      const changedAt = lastChangeOf(location);
      const isJobs = isOfJob(location, changedAt);
      const maker = this.#makerOf(location, calls);
      const isAlone = hasRunAlone(location);
      if (isJobs || isAlone === false || (maker && maker !== turnId)) return undefined;
      // What a job may have changed too is kept, and the user is asked: only a new file would be lost with the turn's.
      if ((isJobs === null && !wasThere) || isAlone === null || maker === null) return null;
      // Of a command that was still at work when another turn could not tell, its own end can.
      if (maker === UNCLEAR && !isRunning) return null;
      // Of a file that is gone only its folder tells, and there the user may have worked since.
      const running = callThatChanged(location, maker ? { calls } : work);
      const call = maker && !running ? calls.at(-1) : running;
      // At the turn's end, a call of another conversation's that only waits would seem to have been at work too.
      if (isRunning && call) this.#noteMaker(location, turnId);
      return call;
    };
    const mayBeWork = this.#workIn(sessionId, folder);
    const isUnknown = (location: string) =>
      !known.has(location) &&
      mayBeWork(location) &&
      !this.#isOfOther(sessionId, location, { since: calls[0]?.startedAt });
    const unclear: string[] = [];
    const leave: Search["leave"] = (location, { wasThere }) => {
      // Of one that the command names, the turn's end tells.
      if (!wasThere && !work.names(path.basename(location))) unclear.push(location);
      if (isRunning) this.#of(sessionId).mixed.set(location, turnId);
      else if (this.#makerOf(location, calls) !== null) this.#noteMaker(location, UNCLEAR);
    };
    const take = (file: FoundFile) => this.#take(sessionId, turnId, file, { heldAgainst, isRunning });
    const rest = await findChangedFiles(versions, folder, {
      ...{ ...work, baseline },
      ...{ isUnknown, callOf, leave, take },
    });
    if (rest > 0) this.#recordRest(sessionId, turnId, folder, rest);
    return unclear;
  }

  #take(
    sessionId: string,
    turnId: string,
    { wasThere, isBack, revision, ...file }: FoundFile,
    {
      heldAgainst,
      isRunning = false,
    }: {
      readonly heldAgainst: WorkspaceVersionBaseline | undefined;
      readonly isRunning?: boolean | undefined;
    },
  ): void {
    if (file.after === undefined)
      this.#options.ownFiles.note(file.location, { wasThere: wasThere || file.movedFrom !== undefined });
    const content = isRunning && file.before ? { content: file.before } : {};
    const { mode, revisionId, capturedAt } = heldAgainst ?? {};
    // Copies of ignored files, and versions without git, do not follow what others write during the turn.
    const lacksWork =
      (mode === "local" || revision !== revisionId) &&
      this.#othersChanges(sessionId, file.location, capturedAt).length > 0;
    this.#record(sessionId, {
      ...file,
      turnId,
      originalDigest: wasThere && !isBack ? file.before && digestOf(file.before) : null,
      original: !wasThere ? NO_FILE : revision && !lacksWork ? { revision, ...content } : null,
    });
  }

  /**
   * For the turn that tells of these jobs' ends: what a job has changed since it was started is up for review as that turn's
   * work. Settles when it is known for all jobs of the turn; undefined where it tells of none. Never throws.
   */
  takeJobChanges(sessionId: string, turnId: string, jobIds: readonly string[]): Promise<unknown> | undefined {
    const told = this.#jobsTold.get(turnId) ?? new Map<string, Promise<void>>();
    for (const id of jobIds) {
      const taking = told.get(id) ?? this.#takeOfJob(sessionId, turnId, id);
      told.set(
        id,
        taking.catch((error) => log.warn("the changes of a job are not recorded: %s", errorMessage(error))),
      );
    }
    if (told.size === 0) return undefined;
    this.#jobsTold.set(turnId, told);
    return Promise.all(told.values());
  }

  async #takeOfJob(sessionId: string, turnId: string, jobId: string): Promise<void> {
    const { versions, ownFiles } = this.#options;
    const folder = this.#options.workspaceFolder(sessionId);
    const jobs = ownFiles.findJobs();
    const job = jobs.find(({ id }) => id === jobId);
    if (!folder || !job) return;
    const { begun, ended } = job;
    // Of what another job still writes, that one's end tells.
    const unfinished = new Set(
      jobs.flatMap((one) => (one.ended === Number.POSITIVE_INFINITY ? one.outputFiles : [])),
    );
    const finished = job.outputFiles.filter((file) => !unfinished.has(file));
    const call = { id: jobId, startedAt: begun, endedAt: ended };
    const isAsLeft = (location: string) => lastChangeOf(location) < ended + 1;
    const mayBeWork = this.#workIn(sessionId, folder);
    for (const written of this.#beforeJobs.takeWritten(finished)) {
      const heldAgainst = (await this.#beforeJobs.versionBefore(folder, written, begun)) ?? undefined;
      this.#foldersOf(sessionId, turnId).noteWork(begun);
      await findChangedFiles(versions, folder, {
        ...{ turnId, calls: [call], baseline: () => heldAgainst ?? null, names: () => true },
        isUnknown: (location) =>
          written.files.includes(location) && mayBeWork(location) && !this.#isListed(location),
        // One that is gone since may have got another name from the user.
        callOf: (location) => (isAsLeft(location) || existsSync(location) ? call : undefined),
        leave: () => undefined,
        take: (found) => {
          // Whoever has written there since has gone on with the job's work, and keeps it.
          const file = isAsLeft(found.location) ? found : { ...found, after: undefined };
          const userWork = written.isMixed ? "between" : file.userWork;
          this.#take(
            sessionId,
            turnId,
            { ...file, ...(userWork && { userWork }) },
            { heldAgainst, isRunning: true },
          );
        },
      });
    }
  }

  /** As it stands, it is what some turn has made of it. */
  #isListed(location: string): boolean {
    const left = [...this.#conversations.values()].flatMap(({ changes }) =>
      changes.filter((change) => change.location === location),
    );
    const digest = left.length > 0 ? digestOf(contentIfReadable(location)) : undefined;
    return digest !== undefined && left.some(({ entry }) => entry.digest === digest);
  }

  /** Tells the files that commands and jobs can write to, and that are no scratch. */
  #workIn(sessionId: string, folder: string): (location: string) => boolean {
    const { places } = findPrivatePlaces(folder, sessionId);
    return (location) => {
      const real = realPathOf(location);
      return !places.some((place) => isPathIn(place, real)) && !this.#isNoWork(sessionId, location);
    };
  }

  #noteMaker(location: string, turnId: string | null): void {
    this.#makers.set(location, { turnId, at: Date.now(), leftAt: standsSince(location) });
  }

  /** Undefined where nothing was found out yet. */
  #makerOf(location: string, [first]: readonly ChangingCall[]): string | null | undefined {
    const known = this.#makers.get(location);
    const isSame = known && known.at >= (first?.startedAt ?? 0) && known.leftAt === standsSince(location);
    return isSame ? known.turnId : undefined;
  }

  /** What is up for review. */
  openChanges(sessionId: string): FileDiffEntry[] {
    return this.#of(sessionId).changes.flatMap((change) => (isOpen(change) ? change.entry : []));
  }

  /** When the application ends. */
  close(): void {
    this.#open.write();
  }

  getDiffsForTurn(sessionId: string, turnId: string): FileDiffEntry[] {
    return this.#changesOf(sessionId, turnId).map(({ entry }) => entry);
  }

  /** When the latest change that is up for review was seen; undefined without one. */
  changedAt(sessionId: string, filePath: string): number | undefined {
    return this.#findOpen(sessionId, filePath)?.changedAt;
  }

  /** Ends the review of the file: it stays as it is, whichever turns have changed it. */
  removeAcceptedDiff(sessionId: string, filePath: string): void {
    const location = this.#locate(sessionId, filePath);
    const open = this.#of(sessionId).changes.filter(
      (change) => change.location === location && isOpen(change),
    );
    const latest = open.at(-1);
    if (!latest) return;
    for (const change of open) change.isAccepted = true;
    this.#of(sessionId).mixed.delete(latest.location);
    this.#open.noteChange(sessionId);
    // A turn that is over changes nothing more that could go back to this.
    if (this.#of(sessionId).comparedTurns.has(latest.entry.turnId)) return;
    try {
      latest.accepted = readFileAsItIs(latest.location);
    } catch (error) {
      log.warn("%s is accepted, but not kept: %s", latest.location, errorMessage(error));
    }
  }

  /**
   * Brings the file back to what the user has accepted or written last during this turn, else to before the latest turn
   * that changed it. Throws what kept it from that. A moved file goes back as a whole, whichever of its two places is meant.
   */
  async rejectChange(sessionId: string, filePath: string, options: RevertOptions): Promise<void> {
    const turnId = this.#findOpen(sessionId, filePath)?.entry.turnId;
    const [result] = await this.rejectChanges(sessionId, [filePath], { ...options, turnId });
    if (result?.error) throw new Error(result.error);
  }

  /**
   * Brings files back to before the first change of them that is up for review, turn by turn; with `turnId` only to before
   * that turn. A file that cannot go back all the way stays as it is. The page is told of each change that is gone.
   */
  async rejectChanges(
    sessionId: string,
    filePaths: readonly string[],
    options: RejectOptions,
  ): Promise<RevertedFile[]> {
    const turns = options.turnId ? [] : distinct(this.openChanges(sessionId).map(({ turnId }) => turnId));
    if (options.isTrial || turns.length < 2) return this.#reject(sessionId, filePaths, options);
    const foreseen = await this.#reject(sessionId, filePaths, { ...options, isTrial: true });
    const going = foreseen.flatMap(({ filePath, ok }) => (ok ? filePath : []));
    const done = await this.#reject(sessionId, going, options);
    return foreseen.map((file) => done.find(({ filePath }) => filePath === file.filePath) ?? file);
  }

  async #reject(
    sessionId: string,
    filePaths: readonly string[],
    { turnId, isTrial = false, ...given }: RejectOptions,
  ): Promise<RevertedFile[]> {
    const options = { ...given, trial: isTrial ? new TrialFiles() : undefined };
    const { changes, mixed } = this.#of(sessionId);
    const open = changes.filter((change) => isOpen(change) && (!turnId || change.entry.turnId === turnId));
    /** Where the files stand, and through where they were moved. */
    const places = new Set(filePaths.map((filePath) => this.#locate(sessionId, filePath)));
    const errors = new Map<string, string>();
    /** Where each of the files stands after the turns that were taken back, and what the last of these has made of it. */
    const files = filePaths.map((filePath) => ({
      filePath,
      place: this.#locate(sessionId, filePath) ?? "",
      became: undefined as Attempt["became"],
      error: undefined as string | undefined,
      isStaged: false,
      taken: [] as Change[],
      hasMerged: false,
    }));
    for (const turn of distinct(open.map(({ entry }) => entry.turnId)).reverse()) {
      const meant = open.filter(({ location, entry }) => entry.turnId === turn && places.has(location));
      const isFree = (change: Change) => !placesOf(change).some((place) => errors.has(place));
      const attempts = await this.#rejectOfTurn(sessionId, meant.filter(isFree), options);
      if (!isTrial) this.#tellUndone(sessionId, attempts);
      for (const { change, error } of attempts)
        for (const place of placesOf(change)) {
          places.add(place);
          if (error) errors.set(place, error);
        }
      const done = new Map(attempts.map((attempt) => [attempt.change.location, attempt]));
      for (const file of files) {
        const { change, became, error } = done.get(file.place) ?? {};
        const movedFrom = change?.entry.movedFrom;
        file.place = movedFrom ?? file.place;
        file.error ??= error;
        if (!change || error) continue;
        file.became = movedFrom ? undefined : became;
        file.isStaged = placesOf(change).some((place) => done.get(place)?.isStaged);
        file.hasMerged ||= became === "merged";
        file.taken.push(change);
      }
    }
    const known = new Set(open.map(({ location }) => location));
    const taken = files.flatMap((file) => file.taken);
    const committed = isTrial ? await this.#findCommitted(sessionId, taken) : NONE;
    return files.map(({ filePath, became, isStaged, taken, ...file }) => {
      const location = this.#locate(sessionId, filePath) ?? "";
      const error = known.has(location) ? (file.error ?? errors.get(location)) : "NO_DIFF_RECORD";
      const isCommitted = taken.some((change) => committed.has(change));
      // What somebody has written on top of the latest change would be mixed up with the ones before.
      const isPartly =
        error === "FILE_CHANGED_SINCE"
          ? taken.length > 0 && !file.hasMerged
          : !error &&
            (taken.some(({ entry }) => entry.userWork === "between") || (!turnId && mixed.has(location)));
      if (isPartly) return resultOf(filePath, null, { became: "partly", isCommitted, isStaged });
      return resultOf(filePath, error, { became, isCommitted, isStaged });
    });
  }

  #tellUndone(sessionId: string, attempts: readonly Attempt[]): void {
    for (const { change, error } of attempts)
      if (!error) this.#options.push({ sessionId, ...change.entry, isUndone: true });
  }

  /** These changes are of one turn. Takes the other places of moved files along. */
  async #rejectOfTurn(
    sessionId: string,
    meant: readonly Change[],
    options: TrialOptions,
  ): Promise<readonly Attempt[]> {
    const places = new Set(meant.map(({ location }) => location));
    const changes = this.#changesOf(sessionId, meant[0]?.entry.turnId ?? "").filter(
      (change) => isOpen(change) && placesOf(change).some((place) => places.has(place)),
    );
    const originals = new Map<Change, EarlierFile | undefined>();
    const { attempts } = await this.#takeBack(sessionId, changes, options, (change, original) => {
      originals.set(change, original);
      return change.accepted ?? original;
    });
    for (const { change, error } of options.trial ? [] : attempts) {
      if (error || !change.accepted) continue;
      const contents = { before: originals.get(change)?.content, after: change.accepted.content };
      const kept = createChange({ ...factsOf(change), ...contents });
      this.#of(sessionId).changes.push(Object.assign(kept, { isAccepted: true }));
    }
    return attempts;
  }

  /** Brings every file of a turn back to before it. One file that fails does not stop the others. */
  async revertTurnChanges(
    sessionId: string,
    turnId: string,
    options: TurnRevertOptions,
  ): Promise<RevertedFile[]> {
    this.#recall(sessionId, turnId, options);
    const changes = this.#changesOf(sessionId, turnId);
    const trial = options.isTrial ? new TrialFiles() : undefined;
    const earlierOf: TakingBack["earlierOf"] = (change, original) => {
      if (change.entry.userWork === "between") throw new Error("FILE_CHANGED_SINCE");
      return original;
    };
    const { attempts, reverted } = await this.#takeBack(sessionId, changes, { ...options, trial }, earlierOf);
    if (!trial) this.#of(sessionId).reverted.push(...reverted);
    const taken = attempts.flatMap(({ change, error }) => (error ? [] : change));
    const committed = trial ? await this.#findCommitted(sessionId, taken) : NONE;
    return attempts.map(({ change, error, became, isStaged }) => {
      const { filePath, movedFrom } = change.entry;
      const isCommitted = committed.has(change);
      return resultOf(filePath, error, { became: movedFrom ? undefined : became, isCommitted, isStaged });
    });
  }

  /** A trial need not read the version of a file that a single turn has changed and nobody since: that takes seconds for many. */
  #isSureToGoBack(sessionId: string, { location, original, entry }: Change, trial: TrialFiles): boolean {
    const isHeld = original !== null && "revision" in original;
    const changes = this.#of(sessionId).changes.filter((other) => other.location === location);
    return isHeld && changes.length === 1 && trial.digestOf(location) === entry.digest;
  }

  /** Those that the last commit has too, be it in part: it keeps them when they are taken back. */
  async #findCommitted(sessionId: string, changes: readonly Change[]): Promise<ReadonlySet<Change>> {
    const folder = this.#options.workspaceFolder(sessionId) ?? "";
    const read = ({ entry, location }: Change) => {
      const present = contentIfReadable(location) ?? null;
      return digestOf(present) === entry.digest ? present : textLeft(entry);
    };
    const contents = changes.map((change) => ({
      change,
      file: nameIn(folder, change),
      read: () => read(change),
      ...(hasLines(change.entry) && {
        isPartlyIn: (committed: Buffer) => isPartlyIn(change.entry, committed),
      }),
    }));
    return new Set((await this.#options.versions.committed(folder, contents)).map(({ change }) => change));
  }

  /** These changes are of one turn. Forgets each where that has worked. */
  async #takeBack(
    sessionId: string,
    changes: readonly Change[],
    { trial, ...options }: TrialOptions,
    earlierOf: TakingBack["earlierOf"],
  ): Promise<TakenBack> {
    const turnId = changes[0]?.entry.turnId ?? NO_TURN;
    const originalsOf = async (some: readonly Change[]) => {
      const held = new Set(
        trial ? some.filter((change) => this.#isSureToGoBack(sessionId, change, trial)) : [],
      );
      const unsure = some.filter((change) => !held.has(change));
      const originals = await this.#originalsOf(sessionId, unsure);
      if (!trial) await this.#addDates(sessionId, originals);
      for (const change of held) originals.set(change, HELD);
      return originals;
    };
    const taken = await takeBack(changes, {
      ...{ ...options, originalsOf, earlierOf },
      files: trial ?? onDisk,
      folders: trial ? new MadeFolders("") : this.#foldersOf(sessionId, turnId),
      unstage: (reverted) => this.#unstage(sessionId, reverted, trial),
    });
    for (const { change } of trial ? [] : taken.reverted) {
      this.#noteMaker(change.location, null);
      this.#drop(sessionId, change);
    }
    return taken;
  }

  async #unstage(
    sessionId: string,
    reverted: readonly RevertedChange[],
    trial: TrialFiles | undefined,
  ): Promise<ReadonlySet<string>> {
    const folder = this.#options.workspaceFolder(sessionId);
    const [first] = reverted;
    if (!folder || !first) return new Set();
    const files = reverted.map(({ change, removed }) => {
      const { movedFrom, digest } = change.entry;
      const contentLeft = (): FileContent | undefined => {
        if (!removed) return movedFrom ? (trial ?? onDisk).read(movedFrom).content : null;
        const { content } = removed.file;
        return digestOf(content) === digest ? content : undefined;
      };
      return {
        file: nameIn(folder, change),
        was: contentLeft,
        becomes: async () =>
          removed?.left !== undefined
            ? removed.left
            : (await this.#originalsOf(sessionId, [change])).get(change)?.content,
      };
    });
    const gone = new Set(reverted.map(({ change }) => change));
    const staying = new Set(
      [...this.#conversations.values()].flatMap(({ changes }) =>
        changes.flatMap((change) => (gone.has(change) ? [] : change.location)),
      ),
    );
    const going = { files, keepsWork: (file: string) => staying.has(path.join(folder, file)) };
    const { versions } = this.#options;
    const staged = await versions.takeStagedBack(folder, first.change.entry.turnId, going, trial?.staged);
    return new Set([...staged].map((file) => path.join(folder, file)));
  }

  /**
   * Takes a revert back, once for each file. One that could not be written can be tried again. The turn's changes can
   * then be reverted anew.
   */
  async undoRevertTurn(sessionId: string, turnId: string, options: RevertOptions): Promise<UndoAnswer> {
    const conversation = this.#of(sessionId);
    const reverted = conversation.reverted.filter(({ change }) => change.entry.turnId === turnId);
    if (reverted.length === 0) return { ok: false, error: "NOTHING_TO_UNDO", results: [] };
    const results: RevertedFile[] = [];
    for (const revert of reverted) {
      const { change, removed } = revert;
      const { filePath, movedTo } = change.entry;
      const error = await errorOf(() => {
        const target = targetOf(filePath, options);
        if (removed) bringAgain(target, removed);
        // The other of its two places comes next, and has the file then.
        else if (movedTo ? !moveToFree(target, targetOf(movedTo, options)) : !existsSync(target))
          throw new Error("FILE_CHANGED_SINCE");
        conversation.reverted = conversation.reverted.filter((other) => other !== revert);
        // The user has judged it.
        conversation.changes.push(Object.assign(change, { isAccepted: true }));
      });
      results.push(resultOf(filePath, error));
    }
    return { ok: results.every(({ ok }) => ok), results };
  }

  /** For conversations that are deleted. */
  clearDiffsForSession(sessionId: string): void {
    this.#conversations.delete(sessionId);
  }

  /** A later change of the same file in the same turn takes the earlier one's place, and is judged as `like`. */
  #record(
    sessionId: string,
    facts: ChangeFacts,
    like: Pick<Change, "isAccepted" | "isSettled"> = { isAccepted: false },
  ): Change {
    const { isAccepted, isSettled = false } = like;
    const { changes, knownTurns, mixed } = this.#of(sessionId);
    const isMixed = mixed.get(facts.location) === facts.turnId;
    const change = Object.assign(createChange({ ...facts, ...(isMixed && { userWork: "between" }) }), {
      ...{ isAccepted, isSettled },
    });
    const index = changes.findIndex((other) => isSameFile(other, change));
    const isUndone = change.entry.digest !== undefined && change.entry.digest === change.originalDigest;
    if (isUndone) changes.splice(index, index < 0 ? 0 : 1);
    else changes.splice(index < 0 ? changes.length : index, 1, change);
    knownTurns.add(facts.turnId);
    this.#open.noteChange(sessionId);
    if (isOpen(change) && (index >= 0 || !isUndone))
      this.#options.push({ sessionId, ...change.entry, ...(isUndone && { isUndone }) });
    return change;
  }

  /**
   * Ends the review of what a turn has undone of earlier ones. What these had made and it has deleted can come back until
   * another turn changes something, unless it has also put back what they had changed: then all of that is undone.
   */
  #endUndone(sessionId: string, changes: readonly Change[]): void {
    const open = this.#of(sessionId).changes.filter(isOpen);
    const recent = changes.filter(isOpen);
    const turnId = recent[0]?.entry.turnId;
    const ownGone = open.filter((change) => turnId && change.isOwnGone);
    // Also where nobody knows any more which turn had taken a file away.
    const back = recent.filter(({ original, originalDigest }) => !original && originalDigest === null);
    const undone = findUndone(recent, byPlace(open));
    const placesPutBack = this.#placesPutBack(sessionId, turnId ?? "", undone);
    for (const change of distinct([...undone, ...back, ...ownGone])) {
      const { turnId: maker, status, movedTo } = change.entry;
      const isUndone = placesPutBack.has(change.location);
      change.isOwnGone = maker === turnId && status === "deleted" && !movedTo && !isUndone;
      if (change.isOwnGone) continue;
      change.isAccepted = true;
      this.#options.push({ sessionId, ...change.entry, isBack: true });
    }
  }

  /**
   * All files of the earlier turns of which this one has left any file as they had found it, or has brought back one that
   * they had taken away.
   */
  #placesPutBack(sessionId: string, turnId: string, undone: ReadonlySet<Change>): ReadonlySet<string> {
    const present = new Map(
      this.#changesOf(sessionId, turnId).flatMap(({ location, entry }) =>
        entry.status === "deleted" ? [] : [[location, entry.digest] as const],
      ),
    );
    const { changes } = this.#of(sessionId);
    const putBack = changes.filter((change) => {
      const digest = present.get(change.location);
      const { status } = change.entry;
      return digest && (status === "deleted" || undone.has(change) || digest === change.originalDigest);
    });
    const turns = new Set(putBack.map(({ entry }) => entry.turnId));
    turns.delete(turnId);
    return new Set(changes.flatMap(({ location, entry }) => (turns.has(entry.turnId) ? location : [])));
  }

  /**
   * What git has is not up for review, be it committed or fetched: to take that back is a matter of its history. Nor is what
   * a file lacks for now, as after a stash. What the disk and git hold decides that anew each time.
   */
  async endCommitted(sessionId: string): Promise<void> {
    const folder = this.#options.workspaceFolder(sessionId) ?? "";
    const places = byPlace(this.#of(sessionId).changes.filter(({ isAccepted }) => !isAccepted));
    const asked = [...places].flatMap(([place, changes]) => {
      // What one turn has left for the next is the assistant's.
      const begun = changes.filter((change, index) => !isNext(change, changes[index - 1]));
      const readBefore = async ({ entry }: Change) => {
        const originals = await this.#originalsOf(sessionId, begun);
        const contents = begun.map((change) => originals.get(change)?.content);
        // What a task had made is at the other place now, and nothing of the user's with it.
        return entry.movedTo ? contents.filter((content) => content !== null) : contents;
      };
      return changes.flatMap((change) => {
        const { entry, isSettled: wasSettled = false } = change;
        if (entry.userWork === "between") return [];
        change.lastLook ??= {};
        return {
          ...{ change, wasSettled, lastLook: change.lastLook, hasLines: hasLines(entry) },
          file: nameIn(folder, change),
          read: () => contentIfReadable(place),
          readBefore: () => readBefore(change),
          changedAt: standsSince(place),
          since: this.#foldersOf(sessionId, entry.turnId).workedSince ?? change.changedAt,
          standingIn: (committed: FileContent | undefined, present: FileContent) =>
            standingOf(entry, present, committed),
        };
      });
    });
    const settled = new Set(
      (await this.#options.versions.settled(folder, asked)).map(({ change }) => change),
    );
    const all = [...places.values()].flat();
    // Where git did not answer, all stays as it was.
    const isFound = (change: Change) =>
      settled.has(change) || (change.isSettled && change.lastLook?.standing !== "open");
    const staying = withLinked(
      all.filter((change) => !isFound(change)),
      places,
    );
    const present = new Set(this.#of(sessionId).changes);
    const turned = all.filter((change) => present.has(change) && isOpen(change) !== staying.has(change));
    for (const change of turned) {
      change.isSettled = !staying.has(change);
      this.#options.push({ sessionId, ...change.entry, ...(change.isSettled && { isBack: true }) });
    }
    if (turned.length > 0) this.#open.noteChange(sessionId);
  }

  /** Where several turns have changed a file, it takes the digests of all its states to say what is left of that. */
  async #completeDigests(sessionId: string): Promise<void> {
    const open = byPlace(this.#of(sessionId).changes.filter(({ isAccepted }) => !isAccepted));
    const unknown = [...open.values()].flatMap((changes) =>
      changes.length > 1 ? changes.filter(({ originalDigest }) => originalDigest === undefined) : [],
    );
    const unread = unknown.filter((change) => {
      const { movedTo, turnId } = change.entry;
      const target = open.get(movedTo ?? "")?.find(({ entry }) => entry.turnId === turnId);
      change.originalDigest = target?.entry.digest;
      return change.originalDigest === undefined;
    });
    while (unread.length > 0)
      for (const [change, { content }] of await this.#originalsOf(sessionId, unread.splice(0, READ_TOGETHER)))
        change.originalDigest = digestOf(content);
  }

  /** A command may have written to a file of the turn after it was recorded. */
  async #completeChanges(
    sessionId: string,
    work: EndedWork,
    isItsWork: (location: string) => boolean,
  ): Promise<void> {
    const changed = this.#changesOf(sessionId, work.turnId).flatMap((change) => {
      const { location, entry } = change;
      const call = callThatChanged(location, work);
      const after = call && isItsWork(location) ? contentIfReadable(location) : undefined;
      return !call || after === undefined || digestOf(after) === entry.digest ? [] : { change, call, after };
    });
    const setBack = work.isRunning ? await this.#findSetBack(sessionId, changed) : NONE;
    for (const { change, call, after } of changed) {
      const { rewritten } = change;
      // The user may have stashed the work, and brings it back before the turn ends.
      if (setBack.has(change)) continue;
      const facts = factsOf(change);
      const before = facts.accepted ?? (await this.#originalsOf(sessionId, [change])).get(change);
      const isPerhapsUsers = after !== null && !rewritten;
      this.#record(sessionId, {
        ...facts,
        ...(isPerhapsUsers && { userWork: facts.userWork ?? "perhaps" }),
        ...{ toolId: call.id, before: before?.content, after },
      });
    }
  }

  /** Those whose files are as the last commit has them. */
  async #findSetBack(
    sessionId: string,
    changed: readonly { readonly change: Change; readonly after: FileContent }[],
  ): Promise<ReadonlySet<Change>> {
    const folder = this.#options.workspaceFolder(sessionId) ?? "";
    const asked = changed.map(({ change, after }) => ({
      ...{ change, file: nameIn(folder, change), read: () => after, readBefore: async () => [] },
      ...{ changedAt: null, since: 0, lastLook: {}, wasSettled: false, hasLines: false },
      standingIn: (committed: FileContent | undefined) => (committed === after ? "away" : "open") as Standing,
    }));
    return new Set((await this.#options.versions.settled(folder, asked)).map(({ change }) => change));
  }

  /** Stands for the files that are not named, so that nobody takes the list for complete. */
  #recordRest(sessionId: string, turnId: string, folder: string, count: number): void {
    const rest = path.join(folder, `+${count}`);
    const unknown = { original: null, originalDigest: undefined, before: undefined, after: undefined };
    this.#record(sessionId, { ...unknown, turnId, toolId: "", location: rest });
  }

  /** Another conversation works in the same folder, its own calls have told of the file, and it is as they have left it. */
  #isOfOther(
    sessionId: string,
    location: string,
    { since = 0, digest }: { readonly since?: number; readonly digest?: string | null },
  ): boolean {
    const left = this.#othersChanges(sessionId, location, since);
    const present = left.length > 0 && digest === undefined ? digestOf(contentIfReadable(location)) : digest;
    return left.some(({ entry }) => entry.digest === present);
  }

  #othersChanges(sessionId: string, location: string, since = 0): Change[] {
    return [...this.#conversations].flatMap(([id, { changes }]) =>
      id === sessionId
        ? []
        : changes.filter((change) => change.location === location && change.changedAt >= since),
    );
  }

  /** The files before their turns, without those that nobody holds. Each reading of a version starts several programs. */
  async #originalsOf(sessionId: string, changes: readonly Change[]): Promise<Map<Change, EarlierFile>> {
    const folder = this.#options.workspaceFolder(sessionId) ?? "";
    const { versions } = this.#options;
    const originals = new Map<Change, EarlierFile>();
    const stored = new Map<string, Change[]>();
    for (const change of changes)
      if (change.original && "revision" in change.original) {
        const { revision } = change.original;
        stored.set(revision, [...(stored.get(revision) ?? []), change]);
      } else if (change.original) originals.set(change, change.original);
    for (const [revision, held] of stored) {
      const read = (some: readonly Change[]) =>
        versions.readFiles(
          folder,
          revision,
          some.map((change) => nameIn(folder, change)),
        );
      const files = await read(held).catch(() => null);
      for (const change of held) {
        // One that is damaged must not keep the others back.
        const found = files ?? (await read([change]).catch(() => null));
        const file = found?.get(nameIn(folder, change));
        if (file) originals.set(change, file);
      }
    }
    return originals;
  }

  /** Those of versions are asked for only as the files go back. */
  async #addDates(sessionId: string, originals: Map<Change, EarlierFile>): Promise<void> {
    const folder = this.#options.workspaceFolder(sessionId) ?? "";
    for (const [change, earlier] of originals) {
      if (earlier.writtenAt || !change.original || !("revision" in change.original)) continue;
      const times = await this.#options.versions.writtenTimes(folder, change.original.revision);
      originals.set(change, { ...earlier, writtenAt: times.get(nameIn(folder, change)) });
    }
  }

  #of(sessionId: string): ConversationChanges {
    const known = this.#conversations.get(sessionId);
    if (known) return known;
    const mixed: ConversationChanges["mixed"] = new Map();
    const open = this.#open.read(sessionId);
    const fresh: ConversationChanges = {
      running: new Map(),
      calls: [],
      changes: open.map(
        ({ accepted, isMixed, isOwnGone = false, isSettled = false, workedSince: _, ...entry }) => {
          const change = Object.assign(this.#recorded(sessionId, entry), {
            ...{ isAccepted: false, isSettled, isOwnGone },
          });
          if (accepted !== undefined)
            change.accepted = { content: accepted === null ? null : Buffer.from(accepted, "base64") };
          if (isMixed) mixed.set(change.location, entry.turnId);
          return change;
        },
      ),
      reverted: [],
      knownTurns: new Set(),
      comparedTurns: new Set(),
      mixed,
      folders: new Map(),
    };
    this.#conversations.set(sessionId, fresh);
    for (const { turnId, workedSince } of open)
      if (workedSince) this.#foldersOf(sessionId, turnId).noteWork(workedSince);
    return fresh;
  }

  #foldersOf(sessionId: string, turnId: string): MadeFolders {
    const { folders } = this.#of(sessionId);
    const known = folders.get(turnId) ?? new MadeFolders(this.#options.workspaceFolder(sessionId) ?? "");
    folders.set(turnId, known);
    return known;
  }

  #recall(sessionId: string, turnId: string, { recorded }: TurnRevertOptions): void {
    const { changes, knownTurns } = this.#of(sessionId);
    if (!recorded || knownTurns.has(turnId)) return;
    knownTurns.add(turnId);
    const record = recorded();
    if (record.startedAt) this.#foldersOf(sessionId, turnId).noteWork(record.startedAt);
    for (const change of record.changes.map((entry) => this.#recorded(sessionId, entry))) {
      const index = changes.findIndex((other) => isSameFile(other, change));
      // What was up for review may have been written down before the turn's end.
      const { isAccepted = true, isSettled = false } = changes[index] ?? {};
      const state = { isAccepted, isSettled };
      changes.splice(index < 0 ? changes.length : index, 1, Object.assign(change, state));
    }
  }

  #recorded(sessionId: string, entry: FileDiffEntry): Change {
    return recordedChange(entry, this.#locate(sessionId, entry.filePath) ?? entry.filePath);
  }

  #changesOf(sessionId: string, turnId: string): Change[] {
    return this.#of(sessionId).changes.filter(({ entry }) => entry.turnId === turnId);
  }

  #findOpen(sessionId: string, filePath: string): Change | undefined {
    const location = this.#locate(sessionId, filePath);
    return this.#of(sessionId).changes.findLast((change) => change.location === location && isOpen(change));
  }

  #drop(sessionId: string, change: Change): void {
    const conversation = this.#of(sessionId);
    conversation.changes = conversation.changes.filter((other) => other !== change);
    this.#open.noteChange(sessionId);
  }

  #locate(sessionId: string, filePath: string): string | null {
    if (path.isAbsolute(filePath)) return path.normalize(filePath);
    const folder = this.#options.workspaceFolder(sessionId);
    return folder && filePath ? path.join(folder, filePath) : null;
  }

  /**
   * Sources and drafts of the agent's own, which no version holds either, and what it keeps beside us, such as a skill. Nor
   * what the user keeps from the model: whoever rejects a task's work still wants that kept.
   */
  #isNoWork(sessionId: string, location: string): boolean {
    const folder = this.#options.workspaceFolder(sessionId);
    if (folder !== null && isFolderOrInside(folder, location))
      return (
        location === path.join(folder, PASSED_OVER_LIST) ||
        NOTE_BESIDE_MEDIA.test(path.relative(folder, location)) ||
        isFolderOrInside(path.join(folder, WORK_FOLDER), location)
      );
    return isFolderOrInside(userDataPath(), location);
  }
}

/** What our scripts keep beside the pictures and films that they make. */
const NOTE_BESIDE_MEDIA = new RegExp(String.raw`(?:^|[\\/])${GENERATED_ASSETS_FOLDER}[\\/]\.`);

/** A change to whose file the user has written since: what it goes back to has that work too, or is that work. */
function besideWork(
  change: Change,
  now: EarlierFile,
  isJudged: boolean,
): Omit<ChangeFacts, "before" | "after"> {
  const { entry, original, accepted } = change;
  const facts = factsOf(change);
  if (facts.userWork !== "between" && original && "content" in original) {
    const content = withoutChange(entry, now.content, original.content);
    const judged = isJudged ? now.content : accepted && withoutChange(entry, now.content, accepted.content);
    const goesBackTo = judged ? { ...now, content: judged } : undefined;
    if (content && judged !== null)
      return {
        ...facts,
        original: { content, mode: original.mode },
        originalDigest: digestOf(content),
        accepted: goesBackTo,
      };
  }
  return { ...facts, accepted: now, userWork: "between" };
}

/** For the model, which alone knows. A file that is named here would count as the command's. */
function describeUnclear(folder: string, files: readonly string[]): string {
  if (files.length === 0) return "";
  const folders = distinct(files.map((file) => path.relative(folder, path.dirname(file)) || "."));
  return (
    "[Tovix: other work went on in the workspace while this ran, and either may have made the new files in " +
    `${firstNames(folders.map((one) => JSON.stringify(one)))}. The user is shown those that your answer names: name the ` +
    "results of this command there, each with its path in backticks.]"
  );
}

function readNamed(location: string): NamedFile[] {
  try {
    const changedAt = lastChangeOf(location);
    return [{ location, readAt: Date.now(), changedAt, ...readFileAsItIs(location) }];
  } catch (error) {
    log.warn("%s is not followed, it could not be read: %s", location, errorMessage(error));
    return [];
  }
}

/** Of several turns' commands that ran when a file changed, the one that names it has changed it. */
function isWorkOf(turnId: string, ran: readonly Command[], location: string): boolean {
  const naming = ran.filter((one) => namesFile(one, location));
  const likely = naming.length > 0 ? naming : ran;
  return likely.length > 0 && likely.every((one) => one.turnId === turnId);
}

const isSameFile = (one: Change, other: Change): boolean =>
  one.location === other.location && one.entry.turnId === other.entry.turnId;

/** As versions name it. */
function standsSince(location: string): number | null {
  const stats = statOrNull(location);
  return stats && changeTimeOf(stats);
}

const nameIn = (folder: string, { location }: Change): string =>
  path.relative(folder, location).split(path.sep).join("/");

const resultOf = (
  filePath: string,
  error: string | null | undefined,
  { became, isCommitted, isStaged }: Pick<RevertedFile, "became" | "isCommitted" | "isStaged"> = {},
): RevertedFile =>
  error
    ? { filePath, ok: false, error }
    : {
        ...{ filePath, ok: true },
        ...(became && { became }),
        ...(isCommitted && { isCommitted }),
        ...(isStaged && { isStaged }),
      };
