import type {
  Attachment,
  FileChange,
  OutcomeUnknownTurn,
  QueuedMessage,
  TaskLifecycle,
  TaskRunSummary,
  TurnPhase,
  TurnSoFar,
} from "../records/index.ts";
import type { RecentEvents, RuntimeEventBatch } from "../runtime-events/index.ts";
import type { LooseRecord } from "../values/index.ts";
import type { SentFile } from "./files.ts";
import { call, callPacked, inOrder, push, value } from "./member.ts";
import type { ModelSelection } from "./models.ts";
import type { IpcResult, Refusal } from "./result.ts";

/** What a message may carry beside its words and files. */
export interface SendOptions {
  /** Set while the composer holds a sentence that starts an authoring task. */
  characterAuthoringKind?: "character" | "persona" | "worldBook";
  /** Works once: turns the message into a revision of an earlier authoring result. */
  characterWorldsAdjustmentHandle?: string;
  /** Null leaves the choice to what is stored for the conversation. */
  modelSelection?: ModelSelection | null;
}

/** The message as it was written down; null when it stood in the conversation already. */
export type CommittedMessage = { text: string; files: readonly Attachment[] | null } | null;

interface Addressed {
  sessionId: string;
  projectId?: string | null;
  /** The message asked for a scheduled task and was answered with a draft of one. */
  scheduledDraft?: true;
}

export interface StartedTurn extends Addressed {
  queued?: false;
  steered?: undefined;
  turnId: string | null;
  userCommitted?: CommittedMessage;
  /** The main process had the message already, and it was not sent again. */
  duplicate?: true;
}

export interface QueuedTurn extends Addressed {
  queued: true;
  steered?: undefined;
  queueLength: number;
  itemId: string;
  /** It should have joined the running turn, which did not take it. */
  steerFellBack?: true;
  /** It goes next, in place of all that waited. */
  priority?: true;
}

/** The running turn took the message. */
export interface SteeredTurn extends Addressed {
  queued?: undefined;
  steered: true;
  turnId: string;
}

export interface SendRefusal extends Refusal {
  retry?: boolean;
  queueLength?: number;
  /** Nobody can tell whether a waiting message was sent. */
  queueOutcomeUnknown?: boolean;
}

export type SendAnswer = ({ ok: true } & (StartedTurn | QueuedTurn | SteeredTurn)) | SendRefusal;

type SendArguments = [
  text: string,
  files: readonly SentFile[] | undefined,
  sessionId: string,
  displayFiles?: readonly Attachment[] | null,
  options?: SendOptions | null,
];

export type MessageRequest = SendOptions & {
  text: string;
  files: readonly SentFile[] | undefined;
  sessionId: string;
  displayFiles?: readonly Attachment[] | null;
};

type RetryRequest = Omit<SendOptions, "modelSelection"> & { sessionId: string };
export type RetryAnswer = { ok: true } | SendRefusal;

const packMessage = (...[text, files, sessionId, displayFiles, options]: SendArguments): [MessageRequest] => [
  {
    text,
    files,
    sessionId,
    displayFiles,
    characterAuthoringKind: options?.characterAuthoringKind,
    characterWorldsAdjustmentHandle: options?.characterWorldsAdjustmentHandle,
    modelSelection: options?.modelSelection,
  },
];

/** How a conversation stands now, for a page that missed the events that led there. */
export interface RuntimeSnapshot {
  ok: true;
  sessionId: string;
  phase: TurnPhase;
  turnId: string | null;
  canSend: boolean;
  canInterrupt: boolean;
  queueLength: number;
  queue: QueuedMessage[];
  outcomeUnknownTurns: OutcomeUnknownTurn[];
  runtime: RecentEvents;
  liveTurn: TurnSoFar | null;
  taskRun: TaskRunSummary | null;
  taskLifecycles: TaskLifecycle[];
}

type Answer = string | readonly string[];
/** By position, or by a question's header or text. */
export type QuestionAnswers = readonly Answer[] | Readonly<Record<string, Answer>>;

/** The answer to a request that a running turn made of the user. */
type ReplyAnswer = IpcResult<
  { sessionId: string; requestId: string },
  "SESSION_ID_REQUIRED" | "INVALID_PAYLOAD" | "NO_RUNNER" | "NOT_PENDING"
>;

export type FileDiff = FileChange & {
  sessionId: string;
  /** The turn has taken its change back, and nothing is left of it. */
  isUndone?: true;
  /** There is nothing to judge: it and others of the conversation have undone each other, or git has it. */
  isBack?: true;
};

export const turnMembers = {
  sendMessage: callPacked<SendArguments, SendAnswer>("assistant:input").as(packMessage),
  /** Stops the running answer and sends this next, in place of all that waited. */
  interruptAndSend: callPacked<SendArguments, SendAnswer>("assistant:interrupt-and-send").as(packMessage),
  /** Adds the message to the running turn where that is possible. */
  steerMessage: callPacked<SendArguments, SendAnswer>("assistant:steer").as(packMessage),
  retryLastMessage: callPacked<[sessionId: string], RetryAnswer>("assistant:retry").as(
    (sessionId): [RetryRequest] => [{ sessionId }],
  ),
  getFeatureFlags: value<{ steer: boolean }>("assistant:feature-flags"),

  respondPermission: callPacked<
    [
      sessionId: string,
      requestId: string,
      allow: boolean,
      options?: { remember?: boolean; message?: string; words?: string },
    ],
    ReplyAnswer
  >("assistant:permission-response").as((sessionId, requestId, allow, options) => [
    {
      sessionId,
      requestId,
      allow,
      remember: Boolean(options?.remember),
      message: options?.message,
      words: options?.words,
    },
  ]),
  /** `response` answers the questions that `answers` leaves open. */
  respondUserQuestion: callPacked<
    [sessionId: string, requestId: string, answers: QuestionAnswers, response?: string],
    ReplyAnswer
  >("assistant:question-response").as((sessionId, requestId, answers, response) => [
    { sessionId, requestId, answers, response },
  ]),
  respondHook: callPacked<
    [
      sessionId: string,
      requestId: string,
      allow: boolean,
      options?: { message?: string; updatedInput?: LooseRecord },
    ],
    ReplyAnswer
  >("assistant:hook-response").as((sessionId, requestId, allow, options) => [
    { sessionId, requestId, allow, message: options?.message, updatedInput: options?.updatedInput },
  ]),

  getRuntimeSnapshot: callPacked<[sessionId: string], RuntimeSnapshot | Refusal<"SESSION_ID_REQUIRED">>(
    "assistant:runtime-snapshot",
  ).as((sessionId) => [{ sessionId }]),
  getEngineDiagnostics: callPacked<
    [sessionId: string],
    IpcResult<{ sessionId: string; projectId: string | null; diagnostics: LooseRecord | null }, "NO_SESSION">
  >("assistant:engine-diagnostics").as((sessionId) => [{ sessionId }]),
  /** Stops the running turn and takes back all that waits. */
  interrupt: callPacked<[sessionId: string], { ok: true } | SendRefusal>("assistant:interrupt").as(
    (sessionId) => [{ sessionId }],
  ),
  /** Of a turn that has ended: the turn that repeats or continues it. Answers once that is decided. */
  getTurnSuccessor: call<[sessionId: string, turnId: string], { ok: true; successorId: string | null }>(
    "assistant:turn-successor",
    inOrder,
  ),
  cancelQueuedMessage: callPacked<
    [sessionId: string, itemId: string],
    { ok: true; sessionId: string; queueLength: number } | SendRefusal
  >("assistant:cancel-queued-message").as((sessionId, itemId) => [{ sessionId, itemId }]),

  /** `isOpen` is false where some of what was closed for what the turn has written there stays closed. */
  openClosedFiles: call<[sessionId: string, turnId: string], { ok: true; isOpen: boolean }>(
    "assistant:open-closed-files",
    inOrder,
  ),

  onRuntimeEvents: push<RuntimeEventBatch>("assistant:runtime-events"),
  onFileDiff: push<FileDiff>("assistant:file-diff"),
};
