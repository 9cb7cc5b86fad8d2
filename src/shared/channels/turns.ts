import type { LooseRecord, RuntimeEvent, RuntimeEventBatch } from "../runtime-events/index.ts";
import type { SentFile } from "./files.ts";
import { call, push, value } from "./member.ts";
import type { ModelSelection } from "./models.ts";
import type { IpcResult, Refusal } from "./result.ts";

export type TurnPhase =
  "idle" | "starting" | "running" | "streaming" | "tool_running" | "awaiting_user" | "finalizing";

/** An attachment as the message shows it, which may be less than what was sent. */
export type DisplayFile = Partial<SentFile> & { thumbnail?: string | null };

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
export type CommittedMessage = { text: string; files: readonly unknown[] | null } | null;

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
  displayFiles?: readonly DisplayFile[] | null,
  options?: SendOptions | null,
];

const packMessage = (...[text, files, sessionId, displayFiles, options]: SendArguments) => [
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

export interface QueuedMessage {
  id: string;
  text: string;
  files: readonly unknown[];
  origin: string;
  visibility: string;
  composerVisible: boolean;
}

/** A turn of which nobody can tell whether the engine ran it. It is never sent again by itself. */
export interface OutcomeUnknownTurn {
  turnId: string;
  status: string;
  userText: string;
  reason: string;
  assistant: string;
  [field: string]: unknown;
}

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
  /** The latest events, as far as they are still held. */
  runtime: { sessionId: string; seq: number; batchSeq: number; recent: RuntimeEvent[] };
  /** The running turn so far. */
  liveTurn?: { turnId: string; phase: TurnPhase; [field: string]: unknown } | null;
  taskRun: LooseRecord | null;
  taskLifecycles: LooseRecord[];
}

type Answer = string | readonly string[];
/** By position, or by a question's header or text. */
export type QuestionAnswers = readonly Answer[] | Readonly<Record<string, Answer>>;

/** The answer to a request that a running turn made of the user. */
type ReplyAnswer = IpcResult<
  { sessionId: string; requestId: string },
  "SESSION_ID_REQUIRED" | "INVALID_PAYLOAD" | "NO_RUNNER" | "NOT_PENDING"
>;

/** One file that a turn changed. */
export interface FileDiff {
  sessionId: string;
  turnId: string;
  toolId: string;
  filePath: string;
  fileName: string;
  status: "added" | "modified";
  diff: { type: "add" | "del" | "ctx"; content: string }[];
  originalContent: string | null;
  stats: { adds: number; dels: number };
}

export const turnMembers = {
  sendMessage: call<SendArguments, SendAnswer>("assistant:input", packMessage),
  /** Stops the running answer and sends this next, in place of all that waited. */
  interruptAndSend: call<SendArguments, SendAnswer>("assistant:interrupt-and-send", packMessage),
  /** Adds the message to the running turn where that is possible. */
  steerMessage: call<SendArguments, SendAnswer>("assistant:steer", packMessage),
  retryLastMessage: call<[sessionId: string], SendAnswer>("assistant:retry", (sessionId) => [{ sessionId }]),
  getFeatureFlags: value<{ steer: boolean }>("assistant:feature-flags"),

  respondPermission: call<
    [
      sessionId: string,
      requestId: string,
      allow: boolean,
      options?: { remember?: boolean; message?: string },
    ],
    ReplyAnswer
  >("assistant:permission-response", (sessionId, requestId, allow, options) => [
    { sessionId, requestId, allow, remember: Boolean(options?.remember), message: options?.message },
  ]),
  /** `response` answers the questions that `answers` leaves open. */
  respondUserQuestion: call<
    [sessionId: string, requestId: string, answers: QuestionAnswers, response?: string],
    ReplyAnswer
  >("assistant:question-response", (sessionId, requestId, answers, response) => [
    { sessionId, requestId, answers, response },
  ]),
  respondHook: call<
    [
      sessionId: string,
      requestId: string,
      allow: boolean,
      options?: { message?: string; updatedInput?: LooseRecord },
    ],
    ReplyAnswer
  >("assistant:hook-response", (sessionId, requestId, allow, options) => [
    { sessionId, requestId, allow, message: options?.message, updatedInput: options?.updatedInput },
  ]),

  getRuntimeSnapshot: call<[sessionId: string], RuntimeSnapshot | Refusal<"SESSION_ID_REQUIRED">>(
    "assistant:runtime-snapshot",
    (sessionId) => [{ sessionId }],
  ),
  getEngineDiagnostics: call<
    [sessionId: string],
    IpcResult<{ sessionId: string; projectId: string | null; diagnostics: LooseRecord | null }, "NO_SESSION">
  >("assistant:engine-diagnostics", (sessionId) => [{ sessionId }]),
  /** Stops the running turn and takes back all that waits. */
  interrupt: call<[sessionId: string], { ok: true } | SendRefusal>("assistant:interrupt", (sessionId) => [
    { sessionId },
  ]),
  cancelQueuedMessage: call<
    [sessionId: string, itemId: string],
    { ok: true; sessionId: string; queueLength: number } | SendRefusal
  >("assistant:cancel-queued-message", (sessionId, itemId) => [{ sessionId, itemId }]),

  onRuntimeEvents: push<RuntimeEventBatch>("assistant:runtime-events"),
  onFileDiff: push<FileDiff>("assistant:file-diff"),
};
