import type {
  DispatchOutcomeEventType,
  StoredTurnRecord,
  TurnRecord,
} from "../../../shared/records/index.ts";
import type { RuntimeEventOf } from "../../../shared/runtime-events/index.ts";
import {
  DISPATCH_BLOCKED_ASSISTANT,
  DISPATCH_OUTCOME_UNKNOWN_ASSISTANT,
} from "../../../shared/runtime-events/index.ts";
import { closeStreamingBlocks, type LiveTurn } from "../model/index.ts";
import { upsertCommittedMessage } from "./messages/index.ts";
import { settleSession } from "./runtime-session.ts";
import type { CachedSession } from "./session-cache.ts";
import { closePrompts } from "./turn-end.ts";

/*
 * A dispatch ended in doubt, or never reached the engine. Nothing more may come of the turn, so the page closes it
 * by itself; should the real end still be told, it takes the place of what stands here.
 */

export type RecoveryEvent = RuntimeEventOf<DispatchOutcomeEventType>;

export const isRecoveryProjectionEvent = (event: { readonly type: string }): event is RecoveryEvent =>
  event.type === "turn.dispatch_outcome_unknown" || event.type === "turn.dispatch_blocked";

/** What such a turn leaves behind, in the form of a stored turn. */
export function recoveryRecord({
  type,
  sessionId,
  turnId,
  ts,
  payload,
}: RecoveryEvent): StoredTurnRecord & Pick<TurnRecord, "assistantText" | "meta"> {
  const isUnknown = type === "turn.dispatch_outcome_unknown";
  const defaultText = isUnknown ? DISPATCH_OUTCOME_UNKNOWN_ASSISTANT : DISPATCH_BLOCKED_ASSISTANT;
  return {
    sessionId,
    turnId,
    startedAt: ts,
    endedAt: ts,
    terminal: type,
    assistantText: (payload.assistant || defaultText).trim(),
    thinkingText: "",
    contentBlocks: [],
    protocolUnknown: [],
    tools: [],
    fileChanges: [],
    artifacts: [],
    resultBlocks: [],
    timeline: [],
    processEvents: [],
    notices: [],
    usage: null,
    meta: {
      outcomeUnknown: isUnknown,
      dispatchBlocked: !isUnknown,
      manualRecoveryRequired: payload.manualRecoveryRequired !== false,
      automaticReplay: false,
      recoveryId: ("recoveryId" in payload && payload.recoveryId) || "",
      errorCode: payload.errorCode || (isUnknown ? "DISPATCH_OUTCOME_UNKNOWN" : "DISPATCH_BLOCKED"),
      // What may have run already must not be offered again.
      retryable: !isUnknown && !("retryable" in payload && !payload.retryable),
      projected: true,
    },
  };
}

export function closeRecoveryProjection(
  { session, recoveryTurns }: CachedSession,
  turn: LiveTurn,
  event: RecoveryEvent,
): void {
  const { type, ts, payload } = event;
  const record = recoveryRecord(event);
  const assistant = record.assistantText;
  closeStreamingBlocks(turn, ts);
  closePrompts(turn);
  turn.phase = "done";
  turn.recoveryEvent = null;
  turn.final = { type, ts, payload: { ...payload, assistant, record } };
  settleSession(session);
  session.attention = "failed";
  recoveryTurns.add(turn.turnId);
  upsertCommittedMessage(session, {
    role: "assistant",
    content: assistant,
    record,
    failed: true,
    turnId: turn.turnId,
    timestamp: new Date(ts).toISOString(),
    meta: record.meta,
  });
}
