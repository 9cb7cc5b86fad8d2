import {
  TERMINAL_EVENT_TYPES,
  type TerminalEventType,
  type TimelineEntry,
} from "../../../shared/records/index.ts";
import type { RuntimeEventOf } from "../../../shared/runtime-events/index.ts";
import {
  closeStreamingBlocks,
  compactTaskRunForStore,
  type LiveTurn,
  setActivityLabel,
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

/** The record of a long turn holds only the end of its timeline; what was seen of the rest stays on the page. */
function wholeTimeline(seen: readonly TimelineEntry[], stored: readonly TimelineEntry[]): TimelineEntry[] {
  const begin = stored.findIndex(({ kind }) => kind !== "notice");
  const first = stored[begin];
  const place = seen.findIndex((entry) => "id" in entry && first && "id" in first && entry.id === first.id);
  return place > begin ? [...seen.slice(0, place), ...stored.slice(begin)] : [...stored];
}

/** Shows the turn as its stored record will show it later. */
export function endLiveTurn(turn: LiveTurn, event: TerminalEvent): void {
  const { payload, ts } = event;
  const record = payload.record ?? {};
  const { meta, timeline = [] } = record;
  turn.phase = "done";
  turn.final = event;
  turn.recoveryEvent = null;
  closePrompts(turn);
  if (timeline.length > 0) turn.timeline = wholeTimeline(turn.timeline, timeline);
  closeStreamingBlocks(turn, ts);
  turn.durationMs = payload.durationMs ?? record.durationMs ?? turn.durationMs;
  turn.totalCostUsd = payload.totalCostUsd ?? record.totalCostUsd ?? turn.totalCostUsd;
  setActivityLabel(turn, record.activityLabel ?? "");
  turn.fileChanges = record.fileChanges ?? turn.fileChanges;
  turn.artifacts = record.artifacts ?? turn.artifacts;
  turn.resultBlocks = record.resultBlocks ?? turn.resultBlocks;
  turn.usage = record.usage ?? turn.usage;
  turn.taskRun = compactTaskRunForStore(meta?.taskRun) ?? turn.taskRun;
  turn.memoryUsage = meta?.memoryUsage ?? turn.memoryUsage;
  turn.speaker = meta?.speaker ?? turn.speaker;
}

/** Puts the answer into the conversation, in the place of a copy that is there already. `turn` is what was seen of it. */
export function commitAnswer(session: RuntimeSession, event: TerminalEvent, turn: LiveTurn | null): void {
  const { type, payload, turnId, ts } = event;
  const { record: stored = null } = payload;
  const record = stored?.timeline?.length && turn ? { ...stored, timeline: turn.timeline } : stored;
  upsertCommittedMessage(session, {
    role: "assistant",
    ...(payload.messageId && { id: payload.messageId }),
    content: payload.assistant || turn?.assistantText || "",
    record,
    failed: type === "turn.failed",
    turnId,
    timestamp: new Date(ts).toISOString(),
    meta: {
      ...record?.meta,
      terminal: type,
      outcomeUnknown: false,
    },
  });
}
