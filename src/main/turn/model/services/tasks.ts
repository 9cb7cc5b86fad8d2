import type {
  Attachment,
  CapabilityReadiness,
  CharacterContext,
  ContextSnapshot,
  ConversationMessage,
  EngineNotice,
  EvidenceAssessment,
  EvidenceSummary,
  IntentContract,
  SubagentEventItem,
  SubagentRecord,
  SubagentTelemetry,
  TaskAdmission,
  TaskContract,
  TaskContractSummary,
  TaskCore,
  TaskRunSummary,
  TerminalEventType,
  ToolEvidence,
  ToolRecord,
  TurnRecord,
} from "../../../../shared/records/index.ts";
import type { EventDraft, TurnEndFacts } from "../../../../shared/runtime-events/index.ts";
import type { TurnFacts } from "../../../../shared/turn/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import type { SessionRecord } from "../../../sessions/index.ts";
import type { TurnInput } from "../../../store/index.ts";
import type { ParentClosureSource, TaskRun } from "../records.ts";
import type { SendOptions, SendResult } from "../turn-options.ts";
import type { TurnPolicy } from "../turn-policy.ts";
import type { EmitForTurn } from "./event-bus.ts";
import type { EvidenceEvent } from "./evidence.ts";

/** Follows the work of a turn as a task. Every operation fails open and answers null then. */
export interface TaskRunRuntime {
  begin(
    sessionId: string,
    objective: string,
    facts: {
      readonly displayFiles?: readonly Attachment[];
      readonly scheduledTask?: unknown;
      readonly intentContract?: IntentContract | null;
      readonly localAssistant?: boolean;
    },
  ): TaskRun | null;
  complete(
    sessionId: string,
    terminalType: TerminalEventType,
    facts: {
      readonly evidenceGateAssessment?: EvidenceAssessment | null;
      readonly evidenceSummary?: EvidenceSummary | null;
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
  addEvidence(sessionId: string, evidence: ToolEvidence, facts?: { readonly tool?: ToolRecord }): unknown;
  updatePlanFromTodos(sessionId: string, todos: readonly unknown[]): unknown;
  updateLivenessFromNotice(sessionId: string, notice: EngineNotice, eventType: string): unknown;
}

/** What the sub-agents of a turn do, kept in a record of the tasks' own. */
export interface SubagentProjection {
  scheduleWatch(sessionId: string, toolId: string, tool: ToolRecord): void;
  clearWatch(sessionId: string, toolId: string): void;
  clearAllWatches(sessionId: string): void;
  emitDoneNotice(sessionId: string, tool: ToolRecord): void;
  syncFromTool(sessionId: string, tool: ToolRecord): SubagentRecord | null;
  applyEvent(
    sessionId: string,
    update: { readonly sessionId: string; readonly events: readonly SubagentEventItem[] },
  ): { subagent: SubagentRecord } | null;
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
  /** Gets all conversations, at every start: find the pending ones with one query, and touch no other. */
  resumePendingParentClosuresForSessions(sessionIds: readonly string[]): Promise<unknown>;
}

/** What the tasks keep of a conversation's current turn, in a record of their own. All null for plain talk. */
export interface TaskOfTurn {
  readonly taskRun: TaskRun | null;
  readonly taskCore: TaskCore | null;
  readonly taskAdmission: TaskAdmission | null;
  readonly contextSnapshot: ContextSnapshot | null;
  readonly subagents: readonly SubagentRecord[];
}

export interface TaskServices {
  taskOfTurn(sessionId: string): TaskOfTurn;
  createTaskRunRuntime(options: {
    factsOfTurn(sessionId: string): TurnFacts;
    /** Takes complete events, past the orchestrator's own emitter. */
    emitEvent(sessionId: string, event: EventDraft): unknown;
  }): TaskRunRuntime;
  createSubagentRuntimeProjection(options: {
    factsOfTurn(sessionId: string): TurnFacts;
    emitEngineNotice(sessionId: string, notice: EngineNotice): void;
    onEngineError(sessionId: string, childSessionId: string, message: string): void;
  }): SubagentProjection;
  createParentClosureRecoveryRuntime(options: {
    emit: EmitForTurn;
    emitNotice(sessionId: string, notice: EngineNotice): void;
    sendUserMessage(
      sessionId: string,
      text: string,
      files: readonly Attachment[],
      options: SendOptions,
    ): Promise<SendResult>;
  }): ParentClosureRecovery;

  /** May throw; the caller goes on with a contract that demands nothing. */
  buildTaskContract(input: {
    readonly text: string;
    readonly files: readonly Attachment[];
    readonly session: SessionRecord;
    readonly project: unknown;
    readonly messages: readonly ConversationMessage[];
    readonly previousIntentContract: IntentContract | null;
  }): TaskContract;
  /** Sharpens the given contract itself. */
  applyToolTurnContractRefinement(input: {
    readonly sessionId: string;
    readonly taskContract: TaskContract | null;
    readonly tool: ToolRecord;
    readonly evidenceEvent: EvidenceEvent | null;
  }): { readonly externalFactActivated?: boolean } | null;
  withTaskContractPrefix(text: string, contract: TaskContract | null): string;
  compactIntentContract(contract: IntentContract): LooseRecord;
  compactTaskRun(taskRun: TaskRun | null): TaskRunSummary | null;
  taskContractEventPayload(contract: TaskContract | null): TaskContractSummary | null;
  shouldBeginTaskRunAtTurnStart(input: {
    readonly taskContract: TaskContract | null;
    readonly turnPolicy: TurnPolicy;
    readonly scheduledTask: unknown;
  }): boolean;
  buildTaskToolEvidence(tool: ToolRecord): ToolEvidence;
  buildSubagentIsolationHint(input: {
    readonly text: string;
    readonly turnPolicy: TurnPolicy | null;
    readonly taskContract: TaskContract | null;
  }): string;
  buildSubagentTelemetry(record: TurnRecord): SubagentTelemetry | null;
  /** The fixed answer to a question about who the assistant is; "" for anything else. */
  localIdentityAssistantResponse(text: string): string;

  /** The ledger has the turn's message: the record that `taskOfTurn` answers begins anew. */
  bindTurnAdmission(turn: TurnFacts, admitted: TurnInput, startKind: "direct" | "local"): void;
  /** On a failure the caller ends the turn: without its task core no later turn could continue it. */
  captureAndPersistTaskCore(
    turn: TurnFacts,
    facts: {
      readonly taskContract: TaskContract | null;
      readonly contextMemory?: LooseRecord | null;
      readonly files: readonly Attachment[];
      readonly projectId: string;
      readonly documentEvidence?: LooseRecord | null;
      readonly characterContext?: CharacterContext | null;
      readonly capabilityReadiness?: CapabilityReadiness | null;
      readonly sourceTaskCore?: TaskCore | null;
      readonly capturedAt?: number;
    },
  ):
    | { readonly ok: true; readonly taskCore: TaskCore | null }
    | { readonly ok: false; readonly reason: string };
  trustedSourceTaskCore(sessionId: string, ownerScope: string | null, source: unknown): TaskCore | null;
  completeShortTurnLifecycle(turn: TurnFacts, type: TerminalEventType, payload: TurnEndFacts): void;
  persistTerminalTaskResult(input: {
    readonly sessionId: string;
    readonly turnId: string;
    readonly type: TerminalEventType;
    readonly turn: TurnFacts;
  }): boolean;
  markTerminalTaskResultDelivered(input: {
    readonly sessionId: string;
    readonly turnId: string;
    readonly type: TerminalEventType;
    readonly messageId: string;
    readonly persisted: boolean;
    readonly turn: TurnFacts;
  }): void;
}
