import { DISPATCH_OUTCOME_EVENT_TYPES, TERMINAL_EVENT_TYPES } from "../records/index.ts";

/** Pieces of what the model says and thinks: by far the most frequent events. */
export const TEXT_PIECE_EVENT_TYPES = [
  "assistant.delta",
  "assistant.thinking.delta",
  "assistant.unchecked",
] as const;

export const isTextPiece = (type: string): boolean => TEXT_PIECE_EVENT_TYPES.some((piece) => piece === type);

const TURN_TYPES = [
  "turn.started",
  "turn.accepted",
  "turn.steered",
  "turn.paused",
  ...TERMINAL_EVENT_TYPES,
  ...DISPATCH_OUTCOME_EVENT_TYPES,
  "turn.self_heal_retry",
  "turn.self_heal_notice",
  "turn.parent_closure_recovery",
  "user.committed",
  "queue.updated",
  "session.hydrated",
  "resume.updated",
  "resume.invalid",
] as const;

const ASSISTANT_TYPES = [
  "assistant.delta",
  "assistant.thinking.delta",
  "assistant.unchecked",
  "assistant.checked",
  "assistant.supersedes",
  "assistant.message_stop",
  "assistant.final",
  "content.block",
  "stream.metadata",
  "protocol.unknown",
  "character.application",
] as const;

const TOOL_TYPES = [
  "tool.started",
  "tool.input.delta",
  "tool.input.done",
  "tool.done",
  "todo.updated",
  "subagent.event",
  "process.event",
] as const;

const USER_PROMPT_TYPES = [
  "permission.requested",
  "permission.resolved",
  "permission.timeout",
  "user_question.requested",
  "user_question.resolved",
  "hook.requested",
  "hook.resolved",
] as const;

const ENGINE_TYPES = [
  "engine.notice",
  "engine.warning",
  "engine.stderr",
  "usage.updated",
  "prompt_suggestions.updated",
  "context.compactionDecision",
] as const;

/** The events that tell how a task run goes; they share one payload form. */
export const TASK_RUN_EVENT_TYPES = [
  "task.created",
  "task.plan.updated",
  "task.step.started",
  "task.step.progress",
  "task.step.completed",
  "task.step.failed",
  "task.evidence.added",
  "task.risk.detected",
  "task.liveness.updated",
  "task.stalled",
  "task.resumed",
  "task.completed",
  "task.failed",
  "task.interrupted",
] as const;

const AGENT_TYPES = [
  "task.lifecycle.updated",
  "agent.graph.created",
  "agent.spawned",
  "agent.started",
  "agent.completed",
] as const;

const OTHER_TYPES = [
  "memory.proposal",
  "workspace.version.changed",
  "checkpoint.committed",
  "checkpoint.restore.started",
  "checkpoint.restore.completed",
  "checkpoint.restore.failed",
  "checkpoint.forked",
  "public_hook.audit",
] as const;

export const RUNTIME_EVENT_TYPES = [
  ...TURN_TYPES,
  ...ASSISTANT_TYPES,
  ...TOOL_TYPES,
  ...USER_PROMPT_TYPES,
  ...ENGINE_TYPES,
  ...TASK_RUN_EVENT_TYPES,
  ...AGENT_TYPES,
  ...OTHER_TYPES,
] as const;

export type RuntimeEventType = (typeof RUNTIME_EVENT_TYPES)[number];
export type TaskRunEventType = (typeof TASK_RUN_EVENT_TYPES)[number];

/** What the turn core itself may say while no turn runs. */
export const BETWEEN_TURNS_EVENT_TYPES: readonly RuntimeEventType[] = [
  "session.hydrated",
  "resume.updated",
  "resume.invalid",
  "queue.updated",
  "user.committed",
  "turn.steered",
  "turn.self_heal_retry",
  "turn.self_heal_notice",
  "turn.parent_closure_recovery",
  "engine.notice",
  "engine.warning",
  "engine.stderr",
  "context.compactionDecision",
  "prompt_suggestions.updated",
];

const TURN_OPTIONAL_EVENT_TYPES: readonly RuntimeEventType[] = [
  ...BETWEEN_TURNS_EVENT_TYPES,
  "public_hook.audit",
  "checkpoint.restore.started",
  "checkpoint.restore.completed",
  "checkpoint.restore.failed",
  "checkpoint.forked",
];

const USER_BLOCKING_EVENT_TYPES: readonly RuntimeEventType[] = [
  "permission.requested",
  "user_question.requested",
  "hook.requested",
];

/**
 * The contract between everything that emits runtime events and everything that reads them: the main
 * process, the page, the stores and outside programs. Stored events outlive a release, so a type is
 * only ever added, and a change that old readers would misread raises `schemaVersion`.
 */
export const RUNTIME_CONTRACT = {
  schemaVersion: 1,
  taskRunSchemaVersion: 1,
  eventTypes: RUNTIME_EVENT_TYPES,
  terminalEventTypes: TERMINAL_EVENT_TYPES,
  turnOptionalEventTypes: TURN_OPTIONAL_EVENT_TYPES,
  userBlockingEventTypes: USER_BLOCKING_EVENT_TYPES,
} as const;
