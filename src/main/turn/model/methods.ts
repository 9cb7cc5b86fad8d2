import type { RuntimeSnapshot } from "../../../shared/channels/index.ts";
import type {
  Attachment,
  EngineNotice,
  ExternalCommandAnswer,
  ExternalCommandChecks,
  ExternalCommandEnvelope,
  ModelRecipes,
  OutcomeUnknownTurn,
  ToolRecord,
} from "../../../shared/records/index.ts";
import type { TurnEndFacts } from "../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";
import type { PermissionDecision, QuestionResponse, RuntimeDraftOf } from "../../runtime/index.ts";
import type { ResumeClaim, SessionRecord } from "../../sessions/index.ts";
import type {
  AdmissionInput,
  AdmissionResult,
  TerminalResult,
  TurnDelivery,
  TurnInput,
} from "../../store/index.ts";
import type { ParentClosureSource } from "../../tasks/index.ts";
import type { QueueItem } from "./queue-item.ts";
import type { Finalize, RescueRequest } from "./records.ts";
import type { RunnerDone, RunnerReports, TurnRunner } from "./runner.ts";
import type { EmitForTurn } from "./services/index.ts";
import type {
  LocalTurnOptions,
  QueueDispatchSelection,
  SendOptions,
  SendResult,
  TurnDuplicate,
  TurnStartOptions,
  TurnStartResult,
} from "./turn-options.ts";
import type { TurnState } from "./turn-state.ts";

/*
 * What the folders of this area offer each other. Each set is made by one factory that gets the `TurnCore`;
 * the orchestrator puts them together. Calls between folders go through the core, so no folder needs another
 * one to be built first.
 */

type Files = readonly Attachment[];
export type Refusal = {
  readonly ok: false;
  readonly error: string;
  readonly detail?: string;
  /** What the ledger made of the turn's end, where the refusal ended it. */
  readonly terminal?: TerminalResult;
  readonly [field: string]: unknown;
};

/** Made by the orchestrator itself. */
export interface TurnStateMethods {
  /** The conversation's state, made on first use. */
  _state(sessionId: string): TurnState;
  _emit: EmitForTurn;
  _emitQueue(sessionId: string): void;
  _emitEngineNotice(sessionId: string, notice: EngineNotice | null | undefined): void;
  snapshot(sessionId: string): RuntimeSnapshot;
}

/** Made by `createTurnStartMethods(core)` in `turn/start/`. */
export interface TurnStartMethods {
  /** Only the start guard calls it. */
  _startTurn(
    session: SessionRecord,
    text: string,
    files: Files,
    options: TurnStartOptions,
  ): Promise<TurnStartResult>;
}

/** Made by `createTurnAdmissionMethods(core)` in `turn/intake/`. */
export interface TurnAdmissionMethods {
  sendUserMessage(sessionId: string, text: string, files?: Files, options?: SendOptions): Promise<SendResult>;
  /** Stops the running turn and sends this message next. */
  interruptAndSend(
    sessionId: string,
    text: string,
    files?: Files,
    options?: SendOptions,
  ): Promise<SendResult>;
  /** Throws with the ledger's code when it refuses. */
  _admitTurnInput(
    session: SessionRecord,
    input: AdmissionInput & { sourceTurnId?: string | null },
  ): TurnInput;
  _admitQueuedTurn(
    session: SessionRecord,
    item: QueueItem,
    options?: { readonly delivery?: TurnDelivery; readonly metadata?: LooseRecord },
  ): AdmissionResult | (Refusal & { readonly subcode: string });
  _durableDuplicateResult(admission: { readonly turn: TurnInput | null }, queueLength: number): TurnDuplicate;
}

/** Made by `createLocalTurnMethods(core)` in `turn/intake/`. */
export interface LocalTurnMethods {
  completeLocalAssistantTurn(
    sessionId: string,
    text: string,
    files?: Files,
    options?: LocalTurnOptions,
  ): Promise<SendResult>;
  /** Only the start guard calls it. */
  _startLocalAssistantTurn(
    session: SessionRecord,
    text: string,
    files: Files,
    options: LocalTurnOptions,
  ): Promise<TurnStartResult>;
  respondPermission(sessionId: string, requestId: string, decision: PermissionDecision): PromptAnswer;
  respondUserQuestion(sessionId: string, requestId: string, answer: QuestionResponse): PromptAnswer;
  respondHook(
    sessionId: string,
    requestId: string,
    decision: { readonly allow: boolean; readonly message?: string; readonly updatedInput?: unknown },
  ): PromptAnswer;
  admitExternalCommand(
    envelope: ExternalCommandEnvelope,
    checks?: ExternalCommandChecks,
  ): Promise<ExternalCommandAnswer>;
  _handleRuntimeControl(sessionId: string, control: RuntimeDraftOf<"runtime.control">["payload"]): void;
}

export type PromptAnswer =
  | { readonly ok: true; readonly sessionId: string; readonly requestId: string }
  | { readonly ok: false; readonly error: "NO_RUNNER" | "NOT_PENDING" };

/** Made by `createTurnSteerMethods(core)` in `turn/intake/`. */
export interface TurnSteerMethods {
  /** `ok` false: the caller queues the message instead. */
  _trySteer(
    session: SessionRecord,
    text: string,
    files: Files,
    options: SendOptions,
  ): Promise<Extract<SendResult, { steered: true }> | { readonly ok: false }>;
}

export type DispatchClaimAnswer =
  | { readonly ok: true; readonly attemptId: string; readonly turn: TurnInput }
  | {
      readonly ok: false;
      readonly reason: string;
      readonly outcomeUnknown: boolean;
      readonly turn: TurnInput | null;
    };

export type PreparedDispatch = {
  readonly ok: true;
  readonly attemptId: string;
  readonly startedAt: number | null;
};

/** Made by `createTurnDispatchMethods(core)` in `turn/dispatch/`. */
export interface TurnDispatchMethods {
  /** Runs a synchronous section that no other dispatch or principal change may interleave with. */
  _withDispatchLinearization<Result>(action: () => Result): Result | (Refusal & { readonly retry: true });
  _captureQueueDispatchSelection(sessionId: string, item: QueueItem): QueueDispatchSelection;
  _revalidateQueueDispatchSelection(
    selection: QueueDispatchSelection,
  ): { readonly ok: true; readonly item: QueueItem } | (Refusal & { readonly ownerPause: true });
  _claimTurnDispatch(session: SessionRecord, admitted: TurnInput): DispatchClaimAnswer;
  _markTurnDispatchAccepted(turnId: string, attemptId: string, metadata?: LooseRecord): TurnInput | null;
  _prepareTurnDispatch(
    session: SessionRecord,
    state: TurnState,
    options: { readonly dispatchAttemptId?: string | null },
  ): PreparedDispatch | { readonly ok: false; readonly result: Refusal };
  _markPreSendFailure(
    session: SessionRecord,
    state: TurnState,
    reason: "pre_send_rejected" | "pre_send_throw",
    error?: unknown,
  ): TerminalResult;
  /** The one crossing into the engine. A failure tells the start what to do with the turn. */
  _invokePreparedEngineDispatch(
    session: SessionRecord,
    state: TurnState,
    runner: TurnRunner,
    options: TurnStartOptions,
  ): PreparedDispatch | Refusal;
  _injectTurnDispatchFault(
    phase: string,
    facts: { sessionId: string; turnId: string | null; dispatchAttemptId: string | null },
  ): void;
}

/** Made by `createTurnQueueDispatchMethods(core)` in `turn/dispatch/`. */
export interface TurnQueueDispatchMethods {
  /** Starts the next waiting message if the conversation is free. Callers don't wait for it. */
  _dispatchNext(sessionId: string): Promise<void>;
  _dispatchNextUnlocked(sessionId: string): Promise<void>;
  _scheduleDispatchRetry(sessionId: string): void;
  _clearDispatchRetry(sessionId: string): void;
  _tryStartQueuedItem(
    sessionId: string,
    item: QueueItem,
    selection: QueueDispatchSelection | null,
  ): Promise<TurnStartResult>;
}

/** Made by `createTurnQueueRecoveryMethods(core)` in `turn/dispatch/`. */
export interface TurnQueueRecoveryMethods {
  _recordDispatchOutcomeUnknown(
    sessionId: string,
    turn: TurnInput,
    reason?: string,
  ): OutcomeUnknownTurn | null;
  _restoreOutcomeUnknownIntoState(sessionId: string): number;
  _restorePendingTurnsIntoState(sessionId: string, state: TurnState): number;
  restorePendingTurns(sessionId: string): number;
  startRecoveredTurns(sessionId?: string): Promise<void>;
}

export type QueueRemovalResult =
  { readonly ok: true; readonly sessionId?: string; readonly queueLength?: number } | Refusal;

export type QueuedTerminalResult = {
  readonly ok: boolean;
  readonly reason?: string | null;
  readonly outcomeUnknown?: boolean;
  readonly alreadyTerminal?: boolean;
  readonly turn?: TurnInput | null;
};

/** Made by `createTurnQueueLifecycleMethods(core)` in `turn/dispatch/`. */
export interface TurnQueueLifecycleMethods {
  /** A turn that the engine is done with completes, in a moment. */
  interrupt(
    sessionId: string,
    options?: {
      /** True unless given: waiting messages are dropped too. */
      readonly clearQueue?: boolean;
      readonly expectedTurnId?: string;
      readonly expectedDispatchAttemptId?: string;
      readonly expectedOwnerScope?: string;
    },
  ): { readonly ok: true } | Refusal;
  cancelQueuedMessage(sessionId: string, itemId: string): QueueRemovalResult;
  /** After a sign-in or sign-out: shows the queues of whoever is here now. */
  handlePrincipalChange(): { readonly ok: true };
  interruptScheduledRun(run: {
    readonly id: string;
    readonly sessionId: string;
    readonly turnId?: string | null;
    readonly dispatchAttemptId?: string | null;
    readonly ownerPrincipal?: string | null;
  }): { readonly ok: true } | Refusal;
  cancelQueuedScheduledRun(sessionId: string, runId: string): QueueRemovalResult;
  /** Drops turn, queue and timers of a conversation that was deleted. */
  forgetConversation(sessionId: string): void;
  _terminalizeQueuedItem(sessionId: string, item: QueueItem, errorCode: string): QueuedTerminalResult;
  _removeQueuedItemsDurably(
    sessionId: string,
    selects: (item: QueueItem) => boolean,
    errorCode: string,
  ): {
    readonly removed: readonly QueueItem[];
    readonly rejected: readonly { readonly item: QueueItem; readonly result: QueuedTerminalResult }[];
    readonly queueLength: number;
  };
  _removeDispatchedQueueItem(state: TurnState, item: QueueItem): boolean;
  _pauseQueuedItemInMemory(sessionId: string, item: QueueItem, reason: string): boolean;
}

/** Made by `createTurnRecoveryMethods(core)` in `turn/recovery/`. */
export interface TurnRecoveryMethods {
  retryLastMessage(sessionId: string, options?: SendOptions): Promise<SendResult>;
  /** Called at the start and at the end of each turn. An answer is replaced only when there is another. */
  _replaceRetriedAnswers(sessionId: string, turnId: string, options: SendOptions, isAnswered: boolean): void;
  _maybeSelfHealAndRetry(sessionId: string, failure: RescueRequest | null | undefined): Promise<void>;
  /** True when a silent second attempt was started. */
  _maybeToolCallRescueRetry(sessionId: string, failure: RescueRequest | null | undefined): Promise<boolean>;
  /** What follows every end: the parent task, then self-heal, then `afterFinalize`. */
  _afterParentClosureTerminal(
    sessionId: string,
    source: ParentClosureSource | null,
    steps: {
      readonly failed?: boolean;
      readonly failure?: RescueRequest | null;
      readonly selfHeal?: (sessionId: string, failure: RescueRequest | null | undefined) => Promise<void>;
      readonly afterFinalize?: (sessionId: string) => void;
    },
  ): Promise<void>;
  /** How often a turn that is itself a rescue was tried again. */
  _rescueRetryCount(sessionId: string): number;
  /** Text for the end of a failed answer; "" when there is nothing to say. */
  _rescueRetryNotice(sessionId: string, wasRescueAttempt: boolean): string;
  _modelRecipes(): ModelRecipes;
  _selfHealProbeText(sessionId: string): string;
}

/** Made by `createTurnFinishMethods(core)` in `turn/finish/`: the runner's reports and the turn's end. */
export interface TurnFinishMethods extends RunnerReports {
  bindRunner(runner: TurnRunner): void;
  /** The single way to end a turn. Never rejects, and does nothing for a turn that has ended. */
  _finalize: Finalize;
  _afterTurnFinalized(sessionId: string): void;
  _handleDone(sessionId: string, payload: RunnerDone): Promise<void>;
  _handleError(...report: Parameters<RunnerReports["notifyRunnerError"]>): Promise<void>;
  _claimAgentResumeId(
    sessionId: string,
    agentResumeId: unknown,
  ): ResumeClaim & { readonly conflictOwnerId?: string };
  _completeQueuedScheduledRun(item: QueueItem, terminalType: "turn.interrupted", payload: TurnEndFacts): void;
  _maybeRecordProcedureCard(
    sessionId: string,
    turn: { readonly rawText: string; readonly tools: readonly ToolRecord[] },
  ): Promise<void>;
  _noteSubagentEngineError(sessionId: string, childSessionId: string, message: string): void;
}
