import {
  DISPATCH_BLOCKED_ASSISTANT,
  DISPATCH_OUTCOME_UNKNOWN_ASSISTANT,
  type DispatchOutcomeEventType,
  type LooseRecord,
  type TerminalEventType,
} from "../../../shared/runtime-events/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { firstText, recordOrEmpty, textOf } from "./compaction/values.ts";
import { ownMessage, steeredMessage, writeUserMessage } from "./user-messages.ts";

export type TurnProjectionStatus =
  "running" | "completed" | "failed" | "interrupted" | "stalled" | "outcome_unknown" | "dispatch_blocked";

/** What is needed to show a turn again without asking the engine, folded from the turn's events. */
export type TurnProjection = {
  sessionId: string;
  turnId: string;
  status: TurnProjectionStatus;
  userText: string;
  assistantText: string;
  thinkingText: string;
  /** The tool that started last. */
  activityLabel: string | null;
  toolCount: number;
  noticeCount: number;
  startedAt: number | null;
  updatedAt: number;
  terminalAt: number | null;
  terminalType: TerminalEventType | DispatchOutcomeEventType | null;
  /** `userMessages`, the last event, a scheduled draft, and how to recover from a dispatch in doubt. */
  payload: LooseRecord;
};

/** The fields of an event that folding reads; stored events of any age have them. */
export type FoldedEvent = { id: string; type: string; ts: number; payload: LooseRecord };

const DISPATCH_OUTCOME_KEYS = [
  "assistant",
  "recoveryId",
  "manualRecoveryRequired",
  "automaticReplay",
  "retryable",
  "errorCode",
];

export function newTurnProjection(sessionId: string, turnId: string, ts: number): TurnProjection {
  return {
    sessionId,
    turnId,
    status: "running",
    userText: "",
    assistantText: "",
    thinkingText: "",
    activityLabel: null,
    toolCount: 0,
    noticeCount: 0,
    startedAt: null,
    updatedAt: ts,
    terminalAt: null,
    terminalType: null,
    payload: {},
  };
}

export function foldRuntimeEvent(projection: TurnProjection, event: FoldedEvent): TurnProjection {
  const next = { ...projection, ...foldByType(projection, event), updatedAt: event.ts };
  const scheduledDraft = scheduledDraftOf(event.payload);
  return {
    ...next,
    payload: {
      ...next.payload,
      lastEventType: event.type,
      lastEventId: event.id,
      ...(scheduledDraft ? { scheduledDraft } : {}),
    },
  };
}

function foldByType(projection: TurnProjection, event: FoldedEvent): Partial<TurnProjection> {
  const { payload, ts } = event;
  switch (event.type) {
    case "assistant.delta":
      return { assistantText: projection.assistantText + textOf(payload.text) };
    case "assistant.thinking.delta":
      return { thinkingText: projection.thinkingText + textOf(payload.text) };
    case "assistant.final":
      return { assistantText: textOf(payload.assistant ?? projection.assistantText) };
    case "turn.started":
      return foldStart(projection, event);
    case "user.committed":
      return payload.steer
        ? writeUserMessage(projection, steeredMessage(payload, ts))
        : foldOwnMessage(projection, payload, projection.startedAt ?? ts);
    case "tool.started":
      return {
        toolCount: projection.toolCount + 1,
        activityLabel: firstText(payload.name, projection.activityLabel) || null,
      };
    case "engine.notice":
    case "engine.warning":
    case "engine.stderr":
      return { noticeCount: projection.noticeCount + 1 };
    case "turn.dispatch_outcome_unknown":
    case "turn.dispatch_blocked":
      return foldDispatchOutcome(projection, event.type, event);
    case "turn.completed":
      return foldTerminal(projection, event.type, "completed", event);
    case "turn.failed":
      return foldTerminal(projection, event.type, "failed", event);
    case "turn.interrupted":
      return foldTerminal(projection, event.type, "interrupted", event);
    case "turn.stalled":
      return foldTerminal(projection, event.type, "stalled", event);
    default:
      return {};
  }
}

function foldStart(projection: TurnProjection, event: FoldedEvent): Partial<TurnProjection> {
  const startedAt = projection.startedAt ?? event.ts;
  return { status: "running", startedAt, ...foldOwnMessage(projection, event.payload, startedAt) };
}

function foldOwnMessage(
  projection: TurnProjection,
  payload: LooseRecord,
  ts: number,
): Partial<TurnProjection> {
  const userText = firstText(payload.text, projection.userText);
  return { userText, ...writeUserMessage(projection, ownMessage(userText, payload.files, ts)) };
}

function foldTerminal(
  projection: TurnProjection,
  terminalType: TerminalEventType,
  status: TurnProjectionStatus,
  event: FoldedEvent,
): Partial<TurnProjection> {
  const kept = Object.entries(projection.payload).filter(([key]) => !DISPATCH_OUTCOME_KEYS.includes(key));
  return {
    status,
    terminalType,
    terminalAt: event.ts,
    assistantText: firstText(event.payload.assistant, projection.assistantText),
    payload: Object.fromEntries(kept),
  };
}

function foldDispatchOutcome(
  projection: TurnProjection,
  terminalType: DispatchOutcomeEventType,
  event: FoldedEvent,
): Partial<TurnProjection> {
  const blocked = terminalType === "turn.dispatch_blocked";
  const { payload } = event;
  const assistant = firstText(
    payload.assistant,
    blocked ? DISPATCH_BLOCKED_ASSISTANT : DISPATCH_OUTCOME_UNKNOWN_ASSISTANT,
  );
  return {
    status: blocked ? "dispatch_blocked" : "outcome_unknown",
    terminalType,
    terminalAt: event.ts,
    assistantText: assistant,
    payload: {
      ...projection.payload,
      assistant,
      recoveryId: textOf(payload.recoveryId),
      manualRecoveryRequired: payload.manualRecoveryRequired !== false,
      automaticReplay: payload.automaticReplay === true,
      retryable: blocked && payload.retryable !== false,
      errorCode: firstText(payload.errorCode, blocked ? "DISPATCH_BLOCKED" : "DISPATCH_OUTCOME_UNKNOWN"),
    },
  };
}

/** The scheduled-task card that an event brings, on its own, in its record or in its facts. */
export function scheduledDraftOf(payload: LooseRecord): LooseRecord | null {
  const candidates = [
    payload.scheduledDraft,
    recordOrEmpty(recordOrEmpty(payload.record).meta).scheduledDraft,
    recordOrEmpty(payload.meta).scheduledDraft,
  ];
  return candidates.find(isPlainRecord) ?? null;
}
