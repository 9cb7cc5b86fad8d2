import type { Attachment, TaskContract } from "../../../shared/records/index.ts";
import { extractUserOriginalRequest } from "../../engine-text/index.ts";
import type { Ruling } from "../../evidence/index.ts";
import type { PlaceWatch } from "../../files/index.ts";
import type { UnsentWork } from "../../workspace/index.ts";
import { createOpencodeRuntimeState, type OpencodeRuntimeState } from "../events/index.ts";
import { AddedMessages } from "./added-messages.ts";
import { JoinedQuestions } from "./joined-questions.ts";
import type { TurnWork } from "./turn-before.ts";
import { TurnTimers } from "./turn-timers.ts";
import type {
  ActiveTool,
  PendingPermission,
  PendingQuestion,
  PromptPayload,
  RunnerDonePayload,
  RunnerPayload,
} from "./types.ts";

/** A failure of the model gateway that may pass: it is shown only when recovery doesn't help. */
export interface PendingTransientFailure {
  readonly message: string;
  readonly cause: unknown;
  /** The first failure of the series; the recovery window counts from here. */
  readonly startedAt: number;
}

/** What the engine has tried by itself since the model last answered. */
export interface ModelTrouble {
  /** When it asks the model again, or last did; 0 when it has not had to. */
  retryAt: number;
  /** How often the request was too large. */
  overflows: number;
  /** The latest of those, until the engine has shortened the context. */
  unmendedOverflow?: Error;
}

export const noModelTrouble = (): ModelTrouble => ({ retryAt: 0, overflows: 0 });

/**
 * Everything that belongs to one turn. A new turn is a new record, never a cleaned one: whoever waited for
 * something keeps the turn that it started with, and stops once that turn is no longer `open`.
 */
export class Turn {
  readonly payload: RunnerPayload;
  readonly text: string;
  /** Of the text, the user's own words. */
  readonly userRequest: string;
  readonly files: readonly Attachment[];
  readonly activeTaskContract: TaskContract | null;
  /** Nobody is there to agree to anything, until the user adds a message. */
  nonInteractiveTurn: boolean;
  readonly isUnattended: boolean;
  readonly timers = new TurnTimers();

  /** False from the moment at which the turn's end is decided. */
  open = true;
  /** The engine's messages from here on belong to the turn; a replay moves it. */
  turnStartedAt = Date.now();

  /** The prompt as last sent. */
  pendingPromptPayload: PromptPayload | null = null;
  /** Completes when the first post of the prompt has returned or failed. */
  dispatched: Promise<void> = Promise.resolve();
  /** Posts that have not returned yet. A stop waits for them, since each can still start a run. */
  readonly promptPosts = new Set<Promise<unknown>>();
  /** How many prompts went out: the turn's own, its resends, steering and what the completion gates ask for. */
  promptsPosted = 0;
  /** The engine session that holds the turn's runtime identity. */
  identityGrantedTo: string | null = null;
  turnAcceptedEmitted = false;

  /** The turn's messages in the engine, in so far as events named them. */
  messageIds = new Set<string>();
  /** Messages of earlier turns and attempts, of which the engine still tells now and then. */
  earlierMessageIds: Set<string>;

  /** The engine made progress. */
  sawActivity = false;
  /** An event of this turn or the engine's status showed that the prompt has reached the engine. */
  sawEngineEvent = false;
  /** A tool ran that must not run twice. */
  sawUnsafeToolActivity = false;
  readonly toolReplaySafe = new Map<string, boolean>();
  readonly activeTools = new Map<string, ActiveTool>();
  readonly endedCalls = new Map<
    string,
    Pick<ActiveTool, "name" | "input"> & { readonly hasFailed?: boolean }
  >();
  /** When the latest of them ended. */
  workedUntil = 0;
  /** The first engine message of the turn, to which a rewind goes back. */
  turnEngineMessageId: string | null = null;
  collectedOutput = "";
  /** What the model has said since a tool last ran before it. */
  lastWords = "";
  /** A tool has run since then. */
  owesWords = false;
  /** It is asked for them once in a turn. */
  askedForWords = false;

  latestTodos: readonly unknown[] = [];
  latestTodosSignature = "";
  todoCompletionGateAttempts = 0;
  /** The check for a missing deliverable fires once in a turn. */
  gatedThisTurn = false;

  /** Replaced whenever the model gets on to its next step. */
  modelTrouble = noModelTrouble();
  /** The model's steps since the engine last shortened the context; null before the first time. */
  stepsSinceCompaction: number | null = null;
  /** The conversation's history was asked for; the prompt keeps it from then on. */
  historyAsked = false;

  dispatchRetryCount = 0;
  transientReplayCount = 0;
  pendingDispatchFailure: unknown = null;
  pendingTransientFailure: PendingTransientFailure | null = null;
  pendingCompletePayload: RunnerDonePayload | null = null;
  /** The engine is done, and its own record of the answer is being read. */
  isReadingEnd = false;
  /** The user stops it, or quits: it may complete with what there is, but the engine gets no further prompt. */
  mustEnd = false;

  /** Whether a version holds the workspace as it was before the turn. Undefined until a call needs to know. */
  isKept: boolean | undefined;
  /** The files that were too large for that version, by their full paths. */
  largeFiles: readonly string[] = [];
  /** Those of them that outlive whatever is done to them but writing into them. */
  heldLargeFiles: ReadonlySet<string> = new Set();
  /** These files, or the folders that hold them. */
  protectedPlaces: readonly string[] = [];
  /** Each lets go of the files that are held while a command runs. The engine tells of no end where one is stopped. */
  readonly heldFiles = new Set<() => Promise<string>>();
  /** No command has cost these: the model has deleted or moved them by a patch. */
  readonly removedByPatches = new Set<string>();
  /** The user lets commands change files that no version holds. */
  mayLoseFiles = false;
  /** The model was told that nothing brings them back. */
  knowsOfRisk = false;

  readonly added = new AddedMessages();
  /** The calls whose cards the user has answered in words, with how their files stood then, and what they would have pushed. */
  readonly answeredInWords = new Map<
    string,
    { readonly stamps: ReadonlyMap<string, string>; readonly commits: string }
  >();
  /** The mails of which the model knows that a file of theirs can hardly be meant as it is. */
  readonly toldDoubtful = new Set<string>();
  /** The private places of which the model knows that taking them off their list opens them to all conversations. */
  readonly toldOpening = new Set<string>();
  /** The commits of which the model knows that a server would lose them with a push. */
  readonly toldLost = new Set<string>();
  /** By the calls that push and have a card: what these send of others' work, and what may hold passwords or keys. */
  readonly workPushed = new Map<
    string,
    Pick<UnsentWork, "commits" | "unclear" | "secret" | "doubtful" | "unfinished" | "conflicts"> & {
      readonly own: readonly string[];
    }
  >();
  /** Of these, the files with which the user has let a push go. */
  readonly agreedToSend = new Set<string>();
  readonly pendingPermissions = new Map<string, PendingPermission>();
  /** Whether their files are meant for the recipients, by the mails' requests. Null for a look that has ended. */
  readonly misplacedLooks = new Map<string, Promise<void> | null>();
  /** What is asked about several mails at one moment. */
  readonly aboutMails = new JoinedQuestions<Ruling>();
  /** The files that its mails bring, and those that these were made from. */
  readonly behindSentFiles = new Set<string>();
  /** The mails that go out once this look has ended. One that is then shown again has another record, and is asked about anew. */
  readonly allowedMails = new WeakSet<PendingPermission>();
  /** Tells when somebody changes what a mail was written from, whose card is open. */
  sourceWatch: PlaceWatch | null = null;
  /** Read for the first such mail. */
  before: Promise<TurnWork> | null = null;
  /** The files that the conversation had read when the first such mail was written. */
  readSoFar: Promise<readonly string[] | null> | null = null;
  readonly pendingQuestions = new Map<string, PendingQuestion>();
  eventState: OpencodeRuntimeState = createOpencodeRuntimeState();

  constructor(payload: RunnerPayload, previous: Turn | null) {
    this.earlierMessageIds = joinIds(previous?.earlierMessageIds, previous?.messageIds);
    this.payload = payload;
    this.text = payload.text ?? "";
    this.userRequest = extractUserOriginalRequest(this.text) || this.text;
    this.files = payload.files ?? [];
    this.activeTaskContract = payload.taskContract ?? null;
    this.nonInteractiveTurn = payload.nonInteractive === true;
    this.isUnattended = payload.isUnattended === true;
  }

  /** True when the engine has shown any sign that it works on this turn's prompt. */
  get isProven(): boolean {
    return this.sawActivity || this.sawEngineEvent;
  }

  get awaitsUser(): boolean {
    return this.pendingPermissions.size > 0 || this.pendingQuestions.size > 0;
  }

  /** Forgets a failed attempt before its prompt is sent again. */
  beginAgain(): void {
    this.earlierMessageIds = joinIds(this.earlierMessageIds, this.messageIds);
    this.messageIds = new Set();
    this.promptsPosted = 0;
    this.modelTrouble = noModelTrouble();
    this.stepsSinceCompaction = null;
    this.eventState = createOpencodeRuntimeState();
    this.collectedOutput = "";
    this.lastWords = "";
    this.owesWords = false;
    this.turnStartedAt = Date.now();
    this.sawActivity = false;
    this.sawEngineEvent = false;
    this.sawUnsafeToolActivity = false;
    this.toolReplaySafe.clear();
  }
}

/** Late reports concern the latest messages, so older ones may go. */
const REMEMBERED_MESSAGES = 500;

function joinIds(...sets: (ReadonlySet<string> | undefined)[]): Set<string> {
  return new Set(sets.flatMap((ids) => [...(ids ?? [])]).slice(-REMEMBERED_MESSAGES));
}
