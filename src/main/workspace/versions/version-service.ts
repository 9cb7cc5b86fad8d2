import path from "node:path";
import type {
  IpcResult,
  Refusal,
  RestoredVersion,
  VersionHistory,
  VersionPreview,
  VersionStatus,
} from "../../../shared/channels/index.ts";
import { PASSED_OVER_LIST } from "../../../shared/engine-plugins/index.ts";
import type {
  FileComparison,
  SavedVersion,
  TerminalEventType,
  WorkspaceVersion,
  WorkspaceVersionBaseline,
} from "../../../shared/records/index.ts";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { clamp, distinct, firstNames } from "../../../shared/values/index.ts";
import {
  errorCode,
  errorMessage,
  foldersOverlap,
  getLogger,
  isFolderOrInside,
  isOnlyWhileOpen,
  realPathOf,
  repositoriesIn,
  type UserRepository,
} from "../../base/index.ts";
import { isPicture } from "../../documents/index.ts";
import { findPrivatePlaces } from "../../files/index.ts";
import { compareFiles, NOTHING_COMPARED } from "../document-lines.ts";
import { type BeforeLosing, findAtStake, type LosingFile } from "./at-stake.ts";
import { findUsersContents, type UsersContent } from "./brought-back.ts";
import { blobIdOf, contentOf, examine, mapFew } from "./disk.ts";
import { withDocumentTexts } from "./document-texts.ts";
import { type DroppedWork, describeDropped, findDroppedWork } from "./dropped-work.ts";
import { copyEarlier } from "./earlier-contents.ts";
import { findWorkLost, takeLetGo } from "./excused-losses.ts";
import { VersionFailure } from "./failure.ts";
import { GitFinder, type GitSources } from "./find-git.ts";
import { FollowedNames } from "./followed-names.ts";
import { type ChangedOutside, forgetHeldFiles, type HeldFile, holdFiles } from "./held-files.ts";
import { type CutShort, IgnoredFiles } from "./ignored-files.ts";
import { KnownMoves } from "./known-moves.ts";
import {
  COMPARED_BYTES,
  describeLosses,
  findLost,
  findOrigins,
  findRewritten,
  findRewrittenBack,
  forgetReturned,
  goneSince,
  isToldOver,
  isWorkLost,
  type Loss,
  linesOfAll,
  listVersion,
  MAYBE_OTHERS,
  type RewrittenFile,
  readBefore,
  readStored,
  readTexts,
  tellOnce,
  type VersionListing,
  withoutPrivate,
} from "./lost-files.ts";
import { findMadeAnew } from "./made-anew.ts";
import { pairNames } from "./moved-files.ts";
import { readPlace, withFoldersMoved } from "./moved-folders.ts";
import { type FindTurnsWork, NO_TURNS } from "./open-work.ts";
import { findOutside, type PlacesOutside } from "./outside-files.ts";
import { isPassedOver, piecesOf } from "./passed-over.ts";
import {
  joinParts,
  noteHeld,
  noteMade,
  notePast,
  type PassedOver,
  type PastContent,
  readPassedOver,
  readPast,
  recordOf,
  stashWaitsSince,
  type UsersPart,
  writePast,
} from "./past-contents.ts";
import {
  CLOCK_STEP_MS,
  HISTORY_LIMIT,
  isSafeRelativePath,
  LISTED_VERSIONS,
  MAX_FILE_BYTES,
  MAX_FILES,
  MOMENT_MS,
} from "./policy.ts";
import { closeAsThen } from "./private-then.ts";
import {
  type Asked,
  type AskRepositories,
  type Brought,
  type ChangedContent,
  type HeldContent,
  idsOf,
  type PresentContent,
  type Push,
  RepositoryCopies,
  type ReturnedStash,
  type Stash,
} from "./repository.ts";
import {
  forgetUnfinishedRestore,
  goingBack,
  hasUnfinishedRestore,
  refuseLinks,
  restoreFiles,
} from "./restore-files.ts";
import { CommandTimes, findRewrittenSettings } from "./rewritten-settings.ts";
import { type LostContent, mayBeOfJobs, SavedMeanwhile, saveContents } from "./saved-meanwhile.ts";
import { type DoubtfulFile, findOpenSecrets, findSecrets } from "./secret-files.ts";
import {
  describeSent,
  type FindAtWork,
  findSameWork,
  findSweptIn,
  findUnfinishedIn,
  findUsersWork,
  noteCommits,
  type PlannedPush,
  type UnsentWork,
} from "./sent-work.ts";
import {
  type FileGoingBack,
  type Indexes,
  type ReturnedStashes,
  StagedFiles,
  type StagedInTrial,
} from "./staged-files.ts";
import {
  BEFORE_COMMANDS,
  type KeptFile,
  type SaveReason,
  type StoredFiles,
  type TouchedFile,
  type VersionStore,
} from "./store.ts";
import { StoreChoice } from "./store-choice.ts";
import {
  type Displaced,
  describeDisplaced,
  findOpen,
  findTakenIn,
  findUnstaged,
  type PoppedStash,
  type SavedBeside,
  type TakenIn,
  type Unstaged,
  type WhoseIs,
} from "./taken-in.ts";
import { gitIn, type OpenBeforeStash, type UnfinishedWork } from "./unfinished.ts";
import { examineFiles, listProtectedPaths, type ProtectedFile, withoutSecondNames } from "./walk.ts";

interface EndedTurn {
  readonly workspacePath: string;
  readonly terminal: TerminalEventType;
  /** The user's message, by its id. */
  readonly request: string;
  /** What the user has been told that the turn has changed. What else the version takes in is theirs. */
  readonly changed?: readonly string[];
  /** Whether a file stands as a turn of any conversation has left it. */
  readonly isLeftByTurn?: (file: string) => boolean;
}

type AutomaticSave =
  | ({ ok: true; saved: true } & SavedVersion)
  | { ok: true; saved: false; skipped: "turn_not_completed" | "no_safe_changes" };

interface Workspace {
  readonly root: string;
  readonly stores: StoreChoice;
  readonly ignored: IgnoredFiles;
  readonly staged: StagedFiles;
  /** When the first of the turns began before whose commands they are to be copied; null when they are. */
  copiesDue: number | null;
  readonly commandTimes: CommandTimes;
  readonly saved: SavedMeanwhile;
  /** How the latest turns have found the folder. Some have begun together. */
  baselines: readonly WorkspaceVersionBaseline[];
  /** The same for each turn that runs commands, with what others have written since. By the turn's id. */
  readonly turns: Map<string, Baseline>;
  /** Settles when the last operation that was asked for has ended. */
  tail: Promise<unknown>;
  /** Each from its entry to its end, its wait included. */
  readonly mutations: Set<Mutation>;
  /** Those that have not begun: they will find whatever has changed until now. */
  waitingBaseline: Promise<WorkspaceVersionBaseline> | null;
  waitingSave: Promise<AutomaticSave> | null;
  /** Why no version is saved unasked, and until when. */
  rest: { readonly until: number; readonly failure: unknown } | null;
  /** When the user last had a version back. What a job has cost is held against that. */
  restoredAt: number;
  /** The version that holds the files as they were last kept; null when that has failed. */
  newest: WorkspaceVersion | null | undefined;
  /** The latest that were needed, the newest last. */
  listings: readonly VersionListing[];
  /** What all repositories had stashed as the latest turn began. */
  stashes: readonly Stash[];
  /** The pushes that were looked at, each once. */
  readonly pushes: Set<string>;
  /** By the turns: what their commands have sent of the user's work, of which no card has told. */
  readonly sent: Map<string, Promise<SentWork>[]>;
  /** When a command ended last, by the steady clock. */
  commandEndedAt: number;
  /** The files that have gone from their places, with the time of the look that found it, and whether that was while no command ran. */
  readonly gone: Map<string, { readonly foundAt: number; readonly isBetween: boolean }>;
  /** When it was last looked which these are, by the steady clock. */
  goneKnownAt: number;
  readonly names: FollowedNames;
  /** Of the two versions that were read last: their files are read a few at a time, and there may be thousands. */
  read: readonly { readonly id: string; readonly files: StoredFiles }[];
  /** The dates of the files that went back last. */
  dates: { readonly id: string; readonly times: ReadonlyMap<string, number> } | null;
}

/** Answers what the model is to hear of it. Nobody hears that of one that the user has stopped. */
export type EndOfCommand = (end?: { readonly isStopped?: boolean }) => Promise<string>;

export interface TurnOfCommand {
  readonly turnId: string;
  readonly turnStartedAt: number;
  /** What the user has read on its card that it sends of their work. */
  readonly toldOfPush?: readonly string[] | undefined;
}

interface SentWork {
  readonly commits: readonly string[];
  readonly files: readonly string[];
}

interface AroundCommand extends Omit<PlacesOutside, "since"> {
  /** Whether other turns have left a place as it is, and not the command's. */
  readonly leftBy?: (location: string) => "others" | "either" | undefined;
  /** Whether a turn has written what it held then, or git has for one. */
  readonly isOfTurn?: (location: string, changedAt: number) => boolean;
  /** Whether one turn may have written both what it held at the first time and at the second. */
  readonly isOfSameTurn?: (location: string, times: readonly [before: number, now: number]) => boolean;
  /** How many bytes jobs have written since, where only they are looked at. */
  readonly mostWritten?: number;
}

interface FoundAt {
  readonly found: Pick<WorkspaceVersionBaseline, "revisionId" | "capturedAt">;
  readonly texts: Baseline["texts"];
  readonly written?: ReadonlyMap<string, number>;
}

/** What has to stand elsewhere before files can be brought back does. `undo` is for a restore that fails. */
interface BegunRestore {
  readonly files: readonly string[];
  undo(): void;
}

/** How files stood before the user took changes back. */
export interface KeptBeforeReject {
  /** The version that has them. */
  readonly revision: string;
  /** Whether it has a file, by its real path. */
  isKept(file: string): boolean;
}

interface Keeping {
  readonly request?: string;
  readonly needed?: readonly string[] | undefined;
}

/** By their places in the workspace. */
interface Stashed {
  /** The files that lack it. */
  readonly aside: readonly string[];
  /** What has to be over before that can come back. */
  readonly until?: OpenBeforeStash | undefined;
  /** The command that brings it back then. */
  readonly bringBack: string;
  /** Those that have it back, between the marks of a conflict that nobody has settled. */
  readonly inConflict: readonly string[];
}

interface Baseline {
  /** Its version is replaced as others go on to work. */
  readonly found: WorkspaceVersionBaseline;
  /** When the files last changed that others have written since. */
  readonly written: Map<string, number>;
  /** What stood in the changed files as each of the latest commands began: what was missing there by then, it has not cost. */
  texts: readonly FoundTexts[];
  /** What others may have saved while the turn was at work: the version with all of it, and when each file last changed. */
  readonly saved: { revision: string | null; readonly times: Map<string, number> };
  /** The repositories as its first command has found them. */
  begun?: Indexes;
}

interface FoundTexts {
  readonly at: number;
  readonly files: ReadonlyMap<string, Buffer>;
  /** What the turn's changes were held against by then. */
  revision: string;
  /** The files that held by then what others may have saved, and the version that has it. */
  saved?: { readonly id: string; readonly files: ReadonlySet<string> };
}

/** Of which there is neither a version nor a copy. */
export interface UnkeptFiles {
  readonly files: readonly string[];
  /** Those of them that can be brought back whatever is done to them but writing into them. */
  readonly held: ReadonlySet<string>;
}

/** A file that differs from how the turn has found it. */
export interface FileSinceTurn extends ProtectedFile {
  readonly isGone: boolean;
}

/** One that has changed since the turn began. */
export interface SavedFile extends ProtectedFile {
  readonly isNew: boolean;
}

/** One that others have written. */
export interface OthersFile extends FileSinceTurn {
  /** Another turn has, or may have: then nobody takes it for the user's. */
  readonly mayBeOfTurn?: boolean;
}

type OthersOf = (files: readonly FileSinceTurn[]) => readonly OthersFile[];

interface CommandWatch {
  readonly othersOf?: OthersOf;
  /** Also of what a command may have written, but the user as well, who could have saved it while that ran. */
  readonly mayBeOthers?: (files: readonly SavedFile[]) => readonly SavedFile[];
  /** What they have written to files that the turn has changed as well. */
  readonly savedBeside?: () => readonly SavedBeside[];
  readonly findTurnsWork?: FindTurnsWork;
  readonly whoseIs?: WhoseIs;
  readonly findAtWork?: FindAtWork;
  readonly isLeftByOthers?: (location: string) => boolean;
  readonly noteOutside?: (changed: readonly ChangedOutside[]) => Promise<void>;
}

/** What others have made of the files besides the turn. */
interface WorkBeside {
  readonly findTurnsWork: FindTurnsWork;
  readonly atWork: ReturnType<FindAtWork>;
  /** Since it began, in those that it has changed as well. */
  readonly saved: readonly SavedBeside[];
}

interface Mutation {
  readonly kind: "asked" | "automatic";
  ended: Promise<unknown>;
}

const log = getLogger("workspace-version");

/** Stands for the whole history that the user's own git keeps. */
const REPOSITORY = ".git";
/** So many paths go to the page. */
const LISTED_PATHS = 100;
/** So many go into the record of every turn. */
const BASELINE_PATHS = 10;
/** What is too large for a version will be so at the next task too, and trying costs minutes. */
const REST_MS = 30 * 60_000;
/** Of those that one command has made, as a rebase does, so many are looked at one by one. */
const MOST_COMMITS = 50;
/** Of the present turn, and of those that have started the jobs that still run. */
const MOST_LISTINGS = 4;
const MOST_TURNS = 50;
/** A slow disk must not keep a command from running. */
const COPY_WAIT_MS = 6000;
/** So many texts are in memory at once. */
const READ_TOGETHER = 200;
const NO_STASHES: ReadonlyMap<string, readonly Stash[]> = new Map();
const NONE_STASHED: Stashed = { aside: [], inConflict: [], bringBack: "" };
const NOTHING_SENT: SentWork = { commits: [], files: [] };
const NOTHING: Awaited<ReturnType<VersionStore["pastContents"]>> = new Map();
const VERSION_NOT_FOUND: Refusal = { ok: false, error: "VERSION_NOT_FOUND" };

/**
 * The history of whole-workspace versions. The operations on one folder run one after another, in the order in which
 * they were asked for. What the user asks for is refused at once while another change runs; automatic saves wait.
 * Failures are thrown, most as `VersionFailure`.
 */
export class WorkspaceVersionService {
  readonly #finder: GitFinder;
  readonly #workspaces = new Map<string, Workspace>();
  readonly #moves = new KnownMoves();

  constructor(git: GitSources) {
    this.#finder = new GitFinder(git);
  }

  /** Looks for git, and starts the process that runs it. */
  async prepare(): Promise<void> {
    await this.#finder.present();
  }

  isMutating(folder: string): boolean {
    return this.#workspace(folder).mutations.size > 0;
  }

  /** No turn may start beside a save or restore that the user has asked for. An automatic save keeps none back. */
  holdsTurnsBack(folder: string): boolean {
    return [...this.#workspaces.values()].some(
      ({ root, mutations }) =>
        [...mutations].some(({ kind }) => kind === "asked") && foldersOverlap(root, folder),
    );
  }

  /** Waits for the saves and restores of one folder, or of all. */
  async whenUnchanging(folder?: string): Promise<void> {
    const workspaces = folder ? [this.#workspace(folder)] : [...this.#workspaces.values()];
    await Promise.all(workspaces.flatMap(({ mutations }) => [...mutations].map(({ ended }) => ended)));
  }

  /**
   * The files that were too large for the version that holds the folder as it was when it was last to be kept, or that git
   * ignores, and that nothing could be copied of in time, as they are called now; null when there is no such version. Waits
   * for what is being saved.
   */
  async findUnkept(folder: string): Promise<UnkeptFiles | null> {
    await this.whenUnchanging(folder);
    const workspace = this.#workspace(folder);
    const { newest } = workspace;
    if (!newest) return newest === null ? null : { files: [], held: new Set() };
    const read = this.#read(folder, async (store) => (await listOnce(workspace, store, newest.id)).leftOut);
    const leftOut = await read.catch((error) => {
      log.warn("the newest version cannot be read: %s", errorMessage(error));
      return null;
    });
    await this.#copyIfDue(workspace);
    const { copied, exposed } = workspace.ignored;
    // While copying goes on, only older copies are known.
    const isCopied = (file: string) => workspace.copiesDue === null && copied.has(file);
    if (!leftOut) return null;
    const names = distinct([...leftOut.filter((file) => !isCopied(file)), ...exposed]);
    const finding = this.#read(folder, (store) =>
      workspace.ignored.findNow(names, () => unversionedFiles(store, newest.id)),
    );
    return finding.catch(without({ files: names, held: new Set<string>() }));
  }

  /** Copies files that are only held, as far as there is time. Never throws. */
  async copyHeld(folder: string, files: readonly string[]): Promise<void> {
    const { ignored } = this.#workspace(folder);
    await this.#read(folder, () => ignored.copyHeld(files)).catch(without(undefined));
  }

  async #copyIfDue(workspace: Workspace): Promise<void> {
    if (workspace.copiesDue === null) return;
    const copying = this.#read(workspace.root, (store) => copyIgnored(workspace, store));
    await withinTime(copying, COPY_WAIT_MS, () => undefined);
  }

  /**
   * After a command or a background job: which of the user's files were lost since it began, in words for the model;
   * empty for none. Each is told once. What `meant` names is no loss. Of a command's turn it is known what the user has
   * written since that began, so the command is held against that too. What stands `outside` now has only moved, and what
   * others have left so is for them to hear.
   */
  async describeLossSince(
    folder: string,
    begun: number,
    meant: ReadonlySet<string> = new Set(),
    turnId?: string,
    {
      leftBy = () => undefined,
      isOfTurn = () => false,
      isOfSameTurn = () => false,
      mostWritten = Number.POSITIVE_INFINITY,
      ...outside
    }: AroundCommand = { folders: [], older: new Set() },
  ): Promise<string> {
    const workspace = this.#workspace(folder);
    const isOthers = (file: string) => leftBy(path.join(folder, file)) === "others";
    const since = Math.max(begun, workspace.restoredAt);
    return this.#readSince(folder, performance.now(), async (store, root) => {
      const version = await versionAsOf(store, workspace.newest, since);
      if (!version) return "";
      const listing = await listOnce(workspace, store, version.id);
      await Promise.all(workspace.listings.map((one) => forgetReturned(root, one)));
      const gone = (await goneSince(root, since, listing)).filter(
        (file) => !listing.gone.has(file) && !isOthers(file),
      );
      for (const file of gone) listing.gone.add(file);
      // Nobody knows how a job has found the files.
      const beforeJob = { found: { revisionId: version.id, capturedAt: since }, texts: [] };
      const baseline = turnId === undefined ? beforeJob : workspace.turns.get(turnId);
      const saved = workspace.baselines.findLast(({ revisionId }) => revisionId === version.id);
      const savedAt = saved?.capturedAt ?? version.timestamp;
      const findGoneWork = () =>
        findLost(store, root, { listing, savedAt }, async (files) => [
          ...(await this.#findInGit(store, root, files, { since, versionOf: () => listing })),
          ...(await this.#findReplaced(store, root, files, {
            found: foundBy(baseline, since)?.files,
            since,
          })),
        ]);
      const goneWork = gone.length > 0 ? await findGoneWork() : [];
      const ask = this.#asking(root);
      const saves = await this.#findSavedSince(store, root, baseline, since).catch(without([]));
      const changed = saves.filter(({ file }) => !isOthers(file));
      const latest = new Map(changed.map((one) => [one.file, one]));
      const missing = changed.flatMap(({ file, now }) => (now ? [] : file));
      const held = distinct([...goneWork, ...missing]).flatMap((file) => {
        const one = (latest.get(file)?.version ?? listing).stored.get(file);
        return one ? [[file, one] as const] : [];
      });
      const elsewhere = await findOutside(store, root, new Map(held), { ...outside, since }).catch(
        without(new Map<string, string>()),
      );
      const untold = goneWork.filter(
        (file) =>
          !elsewhere.has(file) && !workspace.listings.some(({ told }) => told.has(file)) && !isOthers(file),
      );
      for (const file of untold) listing.told.add(file);
      const overwritten = baseline
        ? await this.#findWrittenOver(store, listing, {
            ...{ root, since, baseline, isOthers, isOfSameTurn, mostWritten },
          }).catch(without([]))
        : [];
      const letGo = await takeLetGo(store, root, { since, ask }).catch(without([]));
      const isMeant = (file: string) => meant.has(path.join(folder, file));
      const writtenOver = [...overwritten.map((one) => latest.get(one.file) ?? one), ...letGo].filter(
        ({ file }) => !untold.includes(file) && !isMeant(file),
      );
      const areOver = new Set(writtenOver.map(({ file }) => file));
      const open = changed.filter(({ file }) => !areOver.has(file) && !elsewhere.has(file) && !isMeant(file));
      // What others have written since is no earlier state to which the command could have gone back.
      const then = foundBy(baseline, since)?.revision;
      const found = then && open.length > 0 ? (await filesIn(workspace, store, then)).stored : new Map();
      const thrownAway = await findWorkLost(store, root, open, {
        ask,
        isOlder: ({ file, now }) => found.get(file)?.digest === now,
        isUsers: false,
      }).catch(without([]));
      const areTold = new Set([...writtenOver, ...thrownAway].map(({ before }) => before));
      const areThrownAway = new Set(thrownAway.map(({ file }) => file));
      const lost = untold.filter((file) => {
        const before = listing.stored.get(file)?.digest ?? "";
        return !isMeant(file) && !areTold.has(before) && !areThrownAway.has(file);
      });
      const kind = version.id === workspace.newest?.id ? "gone" : "goneMeanwhile";
      const untoldOf = (files: readonly RewrittenFile[]) =>
        tellOnce(files, listing, workspace.listings).map((one) => ({ ...one, version: one.version.id }));
      const over = untoldOf(writtenOver);
      const away = untoldOf(thrownAway);
      const others = () => unversionedFiles(store, version.id);
      const ignored = await workspace.ignored
        .describeLossSince(since, { elsewhere: others, isOthers }, (changed) =>
          findRewrittenSettings(store, root, changed, {
            since,
            stored: listing.stored,
            others,
            times: workspace.commandTimes,
            ask,
          }),
        )
        .catch(without(""));
      const lookedAt = {
        ...{ since, isOthers, isOfTurn: (file: string, at: number) => isOfTurn(path.join(folder, file), at) },
        mayBeOfCommand: (at: number) => turnId !== undefined && at >= since - CLOCK_STEP_MS,
      };
      const back = await workspace.saved.takeLost(store, root, lookedAt).catch(without([]));
      const aside = await this.#findHadSince(store, root, back);
      await notePast(
        store,
        "excused",
        [...aside].map(([one, before]) => ({ ...one, before })),
      );
      const unheld = back.filter((one) => !aside.has(one) && !isMeant(one.file));
      const along = await mapFew(unheld, (one) => this.#findTakenAlong(store, root, [one], one.changedAt));
      const passedOver = unheld.filter((one) => !along.flat().includes(one));
      const thrown = await this.#lastCommitted(root, away).catch(without([]));
      await notePast(
        store,
        "passedOver",
        [...thrown, ...passedOver].map((one) => ({ ...one, version: one.from })),
      );
      await listLost(workspace, store, [...over, ...away, ...passedOver]).catch(without(undefined));
      const kindOf = ({ loss = "writtenOver" }: { readonly loss?: Loss["kind"] | undefined }) =>
        turnId === undefined ? "writtenMeanwhile" : loss;
      const losses: readonly Loss[] = [
        ...lost.map((file) => {
          const before = listing.stored.get(file)?.digest ?? "";
          return { file, before, version: version.id, kind } as const;
        }),
        ...over.map((one) => ({ ...one, kind: kindOf(one) }) as const),
        ...away.map((one) => ({ ...one, kind: "thrownAway" }) as const),
        ...passedOver.map((one) => ({ ...one, kind: "passedOver" }) as const),
      ];
      const told = [...describeLosses({ store, root }, losses), ignored];
      const named = [...lost, ...[...over, ...away, ...passedOver].map(({ file }) => file)];
      if (named.some((file) => leftBy(path.join(folder, file)) === "either")) told.push(MAYBE_OTHERS);
      return told.filter(Boolean).join("\n");
    });
  }

  /** Of what was written over, that which is safe in git, with the id by which git knows it. */
  async #findHadSince(store: VersionStore, root: string, lost: readonly LostContent[]) {
    const found = new Map<LostContent, string>();
    const ids = lost.flatMap(({ before, from }) => [before, from]);
    const texts = ids.length > 0 ? await this.#readVersioned(store, root, ids) : new Map<string, Buffer>();
    const piecesAt = (id: string) => piecesOf(texts.get(id) ?? Buffer.alloc(0));
    await this.#askRepositories(root, lost, async (project, own) => {
      const had = await project.hadSince(own, ({ before, from }, later) => {
        const [saved, written] = [piecesAt(before), piecesOf(later)];
        return saved.length > 0 && written.length > 0 && !isPassedOver(piecesAt(from), saved, written);
      });
      for (const [{ given }, id] of had) found.set(given, id);
      return [];
    });
    return found;
  }

  /** Those of the files that still have what was open there by then, on top of what git has brought since. */
  async #findTakenAlong<Former extends { readonly file: string; readonly before: string }>(
    store: VersionStore,
    root: string,
    files: readonly Former[],
    since: number,
  ): Promise<readonly Former[]> {
    const former = files.map((one) => ({
      ...{ file: one.file, one },
      readBefore: async () => (await this.#readVersioned(store, root, [one.before])).get(one.before) ?? null,
    }));
    const along = await this.#askRepositories(root, former, (project, own) =>
      project.hasTakenAlong(own, since),
    );
    return along.map(({ one }) => one);
  }

  /** With the last commit's content of each file, which whatever the user has made of it goes back to. */
  async #lastCommitted(root: string, files: readonly PastContent[]) {
    const found: (PastContent & { readonly from: string })[] = [];
    await this.#askRepositories(root, files, async (repository, own) => {
      const ids = await repository.idsAt(own.map(({ file }) => `HEAD:${file}`));
      found.push(...own.map(({ given }, index) => ({ ...given, from: ids[index] ?? "" })));
      return [];
    });
    return found;
  }

  /**
   * The files that held what others may have saved while the turn was at work, and that have changed or gone since the command
   * began. Not where a commit or a stash has that, or git has put it together itself.
   */
  async #findSavedSince(
    store: VersionStore,
    root: string,
    baseline: Pick<Baseline, "texts"> | undefined,
    since: number,
  ): Promise<RewrittenFile[]> {
    const { saved } = foundBy(baseline, since) ?? {};
    if (!saved) return [];
    const touched = await store.touchedSince(saved.id);
    const { stored } = touched.some((file) => saved.files.has(file))
      ? await filesIn(this.#workspace(root), store, saved.id)
      : { stored: new Map() };
    const isMeant = (file: string, present?: ProtectedFile) =>
      saved.files.has(file) && (!present || present.changedAt >= since);
    const rewritten = await findRewritten(store, root, { id: saved.id, stored }, touched, isMeant);
    const contents = await this.#readVersioned(
      store,
      root,
      rewritten.map(({ before }) => before),
    );
    const settled = await this.#askRepositories(root, rewritten, (project, own) =>
      project.hadConflicts(own, contents),
    );
    const changed = rewritten.filter((one) => !settled.includes(one));
    const held = await this.#findInGit(store, root, changed, { since, versionOf });
    return changed.filter((one) => !held.has(one));
  }

  /**
   * Those of the files whose former content a commit or a stash has, perhaps with other line ends than the disk had. Each is noted
   * under the id by which git knows that.
   */
  async #findInGit<Former extends { readonly file: string; readonly before: string }>(
    store: VersionStore,
    root: string,
    files: readonly Former[],
    { since, versionOf }: { readonly since: number; versionOf(one: Former): RewrittenFile["version"] },
  ): Promise<ReadonlySet<Former>> {
    const find = async (asked: readonly { file: string; before: string; one: Former }[]) => {
      const held = await this.#askRepositories(root, asked, (project, own) =>
        project.committedBefore(own, since),
      );
      return held.map(({ one, before }) => [one, before] as const);
    };
    const found = new Map(await find(files.map((one) => ({ file: one.file, before: one.before, one }))));
    const repositoryOf = repositoriesIn(root);
    const sizeOf = (one: Former) => versionOf(one).stored.get(one.file)?.size ?? 0;
    const texts = files.filter(
      (one) => !found.has(one) && sizeOf(one) <= COMPARED_BYTES && repositoryOf(path.join(root, one.file)),
    );
    for (let at = 0; at < texts.length; at += READ_TOGETHER) {
      const some = texts.slice(at, at + READ_TOGETHER);
      const ids = some.map(({ before }) => before);
      const contents = await this.#readVersioned(store, root, ids);
      const plain = await mapFew(some, async (one) => {
        const [, before] = await idsOf(contents.get(one.before));
        return before && before !== one.before ? { file: one.file, before, one } : [];
      });
      for (const [one, before] of await find(plain.flat())) found.set(one, before);
    }
    const excused = [...found].map(([one, before]) => ({
      ...{ file: one.file, before },
      version: versionOf(one).id,
    }));
    await notePast(store, "excused", excused);
    return new Set(found.keys());
  }

  /**
   * Those of the files on which the turn had gone on before the command took that away, and git has what stood there then: what
   * they had held before is no loss of this command.
   */
  async #findReplaced<Missing extends { readonly file: string; readonly before: string }>(
    store: VersionStore,
    root: string,
    files: readonly Missing[],
    { found, since }: { readonly found: ReadonlyMap<string, Buffer> | undefined; readonly since: number },
  ): Promise<Missing[]> {
    const ids = await mapFew(files, async (one) =>
      (await idsOf(found?.get(one.file))).map((before) => ({ file: one.file, before, one })),
    );
    const held = await this.#askRepositories(root, ids.flat(), (project, own) =>
      project.committedBefore(own, since),
    );
    const replaced = distinct(held.map(({ one }) => one));
    const past = replaced.map(({ file, before }) => ({ file, before, version: "" }));
    await notePast(store, "replaced", past);
    return replaced;
  }

  /**
   * The files where a command has written over work that stands nowhere else: in no other file of the workspace, and in no
   * commit or stash. Whatever has taken its place, and whatever git did meanwhile.
   */
  async #findWrittenOver(
    store: VersionStore,
    listing: VersionListing,
    {
      root,
      since,
      baseline,
      isOthers,
      isOfSameTurn,
      mostWritten,
    }: {
      root: string;
      since: number;
      baseline: FoundAt;
      isOthers: (file: string) => boolean;
      isOfSameTurn: NonNullable<AroundCommand["isOfSameTurn"]>;
      mostWritten: number;
    },
  ): Promise<RewrittenFile[]> {
    const { revisionId: id, capturedAt } = baseline.found;
    if (!id) return [];
    const { stored, inHistory } = await filesIn(this.#workspace(root), store, id);
    const isNew = (file?: ProtectedFile): file is ProtectedFile =>
      file !== undefined && file.changedAt >= since;
    // A turn that makes its own drafts anew loses nothing, though this one has found the first as others' work.
    const isMakers = ({ relative, absolute, changedAt }: ProtectedFile) => {
      const before = baseline.written?.get(relative);
      return before !== undefined && isOfSameTurn(absolute, [before, changedAt]);
    };
    const touched = await store.touchedSince(id);
    const rewritten = await findRewritten(
      store,
      root,
      { id, stored },
      touched,
      (name, file) =>
        isNew(file) && mayBeOfJobs(file, since, mostWritten) && !isOthers(name) && !isMakers(file),
    );
    // What these held may have stood elsewhere until now.
    const replaced = await readPast(store, "replaced");
    const back = (await findRewrittenBack(store, root, listing, touched)).filter(
      ({ file, before }) => !replaced.has(recordOf({ file, before, version: "" })) && !isOthers(file),
    );
    const commits: Buffer[] = [];
    const setBack = new Set<RewrittenFile>();
    const held = await this.#findInGit(store, root, [...rewritten, ...back], { since, versionOf });
    const uncommitted = [...rewritten, ...back].filter((one) => !held.has(one));
    const along = new Set(await this.#findTakenAlong(store, root, uncommitted, since));
    const unheld = uncommitted.filter((one) => !along.has(one));
    await this.#askRepositories(root, unheld, async (project, files) => {
      const [contents, former] = await Promise.all([
        project.committedContents(files, { isReached: true, since }),
        project.hadBefore(files, since),
      ]);
      commits.push(...contents);
      for (const { given } of former) setBack.add(given);
      return [];
    });
    const found = foundBy(baseline, since)?.files;
    const gone = await this.#findReplaced(store, root, unheld, { found, since });
    const open = unheld.filter((one) => !gone.includes(one));
    if (open.length === 0) return [];
    const files = new Set(open.map(({ file }) => file));
    // These are compared as a whole.
    const pictures = new Set(open.filter(({ file }) => isPicture(path.join(root, file))));
    const comparable = open.filter((one) => !pictures.has(one));
    // Since the turn began, until this command did. What came later may have been read before.
    const storedIn = async (one: string) => (await filesIn(this.#workspace(root), store, one)).stored;
    const atStart = await storedIn(inHistory);
    const then = await storedIn(foundBy(baseline, since)?.revision ?? inHistory);
    const saved = new Set(
      open.filter(
        ({ file, before }) => then.get(file)?.digest === before && atStart.get(file)?.digest !== before,
      ),
    );
    const { ignored } = this.#workspace(root);
    const [{ older, users, tasks }, before, present, former] = await Promise.all([
      findOrigins(store, open, {
        ...{ begun: capturedAt, last: inHistory, saved },
        hasHeld: (file) => ignored.hasHeld(file),
      }),
      readBefore(store, comparable),
      examineFiles(root, touched),
      readStored(
        store,
        inHistory,
        comparable.flatMap((one) => (saved.has(one) ? one.file : [])),
        atStart,
      ),
    ]);
    const others = present.filter((file) => isNew(file) && !files.has(file.relative));
    const committed = linesOfAll(commits);
    const isLost = await withDocumentTexts(async (asText) => {
      const texts = await mapFew([...(await readTexts(others)).values()], (content) => asText(content));
      const elsewhere = linesOfAll(texts.filter((text) => text !== undefined));
      return mapFew(open, async (one) => {
        const isBack = back.includes(one);
        const isOlder = setBack.has(one) || (!isBack && older.has(one));
        const isUsers = !isBack && users.has(one);
        if (!isOlder && !isUsers) return false;
        const held = before.get(one);
        const wasRead = await asText(held, COMPARED_BYTES);
        // What a document held when the command began may be too large to be known.
        if (!isOlder && (pictures.has(one) || wasRead !== held) && isToldOver(one, listing)) return false;
        if (pictures.has(one)) return true;
        const content = await contentOf(path.join(root, one.file));
        const now = await asText(content);
        if (content && !now) return isOlder;
        const inWork = await asText(found?.get(one.file));
        const text = { before: wasRead, now, found: inWork, isOlder, isUsers };
        if (isWorkLost(text, { committed, elsewhere })) return true;
        // A script may have made the file anew as the model knew it, and undone a single word.
        const wasMadeOf = saved.has(one) && (await asText(former.get(one.file)?.content, COMPARED_BYTES));
        return Boolean(
          wasMadeOf && wasRead && now && isPassedOver(piecesOf(wasMadeOf), piecesOf(wasRead), piecesOf(now)),
        );
      });
    });
    const lost = open.filter((_, index) => isLost[index]);
    for (const one of lost) if (back.includes(one)) listing.toldBack.add(one.file);
    const rest = open.filter(
      (one) =>
        !lost.includes(one) && !back.includes(one) && (found?.has(one.file) || !isToldOver(one, listing)),
    );
    const anew = await findMadeAnew(store, root, rest, { last: inHistory, found }).catch(without([]));
    return [
      ...lost.map((one) =>
        tasks.has(one) && !back.includes(one) ? { ...one, loss: "takenBack" as const } : one,
      ),
      ...anew.map((one) => ({ ...one, loss: "madeAnew" as const })),
    ];
  }

  /**
   * Before a command: copies what versions leave out, once a turn. Most turns run none, and the model is asked without
   * waiting for that. Holds what the command may cost and has neither a version nor a copy: files that there is no room to
   * copy, and what stands at `places` outside. Call the answer when the command has ended. It says in words for the model
   * which of the files are gone, and what of the user's work is in a commit or a stash since then; empty for none. For
   * `othersOf` see `takeOthersWork`, for `noteOutside` `holdFiles`.
   */
  async holdUnkept(
    folder: string,
    places: readonly string[],
    turn: TurnOfCommand,
    {
      othersOf = () => [],
      mayBeOthers,
      savedBeside = () => [],
      findTurnsWork = NO_TURNS.findTurnsWork,
      whoseIs = () => undefined,
      findAtWork = () => new Map(),
      isLeftByOthers,
      noteOutside,
    }: CommandWatch = {},
  ): Promise<EndOfCommand> {
    const workspace = this.#workspace(folder);
    await this.#copyIfDue(workspace);
    const looking = workspace.staged.look(workspace.listings.at(-1)?.projects).catch(without(null));
    const listing = this.#listStashes(workspace.root).catch(without(NO_STASHES));
    const taking = this.takeOthersWork(folder, turn, othersOf, mayBeOthers);
    await withinTime(taking, COPY_WAIT_MS, () => undefined);
    const staged = await withinTime(looking, COPY_WAIT_MS, () => null);
    const stashes = await withinTime(listing, COPY_WAIT_MS, () => NO_STASHES);
    const { uncopied } = workspace.ignored;
    const { turnId, turnStartedAt } = turn;
    const baseline = workspace.turns.get(turnId);
    if (baseline && staged) baseline.begun ??= staged;
    const revision = baseline?.found.revisionId ?? null;
    const outside: UserRepository[] = [];
    const letGo = await holdFiles(workspace.root, {
      ...{ uncopied, places, turnStartedAt, isLeftByOthers, noteOutside },
      findKept: async (held) => {
        const repositoryOf = repositoriesIn(path.parse(workspace.root).root);
        outside.push(...distinct(held.flatMap(({ file }) => repositoryOf(file) ?? [])));
        const finding = outside.length > 0 ? this.#findKept(workspace.root, held, begun) : undefined;
        return finding?.catch(without(new Set<string>())) ?? new Set();
      },
    });
    const endTime = workspace.commandTimes.begin();
    const begun = Date.now();
    // Others may write until then, and their work is taken into what the turn's own changes are held against.
    const found = foundNow(baseline);
    const following = setTimeout(() => this.#followSaves(workspace, begun, found), MOMENT_MS).unref();
    return async ({ isStopped = false } = {}) => {
      clearTimeout(following);
      endTime();
      workspace.commandEndedAt = performance.now();
      const time = { file: "", before: `${begun}`, version: `${Date.now()}` };
      void this.#read(workspace.root, (store) => notePast(store, "commands", [time])).catch(
        without(undefined),
      );
      const saved = savedBeside();
      const unknown: Omit<Parameters<typeof describeDisplaced>[1], "stashed" | "atWork"> = {
        ...{ commits: [], conflicts: [], unstaged: [], popped: [], stagedByGit: [] },
      };
      const dropped: DroppedWork[] = [];
      const findInGit = async (before: Indexes): Promise<typeof unknown> => {
        const returned = await this.#findReturned(workspace.root, stashes, begun);
        await workspace.staged.note(turnId, before, returned);
        const command = { earlier: before, begun };
        if (isStopped)
          await workspace.staged.keepUntold(await workspace.staged.findReplaced(command, returned));
        const asked = { before, begun: baseline?.begun ?? before, revision, saved, whoseIs, findTurnsWork };
        const conflicts: string[] = [];
        const commits = await this.#findCommitted(workspace, asked, { conflicts, dropped });
        if (isStopped) return unknown;
        const unstaged = await this.#findUnstaged(workspace, command, returned);
        workspace.staged.noteTold(unstaged.flatMap(({ files }) => files.map(({ file }) => file)));
        await workspace.staged.keepUntold([]);
        const popped = await this.#findPopped(workspace, returned);
        const stagedByGit = await workspace.staged.findStagedByGit(before);
        return { commits, conflicts, unstaged, popped, stagedByGit };
      };
      const finding = staged ? findInGit(staged).catch(without(unknown)) : Promise.resolve(unknown);
      const sending = finding.then(() => this.#findSent(workspace, begun, turn)).catch(without(NOTHING_SENT));
      workspace.sent.set(turnId, [...(workspace.sent.get(turnId) ?? []), sending]);
      const lettingGo = letGo();
      const wasOpen = [...(staged?.values() ?? [])].some((index) => index?.open);
      const findStashed = async () => {
        const found = await this.#findStashed(workspace, begun - CLOCK_STEP_MS, outside);
        if (!wasOpen || found.aside.length > 0) return found;
        // What had to wait for the end of a merge can come back now.
        const waitsSince = await this.#read(workspace.root, stashWaitsSince);
        const earlier = await this.#findStashed(workspace, Math.min(turnStartedAt, waitsSince));
        return earlier.until ? found : earlier;
      };
      const [told, inGit, sent, stashed] = await Promise.all([
        lettingGo,
        finding,
        sending,
        lettingGo.then(findStashed).catch(without(NONE_STASHED)),
      ]);
      // The way out of a commit is none once others may have it.
      const commits = inGit.commits.filter(({ last }) => !sent.commits.includes(last));
      const displaced = describeDisplaced(workspace.root, {
        ...inGit,
        commits,
        stashed,
        atWork: findAtWork(),
      });
      const unstaged = inGit.unstaged.flatMap(({ files }) => files.map(({ file }) => file));
      const gone = describeDropped(
        workspace.root,
        dropped.filter(({ file }) => !unstaged.includes(file)),
      );
      return [told, displaced, gone, describeSent(workspace.root, sent.files)].filter(Boolean).join("\n");
    };
  }

  /** Those of the files outside of the workspace whose former content their own git has, or has put together with something newer. */
  async #findKept(root: string, held: readonly HeldFile[], since: number): Promise<ReadonlySet<string>> {
    const top = path.parse(root).root;
    const former = await mapFew(held, async ({ file, copy }) => {
      const isFitting = ((await examine(copy))?.size ?? 0) <= MAX_FILE_BYTES;
      const ids = isFitting ? await idsOf(await contentOf(copy)) : [];
      const one = { file: path.relative(top, file), readBefore: () => contentOf(copy) };
      return distinct(ids).flatMap((before) => (before ? { ...one, before } : []));
    });
    const kept = await this.#askRepositories(top, former.flat(), (repository, own) =>
      repository.keepsFormer(own, since),
    );
    return new Set(kept.map(({ file }) => path.join(top, file)));
  }

  /** What pushes would send of the user's work. Nothing where that is not known. Never throws. */
  async findUnsent(
    folder: string,
    pushes: readonly PlannedPush[],
    turnId: string,
    { findTurnsWork, atWork, saved }: WorkBeside,
  ): Promise<UnsentWork> {
    const workspace = this.#workspace(folder);
    const { root, staged, turns } = workspace;
    const inside = pushes.flatMap((push) => {
      if (!isFolderOrInside(root, push.place)) return [];
      const project = staged.repositoryOf(path.relative(root, push.place).split(path.sep).join("/"));
      return { ...push, project, file: path.posix.join(project, REPOSITORY) };
    });
    const all: string[] = [];
    const committed: UsersPart[] = [];
    const [secret, open]: [string[], string[]] = [[], []];
    const doubtful: DoubtfulFile[] = [];
    const unfinished: UnsentWork["unfinished"][number][] = [];
    const conflicts: string[] = [];
    const finding = this.#askRepositories(root, inside, async (repository, own) => {
      for (const { project, revisions, mayCommit } of own) {
        const commits = await repository.unsent(revisions);
        all.push(...commits);
        committed.push(...(await this.#read(root, (store) => findSweptIn(store, commits))));
        unfinished.push(...(await findUnfinishedIn(repository, project, commits, atWork)));
        const found = await findSecrets(repository, commits);
        const named = (name: string) => path.posix.join(project, name);
        secret.push(...found.files.map(named));
        doubtful.push(...found.doubtful.map(({ file, lines }) => ({ file: named(file), lines })));
        const marked = await repository.withConflicts(
          await repository.changedBy(commits),
          commits[0] ?? "HEAD",
          `${commits.at(-1)}^`,
        );
        conflicts.push(...marked.map((name) => path.posix.join(project, name)));
        if (!mayCommit) continue;
        open.push(...(await staged.findOthers(project, turns.get(turnId)?.begun)));
        const asked = { project, turnId, findTurnsWork, atWork, saved };
        open.push(...(await this.#findOpen(workspace, repository, asked)));
      }
      return [];
    });
    await finding.catch(without(undefined));
    const shown = (files: readonly string[]) => withoutPrivate(root, findPrivatePlaces(root).places, files);
    const named = shown(distinct(open));
    const readable = shown(doubtful.map(({ file }) => file));
    const known = [...secret, ...unfinished.map(({ file }) => file)];
    const work = joinParts(committed).filter(({ file }) => !known.includes(file));
    return {
      ...{ commits: all, committed: work.map(({ file }) => file), secret: distinct(secret) },
      ...{ unclear: work.flatMap(({ file, was }) => (was === "unclear" ? file : [])), unfinished, conflicts },
      ...{ open: distinct(open), named, doubtful: doubtful.filter(({ file }) => readable.includes(file)) },
    };
  }

  /** The files of the user, and of conversations at work, that a commit in a project may take in, staged or not. */
  async #findOpen(
    workspace: Workspace,
    repository: RepositoryCopies,
    {
      project,
      turnId,
      findTurnsWork,
      atWork,
      saved,
    }: WorkBeside & { readonly project: string; readonly turnId: string },
  ): Promise<readonly string[]> {
    const { root, turns, baselines, listings, staged } = workspace;
    const committedAt = async (commit?: string) =>
      new Map(
        [...(await repository.committedAt(commit))].map(([name, id]) => [path.posix.join(project, name), id]),
      );
    const last = await committedAt();
    const begun = await committedAt(turns.get(turnId)?.begun?.get(project)?.commit);
    const addable = new Set(await staged.findAddable(project));
    const secret = await findOpenSecrets(
      root,
      [...addable].filter((file) => !last.has(file)),
    );
    const revision = (turns.get(turnId)?.found ?? baselines.at(-1))?.revisionId;
    if (!revision) return secret;
    const projects = await staged.findProjects(listings.at(-1)?.projects);
    const deeper = projects.filter((one) => one !== project && isFolderOrInside(project || ".", one));
    const isAsked = (file: string) =>
      isFolderOrInside(project || ".", file) && !deeper.some((one) => isFolderOrInside(one, file));
    const open = await this.#read(root, async (store) => {
      const found = { ...(await this.#foundAt(store, root, revision)), findTurnsWork };
      const beside = await mapFew(saved, async ({ file, made, from }) => {
        const ids = await idsOf(made);
        const isCommitted = ids.includes(last.get(file) ?? "");
        // Of a file in which nobody else has written, that is how the turn has found it.
        const isFound = from === undefined && ids.includes(found.files.stored.get(file)?.digest ?? "");
        return !isAsked(file) || isCommitted || isFound ? [] : file;
      });
      return [...(await findOpen(found, repository, { committed: last, begun }, isAsked)), ...beside.flat()];
    });
    const standing = await mapFew(
      distinct([...open, ...[...atWork.keys()].filter(isAsked)]).filter((file) => addable.has(file)),
      async (file) => {
        const ids = await idsOf(await contentOf(path.join(root, file)));
        return ids.includes(last.get(file) ?? "") ? [] : file;
      },
    );
    return [...secret, ...standing.flat()];
  }

  /** What has gone to servers since a command began. */
  async #findSent(workspace: Workspace, begun: number, { toldOfPush }: TurnOfCommand): Promise<SentWork> {
    const { root, pushes } = workspace;
    const sent: { commits: string[]; files: string[] } = { commits: [], files: [] };
    await this.#askEach(root, async (repository, project) => {
      const markOf = ({ branch, from, to, at }: Push) => [project, branch, from, to, at].join(" ");
      const fresh = (await repository.pushedSince(begun)).filter((push) => !pushes.has(markOf(push)));
      if (fresh.length === 0) return;
      for (const push of fresh) pushes.add(markOf(push));
      const commits = await repository.sentBy(fresh);
      const files = await this.#read(root, (store) => findSweptIn(store, commits));
      sent.commits.push(...commits);
      const known = files.flatMap(({ file, was }) => (was === "open" ? file : []));
      sent.files.push(...known.filter((file) => !toldOfPush?.includes(file)));
    });
    return sent;
  }

  /** Once, at a turn's end: what its commands have sent of the user's work, of which no card has told. */
  async takeSent(folder: string, turnId: string): Promise<readonly string[]> {
    const { sent } = this.#workspace(folder);
    const all = await Promise.all(sent.get(turnId) ?? []);
    sent.delete(turnId);
    return distinct(all.flatMap(({ files }) => files));
  }

  /** As a turn or a command begins, by the places of their repositories. */
  async #listStashes(root: string): Promise<ReadonlyMap<string, readonly Stash[]>> {
    const stashes = new Map<string, readonly Stash[]>();
    await this.#askEach(root, async (repository, project) => {
      await repository.noteMoves();
      stashes.set(project, await repository.stashes());
    });
    return stashes;
  }

  /** Those of the stashes from before a command whose work is back. Notes which ones it has made itself. */
  async #findReturned(
    root: string,
    stashes: ReadonlyMap<string, readonly Stash[]>,
    begun: number,
  ): Promise<ReturnedStashes> {
    const returned = new Map<string, readonly ReturnedStash[]>();
    await this.#askEach(root, async (repository, project) => {
      const before = stashes.get(project);
      if (!before) return;
      const known = new Set(before.map(({ id }) => id));
      const added = (await repository.stashes()).filter(({ id }) => !known.has(id));
      const made = (await repository.stashedFrom(added, begun)).map(({ id }) => stashRecord(id));
      if (made.length > 0) await this.#read(root, (store) => notePast(store, "stashes", made));
      returned.set(project, await repository.returned(before, begun));
    });
    return returned;
  }

  /** What the user themselves had stashed, and a command has brought into the files. */
  async #findPopped({ root }: Workspace, returned: ReturnedStashes): Promise<readonly PoppedStash[]> {
    const named = [...returned].flatMap(([folder, stashes]) =>
      // What git puts aside itself, it brings back itself.
      stashes.flatMap((stash) => (stash.message ? [{ ...stash, folder }] : [])),
    );
    if (named.length === 0) return [];
    const made = await this.#read(root, (store) => readPast(store, "stashes"));
    return named.filter(({ id }) => !made.has(recordOf(stashRecord(id))));
  }

  /**
   * What commits since a command's start have of the user's work. `conflicts` gets the files that still hold both sides of one, and
   * `dropped` what has gone with the commits that these replace.
   */
  async #findCommitted(
    { root, staged, commandTimes: times }: Workspace,
    {
      before,
      begun,
      revision,
      saved,
      whoseIs,
      findTurnsWork,
    }: {
      readonly before: Indexes;
      readonly begun: Indexes;
      readonly revision: string | null;
      readonly saved: readonly SavedBeside[];
      readonly whoseIs: WhoseIs;
      readonly findTurnsWork: FindTurnsWork;
    },
    { conflicts, dropped }: { readonly conflicts: string[]; readonly dropped: DroppedWork[] },
  ): Promise<readonly Displaced[]> {
    const commits = (await staged.findCommitted(before, begun)).map((commit) => {
      return { commit, file: path.posix.join(commit.folder, REPOSITORY) };
    });
    const found: Displaced[] = [];
    await this.#askRepositories(root, commits, async (repository, own) => {
      for (const { commit } of own.map(({ given }) => given)) {
        const { folder } = commit;
        const committed = await repository.committedHere(commit.move, commit.open);
        const { files: changed, written, last, made } = committed;
        // Until a rebase is over, the branch still leads to what that makes anew. It may be another branch than the one before it.
        const former = commit.open || commit.now === commit.former ? "ORIG_HEAD" : commit.former;
        const replaced = (former ? await repository.dropped(former) : []).filter((id) => !made.has(id));
        const replacedWork = await this.#read(root, (store) =>
          findUsersWork(store, { repository, folder, times }, replaced),
        );
        const base = `${replaced.at(-1)}^`;
        const noteDropped = async (left: readonly UsersPart[]) => {
          // ORIG_HEAD may be older than the command then.
          if (!commit.open && commit.now === commit.former) return;
          const gone = replacedWork.flatMap((one) => (left.includes(one) ? [] : one.file));
          const range = { folder, last: replaced[0] ?? "", before: base };
          const lost = await this.#read(root, async (store) => {
            const versions = revision ? await this.#foundAt(store, root, revision) : null;
            return findDroppedWork(root, repository, range, gone, versions);
          });
          dropped.push(...lost);
        };
        if (!last) {
          await noteDropped([]);
          continue;
        }
        const parent = [...made.values()].at(-1) ?? "";
        const marked = await repository.withConflicts(changed, last, parent);
        conflicts.push(...marked.map((name) => path.posix.join(folder, name)));
        const { commit: atStart = "", open: openAtStart } = begun.get(folder) ?? {};
        const known = await repository.commitsSince(atStart, commit.former);
        const had = [...known.filter((id) => !made.has(id)), ...(commit.open?.coming ?? [])];
        const brought = await findSecrets(repository, [...made.keys()]);
        const secret = new Set(brought.files.map((name) => path.posix.join(folder, name)));
        const asked = {
          ...commit,
          files: changed,
          last,
          parent,
          begun: openAtStart?.merged || atStart,
          had,
          secret,
        };
        const findIn = (one: typeof asked) => {
          const readPresent = (file: string) => contentOf(path.join(root, file));
          if (!revision) return findTakenIn(null, repository, one, readPresent);
          return this.#read(root, async (store) => {
            const found = await this.#foundAt(store, root, revision);
            const sources = { ...found, saved, whoseIs, findTurnsWork };
            return findTakenIn(sources, repository, one, readPresent);
          });
        };
        const files = await findIn({ ...asked, files: written });
        const usersIn = (taken: readonly TakenIn[]) =>
          taken.flatMap(({ file, mayBeUsers, isUnclear }): UsersPart[] =>
            mayBeUsers ? [{ file, was: isUnclear ? "unclear" : "open" }] : [],
          );
        const keep = (ids: Iterable<string>, users: readonly UsersPart[]) =>
          this.#read(root, (store) => noteCommits(store, repository, { folder, made: [...ids] }, users));
        // The command may have made them anew for just that, to leave the user's work out.
        const findLeft = async () => {
          const isLeft = (id: string) => !replaced.includes(id);
          const since = { former: base, begun: base, parent: isLeft(parent) ? parent : base };
          const taken = usersIn(await findIn({ ...asked, ...since, had: had.filter(isLeft) }));
          const found = taken.map(({ file }) => file);
          const same = await this.#read(root, (store) =>
            findSameWork(store, { repository, folder, times, last }, replaced.slice(0, MOST_COMMITS)),
          );
          return replacedWork.filter(({ file }) => found.includes(file) || same.includes(file));
        };
        // In lines that have met others' in a conflict, nobody finds them again.
        const isSearched = revision && replacedWork.length > 0 && !commit.open;
        const left = isSearched ? await findLeft() : replacedWork;
        await noteDropped(left);
        await keep(made.keys(), [...usersIn(files), ...left]);
        if (commit.open && left.length > 0) await keep(await repository.unsent([last]), left);
        if (files.length === 0) continue;
        // To make such a commit anew by hand would spoil what comes from others.
        const isReplay = commit.open !== null || commit.isOpen || committed.areReplayed;
        const isOnly = made.size === 1;
        const names = new Set(files.map(({ file }) => path.posix.relative(folder, file)));
        const changing = isOnly
          ? []
          : await repository.changing([...made.keys()].slice(0, MOST_COMMITS), names);
        const parts = await mapFew(changing.reverse(), async ({ id, files: own }) => {
          const taken = await findIn({ ...asked, parent: made.get(id) ?? "", last: id, files: own });
          return { id, files: taken.map(({ file }) => file) };
        });
        const contents = files.flatMap(({ file, without: content }) =>
          content === undefined ? [] : [[path.posix.relative(folder, file), content] as const],
        );
        const whole = new Set(files.flatMap(({ file, isWhole }) => (isWhole ? file : [])));
        // A commit is needed only with something in it.
        const hasOwn = [...changed].some((name) => name && !whole.has(path.posix.join(folder, name)));
        const instead =
          isOnly && !isReplay && hasOwn && contents.length > 0
            ? await staged.commitWith(folder, last, new Map(contents))
            : "";
        if (instead) await keep([instead], usersIn(files.filter((one) => one.without === undefined)));
        const stagedBefore = files.flatMap(({ file, restaged: content }) =>
          content ? [[path.posix.relative(folder, file), content] as const] : [],
        );
        const restaged =
          instead && stagedBefore.length > 0
            ? await staged.treeWith(folder, new Map(stagedBefore), new Map())
            : "";
        const isWayBack =
          !instead && !isReplay && (await repository.hasOnly(made, { from: last, to: parent }));
        const ways = { isReplay, instead, restaged, parent: isWayBack ? parent : "" };
        found.push({ folder, files, last, before: parent, ...ways, parts });
      }
      return [];
    });
    return found;
  }

  /** What the user had staged before a command, be it in a stash, and nothing in git has now. */
  async #findUnstaged(
    { root, staged }: Workspace,
    ...command: Parameters<StagedFiles["findReplaced"]>
  ): Promise<readonly Unstaged[]> {
    const found: Unstaged[] = [];
    await this.#askRepositories(root, await staged.findReplaced(...command), async (repository, own) => {
      const unstaged = [...(await findUnstaged(repository, own))];
      const folder = own[0]?.folder ?? "";
      const contents = unstaged.flatMap(([{ file }, content]) =>
        content === undefined ? [] : [[file, content] as const],
      );
      const modes = new Map(own.flatMap(({ file, mode }) => (mode ? [[file, mode]] : [])));
      const tree = contents.length > 0 ? await staged.treeWith(folder, new Map(contents), modes) : "";
      const files = unstaged.map(([{ given }, content]) => {
        return { ...given, isInTree: tree !== "" && content !== undefined };
      });
      if (files.length > 0) found.push({ folder, tree, files });
      return [];
    });
    return found;
  }

  /** What the folder's files have held since then, as far as it was read while something ran. */
  savedSince(folder: string, time: number): ReturnType<SavedMeanwhile["savedSince"]> {
    return this.#workspace(folder).saved.savedSince(time);
  }

  /** When the folder's new files had come to their places, as far as that was seen while something ran. */
  newFilesIn(folder: string): ReturnType<SavedMeanwhile["newFiles"]> {
    return this.#workspace(folder).saved.newFiles();
  }

  /** Keeps what is saved in the folder's files as long as background jobs are at work there. Never throws. */
  async saveBesideJobs(folder: string, ...jobs: Parameters<SavedMeanwhile["noteJobs"]>): Promise<void> {
    const workspace = this.#workspace(folder);
    workspace.saved.noteJobs(...jobs);
    await this.#followSaves(workspace, Date.now(), foundNow([...workspace.turns.values()].at(-1)));
  }

  /**
   * Reads what has been saved in the folder's files since then, when they stood as `found`, and goes on with that while something
   * runs. Never throws.
   */
  async #followSaves(workspace: Workspace, since: number, found: ReturnType<typeof foundNow>): Promise<void> {
    const { root, saved } = workspace;
    const save = (...files: Parameters<NonNullable<VersionStore["saveBeside"]>>) =>
      this.#read(root, async (store) => void (await store.saveBeside?.(...files))).catch(without(undefined));
    const following = this.#read(root, async (store) => {
      const { newest } = workspace;
      if (!store.saveBeside || !newest || !saved.isNeeded()) return [];
      const { id = newest.id, texts } = found;
      const { stored } = await filesIn(workspace, store, id);
      const { folders } = await listOnce(workspace, store, newest.id);
      await saved.follow(root, { id, stored, folders, texts }, save);
      // One that the user has put back to that version meanwhile differs only from what the command has found.
      const touched = distinct([...(await store.touchedSince(id)), ...texts.keys()]);
      const present = await examineFiles(root, touched);
      return present.flatMap(({ relative, changedAt }) =>
        changedAt >= since - CLOCK_STEP_MS ? relative : [],
      );
    });
    const changed = await following.catch(without([]));
    if (changed.length > 0) await saved.read(root, changed);
  }

  /** What a turn's changes are held against; null for one that has run no command. */
  baselineOf(folder: string, turnId: string): WorkspaceVersionBaseline | null {
    return this.#workspace(folder).turns.get(turnId)?.found ?? null;
  }

  /**
   * What the user or another conversation has written since a turn began is not the turn's: its changes are held against
   * that from now on. `othersOf` picks these files. As a command begins, `mayBeOthers` names what is copied all the same:
   * the command may destroy it. Never throws.
   */
  async takeOthersWork(
    folder: string,
    turn: TurnOfCommand,
    othersOf: OthersOf,
    mayBeOthers?: CommandWatch["mayBeOthers"],
  ): Promise<void> {
    const workspace = this.#workspace(folder);
    const hasRun = workspace.turns.has(turn.turnId);
    const baseline = baselineFor(workspace, turn);
    const taking = this.#read(workspace.root, async (store, root) => {
      const revision = baseline?.found.revisionId;
      if (!baseline || !revision) return;
      const { found, written } = baseline;
      const touched = await store.touchedSince(revision);
      await workspace.names.look(root);
      const present = await examineTouched(workspace, touched, found.capturedAt);
      const texts: FoundTexts = { files: await readTexts(present), at: Date.now(), revision };
      baseline.texts = [...baseline.texts, texts].slice(-MOST_LISTINGS);
      if (!store.saveBeside) return;
      const fitting = present.filter(({ size, isClosed }) => size <= MAX_FILE_BYTES && !isClosed);
      // Before the others' work is told apart, which changes what is known of the files.
      if (mayBeOthers) texts.saved = await copySaved(workspace, store, baseline, fitting, mayBeOthers);
      // Of what goes later, nobody knows whether the turn's commands have taken it away.
      const gone = hasRun ? [] : await findGone(root, touched);
      const files = [...fitting.map((file) => ({ ...file, isGone: false })), ...gone];
      const theirs = othersOf(files.filter(({ relative, changedAt }) => written.get(relative) !== changedAt));
      if (theirs.length === 0) return;
      // With the new place of a moved file alone, the old one would be left to the turn, as deleted by it.
      const newPlaces = new Set<string>();
      if (hasRun) {
        const { stored } = await filesIn(workspace, store, revision);
        const then = { id: revision, stored, savedAt: found.capturedAt };
        const staged = await this.#renamedInGit(root, touched, stored, (repository) =>
          repository.renamedInIndex(),
        );
        const { names } = workspace;
        const { moved, renamed } = await pairNames(store, root, touched, then, { staged, names });
        for (const place of [...moved.values(), ...renamed.keys()]) newPlaces.add(place);
      }
      const others = theirs.filter(({ relative }) => !newPlaces.has(relative));
      if (others.length === 0) return;
      const paths = others.map(({ relative }) => relative);
      texts.revision = await store.saveBeside(revision, paths, turn.turnId);
      found.revisionId = texts.revision;
      for (const { relative, changedAt } of others) written.set(relative, changedAt);
      const users = others.flatMap(({ relative, mayBeOfTurn }) => (mayBeOfTurn ? [] : relative));
      await noteHeld(store, root, "users", users);
    });
    await taking.catch(without(undefined));
  }

  /**
   * Before a turn changes anything: saves what no version holds yet, so that whatever happens can be taken back. Turns
   * that start together share one look at the folder. What another one has left there by then is no work of the user's.
   */
  captureBaseline(
    folder: string,
    isLeftByTurn: NonNullable<EndedTurn["isLeftByTurn"]> = () => false,
  ): Promise<WorkspaceVersionBaseline> {
    const asked = this.#workspace(folder);
    asked.waitingBaseline ??= this.#mutate(folder, "automatic", async (workspace) => {
      workspace.waitingBaseline = null;
      await this.#repositoryOf(workspace.root)
        .then((repository) => repository?.keep())
        .catch((error) => log.warn("the repository was not copied: %s", errorMessage(error)));
      await forgetHeldFiles(workspace.root, workspace.commandTimes.areRunning()).catch((error) =>
        log.warn("what commands have removed is still held: %s", errorMessage(error)),
      );
      const { store, latest, unsaved } = await this.#keep(workspace, "before");
      const left = unsaved.filter((file) => isLeftByTurn(path.join(workspace.root, file)));
      await noteMade(store, workspace.root, latest.id, left).catch(without(undefined));
      const stashes = await this.#listStashes(workspace.root).catch(without(NO_STASHES));
      workspace.stashes = [...stashes.values()].flat();
      const paths = unsaved.slice(0, BASELINE_PATHS);
      const capturedAt = Date.now();
      workspace.copiesDue ??= capturedAt;
      const found = { mode: store.mode, clean: true, paths, revisionId: latest.id, capturedAt };
      workspace.baselines = [...workspace.baselines, found].slice(-MOST_LISTINGS);
      forgetGone(workspace);
      return found;
    });
    return asked.waitingBaseline;
  }

  /** For a turn from before a crash whose work began then: what its changes are held against. Null without a version. */
  async baselineAt(folder: string, time: number, turnId: string): Promise<WorkspaceVersionBaseline | null> {
    return this.#read(folder, async (store) => {
      const version = (await store.history(HISTORY_LIMIT)).find(({ timestamp }) => timestamp <= time);
      if (!version) return null;
      const revisionId = (await store.savedBeside?.(turnId)) ?? version.id;
      return { mode: store.mode, clean: true, paths: [], revisionId, capturedAt: time };
    });
  }

  /** Those of the files in which nobody but tasks had written until this turn. None where that is not known. Never throws. */
  async findOnlyMade(folder: string, turnId: string, files: readonly string[]): Promise<ReadonlySet<string>> {
    const workspace = this.#workspace(folder);
    const revision = workspace.turns.get(turnId)?.found.revisionId;
    if (!revision || files.length === 0) return new Set();
    const finding = this.#read(folder, async (store) => {
      const { inHistory } = await filesIn(workspace, store, revision);
      // A renamed file has the past of the file that it was.
      const formerOf = (file: string) => workspace.names.formerOf(file);
      const past = await store.pastContents(new Set([...files, ...files.map(formerOf)]), inHistory);
      const isMade = (file: string) => past.get(file)?.every((one) => one.isMade);
      return new Set(files.filter((file) => isMade(file) && isMade(formerOf(file)) !== false));
    });
    return finding.catch(without(new Set<string>()));
  }

  /**
   * Before a background job, and when others have gone on with what it is to write: keeps these files as they stand, to be
   * found by `baselineAt`. Answers whether that has worked. Never throws.
   */
  async keepBeside(folder: string, name: string, files: readonly string[]): Promise<boolean> {
    const workspace = this.#workspace(folder);
    const keeping = this.#read(folder, async (store, root) => {
      const revision = (await store.savedBeside?.(name)) ?? workspace.newest?.id;
      if (!revision || !store.saveBeside) return false;
      const touched = (await store.touchedSince(revision)).filter((one) =>
        files.includes(path.join(root, one)),
      );
      const unfit = (await examineFiles(root, touched)).flatMap(({ relative, size, isClosed }) =>
        size > MAX_FILE_BYTES || isClosed ? relative : [],
      );
      const paths = touched.filter((one) => !unfit.includes(one));
      await store.saveBeside(revision, paths, name);
      return unfit.length === 0;
    });
    return keeping.catch(without(false));
  }

  /**
   * After a tool has written to a file that no call of its turn had left so: the user may have saved that since the turn began,
   * when no version had it yet. Never throws.
   */
  async keepReplaced(folder: string, file: string, content: Buffer): Promise<void> {
    const workspace = this.#workspace(folder);
    const keeping = this.#read(folder, async (store) => {
      const { newest } = workspace;
      const isFitting = isSafeRelativePath(file) && content.length <= MAX_FILE_BYTES;
      if (!newest || !store.saveBeside || !isFitting) return;
      const known = (await filesIn(workspace, store, newest.id)).stored.get(file);
      if (known?.digest === (await blobIdOf(content))) return;
      // Of a new one, only that tells whether versions may have it.
      if (!known && !(await store.touchedSince(newest.id)).includes(file)) return;
      await saveContents(store, newest.id, new Map([[file, content]]), BEFORE_COMMANDS);
    });
    await keeping.catch(without(undefined));
  }

  /** Which of these contents the last commit of the user's repository has at their place. None where that is not known. */
  committed<Held extends HeldContent>(folder: string, contents: readonly Held[]): Promise<Held[]> {
    return this.#askRepositories(folder, contents, (repository, own) => repository.committed(own));
  }

  /** Which of these files git has as they are, and as they were. None where that is not known. */
  settled<Changed extends ChangedContent>(folder: string, changed: readonly Changed[]): Promise<Changed[]> {
    return this.#askRepositories(folder, changed, (repository, own) => repository.settled(own));
  }

  /** Which of these files stand without some work that a stash from then on holds. None where that is not known. */
  putAside<Present extends PresentContent>(
    folder: string,
    files: readonly Present[],
    since: number,
  ): Promise<Present[]> {
    return this.#askRepositories(folder, files, (repository, own) => repository.putAside(own, since));
  }

  /** Which of these files hold what git had as the last turn began. None where that is not known. */
  heldByGit<Present extends PresentContent>(folder: string, files: readonly Present[]): Promise<Present[]> {
    return this.#askRepositories(folder, files, (repository, own) => repository.heldFiles(own));
  }

  /** What the last commit had of a file by then and has of it now, where that differs. Null while git waits for somebody. */
  async committedSince(folder: string, file: string, since: number) {
    const found: Awaited<ReturnType<RepositoryCopies["committedSince"]>>[] = [];
    await this.#askRepositories(folder, [{ file }], async (repository, own) => {
      for (const one of own) found.push(await repository.committedSince(one.file, since));
      return [];
    });
    return found[0] ?? null;
  }

  /** Whether something may have come into the file from a stash that is gone: neither a commit nor an earlier state has that. */
  async hasTakenOut(folder: string, file: string): Promise<boolean> {
    const { stashes } = this.#workspace(folder);
    const held = await this.#askRepositories(folder, [{ file }], async (repository, own) => {
      const isHeld = await mapFew(own, (one) => repository.hasTakenOut(one.file, stashes));
      return own.filter((_, index) => isHeld[index]);
    });
    return held.length > 0;
  }

  #asking(folder: string): AskRepositories {
    return (files, ask) => this.#askRepositories(folder, files, ask);
  }

  async #askRepositories<Given extends { readonly file: string }>(
    folder: string,
    files: readonly Given[],
    ask: (repository: RepositoryCopies, own: readonly Asked<Given>[]) => Promise<readonly Asked<Given>[]>,
  ): Promise<Given[]> {
    const root = path.resolve(folder);
    const repositoryOf = repositoriesIn(root);
    const groups = new Map<UserRepository, Asked<Given>[]>();
    for (const given of files) {
      const repository = repositoryOf(path.join(root, given.file));
      if (!repository) continue;
      const file = path.relative(repository.folder, path.join(root, given.file)).split(path.sep).join("/");
      const own = groups.get(repository) ?? [];
      own.push({ ...given, file, given });
      groups.set(repository, own);
    }
    const git = groups.size > 0 ? await this.#finder.present() : null;
    if (!git) return [];
    const found = await mapFew([...groups], ([{ folder: place, store }, own]) =>
      ask(new RepositoryCopies(git, place, store, this.#moves), own).catch(without([])),
    );
    return found.flat().map(({ given }) => given);
  }

  /**
   * Takes back what commands have staged of a turn's work that goes back. Answers the files of which something stays staged
   * that may be the turn's work. With `trial` nothing changes.
   */
  async takeStagedBack(
    folder: string,
    turnId: string,
    files: readonly FileGoingBack[],
    trial?: StagedInTrial,
  ): Promise<ReadonlySet<string>> {
    const all = new Set(files.map(({ file }) => file));
    return this.#workspace(folder).staged.takeBack(turnId, files, trial).catch(without(all));
  }

  /** By the names of these files, what git has begun where they lie and not finished. Never throws. */
  findOpenInGit(folder: string, files: readonly string[]): Promise<ReadonlyMap<string, string>> {
    const finding = this.#workspace(folder).staged.findOpen(files);
    return finding.catch(without(new Map<string, string>()));
  }

  /** Takes back what else was staged with files that go back, and answers what stays so. Never throws. */
  takeRestStagedBack(
    folder: string,
    ...[files, ...rest]: Parameters<StagedFiles["takeRestBack"]>
  ): Promise<readonly string[]> {
    const { staged, names } = this.#workspace(folder);
    return staged.takeRestBack(names.withPassed(files), ...rest).catch(without([]));
  }

  /**
   * Before the user takes changes back: what they throw away stays in a version, or in a copy. The newest version does where
   * it has these files as they are now, or a hundred rejected files would leave a hundred versions.
   */
  keepBeforeReject(folder: string, files?: readonly string[]): Promise<KeptBeforeReject> {
    return this.#mutate(folder, "automatic", async (workspace) => {
      const root = realPathOf(workspace.root);
      const nameOf = (file: string) => path.relative(root, file).split(path.sep).join("/");
      const needed = files?.map((file) => nameOf(realPathOf(file)));
      const { store, latest } = await this.#keep(workspace, "reject", { needed });
      const { stored } = await listOnce(workspace, store, latest.id);
      if (!needed?.every((file) => stored.has(file))) {
        workspace.copiesDue ??= Date.now();
        await copyIgnored(workspace, store);
      }
      return { revision: latest.id, isKept: (file) => stored.has(nameOf(file)) };
    });
  }

  /** What `keepBeforeReject` would answer of these files, without making a version. */
  wouldKeep(folder: string, files: readonly string[]): Promise<KeptBeforeReject["isKept"]> {
    return this.#read(folder, async (store, root) => {
      const nameOf = (file: string) => path.relative(realPathOf(root), file).split(path.sep).join("/");
      const standing = await store.standing();
      if (!standing) return () => true;
      const { stored } = await filesIn(this.#workspace(folder), store, standing.latest.id);
      const changed = new Set(standing.unprotectedFiles.map((file) => file.path));
      const present = await examineFiles(root, files.map(nameOf));
      const kept = new Set(
        present.flatMap(({ relative, size, isClosed }) =>
          (stored.has(relative) || changed.has(relative)) && size <= MAX_FILE_BYTES && !isClosed
            ? relative
            : [],
        ),
      );
      return (file) => kept.has(nameOf(file));
    });
  }

  /**
   * Which files may have changed since a version, and where those that are gone have been moved. What was put aside in a
   * stash since then has changed too. None where no file that is there has changed since `time`: most commands only read.
   */
  touchedSince(
    folder: string,
    revision: string,
    { time = 0, capturedAt = Date.now() }: { readonly time?: number; readonly capturedAt?: number } = {},
  ): Promise<readonly TouchedFile[]> {
    const workspace = this.#workspace(folder);
    const { ignored } = workspace;
    // What has changed since a command ended is none of its.
    const since = time ? workspace.commandEndedAt : Number.POSITIVE_INFINITY;
    return this.#readSince(folder, since, async (store, root) => {
      const aside = await this.#findMissing(root, (repository) => repository.missingSince(capturedAt));
      const all = distinct([...(await store.touchedSince(revision)), ...aside.keys()]).filter(
        (file) => !isOnlyWhileOpen(file),
      );
      const present = await examineTouched(workspace, all, capturedAt);
      if (time && !present.some(({ changedAt }) => changedAt >= time - CLOCK_STEP_MS)) return [];
      const { stored, leftOut, inHistory } = await filesIn(workspace, store, revision);
      const touched = await withoutSecondNames(root, all, stored);
      const added = touched.filter((one) => !stored.has(one) && !leftOut.includes(one));
      const byGit = await this.#renamedInGit(root, touched, stored, (repository) =>
        repository.renamedSince(capturedAt),
      );
      const then = { id: revision, stored, savedAt: capturedAt };
      // What is put aside has only gone or come for now, whatever it looks like.
      const here = touched.filter((one) => !aside.has(one));
      const staged = await this.#renamedInGit(root, here, stored, (repository) =>
        repository.renamedInIndex(),
      );
      const { names: followed } = workspace;
      const known = { byGit, staged, names: followed };
      const { moved, renamed } = await pairNames(store, root, here, then, known);
      const past =
        touched.length > 0
          ? await store.pastContents(new Set(touched), inHistory).catch(without(NOTHING))
          : NOTHING;
      const asking = { stored, ask: this.#asking(root) };
      const users = await findUsersContents(store, root, past, asking).catch(
        without(new Map<string, UsersContent>()),
      );
      const passedOver = touched.length > 0 ? await readPassedOver(store) : new Map<string, PassedOver[]>();
      const readSaved = (file: string, all: readonly PassedOver[]) => async () => {
        const ids = distinct(all.flatMap(({ saved, from }) => [saved, from])).filter(Boolean);
        const texts = new Map([["", Buffer.alloc(0)], ...(await this.#readVersioned(store, root, ids))]);
        // What they had made it of may be in a commit alone.
        await this.#askRepositories(root, [{ file }], async (repository) => {
          const committed = await repository.read(ids.filter((id) => !texts.has(id)));
          for (const [id, content] of committed) texts.set(id, content);
          return [];
        });
        return all.flatMap((one) => {
          const [saved, from] = [texts.get(one.saved), texts.get(one.from)];
          return saved && from ? { saved, from } : [];
        });
      };
      const brought = await this.#broughtSince(store, root, touched, {
        capturedAt,
        aside,
        stored,
        heldAs: byGit,
      });
      const large = await ignored.movedSince(capturedAt, leftOut, [...added, ...leftOut]).catch(without([]));
      const isLarge = new Set(large.map(({ from }) => from));
      const asBefore = await ignored.unchangedSince(capturedAt, leftOut).catch(without(new Set<string>()));
      // The version does not have them either, and so misses none.
      const gone = time ? [] : await findGone(root, leftOut);
      const files = distinct([...touched, ...gone.map(({ relative }) => relative)]).flatMap((one) => {
        const isKept = stored.has(one);
        const wasThere = isKept || leftOut.includes(one);
        if (isLarge.has(one) || asBefore.has(one)) return [];
        const readWhole = aside.get(one);
        const known = wasThere && !isKept ? undefined : users.get(one);
        const facts = { isKept, wasThere, movedTo: moved.get(one), isBack: false, ...known };
        const over = passedOver.get(one);
        const saved = over ? { readPassedOver: readSaved(one, over) } : {};
        const heldAs = byGit.get(one) ?? renamed.get(one);
        const isRenamedBetween = workspace.gone.get(heldAs ?? "")?.isBetween === true;
        const names = { heldAs, isRenamedByGit: byGit.has(one), isRenamedBetween };
        return { path: one, ...facts, ...names, readWhole, ...brought.get(one), ...saved };
      });
      const movedLarge = large.map(({ from, to, revision: copy }) => {
        return { path: from, isKept: false, wasThere: true, movedTo: to, isBack: false, copy };
      });
      return withFoldersMoved([...movedLarge, ...files], stored);
    });
  }

  /** By their ids. None where versions are no git's. Never throws. */
  async #readVersioned(store: VersionStore, root: string, ids: readonly string[]) {
    const texts = (await this.#versionsOf(store, root))?.read(distinct(ids)) ?? new Map();
    return Promise.resolve(texts).catch(without(new Map<string, Buffer>()));
  }

  async #versionsOf(store: VersionStore, root: string): Promise<RepositoryCopies | null> {
    const git = store.mode === "git" && (await this.#finder.present());
    return git ? new RepositoryCopies(git, root, store.folder) : null;
  }

  /** How a turn has found the folder, and what reads versions. */
  async #foundAt(store: VersionStore, root: string, revision: string) {
    return {
      store,
      files: await filesIn(this.#workspace(root), store, revision),
      read: (ids: readonly string[]) => this.#readVersioned(store, root, ids),
      idsAt: async (names: readonly string[]) =>
        (await this.#versionsOf(store, root))?.idsAt(names).catch(without([])) ?? [],
    };
  }

  /** The user has accepted what the file holds: from now on that is theirs, whoever brings it back. Never fails. */
  async noteAccepted(folder: string, file: string): Promise<void> {
    await this.#read(folder, (store, root) => noteHeld(store, root, "accepted", [file])).catch(
      without(undefined),
    );
  }

  /** The next name of a file that had this one only on its way from that in a version to its present one. */
  nextNameOf(folder: string, file: string): string | undefined {
    return this.#workspace(folder).names.nextOf(file);
  }

  /** The files that a command which was stopped may have written in part since then. Never throws. */
  findCutShort(folder: string, since: number): Promise<readonly CutShort[]> {
    const finding = this.#read(folder, () => this.#workspace(folder).ignored.findCutShort(since));
    return finding.catch(without([]));
  }

  /**
   * At the end of a turn that began then: what has become of the work that its stashes hold, and those before it that had to wait
   * for the end of a merge or the like, once that is over. Never throws.
   */
  async findStashed(folder: string, since: number): Promise<Stashed> {
    const finding = this.#read(folder, async (store) => {
      const workspace = this.#workspace(folder);
      const waitsSince = await stashWaitsSince(store);
      const earlier = Math.min(since, waitsSince);
      const all = await this.#findStashed(workspace, earlier);
      const isWaiting = all.until !== undefined;
      if (isWaiting ? earlier !== waitsSince : waitsSince < Number.POSITIVE_INFINITY)
        writePast(store, "waiting", isWaiting ? [`${earlier}`] : []);
      return all.until && earlier < since ? this.#findStashed(workspace, since) : all;
    });
    return finding.catch(without(NONE_STASHED));
  }

  /** Also in repositories `outside` of the workspace. */
  async #findStashed(
    { root, staged }: Workspace,
    since: number,
    outside: readonly UserRepository[] = [],
  ): Promise<Stashed> {
    const aside: string[] = [];
    const inConflict: string[] = [];
    const commands: string[] = [];
    let until: OpenBeforeStash | undefined;
    const look = async (repository: RepositoryCopies, project: string) => {
      const stashed = await repository.stashedSince(since, () => staged.findConflicts(project));
      for (const { file, conflict } of stashed) {
        if (!isSafeRelativePath(file)) continue;
        const place = path.posix.join(project, file);
        if (!conflict) aside.push(place);
        else if (conflict.isOpen) inConflict.push(place);
      }
      const missing = stashed.flatMap(({ file, conflict }) => (conflict ? [] : file));
      commands.push(...(await repository.bringingBack(missing, since, project)));
      if (until || missing.length === 0) return;
      const open = await repository.openBeforeStash(since);
      if (open) until = { ...open, wayBack: gitIn(project, open.wayBack) };
    };
    await this.#askEach(root, look);
    const git = outside.length > 0 ? await this.#finder.present() : null;
    if (git)
      for (const { folder, store } of outside) {
        const project = path.relative(realPathOf(root), realPathOf(folder)).split(path.sep).join("/");
        await look(new RepositoryCopies(git, folder, store, this.#moves), project);
      }
    return { aside, inConflict, until, bringBack: commands.join(" && ") };
  }

  /** The files that lack what git has put aside since then, by itself too, each with that. Never throws. */
  findAside(folder: string, since: number): Promise<ReadonlyMap<string, TouchedFile["readWhole"]>> {
    const finding = this.#read(folder, (_, root) =>
      this.#findMissing(root, (repository) => repository.missingSince(since)),
    );
    return finding.catch(without(new Map<string, TouchedFile["readWhole"]>()));
  }

  /** What git has begun or gone on with in the folder since then, and not finished. Never throws. */
  async findUnfinished(folder: string, since: number): Promise<readonly UnfinishedWork[]> {
    const found: UnfinishedWork[] = [];
    const finding = this.#read(folder, (_, root) =>
      this.#askEach(root, async (repository, project) => {
        const trees = (await repository.workingTrees()).map((one) => ({
          ...one,
          place: path.relative(root, one.place).split(path.sep).join("/"),
        }));
        for (const tree of [{ place: project, repository }, ...trees]) {
          const work = await tree.repository.unfinishedSince(since);
          if (!work) continue;
          const aside = work.aside.map((file) => path.posix.join(tree.place, file));
          const wayBack = gitIn(tree.place, work.wayBack);
          found.push({ ...work, aside, wayBack, project: tree.place });
        }
      }),
    );
    await finding.catch(without(undefined));
    return found;
  }

  /** Asks the repository of the workspace, and those of its projects. */
  async #askEach(
    root: string,
    ask: (repository: RepositoryCopies, project: string) => Promise<void>,
  ): Promise<void> {
    const { listings, staged } = this.#workspace(root);
    // Whoever asks after a crash has no version in hand yet.
    const projects = listings.at(-1)?.projects ?? (await staged.findProjects());
    const repositories = ["", ...projects].map((project) => ({
      file: path.posix.join(project, REPOSITORY),
      project,
    }));
    await this.#askRepositories(root, repositories, async (repository, [own]) => {
      await ask(repository, own?.given.project ?? "");
      return [];
    });
  }

  /** The files of all repositories that lack what one of them has put aside, each with that. */
  async #findMissing(
    root: string,
    missingIn: (repository: RepositoryCopies) => ReturnType<RepositoryCopies["missingSince"]>,
  ): Promise<ReadonlyMap<string, TouchedFile["readWhole"]>> {
    const aside = new Map<string, TouchedFile["readWhole"]>();
    await this.#askEach(root, async (repository, project) => {
      for (const { file, read } of await missingIn(repository)) {
        const place = path.posix.join(project, file);
        if (isSafeRelativePath(place)) aside.set(place, read);
      }
    });
    return aside;
  }

  /** The files of a version that have other names in git since, by the new ones. */
  async #renamedInGit(
    root: string,
    files: readonly string[],
    stored: StoredFiles["stored"],
    renamesOf: (repository: RepositoryCopies) => Promise<ReadonlyMap<string, string>>,
  ): Promise<ReadonlyMap<string, string>> {
    const present = new Set((await examineFiles(root, files)).map(({ relative }) => relative));
    const renamed = new Map<string, string>();
    if (files.every((file) => present.has(file)) || files.every((file) => stored.has(file))) return renamed;
    const asked = files.map((file) => ({ file }));
    await this.#askRepositories(root, asked, async (repository, own) => {
      const places = new Map(own.map(({ file, given }) => [file, given.file]));
      for (const pair of await renamesOf(repository)) {
        const [from = "", to = ""] = pair.map((file) => places.get(file));
        if (stored.has(from) && !present.has(from) && present.has(to) && !stored.has(to))
          renamed.set(to, from);
      }
      return [];
    });
    return renamed;
  }

  async #broughtSince(
    store: VersionStore,
    root: string,
    files: readonly string[],
    {
      capturedAt,
      aside,
      stored,
      heldAs,
    }: {
      readonly capturedAt: number;
      readonly heldAs: ReadonlyMap<string, string>;
      readonly aside: Pick<Set<string>, "has">;
      readonly stored: StoredFiles["stored"];
    },
  ) {
    const brought = new Map<string, Brought>();
    const present = new Map((await examineFiles(root, files)).map((file) => [file.relative, file]));
    const texts = await readTexts([...present.values()]);
    let reading: ReturnType<RepositoryCopies["read"]> | undefined;
    const wasFound = async (file: string, id: string) => {
      const found = (one: string) => stored.get(heldAs.get(one) ?? one)?.digest;
      const digest = found(file) ?? "";
      if (digest === id || !digest) return digest === id;
      // Git may have it with other line ends. The contents of all files together start one program.
      const digests = () => [...texts.keys()].flatMap((one) => found(one) ?? []);
      reading ??= this.#readVersioned(store, root, digests());
      return (await idsOf((await reading).get(digest))).includes(id);
    };
    const isThere = async (file: string, id: string) => {
      const [one, text] = [present.get(file), texts.get(file)];
      return text
        ? (await idsOf(text)).includes(id)
        : ((one && (await store.digestOfFile(one))) ?? "") === id;
    };
    const { stashes } = this.#workspace(root);
    const asked = files.map((file) => ({
      file,
      read: () => (aside.has(file) ? undefined : texts.get(file)),
      standing: texts.get(file),
      hasGone: async (from: string, to: string) =>
        !aside.has(file) && (await isThere(file, to)) && (await wasFound(file, from)),
    }));
    await this.#askRepositories(root, asked, async (repository, own) => {
      const names = new Map(own.map(({ file, given }) => [given.file, file]));
      const named = own.map((one) => ({ ...one, heldAs: names.get(heldAs.get(one.given.file) ?? "") }));
      for (const { one, ...facts } of await repository.brought(named, capturedAt, stashes))
        brought.set(one.given.file, facts);
      return [];
    });
    return brought;
  }

  /** Those of the files that changes are taken back from, and that would lose what the assistant has not made. */
  async findAtStake<Losing extends LosingFile>(
    folder: string,
    files: readonly Losing[],
    before: BeforeLosing,
  ): Promise<ReadonlySet<Losing>> {
    if (files.length === 0) return new Set();
    const finding = this.#read(folder, async (store, root) => {
      const workspace = this.#workspace(folder);
      // What others have written since may stand in a later one together with the assistant's work.
      const revision = before.revision && (await filesIn(workspace, store, before.revision)).inHistory;
      const stored = revision ? (await filesIn(workspace, store, revision)).stored : new Map();
      return findAtStake({ store, root, stored, ask: this.#asking(root) }, files, { ...before, revision });
    });
    return finding.catch(without(new Set<Losing>()));
  }

  /** Which of these files hold what stood in some place of the folder then. */
  async findCopies(
    folder: string,
    then: { readonly revision: string; readonly capturedAt: number },
    files: readonly string[],
  ): Promise<ReadonlySet<string>> {
    if (files.length === 0) return new Set();
    const workspace = this.#workspace(folder);
    const { ignored } = workspace;
    const finding = this.#read(folder, async (store, root) => {
      const stored = [...(await filesIn(workspace, store, then.revision)).stored.values()];
      const sizes = new Set(stored.map(({ size }) => size));
      const digests = new Set(stored.map(({ digest }) => digest));
      const found = await mapFew(await examineFiles(root, files), async (file) => {
        const digest = sizes.has(file.size) ? await store.digestOfFile(file) : null;
        return digest && digests.has(digest) ? file.relative : [];
      });
      return new Set([...found.flat(), ...(await ignored.findCopies(then.capturedAt, files))]);
    });
    return finding.catch(without(new Set<string>()));
  }

  /** Where those of the files stand that have left the workspace, as far as that can be found. */
  async findOutside(
    folder: string,
    revision: string,
    files: readonly string[],
    outside: PlacesOutside,
  ): Promise<ReadonlyMap<string, string>> {
    if (files.length === 0) return new Map();
    const finding = this.#read(folder, async (store, root) => {
      const { stored } = await filesIn(this.#workspace(folder), store, revision);
      const gone = files.flatMap((file) => {
        const held = stored.get(file);
        return held?.size ? [[file, held] as const] : [];
      });
      return findOutside(store, root, new Map(gone), outside);
    });
    return finding.catch(without(new Map<string, string>()));
  }

  /**
   * Which files that versions leave out have gone or been emptied since the turn began that found this version. Each has
   * the name by which `readFiles` knows its copy.
   */
  ignoredLostSince(folder: string, revision: string, since: number) {
    const { ignored } = this.#workspace(folder);
    return this.#read(folder, (store) =>
      ignored.lostSince(since, () => unversionedFiles(store, revision)).catch(without([])),
    );
  }

  /** Which of them are still there and hold something else, be it in a folder that has moved. */
  ignoredChangedSince(folder: string, since: number, placeNow?: (file: string) => string) {
    const { ignored } = this.#workspace(folder);
    return this.#read(folder, () => ignored.changedSince(since, placeNow).catch(without([])));
  }

  /** These files as a version holds them, by their path. With `placeIn`, one that has another place there. */
  async readFiles(
    folder: string,
    revision: string,
    paths: readonly string[],
  ): Promise<Map<string, KeptFile>> {
    if (paths.length === 0) return new Map();
    const workspace = this.#workspace(folder);
    return this.#read(folder, async (store) => {
      const copies = await workspace.ignored.read(revision, paths);
      if (copies) return copies;
      const { version, place } = readPlace(revision);
      if (place) {
        const held = (
          await readStored(store, version, [place], (await filesIn(workspace, store, version)).stored)
        ).get(place);
        const writtenAt = (await datesIn(workspace, store, version)).get(place);
        return new Map(held ? paths.map((one) => [one, { ...held, writtenAt }]) : []);
      }
      return readStored(store, revision, paths, (await filesIn(workspace, store, revision)).stored);
    });
  }

  /** For the model, which is about to read what a file of the folder held before. */
  copyEarlier(folder: string, file: string): ReturnType<typeof copyEarlier> {
    const { ignored, saved } = this.#workspace(folder);
    return this.#read(folder, (store, root) => copyEarlier({ store, ignored, saved, root }, file));
  }

  /** When the files of a version were last written, as far as that is known. Never throws. */
  async writtenTimes(folder: string, revision: string): Promise<ReadonlyMap<string, number>> {
    const workspace = this.#workspace(folder);
    const { version } = readPlace(revision);
    return this.#read(folder, (store) => datesIn(workspace, store, version));
  }

  status(folder: string): Promise<IpcResult<VersionStatus>> {
    return this.#read(folder, async (store, root) => {
      const { truncated: _, unprotectedFiles, ...standing } = await standingOf(store, root, MAX_FILES);
      return {
        ok: true,
        mode: store.mode,
        active: true,
        hasVersion: standing.latest !== null,
        ...standing,
        protectedFileCount: standing.latest ? await store.countFiles(standing.latest) : 0,
        unprotectedFiles: unprotectedFiles.slice(0, LISTED_PATHS),
        unprotectedCount: unprotectedFiles.length,
        leftOut: standing.leftOut.slice(0, LISTED_PATHS),
        unfinishedRestore: await hasUnfinishedRestore(root),
      };
    });
  }

  history(folder: string, limit = LISTED_VERSIONS): Promise<IpcResult<VersionHistory>> {
    const count = clamp(limit || LISTED_VERSIONS, 1, HISTORY_LIMIT);
    return this.#read(folder, async (store) => ({
      ok: true,
      mode: store.mode,
      versions: await listedVersions(store, count),
    }));
  }

  save(folder: string): Promise<IpcResult<SavedVersion>> {
    return this.#mutate(folder, "asked", async (workspace) => {
      const { root, stores } = workspace;
      const store = await stores.choose("save");
      const version = await store.save("manual");
      workspace.rest = null;
      workspace.newest = version;
      await forgetUnfinishedRestore(root);
      return { ok: true, mode: store.mode, version };
    });
  }

  /** Saves what a finished turn has changed. What a turn that broke off has left is saved before the next one. */
  async autoSaveTurn({
    workspacePath,
    terminal,
    request,
    changed,
    isLeftByTurn = () => false,
  }: EndedTurn): Promise<AutomaticSave> {
    const skip = (skipped: (AutomaticSave & { saved: false })["skipped"]) =>
      ({ ok: true, saved: false, skipped }) as const;
    const asked = this.#workspace(workspacePath);
    const namesOf = (files: readonly string[]) =>
      files
        .map((file) => path.relative(asked.root, path.resolve(asked.root, file)).split(path.sep).join("/"))
        .filter(isSafeRelativePath);
    if (terminal !== "turn.completed") {
      const noting = this.#read(workspacePath, (store, root) =>
        noteHeld(store, root, "tasks", namesOf(changed ?? [])),
      );
      await noting.catch(without(undefined));
      return skip("turn_not_completed");
    }
    if (asked.waitingSave) return asked.waitingSave.then(() => skip("no_safe_changes"));
    asked.waitingSave = this.#mutate<AutomaticSave>(workspacePath, "automatic", async (workspace) => {
      workspace.waitingSave = null;
      const { store, latest, unsaved, isNew } = await this.#keep(workspace, "task", { request });
      const places = new Set(changed?.map((file) => path.resolve(workspace.root, file)));
      const isLeft = (file: string) => isLeftByTurn(path.join(workspace.root, file));
      const others = unsaved.filter((file) => !places.has(path.join(workspace.root, file)) && !isLeft(file));
      // Another conversation's turn has begun or ended meanwhile, and its version has them already.
      const fresh = new Set(unsaved);
      const kept = distinct(namesOf(changed ?? [])).filter((file) => !fresh.has(file) && isLeft(file));
      await noteMade(store, workspace.root, latest.id, kept).catch(without(undefined));
      // What a command at work is writing is told at its end.
      if (isNew && changed && !workspace.commandTimes.areRunning())
        await noteHeld(store, workspace.root, "users", others).catch(without(undefined));
      return isNew ? { ok: true, saved: true, mode: store.mode, version: latest } : skip("no_safe_changes");
    });
    return asked.waitingSave;
  }

  previewRestore(folder: string, revision: string): Promise<IpcResult<VersionPreview>> {
    return this.#read(folder, async (store, root) => {
      const version = await findVersion(store, revision);
      if (!version) return VERSION_NOT_FOUND;
      const { id } = version;
      const { entries: different, leftOut, truncated } = await store.compare(id);
      const changes = goingBack(different, version.files);
      await refuseLinks(root, changes);
      const repository = version.files ? null : await this.#repositoryOf(root);
      const lost = await repository?.lostSince(version.timestamp);
      const entries = lost == null ? changes : [{ path: REPOSITORY, kind: "added" } as const, ...changes];
      const counts = { added: 0, modified: 0, deleted: 0 };
      for (const { kind } of entries) counts[kind] += 1;
      const files = entries.slice(0, LISTED_PATHS);
      const removed = entries.filter(({ kind }) => kind === "deleted").map((entry) => entry.path);
      const stays = version.files ? [] : await findNotHeld(store, root, version, leftOut);
      const listed = { total: entries.length, truncated, files, removed, stays };
      return { ok: true, mode: store.mode, revision: id, counts, ...listed };
    });
  }

  /** What bringing a version back would do to the lines of one file. */
  async compareFile(folder: string, revision: string, file: string): Promise<IpcResult<FileComparison>> {
    const contents = await this.#read(folder, async (store, root) => {
      const version = await findVersion(store, revision);
      if (!version) return null;
      const { id } = version;
      const { entries, stored } = await store.compare(id);
      const entry = entries.find((one) => one.path === file);
      if (!entry) return [];
      await refuseLinks(root, [entry]);
      const present = path.join(root, file);
      if (((await examine(present))?.size ?? 0) > MAX_FILE_BYTES) return [];
      const now = entry.kind === "added" ? null : await contentOf(present);
      const then = stored.has(file) ? await readStored(store, id, [file]) : null;
      return [now, then?.get(file)?.content ?? null] as const;
    });
    if (!contents) return VERSION_NOT_FOUND;
    // A workbook takes seconds, and commands wait for the versions.
    const [now, then] = contents;
    const compared = now || then ? await compareFiles(now ?? null, then ?? null) : NOTHING_COMPARED;
    return { ok: true, ...compared };
  }

  /**
   * Keeps what is there as a version first. A restore that fails puts back what it had changed. With `asked`, only these
   * files become what they were. What `isOthers` stays as it is. `begin` runs first, and answers the files with all their names.
   */
  restore(
    folder: string,
    revision: string,
    asked: readonly string[] = [],
    isOthers: (file: string) => boolean = () => false,
    begin: () => Promise<BegunRestore> = async () => ({ files: asked, undo: () => undefined }),
  ): Promise<IpcResult<RestoredVersion>> {
    return this.#mutate<IpcResult<RestoredVersion>>(folder, "asked", async (workspace) => {
      const { files, undo } = await begin();
      try {
        const answer = await this.#restore(workspace, revision, files, isOthers);
        if (!answer.ok) undo();
        return answer;
      } catch (error) {
        undo();
        throw error;
      }
    });
  }

  async #restore(
    workspace: Workspace,
    revision: string,
    asked: readonly string[],
    isOthers: (file: string) => boolean,
  ): Promise<IpcResult<RestoredVersion>> {
    const { root, stores } = workspace;
    const store = await stores.choose("read");
    const version = await findVersion(store, revision);
    if (!version) return VERSION_NOT_FOUND;
    const { id } = version;
    const restorePoint = (await store.save("restore", { restoring: id })).id;
    const files = asked.length > 0 ? asked : (version.files ?? []);
    const isPart = files.length > 0;
    const repository = isPart && !files.includes(REPOSITORY) ? null : await this.#repositoryOf(root);
    const restoring = { id, restorePoint, files, isOthers };
    return restoreFiles(root, store, restoring, async ({ entries, stored, ...others }) => {
      const { leftOut, inUse, changedSince, keptBeside } = others;
      const stays = isPart ? [] : await findNotHeld(store, root, version, leftOut);
      const lost = await repository?.lostSince(version.timestamp);
      if (stays.length > 0 && entries.length === 0 && lost == null)
        throw new VersionFailure("NOT_IN_VERSION", { files: firstNames(stays) });
      const back = entries.flatMap((entry) => (entry.kind === "deleted" ? [] : entry.path));
      await closeAsThen(root, back, async (one) => (await readStored(store, id, [one])).get(one)?.content);
      workspace.newest = await store.save("restored", { restoring: id });
      workspace.restoredAt = Date.now();
      workspace.saved.forget();
      const made = workspace.newest.id;
      if (lost != null) await repository?.bringBack(lost);
      const removed = entries.filter(({ kind }) => kind === "deleted").length;
      const left = inUse.filter((one) => stored.has(one)).length;
      const isWhole = !isPart && changedSince.length === 0 && stays.length === 0;
      const isBack = (one: string) => ![...inUse, ...changedSince].includes(one);
      const fileCount = isWhole ? stored.size - left + removed : entries.length;
      const restored = {
        ok: true,
        mode: store.mode,
        restorePoint,
        files: isWhole ? [] : isPart ? files.filter(isBack) : entries.map((entry) => entry.path),
        ...{ fileCount, inUse, changedSince, keptBeside, stays },
        savedAt: version.timestamp,
      } as const;
      if (store.mode === "local") return { ...restored, restoredRevision: made };
      return { ...restored, restoredRevision: id, version: made === restorePoint ? null : made };
    });
  }

  /** Null without git. */
  async #repositoryOf(root: string): Promise<RepositoryCopies | null> {
    const git = await this.#finder.present();
    return git && new RepositoryCopies(git, root);
  }

  /** The newest version, made anew unless it holds the workspace as it is, or the files that are `needed`. */
  async #keep(workspace: Workspace, reason: SaveReason, options: Keeping = {}) {
    workspace.newest = null;
    const kept = await this.#saveUnsaved(workspace, reason, options);
    workspace.newest = kept.latest;
    return kept;
  }

  async #saveUnsaved(workspace: Workspace, reason: SaveReason, { request = "", needed }: Keeping) {
    const { root, stores, rest } = workspace;
    if (rest && Date.now() < rest.until) throw rest.failure;
    const present = await stores.choose("read");
    const { latest, unprotectedFiles, truncated } = await standingOf(present, root, BASELINE_PATHS);
    const unsaved = unprotectedFiles.map((file) => file.path);
    const isMissing = needed ? unsaved.some((file) => needed.includes(file)) : unsaved.length > 0;
    if (latest && !isMissing && !truncated) return { store: present, latest, unsaved, isNew: false };
    const store = await stores.choose("save");
    const saved = await store.save(reason, { request }).catch((failure: unknown) => {
      if (errorCode(failure) === "VERSION_SNAPSHOT_LIMIT_REACHED")
        workspace.rest = { until: Date.now() + REST_MS, failure };
      throw failure;
    });
    return { store, latest: saved, unsaved, isNew: true };
  }

  #workspace(folder: string): Workspace {
    const root = path.resolve(folder);
    const known = this.#workspaces.get(root);
    if (known) return known;
    const commandTimes = new CommandTimes();
    const workspace: Workspace = {
      root,
      stores: new StoreChoice(root, this.#finder),
      ignored: new IgnoredFiles(root),
      staged: new StagedFiles(this.#finder, root),
      copiesDue: null,
      commandTimes,
      saved: new SavedMeanwhile(() => commandTimes.areRunning()),
      baselines: [],
      turns: new Map(),
      tail: Promise.resolve(),
      mutations: new Set(),
      waitingBaseline: null,
      waitingSave: null,
      rest: null,
      restoredAt: 0,
      newest: undefined,
      listings: [],
      stashes: [],
      pushes: new Set(),
      sent: new Map(),
      commandEndedAt: Number.POSITIVE_INFINITY,
      gone: new Map(),
      goneKnownAt: 0,
      names: new FollowedNames(),
      read: [],
      dates: null,
    };
    this.#workspaces.set(root, workspace);
    return workspace;
  }

  #read<Result>(
    folder: string,
    read: (store: VersionStore, root: string) => Promise<Result>,
  ): Promise<Result> {
    return this.#readSince(folder, Number.POSITIVE_INFINITY, read);
  }

  /** For `since` see `StoreChoice`. */
  #readSince<Result>(
    folder: string,
    since: number,
    read: (store: VersionStore, root: string) => Promise<Result>,
  ): Promise<Result> {
    const workspace = this.#workspace(folder);
    return inTurn(workspace, async () => read(await workspace.stores.choose("read", since), workspace.root));
  }

  async #mutate<Result>(
    folder: string,
    kind: "asked" | "automatic",
    change: (workspace: Workspace) => Promise<Result>,
  ): Promise<Result> {
    const workspace = this.#workspace(folder);
    if (kind === "asked" && workspace.mutations.size > 0) throw new VersionFailure("WORKSPACE_VERSION_BUSY");
    const mutation: Mutation = { kind, ended: workspace.tail };
    workspace.mutations.add(mutation);
    const result = inTurn(workspace, () =>
      change(workspace).finally(() => workspace.mutations.delete(mutation)),
    );
    mutation.ended = workspace.tail;
    return result;
  }
}

/** How the turn's command has found the files that had changed since the turn began. */
const foundBy = (baseline: Pick<Baseline, "texts"> | undefined, since: number) =>
  baseline?.texts.findLast(({ at }) => at <= since);

const foundNow = (baseline: Baseline | undefined) => ({
  id: baseline?.found.revisionId ?? undefined,
  texts: baseline?.texts.at(-1)?.files ?? new Map<string, Buffer>(),
});

const versionOf = ({ version }: RewrittenFile): RewrittenFile["version"] => version;

const stashRecord = (id: string): PastContent => ({ file: "", before: id, version: "" });

function baselineFor(workspace: Workspace, { turnId, turnStartedAt }: TurnOfCommand): Baseline | undefined {
  const { baselines, turns } = workspace;
  const distanceOf = ({ capturedAt }: WorkspaceVersionBaseline) => Math.abs(capturedAt - turnStartedAt);
  const [nearest] = baselines.toSorted((one, other) => distanceOf(one) - distanceOf(other));
  const saved = { revision: null, times: new Map() };
  const baseline =
    turns.get(turnId) ?? (nearest && { found: { ...nearest }, written: new Map(), texts: [], saved });
  if (!baseline) return undefined;
  // The one that has rested longest goes first.
  turns.delete(turnId);
  turns.set(turnId, baseline);
  for (const id of [...turns.keys()].slice(0, -MOST_TURNS)) turns.delete(id);
  return baseline;
}

/** Copies what others may have saved since the turn began, each state once. */
async function copySaved(
  workspace: Workspace,
  store: VersionStore,
  { found, saved }: Baseline,
  files: readonly ProtectedFile[],
  mayBeOthers: NonNullable<CommandWatch["mayBeOthers"]>,
): Promise<FoundTexts["saved"]> {
  const id = saved.revision ?? found.revisionId;
  if (!id || files.length === 0) return undefined;
  const isCopied = ({ relative, changedAt }: ProtectedFile) => saved.times.get(relative) === changedAt;
  const { stored } = await filesIn(workspace, store, found.revisionId ?? id);
  const unknown = files.filter((file) => !isCopied(file));
  const fresh = mayBeOthers(unknown.map((file) => ({ ...file, isNew: !stored.has(file.relative) })));
  if (fresh.length > 0) {
    const paths = fresh.map(({ relative }) => relative);
    saved.revision = (await store.saveBeside?.(id, paths, BEFORE_COMMANDS)) ?? null;
    for (const { relative, changedAt } of fresh) saved.times.set(relative, changedAt);
  }
  const names = new Set(files.filter(isCopied).map(({ relative }) => relative));
  return saved.revision && names.size > 0 ? { id: saved.revision, files: names } : undefined;
}

/**
 * Those of the files that are there, of all that have changed since a version that was saved then. Notes of the others whether a
 * command can have taken them away since the last look.
 */
async function examineTouched(
  workspace: Workspace,
  files: readonly string[],
  savedAt: number,
): Promise<ProtectedFile[]> {
  const { root, gone, goneKnownAt, commandEndedAt, commandTimes } = workspace;
  const isBetween = goneKnownAt > commandEndedAt && !commandTimes.areRunning();
  workspace.goneKnownAt = performance.now();
  const foundAt = Date.now();
  // What had gone before is not in the version, or had come back by then.
  const known = new Set([...gone].flatMap(([file, one]) => (one.foundAt >= savedAt ? file : [])));
  const examined = await examineFiles(root, distinct([...files, ...known]));
  const present = new Map(examined.map((file) => [file.relative, file]));
  for (const file of present.keys()) gone.delete(file);
  for (const file of files)
    if (!present.has(file) && !known.has(file)) gone.set(file, { foundAt, isBetween });
  return files.flatMap((file) => present.get(file) ?? []);
}

/** Forgets the files that had gone before each turn that may still ask for them. */
function forgetGone({ gone, baselines, turns }: Workspace): void {
  const begun = [...baselines, ...[...turns.values()].map(({ found }) => found)];
  const since = Math.min(...begun.map(({ capturedAt }) => capturedAt));
  for (const [file, { foundAt }] of gone) if (foundAt < since) gone.delete(file);
}

/** Those of the paths where nothing stands any more. */
async function findGone(root: string, paths: readonly string[]): Promise<FileSinceTurn[]> {
  const gone = { size: 0, mode: 0, changedAt: 0, writtenAt: 0, isClosed: false, isGone: true };
  const files = await mapFew(paths, async (relative) => {
    const absolute = path.join(root, relative);
    return (await examine(absolute)) ? [] : { ...gone, relative, absolute };
  });
  return files.flat();
}

function inTurn<Result>(workspace: Workspace, operation: () => Promise<Result>): Promise<Result> {
  const result = workspace.tail.then(operation);
  workspace.tail = Promise.allSettled([result]);
  return result;
}

async function copyIgnored(workspace: Workspace, store: VersionStore): Promise<void> {
  const { copiesDue, ignored, newest } = workspace;
  if (copiesDue === null) return;
  try {
    const leftOut = newest ? (await listOnce(workspace, store, newest.id)).leftOut : [];
    await ignored.keep(await store.ignored(), leftOut, copiesDue);
  } catch (error) {
    log.warn("what versions leave out was not copied: %s", errorMessage(error));
  }
  // A command that begins meanwhile waits too.
  workspace.copiesDue = null;
}

/** The version that holds the files as something found them that began then: other turns may have saved some since. */
async function versionAsOf(store: VersionStore, newest: WorkspaceVersion | null | undefined, time: number) {
  if (!newest || newest.timestamp <= time) return newest;
  // These times are whole seconds, by which the newest one may seem older.
  return (await store.history(HISTORY_LIMIT)).find(
    ({ id, timestamp }) => id !== newest.id && timestamp <= time,
  );
}

async function listOnce(workspace: Workspace, store: VersionStore, id: string): Promise<VersionListing> {
  const listing =
    workspace.listings.find((one) => one.id === id) ?? (await listVersion(store, workspace.root, id));
  const others = workspace.listings.filter((one) => one !== listing);
  workspace.listings = [...others, listing].slice(-MOST_LISTINGS);
  return listing;
}

/** What is known of versions counts all the same. */
const without =
  <Nothing>(nothing: Nothing) =>
  (error: unknown): Nothing => {
    log.warn("what has changed was not fully compared: %s", errorMessage(error));
    return nothing;
  };

/** Where a file that has gone may stand: under a name that is ignored too, or that no version knows. */
const unversionedFiles = async (store: VersionStore, id: string) =>
  (await Promise.all([store.ignored(), store.touchedSince(id)])).flat();

/** Never throws. */
async function datesIn(
  workspace: Workspace,
  store: VersionStore,
  id: string,
): Promise<ReadonlyMap<string, number>> {
  if (workspace.dates?.id !== id)
    workspace.dates = { id, times: await store.writtenTimes(id).catch(without(new Map<string, number>())) };
  return workspace.dates.times;
}

/** Of the versions that were read last, this is known. */
async function filesIn(workspace: Workspace, store: VersionStore, id: string): Promise<StoredFiles> {
  const listing = workspace.listings.find((one) => one.id === id);
  if (listing) return listing;
  const known = workspace.read.find((one) => one.id === id) ?? { id, files: await store.filesOf(id) };
  workspace.read = [known, ...workspace.read.filter((one) => one.id !== id)].slice(0, 2);
  return known.files;
}

/** Without a version every file is unprotected: the first `most` are named, and none is opened. */
async function standingOf(store: VersionStore, root: string, most: number) {
  const standing = await store.standing();
  if (standing) return standing;
  const unprotectedFiles = (await listProtectedPaths(root, most)).map((one) => ({
    path: one,
    kind: "untracked",
  }));
  return { latest: null, unprotectedFiles, leftOut: [], truncated: false };
}

/**
 * What was too large for a version, or not readable, and has gone or been written to since: to bring the version back changes
 * nothing of that. `leftOut` is what would be so now.
 */
async function findNotHeld(
  store: VersionStore,
  root: string,
  { id, timestamp }: WorkspaceVersion,
  leftOut: readonly string[],
): Promise<string[]> {
  const { leftOut: lacking } = await store.filesOf(id);
  const present = await examineFiles(
    root,
    lacking.filter((file) => leftOut.includes(file)),
  );
  // These times are whole seconds.
  const asThen = present.filter(({ writtenAt }) => writtenAt < timestamp + MOMENT_MS);
  const same = new Set(asThen.map(({ relative }) => relative));
  return lacking.filter((file) => !same.has(file));
}

/** What no version of the history has is listed beside them, or the user would look there in vain. */
async function listLost(
  workspace: Workspace,
  store: VersionStore,
  lost: readonly PastContent[],
): Promise<void> {
  // "Versions" brings no list of private files back.
  const own = lost.filter(({ file }) => path.posix.basename(file) !== PASSED_OVER_LIST);
  const beside = await mapFew(distinct(own.map(({ version }) => version)), async (id) =>
    (await filesIn(workspace, store, id)).inHistory === id ? [] : id,
  );
  await notePast(
    store,
    "lost",
    own.filter(({ version }) => beside.includes(version)),
  );
}

/** So many of the history, and as far back what has been lost. Newest first. */
async function listedVersions(store: VersionStore, limit: number): Promise<WorkspaceVersion[]> {
  const [versions, lost] = [await store.history(limit), (await store.withLost?.()) ?? []];
  const since = versions.length < limit ? 0 : (versions.at(-1)?.timestamp ?? 0);
  const all = [...versions, ...lost.filter(({ timestamp }) => timestamp >= since)];
  return all.toSorted((one, other) => other.timestamp - one.timestamp);
}

/** Only what is listed can be brought back. A commit may be named by the beginning of its id. */
async function findVersion(store: VersionStore, revision: string): Promise<WorkspaceVersion | undefined> {
  const fits = (id: string) => (store.mode === "git" ? id.startsWith(revision) : id === revision);
  return (await listedVersions(store, HISTORY_LIMIT)).find(({ id }) => fits(id));
}
