import type { ShownMessage } from "../../../shared/channels/index.ts";
import {
  DISPATCH_OUTCOME_EVENT_TYPES,
  type LooseRecord,
  type PermissionRequestedPayload,
  TERMINAL_EVENT_TYPES,
} from "../../../shared/runtime-events/index.ts";
import type { TimelineEntry } from "../../../shared/turn/index.ts";
import {
  type ContentBlock,
  type LivePhase,
  type LiveTool,
  type LiveTurn,
  type NoticeEvent,
  newLiveTurn,
  type QuestionRequest,
  type SubagentRecord,
  type TurnEnd,
} from "./live-turn.ts";
import { compactTaskRunForStore } from "./task-run.ts";
import { numberOf, recordOf, recordsOf, textOf } from "./values.ts";

/* Turns that are not built from events: stored ones, and the running one of a page that came later. */

/** The turn that a stored record tells of, as it looked when it had ended. */
export function liveTurnFromRecord(record: LooseRecord): LiveTurn {
  const startedAt = numberOf(record.startedAt) || Date.now();
  const endedAt = numberOf(record.endedAt) || Date.now();
  const meta = recordOf(record.meta);
  const assistant = textOf(record.assistantText);
  return {
    ...newLiveTurn(textOf(record.turnId), startedAt),
    phase: "done",
    assistantText: assistant,
    thinkingText: textOf(record.thinkingText),
    contentBlocks: recordsOf(record.contentBlocks) as unknown as ContentBlock[],
    artifacts: recordsOf(record.artifacts),
    resultBlocks: recordsOf(record.resultBlocks),
    protocolUnknown: recordsOf(record.protocolUnknown),
    fileChanges: recordsOf(record.fileChanges),
    processEvents: recordsOf(record.processEvents).map((item) => ({
      type: "process.event",
      payload: recordOf(item.payload) ?? item,
    })),
    timeline: recordsOf(record.timeline) as unknown as TimelineEntry[],
    activityLabel: textOf(record.activityLabel) || null,
    durationMs: numberOf(record.durationMs),
    totalCostUsd: numberOf(record.totalCostUsd),
    usage: recordOf(record.usage),
    taskRun: compactTaskRunForStore(meta?.taskRun),
    memoryUsage: recordOf(meta?.memoryUsage),
    tools: byId(recordsOf(record.tools) as LiveTool[], "id"),
    notices: recordsOf(record.notices).map(noticeEvent),
    updatedAt: endedAt,
    final: { type: endOf(record.terminal), payload: { assistant }, ts: endedAt },
  };
}

/** An answer from before turns had records: all that is known is what it says. */
export function legacyLiveTurnFromMessage(message: ShownMessage): LiveTurn {
  const ts = Date.parse(message.timestamp ?? "") || Date.now();
  const { meta, record } = message;
  const assistant = textOf(message.content);
  return {
    ...newLiveTurn(message.turnId || message.id || `legacy_${ts}`, ts),
    phase: "done",
    assistantText: assistant,
    taskRun: compactTaskRunForStore(recordOf(record?.meta)?.taskRun ?? meta?.taskRun),
    final: {
      type: message.failed ? "turn.failed" : endOf(meta?.terminal),
      payload: { assistant },
      ts,
    },
  };
}

/** The running turn as the main process knows it: a stored record, and what only a running turn has. */
export interface RunningTurn extends LooseRecord {
  turnId: string;
  phase: LivePhase;
  subagents?: readonly LooseRecord[];
  /** The requests that wait for the user, as their events carried them. */
  permissions?: readonly LooseRecord[];
  questions?: readonly LooseRecord[];
  hooks?: readonly LooseRecord[];
}

export function liveTurnFromRunningTurn(running: RunningTurn): LiveTurn {
  return {
    ...liveTurnFromRecord(running),
    phase: running.phase,
    final: null,
    taskRun: compactTaskRunForStore(running.taskRun),
    subagents: byId(
      recordsOf(running.subagents).map((subagent) => ({
        ...subagent,
        sessionId: textOf(subagent.sessionId),
        tools: recordsOf(subagent.tools) as LiveTool[],
      })) satisfies SubagentRecord[],
      "sessionId",
    ),
    permissions: byId(recordsOf(running.permissions) as PermissionRequestedPayload[], "requestId"),
    questions: byId(recordsOf(running.questions) as QuestionRequest[], "requestId"),
    hooks: byId(recordsOf(running.hooks), "requestId"),
  };
}

function byId<Item extends object>(items: readonly Item[], key: keyof Item): Map<string, Item> {
  return new Map(
    items.flatMap((item): [string, Item][] => {
      const id = textOf(item[key]);
      return id ? [[id, item]] : [];
    }),
  );
}

const noticeEvent = (item: LooseRecord): NoticeEvent => {
  const ts = numberOf(item.ts) ?? undefined;
  return typeof item.type === "string"
    ? { type: item.type, payload: recordOf(item.payload) ?? {}, ts }
    : { type: "engine.notice", payload: { notice: item }, ts };
};

const endOf = (type: unknown): TurnEnd["type"] =>
  [...TERMINAL_EVENT_TYPES, ...DISPATCH_OUTCOME_EVENT_TYPES].find((known) => known === type) ??
  "turn.completed";
