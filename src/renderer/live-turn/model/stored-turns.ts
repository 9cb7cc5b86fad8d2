import { ownText } from "../../../shared/conversation/index.ts";
import type {
  ConversationMessage,
  StoredTurnRecord,
  TimelineEntry,
  TurnMeta,
  TurnSoFar,
} from "../../../shared/records/index.ts";
import { buildTimelineFromLegacy } from "../../../shared/turn/index.ts";
import { type LiveTurn, newLiveTurn, type TurnEnd } from "./live-turn.ts";
import { compactTaskRunForStore } from "./task-run.ts";
import { isTodoTool, mediaPreviewLabels } from "./tool-model.ts";

/* Turns that are not built from events: stored ones, and the running one of a page that came later. */

/** The turn that a stored record tells of, as it looked when it had ended. */
export function liveTurnFromRecord(record: StoredTurnRecord): LiveTurn {
  const endedAt = record.endedAt || Date.now();
  const { meta, assistantText: assistant = "" } = record;
  return {
    ...newLiveTurn(record.turnId ?? "", record.startedAt || Date.now()),
    phase: "done",
    assistantText: assistant,
    thinkingText: record.thinkingText ?? "",
    contentBlocks: [...(record.contentBlocks ?? [])],
    artifacts: record.artifacts ?? [],
    resultBlocks: record.resultBlocks ?? [],
    protocolUnknown: [...(record.protocolUnknown ?? [])],
    fileChanges: record.fileChanges ?? [],
    processEvents: (record.processEvents ?? []).map((payload) => ({ type: "process.event", payload })),
    timeline: wholeTimeline(record),
    activityLabel: record.activityLabel || null,
    durationMs: record.durationMs ?? null,
    totalCostUsd: record.totalCostUsd ?? null,
    usage: record.usage ?? null,
    taskRun: compactTaskRunForStore(meta?.taskRun),
    memoryUsage: meta?.memoryUsage ?? null,
    speaker: meta?.speaker ?? null,
    tools: byId(record.tools ?? [], ({ id }) => id),
    notices: [...(record.notices ?? [])],
    updatedAt: endedAt,
    final: { type: record.terminal ?? "turn.completed", payload: endPayload(assistant, meta), ts: endedAt },
  };
}

/** The timeline of a long turn is stored without its beginning. What was called there is known all the same. */
function wholeTimeline({ timeline = [], tools = [], startedAt }: StoredTurnRecord): TimelineEntry[] {
  if (timeline.length === 0) return [];
  const calls = timeline.filter((entry) => entry.kind === "tool");
  const ids = new Set(calls.map(({ id }) => id));
  // All plans of a turn are one entry.
  const hasPlan = calls.some(({ name }) => isTodoTool(name));
  const earlier = tools.filter(({ id, name }) => !ids.has(id) && !(hasPlan && isTodoTool(name)));
  const turn = { startedAt: startedAt ?? 0, tools: earlier };
  return [...buildTimelineFromLegacy(turn, mediaPreviewLabels()), ...timeline];
}

/** Such a turn counts as failed wherever its parts are stored, and may yet have done its work. */
export function isOutcomeUnknown({ final }: Pick<LiveTurn, "final">): boolean {
  if (!final) return false;
  const { errorCode, notes } = final.payload;
  const codes = [errorCode, ...(notes ?? []).map(({ code }) => code)];
  if (codes.includes("ANSWER_BROKEN_OFF")) return false;
  return final.type === "turn.dispatch_outcome_unknown" || codes.includes("DISPATCH_OUTCOME_UNKNOWN");
}

export const liveTurnFromMessage = (message: ConversationMessage): LiveTurn =>
  message.record ? liveTurnFromRecord(message.record) : legacyLiveTurnFromMessage(message);

/** An answer from before turns had records: all that is known is what it says. */
export function legacyLiveTurnFromMessage(message: ConversationMessage): LiveTurn {
  const ts = Date.parse(message.timestamp ?? "") || Date.now();
  const { meta, record } = message;
  const assistant = ownText(message);
  return {
    ...newLiveTurn(message.turnId || message.id || `legacy_${ts}`, ts),
    phase: "done",
    assistantText: assistant,
    taskRun: compactTaskRunForStore(record?.meta?.taskRun ?? meta?.taskRun),
    final: {
      type: message.failed ? "turn.failed" : (meta?.terminal ?? "turn.completed"),
      payload: endPayload(assistant, meta),
      ts,
    },
  };
}

/** What the event said that ended the turn, as far as it was stored. */
function endPayload(assistant: string, meta: TurnMeta | null | undefined): TurnEnd["payload"] {
  const { failure, notes } = meta ?? {};
  return {
    assistant,
    errorCode: failure?.errorCode ?? "",
    errorParams: failure?.errorParams ?? {},
    ...(notes && { notes }),
  };
}

export function liveTurnFromRunningTurn(running: TurnSoFar): LiveTurn {
  return {
    ...liveTurnFromRecord(running),
    timeline: [...running.timeline],
    phase: running.phase,
    final: null,
    taskRun: compactTaskRunForStore(running.taskRun),
    subagents: byId(running.subagents, ({ sessionId }) => sessionId),
    permissions: byId(running.permissions, ({ requestId }) => requestId),
    questions: byId(running.questions, ({ requestId }) => requestId),
    hooks: byId(running.hooks, ({ requestId }) => requestId),
  };
}

function byId<Item>(items: readonly Item[], idOf: (item: Item) => string): Map<string, Item> {
  return new Map(items.filter(idOf).map((item) => [idOf(item), item]));
}
