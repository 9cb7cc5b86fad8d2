import type { RuntimeEventOf, TerminalEventType } from "../../../shared/runtime-events/index.ts";
import { TERMINAL_EVENT_TYPES } from "../../../shared/runtime-events/index.ts";
import type { TimelineEntry } from "../../../shared/turn/index.ts";
import {
  closeStreamingBlocks,
  compactTaskRunForStore,
  type LiveTurn,
  numberOf,
  recordOf,
  recordsOf,
  setActivityLabel,
  textOf,
} from "../model/index.ts";
import { upsertCommittedMessage } from "./messages/index.ts";
import type { RuntimeSession } from "./runtime-session.ts";

export type TerminalEvent = RuntimeEventOf<TerminalEventType>;

export const isTerminalEvent = (event: { readonly type: string }): event is TerminalEvent =>
  TERMINAL_EVENT_TYPES.some((type) => type === event.type);

/** Nobody waits for these answers any more; left there, they would take the user's next message. */
export function closePrompts({ permissions, questions, hooks }: LiveTurn): void {
  permissions.clear();
  questions.clear();
  hooks.clear();
}

/** Shows the turn as its stored record will show it later. */
export function endLiveTurn(turn: LiveTurn, event: TerminalEvent): void {
  const { payload, ts } = event;
  const record = payload.record ?? {};
  const meta = recordOf(record.meta);
  turn.phase = "done";
  turn.final = event;
  turn.recoveryEvent = null;
  closePrompts(turn);
  const timeline = recordsOf(record.timeline) as unknown as TimelineEntry[];
  if (timeline.length > 0) turn.timeline = timeline;
  closeStreamingBlocks(turn, ts);
  turn.durationMs = numberOf(payload.durationMs) ?? numberOf(record.durationMs) ?? turn.durationMs;
  turn.totalCostUsd = numberOf(payload.totalCostUsd) ?? numberOf(record.totalCostUsd) ?? turn.totalCostUsd;
  setActivityLabel(turn, textOf(record.activityLabel));
  if (Array.isArray(record.fileChanges)) turn.fileChanges = recordsOf(record.fileChanges);
  if (Array.isArray(record.artifacts)) turn.artifacts = recordsOf(record.artifacts);
  if (Array.isArray(record.resultBlocks)) turn.resultBlocks = recordsOf(record.resultBlocks);
  turn.usage = recordOf(record.usage) ?? turn.usage;
  turn.taskRun = compactTaskRunForStore(meta?.taskRun) ?? turn.taskRun;
  turn.memoryUsage = recordOf(meta?.memoryUsage) ?? turn.memoryUsage;
}

/** Puts the answer into the conversation, in the place of a copy that is there already. */
export function commitAnswer(session: RuntimeSession, event: TerminalEvent, streamedText: string): void {
  const { type, payload, turnId, ts } = event;
  const record = payload.record ?? null;
  upsertCommittedMessage(session, {
    role: "assistant",
    ...(payload.messageId && { id: payload.messageId }),
    content: payload.assistant || streamedText,
    record,
    failed: type === "turn.failed",
    turnId,
    timestamp: new Date(ts).toISOString(),
    meta: {
      ...recordOf(record?.meta),
      terminal: type,
      outcomeUnknown: false,
      tools: payload.toolsSummary,
    },
  });
}
