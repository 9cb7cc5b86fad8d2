import type { ToolRecord } from "../../../shared/records/index.ts";
import type {
  RuntimeEventOf,
  RuntimeEventType,
  TaskRunEventType,
} from "../../../shared/runtime-events/index.ts";
import {
  appendTimelineText,
  closeStreamingBlocks,
  noteStepEnd,
  restartToolClock,
  upsertTimelineThinking,
} from "../../../shared/turn/index.ts";
import { keepLast } from "../../../shared/values/index.ts";
import {
  appendTimelineNotice,
  applyProcessEventToTimeline,
  hasPendingPrompts,
  type LiveTurn,
  type SessionPhase,
  taskRunAfter,
  upsertTimelineTool,
} from "../model/index.ts";
import { applyNotice } from "./notices.ts";
import { type RuntimeSession, settleSession } from "./runtime-session.ts";

type Effect<Type extends RuntimeEventType> = (
  turn: LiveTurn,
  event: RuntimeEventOf<Type>,
  session: RuntimeSession,
) => void;
type Effects = { readonly [Type in RuntimeEventType]?: Effect<Type> };

const BLOCK_LIMIT = 20;
const PROCESS_EVENT_LIMIT = 200;

const LIFECYCLE_PHASES: Readonly<Record<string, SessionPhase>> = {
  waiting_user: "awaiting_user",
  verifying: "verifying",
  outcome_unknown: "recovery_required",
};

/** What an event does to its turn. Starts and ends are told elsewhere; types that stand nowhere do nothing. */
export function applyEffect<Type extends RuntimeEventType>(
  turn: LiveTurn,
  event: RuntimeEventOf<Type>,
  session: RuntimeSession,
): void {
  const effect: Effects[Type] = EFFECTS[event.type];
  effect?.(turn, event, session);
}

export function enterPhase(turn: LiveTurn, session: RuntimeSession, phase: SessionPhase): void {
  session.phase = phase;
  turn.phase = phase;
}

const updateTool = (turn: LiveTurn, id: string, change: Partial<ToolRecord>, ts: number): void => {
  const tool: ToolRecord = { ...turn.tools.get(id), ...change, id };
  turn.tools.set(id, tool);
  upsertTimelineTool(turn, tool, ts);
};

/** The last answer lets the turn go on. */
const resume = (turn: LiveTurn, session: RuntimeSession): void => {
  if (turn.phase === "awaiting_user" && !hasPendingPrompts(turn)) enterPhase(turn, session, "streaming");
};

const applyTaskRun: Effect<TaskRunEventType> = (turn, event) => {
  turn.taskRun = taskRunAfter(turn.taskRun, event);
};

const EFFECTS: Effects = {
  "turn.accepted": (turn, _event, session) => enterPhase(turn, session, "streaming"),
  /** The main process can still run the turn later on, under the same id. */
  "turn.paused": (turn, { ts }, session) => {
    closeStreamingBlocks(turn, ts);
    appendTimelineNotice(turn, { code: "turnPaused", level: "info" }, ts);
    settleSession(session);
    turn.phase = "paused";
  },
  "turn.steered": (turn, { ts, payload }) =>
    appendTimelineNotice(turn, { code: "turnSteered", level: "info", detail: payload.text.trim() }, ts),

  "assistant.delta": (turn, { ts, payload }, session) => {
    const { text } = payload;
    enterPhase(turn, session, "streaming");
    turn.assistantText += text;
    appendTimelineText(turn, text, ts);
  },
  "assistant.thinking.delta": (turn, { ts, payload }, session) => {
    const { text } = payload;
    enterPhase(turn, session, "streaming");
    turn.thinkingText += text;
    upsertTimelineThinking(turn, text, ts);
  },
  "assistant.unchecked": (turn, _event, session) => enterPhase(turn, session, "finalizing"),
  "assistant.message_stop": (turn, { ts }) => closeStreamingBlocks(turn, ts),
  "content.block": (turn, { ts, payload }) => {
    const { blockType = "unknown", mediaType = "", data = "" } = payload;
    keepLast(turn.contentBlocks, { blockType, mediaType, data, ts }, BLOCK_LIMIT);
  },
  "protocol.unknown": (turn, { ts, payload }) => {
    const { kind = "unknown_runtime_event", notice = null, event = null } = payload;
    keepLast(turn.protocolUnknown, { kind, notice, event, ts }, BLOCK_LIMIT);
  },
  "process.event": (turn, { type, ts, payload }) => {
    keepLast(turn.processEvents, { type, ts, payload }, PROCESS_EVENT_LIMIT);
    applyProcessEventToTimeline(turn, payload);
  },

  "tool.started": (turn, { ts, payload }, session) => {
    enterPhase(turn, session, "tool_running");
    updateTool(turn, payload.id, { ...payload, status: "running" }, ts);
  },
  "tool.input.delta": (turn, { ts, payload }) => {
    const partialJson = (turn.tools.get(payload.id)?.partialJson ?? "") + payload.partialJson;
    updateTool(turn, payload.id, { partialJson }, ts);
  },
  "tool.input.done": (turn, { ts, payload }) => updateTool(turn, payload.id, { input: payload.input }, ts),
  "tool.done": (turn, { ts, payload }) => {
    const { id, status, result = null, metadata, title } = payload;
    const change: Partial<ToolRecord> = { status: status || "done", result };
    // Only now the engine may know which session of its own a sub-agent ran in.
    if (metadata && Object.keys(metadata).length > 0) change.metadata = metadata;
    if (title) change.title = title;
    updateTool(turn, id, change, ts);
  },
  "todo.updated": (turn, { ts, payload, sessionId }) => {
    const id = payload.id || `todo_${sessionId || "current"}`;
    const input = { todos: payload.todos };
    const tool = { id, name: "todowrite", input, status: "done", result: null, parentToolUseId: null };
    turn.tools.set(id, tool);
    upsertTimelineTool(turn, tool, ts);
  },
  "subagent.event": (turn, { payload: { subagent } }) => {
    const { sessionId } = subagent;
    if (!sessionId) return;
    const known = turn.subagents.get(sessionId);
    turn.subagents.set(sessionId, { ...known, ...subagent, tools: subagent.tools ?? known?.tools ?? [] });
  },

  "permission.requested": (turn, { payload }, session) => {
    enterPhase(turn, session, "awaiting_user");
    turn.permissions.set(payload.requestId, payload);
  },
  "user_question.requested": (turn, { payload }, session) => {
    enterPhase(turn, session, "awaiting_user");
    turn.questions.set(payload.requestId, payload);
  },
  "hook.requested": (turn, { payload }, session) => {
    enterPhase(turn, session, "awaiting_user");
    turn.hooks.set(payload.requestId, payload);
  },
  "permission.resolved": (turn, { ts, payload }, session) => {
    const callId = payload.callId ?? turn.permissions.get(payload.requestId)?.callId;
    restartToolClock(turn, callId, ts);
    const tool = turn.tools.get(callId ?? "");
    // A call whose card went away unanswered never ran, and the engine will not say so.
    const answer = payload.cancelled
      ? { refused: true, userAnswer: "none" }
      : { [payload.allow ? "isAllowed" : "isAnswered"]: true };
    if (tool?.status === "running")
      updateTool(turn, tool.id, { metadata: { ...tool.metadata, ...answer } }, ts);
    turn.permissions.delete(payload.requestId);
    // The end of a question may be reported under this name too.
    turn.questions.delete(payload.requestId);
    resume(turn, session);
  },
  "user_question.resolved": (turn, { payload }, session) => {
    turn.questions.delete(payload.requestId);
    resume(turn, session);
  },
  "hook.resolved": (turn, { payload }, session) => {
    turn.hooks.delete(payload.requestId);
    resume(turn, session);
  },

  "engine.notice": applyNotice,
  "engine.warning": applyNotice,
  "engine.stderr": applyNotice,
  "permission.timeout": applyNotice,
  "usage.updated": (turn, { payload }) => {
    turn.usage = payload.turnUsage ?? payload.usage;
    noteStepEnd(turn, payload.stopReason);
  },

  "task.lifecycle.updated": (turn, { payload }, session) => {
    const phase = LIFECYCLE_PHASES[payload.status];
    if (phase) enterPhase(turn, session, phase);
  },
  "task.created": applyTaskRun,
  "task.plan.updated": applyTaskRun,
  "task.step.started": applyTaskRun,
  "task.step.progress": applyTaskRun,
  "task.step.completed": applyTaskRun,
  "task.step.failed": applyTaskRun,
  "task.evidence.added": applyTaskRun,
  "task.risk.detected": applyTaskRun,
  "task.liveness.updated": applyTaskRun,
  "task.resumed": applyTaskRun,
  "task.completed": applyTaskRun,
  "task.failed": applyTaskRun,
  "task.interrupted": applyTaskRun,
  "task.stalled": applyTaskRun,
};
