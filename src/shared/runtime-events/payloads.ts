import type { RuntimeEventType, TaskRunEventType, TerminalEventType } from "./runtime-contract.ts";

/** A record whose fields only its producer and its reader know. */
export type LooseRecord = Record<string, unknown>;

export type TurnStartedPayload = {
  text: string;
  files?: unknown[] | null;
  queueLength?: number;
  engine?: LooseRecord | null;
  taskContract?: LooseRecord | null;
  turnPolicy?: LooseRecord | null;
};

/** `steer` marks a message that joined a turn already under way. */
export type UserCommittedPayload = {
  text: string;
  files?: unknown[] | null;
  steer?: boolean;
  steerSeq?: number | null;
};

/** `record` is what the turn left behind, as the conversation stores it. */
export type TurnTerminalPayload = {
  assistant?: string;
  record?: LooseRecord | null;
  messageId?: string;
  toolsSummary?: { count: number };
  failed?: boolean;
  errorCode?: string;
  errorCategory?: string;
  retryable?: boolean;
  durationMs?: number | null;
  totalCostUsd?: number | null;
  recoveryId?: string;
  resultFromCli?: boolean;
  finalizationRecovered?: boolean;
  usage?: LooseRecord | null;
  scheduledDraft?: LooseRecord | null;
  [field: string]: unknown;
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

export type DispatchOutcomeUnknownPayload = {
  turnId: string;
  status: string;
  reason: string;
  assistant: string;
  automaticReplay: false;
  manualRecoveryRequired: boolean;
  errorCode?: string;
  recoveryId?: string;
  delivery?: string;
  userText?: string;
  dispatchAttemptId?: string | null;
  dispatchStartedAt?: number | null;
  acceptedAt?: number | null;
  queueItemId?: string | null;
  scheduledTaskId?: string | null;
  scheduledTaskRunId?: string | null;
  commandId?: string | null;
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

/** A notice line. `replace` lets a newer one with the same code, or `replacesCode`, take its place. */
export type EngineNotice = {
  code: string;
  level?: "info" | "warning" | "error" | "progress";
  detail?: string;
  message?: string;
  panel?: boolean;
  done?: boolean;
  replace?: boolean;
  replacesCode?: string;
  progress?: LooseRecord;
  [field: string]: unknown;
};

export type EngineNoticePayload = { notice: EngineNotice };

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

/** One engine event in reduced form, for the process panel. */
export type ProcessEventPayload = {
  rawType: string;
  rawSubtype?: string;
  effects: LooseRecord[];
  event?: LooseRecord;
  rawEvent?: LooseRecord;
  handled: boolean;
  summary: string;
};

/** Requests of a sub-agent name its session and the id that the engine knows the request by. */
export type SubagentRequest = { sessionId: string; rawRequestId: string };

export type PermissionRequestedPayload = {
  requestId: string;
  toolName: string;
  input?: LooseRecord;
  title?: string;
  description?: string;
  decisionReason?: string;
  suggestions?: unknown[];
  planPreview?: string;
  planPreviewTruncated?: boolean;
  subagent?: SubagentRequest;
};

export type PermissionResolvedPayload = {
  requestId: string;
  allow?: boolean;
  answer?: string;
  cancelled?: boolean;
};

export type UserQuestion = {
  question: string;
  header: string;
  options: unknown[];
  multiSelect: boolean;
  allowCustom: boolean;
};

export type UsagePayload = {
  usage: {
    input_tokens: number;
    output_tokens: number;
    cache_read_input_tokens: number;
    cache_creation_input_tokens: number;
  };
  stopReason?: string | null;
  /** All steps of the turn so far. */
  turnUsage?: LooseRecord | null;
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
  taskRun?: LooseRecord | null;
  status?: string;
  completionStatus?: string;
  phase?: string;
  activeStep?: string;
  progress?: unknown;
  liveness?: unknown;
  plan?: unknown;
  evidence?: unknown;
  risk?: unknown;
  tool?: unknown;
  verification?: unknown;
  evidenceSummary?: unknown;
  notice?: EngineNotice;
};

export type TaskLifecyclePayload = {
  taskId: string;
  status: string;
  version: number;
  deliveryStatus?: string | null;
  graphId?: string | null;
  attemptId?: string | null;
  checkpointId?: string | null;
  processJobId?: string | null;
  verification?: unknown;
  delivery?: unknown;
};

type CheckpointRestore = { sessionId: string; checkpointId: string; restoreId: string };

type NamedPayloads = {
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
  "queue.updated": { items: LooseRecord[] };
  "session.hydrated": { agentResumeId?: string | null; source?: "local-bootstrap" };
  "resume.updated": { agentResumeId: string | null };
  "resume.invalid": { message: string };
  "assistant.delta": { text: string };
  "assistant.thinking.delta": { text: string };
  "assistant.supersedes": { supersedes: string };
  "assistant.final": { assistant: string; failed: boolean; scheduledDraft?: LooseRecord };
  "content.block": { blockType: string; mediaType?: string; data?: unknown };
  "character.application": CharacterApplicationPayload;
  "tool.started": ToolStartedPayload;
  "tool.input.delta": { id: string; partialJson: string };
  "tool.input.done": { id: string; input: LooseRecord };
  "tool.done": ToolDonePayload;
  "todo.updated": { id: string; todos: unknown[] };
  "subagent.event": { subagent: LooseRecord };
  "process.event": ProcessEventPayload;
  "permission.requested": PermissionRequestedPayload;
  "permission.resolved": PermissionResolvedPayload;
  "user_question.requested": { requestId: string; questions: UserQuestion[]; subagent?: SubagentRequest };
  "user_question.resolved": { requestId: string; rejected?: boolean };
  "hook.resolved": { requestId: string; allow: boolean };
  "engine.notice": EngineNoticePayload;
  "engine.warning": EngineNoticePayload;
  "engine.stderr": { text?: string; message?: string };
  "usage.updated": UsagePayload;
  "task.lifecycle.updated": TaskLifecyclePayload;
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
  "memory.proposal": { projectId: string; proposal: LooseRecord };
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

/** The payload of an event type. Types whose payload passes through as the engine sent it stay loose. */
export type RuntimeEventPayload<Type extends RuntimeEventType> = Type extends keyof NamedPayloads
  ? NamedPayloads[Type]
  : Type extends TerminalEventType
    ? TurnTerminalPayload
    : Type extends TaskRunEventType
      ? TaskRunPayload
      : LooseRecord;
