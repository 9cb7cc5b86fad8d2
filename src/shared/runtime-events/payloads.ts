import type {
  Attachment,
  CompactionDecision,
  EngineNotice,
  EngineNoticePayload,
  EvidenceSummary,
  HookAudit,
  HookRequest,
  OutcomeUnknownTurn,
  PermissionRequest,
  ProcessEventPayload,
  ProcessJob,
  QuestionRequest,
  QueuedMessage,
  SavedVersion,
  ScheduledDraftCard,
  StepEnd,
  StoredTurnRecord,
  SubagentRecord,
  TaskContractSummary,
  TaskLifecycle,
  TaskPlanStep,
  TaskRisk,
  TaskRunSummary,
  TaskVerification,
  TerminalEventType,
  TokenUsage,
  TurnPolicySummary,
  UnknownEngineEvent,
} from "../records/index.ts";
import type { LooseRecord, MessageParams, TurnNote } from "../values/index.ts";
import type { RuntimeEventType, TaskRunEventType } from "./runtime-contract.ts";

export type TurnStartedPayload = {
  text: string;
  /** The text is the system's, or stands in the conversation already: no message of the user is made from it. */
  unprompted?: boolean;
  /** The character that answers; missing for the assistant itself. */
  speaker?: string;
  files?: readonly Attachment[] | null;
  queueLength?: number;
  /** For diagnosis: what shaped the engine's text. */
  engine?: LooseRecord | null;
  taskContract?: TaskContractSummary | null;
  turnPolicy?: TurnPolicySummary | null;
};

/** `steer` marks a message that joined a turn already under way. */
export type UserCommittedPayload = {
  text: string;
  files?: readonly Attachment[] | null;
  steer?: boolean;
  steerSeq?: number | null;
};

/** How a turn ended, as whoever ends it tells. */
export type TurnEndFacts = {
  assistant?: string;
  failed?: boolean;
  interrupted?: boolean;
  stalled?: boolean;
  /** What failed, in the words of whatever failed. */
  error?: string;
  /** Stands for `errorCode` where that is missing. */
  code?: string;
  errorCode?: string;
  errorParams?: MessageParams;
  notes?: readonly TurnNote[];
  errorCategory?: string;
  retryable?: boolean;
  durationMs?: number | null;
  totalCostUsd?: number | null;
  recoveryId?: string;
  resultFromCli?: boolean;
  finalizationRecovered?: boolean;
  source?: string;
  exitCode?: number | null;
  engineMessageId?: string | null;
  /** Programs that still ran, and whose files were still to come. */
  blockingProcessJobs?: readonly ProcessJob[];
  scheduledDraft?: ScheduledDraftCard | null;
};

export type TurnTerminalPayload = TurnEndFacts & {
  /** What the turn left behind, as the conversation stores it. */
  record?: StoredTurnRecord | null;
  messageId?: string;
  toolsSummary?: { count: number };
};

export type DispatchOutcomeUnknownPayload = Partial<OutcomeUnknownTurn> &
  Pick<OutcomeUnknownTurn, "turnId" | "status" | "reason" | "assistant" | "automaticReplay"> & {
    recoveryId?: string;
  };

export type UsagePayload = {
  usage: TokenUsage;
  stopReason?: string | null;
  /** All steps of the turn so far. */
  turnUsage?: TokenUsage | null;
};

export type DispatchBlockedPayload = {
  status: string;
  reason: string;
  assistant: string;
  automaticReplay: false;
  manualRecoveryRequired: boolean;
  retryable: boolean;
  errorCode?: string;
};

export type ParentClosureRecoveryPayload = {
  phase: "started" | "dispatched" | "unavailable";
  sourceTurnId: string;
  recoveryKey: string;
  attempt: number;
  evidence: { done: number; failed: number; running: number };
  reason?: string;
  recoveryTurnId?: string;
  existing?: boolean;
};

export type ToolStartedPayload = {
  id: string;
  name: string;
  input?: LooseRecord;
  metadata?: LooseRecord;
  title?: string;
  parentToolUseId?: string | null;
};

export type ToolDonePayload = {
  id: string;
  status: string;
  result?: unknown;
  content?: unknown;
  isError?: boolean;
  metadata?: LooseRecord;
  title?: string;
};

export type PermissionResolvedPayload = {
  requestId: string;
  /** The call that has its answer now. */
  callId?: string;
  /** The user's answer. The call may have to wait longer, and then has it with a later event. */
  allow?: boolean;
  answer?: string;
  cancelled?: boolean;
  /** The call that it lets run, when that is a command without network. */
  offlineCall?: string;
};

export type CharacterApplicationPayload = {
  status: "native" | "applied" | "bypassed";
  reason?: string;
  revisionId?: string;
  expressionProfile?: "immersive" | "balanced" | "task_preserving";
  activationFingerprint?: string;
  narrativeFingerprint?: string;
};

export type TaskRunPayload = {
  taskRunId?: string;
  taskRun?: TaskRunSummary | null;
  status?: string;
  completionStatus?: string;
  phase?: string;
  activeStep?: string;
  progress?: unknown;
  liveness?: unknown;
  plan?: TaskPlanStep[] | null;
  evidence?: unknown;
  risk?: TaskRisk | null;
  tool?: unknown;
  verification?: TaskVerification | null;
  evidenceSummary?: EvidenceSummary | null;
  notice?: EngineNotice;
};

/** What a turn suggests to remember; `key` names it in the answer. */
export type MemoryProposalNotice = { key: string; text: string; knowsPrivate?: boolean };

type CheckpointRestore = { sessionId: string; checkpointId: string; restoreId: string };

/** The payload of each event type. A type that is missing here fails to compile. */
type Payloads = Record<TerminalEventType, TurnTerminalPayload> &
  Record<TaskRunEventType, TaskRunPayload> & {
    "turn.started": TurnStartedPayload;
    "turn.accepted": { status: string };
    "turn.steered": { text: string; steerSeq: number };
    "turn.paused": {
      paused: true;
      principalChanged: true;
      resumable: true;
      code: "PRINCIPAL_CHANGED";
      errorCode: "PRINCIPAL_CHANGED";
    };
    "turn.dispatch_blocked": DispatchBlockedPayload;
    "turn.dispatch_outcome_unknown": DispatchOutcomeUnknownPayload;
    "turn.self_heal_retry": { errorCode: string; kind?: string };
    "turn.self_heal_notice": { kind: "probe_no_change"; errorCode: string };
    "turn.parent_closure_recovery": ParentClosureRecoveryPayload;
    "user.committed": UserCommittedPayload;
    "queue.updated": { items: readonly QueuedMessage[] };
    "session.hydrated": { agentResumeId?: string | null; source?: "local-bootstrap" };
    "resume.updated": { agentResumeId: string | null };
    "resume.invalid": { message: string };
    "assistant.delta": { text: string };
    "assistant.thinking.delta": { text: string };
    /** The answer is complete and waits for its check. A stored event may hold a piece of the answer, which then came in no other. */
    "assistant.unchecked": { text: string };
    /**
     * What is known only after the turn: how the answer stands from here on, where its check found something wrong, or how a
     * step has ended.
     */
    "assistant.checked": { assistant: string; step?: StepEnd; notes?: readonly TurnNote[] };
    "assistant.supersedes": { supersedes: string };
    "assistant.final": { assistant: string; failed: boolean; scheduledDraft?: ScheduledDraftCard };
    "assistant.message_stop": Record<string, never>;
    /** As the engine sent it. */
    "stream.metadata": LooseRecord;
    "protocol.unknown": UnknownEngineEvent;
    "content.block": { blockType: string; mediaType?: string; data?: unknown };
    "character.application": CharacterApplicationPayload;
    "tool.started": ToolStartedPayload;
    "tool.input.delta": { id: string; partialJson: string };
    "tool.input.done": { id: string; input: LooseRecord };
    "tool.done": ToolDonePayload;
    "todo.updated": { id: string; todos: unknown[] };
    "subagent.event": { subagent: SubagentRecord };
    "process.event": ProcessEventPayload;
    "permission.requested": PermissionRequest;
    "permission.resolved": PermissionResolvedPayload;
    "user_question.requested": QuestionRequest;
    "user_question.resolved": { requestId: string; rejected?: boolean };
    "permission.timeout": { requestId: string; notice?: EngineNotice };
    "hook.requested": HookRequest;
    "hook.resolved": { requestId: string; allow: boolean };
    "engine.notice": EngineNoticePayload;
    "engine.warning": EngineNoticePayload;
    "engine.stderr": { text?: string; message?: string; notice?: EngineNotice };
    "prompt_suggestions.updated": { suggestions: readonly unknown[] };
    "context.compactionDecision": CompactionDecision;
    "public_hook.audit": HookAudit;
    "usage.updated": UsagePayload;
    "task.lifecycle.updated": TaskLifecycle;
    "agent.graph.created": { taskRunId: string; graphId: string; leadTaskId: string };
    "agent.spawned": { graphId: string; taskId: string; agentId: string; objective: string };
    "agent.started": { graphId: string; taskId: string; agentId: string; attemptId: string };
    "agent.completed": {
      graphId: string;
      taskId: string;
      agentId: string;
      status: "completed" | "failed";
      handoff?: unknown;
      error?: unknown;
    };
    "workspace.version.changed": SavedVersion & { projectId: string };
    "memory.proposal": { projectId: string; proposal: MemoryProposalNotice };
    "checkpoint.committed": { sessionId: string; turnId: string; checkpointId: string; kind: string };
    "checkpoint.restore.started": CheckpointRestore;
    "checkpoint.restore.completed": CheckpointRestore & { files: unknown; unresolvedEffects: unknown };
    "checkpoint.restore.failed": CheckpointRestore & { error: string };
    "checkpoint.forked": {
      sessionId: string;
      checkpointId: string;
      forkSessionId: string;
      forkCheckpointId: string;
    };
  };

export type RuntimeEventPayload<Type extends RuntimeEventType> = Payloads[Type];
