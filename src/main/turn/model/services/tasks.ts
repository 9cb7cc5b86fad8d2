import type {
  EngineNotice,
  LooseRecord,
  TerminalEventType,
} from "../../../../shared/runtime-events/index.ts";
import type { SessionRecord } from "../../../sessions/index.ts";
import type { TurnInput } from "../../../store/turn-inputs/index.ts";
import type {
  FileRecord,
  IntentContract,
  ParentClosureSource,
  TaskContract,
  TaskRun,
  ToolRecord,
} from "../records.ts";
import type { TurnCore } from "../turn-core.ts";
import type { SendOptions, SendResult, TurnStartRefusal } from "../turn-options.ts";
import type { TurnPolicy } from "../turn-policy.ts";
import type { TurnState } from "../turn-state.ts";
import type { EventDraft } from "./event-bus.ts";
import type { EvidenceEvent } from "./evidence.ts";

/** Follows the work of a turn as a task. Every operation fails open and answers null then. */
export interface TaskRunRuntime {
  begin(
    sessionId: string,
    objective: string,
    facts: {
      readonly displayFiles?: readonly FileRecord[];
      readonly scheduledTask?: unknown;
      readonly intentContract?: IntentContract | null;
      readonly localAssistant?: boolean;
    },
  ): TaskRun | null;
  complete(
    sessionId: string,
    terminalType: TerminalEventType,
    facts: {
      readonly evidenceGateAssessment?: LooseRecord | null;
      readonly evidenceSummary?: LooseRecord | null;
      readonly fileChangeCount?: number;
      readonly artifactCount?: number;
      readonly outcomeUnknown?: boolean;
    },
  ): TaskRun | null;
  markProgress(
    sessionId: string,
    phase: string,
    label: string,
    facts?: { readonly tool?: ToolRecord; readonly resumeState?: LooseRecord },
  ): unknown;
  markAwaitingUser(sessionId: string, code: string, message: string): unknown;
  addEvidence(sessionId: string, evidence: LooseRecord, facts?: { readonly tool?: ToolRecord }): unknown;
  updatePlanFromTodos(sessionId: string, todos: readonly unknown[]): unknown;
  updateLivenessFromNotice(sessionId: string, notice: LooseRecord, eventType: string): unknown;
}

/** What the sub-agents of a turn do, kept in the turn's `subagents` and `subagentTimers`. */
export interface SubagentProjection {
  scheduleWatch(sessionId: string, toolId: string, tool: ToolRecord): void;
  clearWatch(sessionId: string, toolId: string): void;
  clearAllWatches(sessionId: string): void;
  emitDoneNotice(sessionId: string, tool: ToolRecord): void;
  syncFromTool(sessionId: string, tool: ToolRecord): LooseRecord | null;
  applyEvent(
    sessionId: string,
    update: { readonly sessionId: string; readonly events: readonly LooseRecord[] },
  ): { subagent: LooseRecord } | null;
}

export type ParentClosureResult = {
  readonly ok?: boolean;
  readonly attempted: boolean;
  readonly reason?: string;
  readonly turnId?: string;
};

/** Continues a parent task whose turn ended too early, at most once. Nothing here rejects. */
export interface ParentClosureRecovery {
  maybeParentClosureRecovery(sessionId: string, source: ParentClosureSource): Promise<ParentClosureResult>;
  /** Before the end is recorded, so that a restart can resume it. */
  prepareParentClosureRecovery(sessionId: string, source: ParentClosureSource): unknown;
  resumePendingParentClosures(sessionId: string): Promise<unknown>;
  resumePendingParentClosuresForSessions(sessionIds: readonly string[]): Promise<unknown>;
}

export interface TaskServices {
  createTaskRunRuntime(options: {
    getState(sessionId: string): TurnState;
    /** Takes complete events, past the orchestrator's own emitter. */
    emitEvent(sessionId: string, event: EventDraft): unknown;
  }): TaskRunRuntime;
  createSubagentRuntimeProjection(options: {
    getState(sessionId: string): TurnState;
    emitEngineNotice(sessionId: string, notice: EngineNotice): void;
    onEngineError(sessionId: string, childSessionId: string, message: string): void;
  }): SubagentProjection;
  createParentClosureRecoveryRuntime(options: {
    emit: TurnCore["_emit"];
    emitNotice(sessionId: string, notice: EngineNotice): void;
    sendUserMessage(
      sessionId: string,
      text: string,
      files: readonly FileRecord[],
      options: SendOptions,
    ): Promise<SendResult>;
  }): ParentClosureRecovery;

  /** May throw; the caller goes on with a contract that demands nothing. */
  buildTaskContract(input: {
    readonly text: string;
    readonly files: readonly FileRecord[];
    readonly session: SessionRecord;
    readonly project: unknown;
    readonly messages: readonly unknown[];
    readonly previousIntentContract: IntentContract | null;
  }): TaskContract;
  /** Sharpens the given contract itself. */
  applyToolTurnContractRefinement(input: {
    readonly taskContract: TaskContract | null;
    readonly taskRun: TaskRun | null;
    readonly tool: ToolRecord;
    readonly evidenceEvent: EvidenceEvent | null;
  }): { readonly externalFactActivated?: boolean } | null;
  withTaskContractPrefix(text: string, contract: TaskContract | null): string;
  compactIntentContract(contract: IntentContract): LooseRecord;
  compactTaskRun(taskRun: TaskRun | null): LooseRecord | null;
  taskContractEventPayload(state: TurnState): LooseRecord | null;
  shouldBeginTaskRunAtTurnStart(input: {
    readonly taskContract: TaskContract | null;
    readonly turnPolicy: TurnPolicy;
    readonly scheduledTask: unknown;
  }): boolean;
  buildTaskToolEvidence(tool: ToolRecord): LooseRecord;
  buildSubagentIsolationHint(input: {
    readonly text: string;
    readonly turnPolicy: TurnPolicy | null;
    readonly taskContract: TaskContract | null;
  }): string;
  buildSubagentTelemetry(record: LooseRecord): LooseRecord | null;
  /** The fixed answer to a question about who the assistant is; "" for anything else. */
  localIdentityAssistantResponse(text: string): string;

  /** Sets the turn's `admittedSeq`, `admittedTurnInput`, `lifecycleTaskId` and character snapshot. */
  bindTurnAdmission(
    core: TurnCore,
    session: SessionRecord,
    state: TurnState,
    admitted: TurnInput,
    startKind: string,
  ): void;
  /** On a failure the turn is finalized already, and `result` is what the start answers. */
  captureAndPersistTaskCore(
    core: TurnCore,
    session: SessionRecord,
    state: TurnState,
    facts: {
      readonly taskContract: TaskContract | null;
      readonly contextMemory?: LooseRecord | null;
      readonly files: readonly FileRecord[];
      readonly projectId: string;
      readonly documentEvidence?: LooseRecord | null;
      readonly characterContext?: LooseRecord | null;
      readonly capabilityReadiness?: LooseRecord | null;
      readonly sourceTaskCore?: LooseRecord | null;
      readonly capturedAt?: number;
    },
  ):
    | { readonly ok: true; readonly taskCore: LooseRecord | null }
    | { readonly ok: false; readonly reason: string; readonly result: TurnStartRefusal };
  trustedSourceTaskCore(sessionId: string, ownerScope: string | null, source: unknown): LooseRecord | null;
  completeShortTurnLifecycle(
    sessionId: string,
    state: TurnState,
    type: TerminalEventType,
    payload: LooseRecord,
  ): void;
  persistTerminalTaskResult(input: {
    readonly sessionId: string;
    readonly turnId: string;
    readonly type: TerminalEventType;
    readonly state: TurnState;
  }): boolean;
  markTerminalTaskResultDelivered(input: {
    readonly sessionId: string;
    readonly turnId: string;
    readonly type: TerminalEventType;
    readonly messageId: string;
    readonly persisted: boolean;
    readonly state: TurnState;
  }): void;
}
