/*
 * Folds runtime events one at a time into the state of their turn, without touching the database.
 * foldRuntimeEvent looks up a fold by the event's type, merges the fields it returns and notes
 * which event came last. Events must arrive in order and once each, because text is appended and
 * tools and notices are counted. The same folds serve whole events on arrival and stored ones when
 * a lagging row is caught up, so their result may depend only on the projection and the event.
 */
import type { DispatchOutcomeEventType, TerminalEventType } from "../../../shared/records/index.ts";
import type {
  DispatchBlockedPayload,
  RuntimeEventPayload,
  RuntimeEventType,
  UserCommittedPayload,
} from "../../../shared/runtime-events/index.ts";
import {
  DISPATCH_BLOCKED_ASSISTANT,
  DISPATCH_OUTCOME_UNKNOWN_ASSISTANT,
} from "../../../shared/runtime-events/index.ts";
import { fieldsOf, type LooseRecord, type Stored } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { asText, firstAsText } from "./compaction/values.ts";
import { ownMessage, type ProjectionFacts, steeredMessage, writeUserMessage } from "./user-messages.ts";

/**
 * Only a running turn is caught up on reading. An event that moves a turn to another status must
 * therefore have its row written at once.
 */
export type TurnProjectionStatus =
  "running" | "completed" | "failed" | "interrupted" | "stalled" | "outcome_unknown" | "dispatch_blocked";

/** What is needed to show a turn again without asking the engine, folded from the turn's events. */
export type TurnProjection = {
  sessionId: string;
  turnId: string;
  status: TurnProjectionStatus;
  userText: string;
  /**
   * Grows with each piece of text until a checked, final or ending event that brings a whole
   * answer replaces it.
   */
  assistantText: string;
  thinkingText: string;
  /** The tool that started last. */
  activityLabel: string | null;
  toolCount: number;
  noticeCount: number;
  /**
   * Taken from the first turn.started and kept when the turn starts again.
   */
  startedAt: number | null;
  /**
   * The time of the event folded last, even if an earlier one had a later time.
   */
  updatedAt: number;
  terminalAt: number | null;
  terminalType: TerminalEventType | DispatchOutcomeEventType | null;
  /**
   * Facts that have no column of their own, among them lastEventId, from which a lagging row is
   * caught up.
   */
  payload: ProjectionFacts;
};

/** The fields of an event that folding reads; stored events of any age have them. */
export type FoldedEvent<Type extends RuntimeEventType = RuntimeEventType> = {
  id: string;
  type: Type;
  ts: number;
  payload: Stored<RuntimeEventPayload<Type>>;
};

/**
 * A fold returns only the fields it changes. Types without one still move updatedAt and the last
 * event.
 */
type Folds = {
  readonly [Type in RuntimeEventType]?: (
    projection: TurnProjection,
    event: FoldedEvent<Type>,
  ) => Partial<TurnProjection>;
};

/**
 * These must cover the facts that foldDispatchOutcome writes: a key added there and not here would
 * outlive the turn's real end.
 */
const DISPATCH_OUTCOME_KEYS = [
  "assistant",
  "recoveryId",
  "manualRecoveryRequired",
  "automaticReplay",
  "retryable",
  "errorCode",
];

/**
 * The payload names no last event yet, so at least one event has to be folded in before the
 * projection is written.
 */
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
  // The payload starts from the folded one, not the old one, or facts that foldTerminal removed
  // would come back. An event without a draft leaves an earlier draft in place.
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

const countNotice = ({ noticeCount }: TurnProjection) => ({ noticeCount: noticeCount + 1 });

/**
 * Pieces add up and a whole answer replaces them: "Hel" and "lo" give "Hello", and a final
 * "Hello!" then gives "Hello!" rather than both. With ??, an empty final answer also replaces the
 * text; only a missing one keeps it.
 */
const FOLDS: Folds = {
  "assistant.delta": ({ assistantText }, { payload }) => ({
    assistantText: assistantText + asText(payload.text),
  }),
  "assistant.thinking.delta": ({ thinkingText }, { payload }) => ({
    thinkingText: thinkingText + asText(payload.text),
  }),
  "assistant.unchecked": ({ assistantText, payload: facts }, { payload }) => ({
    assistantText: assistantText + asText(payload.text),
    payload: { ...facts, awaitsCheck: true },
  }),
  "assistant.checked": ({ assistantText }, { payload }) => ({
    assistantText: asText(payload.assistant ?? assistantText),
  }),
  "assistant.final": ({ assistantText }, { payload }) => ({
    assistantText: asText(payload.assistant ?? assistantText),
  }),
  "turn.started": foldStart,
  "user.committed": (projection, { payload, ts }) =>
    payload.steer
      ? writeUserMessage(projection, steeredMessage(payload, ts))
      : foldOwnMessage(projection, payload, projection.startedAt ?? ts),
  "tool.started": ({ toolCount, activityLabel }, { payload }) => ({
    toolCount: toolCount + 1,
    activityLabel: firstAsText(payload.name, activityLabel) || null,
  }),
  "engine.notice": countNotice,
  "engine.warning": countNotice,
  "engine.stderr": countNotice,
  "turn.dispatch_outcome_unknown": (projection, event) => foldDispatchOutcome(projection, event.type, event),
  "turn.dispatch_blocked": (projection, event) => foldDispatchOutcome(projection, event.type, event),
  "turn.completed": (projection, event) => foldTerminal(projection, event.type, "completed", event),
  "turn.failed": (projection, event) => foldTerminal(projection, event.type, "failed", event),
  "turn.interrupted": (projection, event) => foldTerminal(projection, event.type, "interrupted", event),
  "turn.stalled": (projection, event) => foldTerminal(projection, event.type, "stalled", event),
};

function foldByType<Type extends RuntimeEventType>(
  projection: TurnProjection,
  event: FoldedEvent<Type>,
): Partial<TurnProjection> {
  // The type parameter ties the event to the fold of its own type, which a plain union would not
  // let the compiler see.
  const fold: Folds[Type] = FOLDS[event.type];
  return fold?.(projection, event) ?? {};
}

function foldStart(projection: TurnProjection, event: FoldedEvent<"turn.started">): Partial<TurnProjection> {
  const startedAt = projection.startedAt ?? event.ts;
  // An unprompted turn has no user message, so whatever the projection holds of one is left alone.
  const message = event.payload.unprompted ? {} : foldOwnMessage(projection, event.payload, startedAt);
  return { status: "running", startedAt, ...message };
}

function foldOwnMessage(
  projection: TurnProjection,
  payload: Stored<UserCommittedPayload>,
  ts: number,
): Partial<TurnProjection> {
  // Both turn.started and user.committed can bring the user's own message, so an event without
  // text keeps the text that is already there.
  const userText = firstAsText(payload.text, projection.userText);
  return { userText, ...writeUserMessage(projection, ownMessage(userText, payload.files, ts)) };
}

function foldTerminal(
  projection: TurnProjection,
  terminalType: TerminalEventType,
  status: TurnProjectionStatus,
  event: FoldedEvent<TerminalEventType>,
): Partial<TurnProjection> {
  // A real end settles an earlier doubt, so the facts about recovery go, while others such as the
  // scheduled draft stay.
  const kept = Object.entries(projection.payload).filter(([key]) => !DISPATCH_OUTCOME_KEYS.includes(key));
  return {
    status,
    terminalType,
    terminalAt: event.ts,
    assistantText: firstAsText(event.payload.assistant, projection.assistantText),
    payload: Object.fromEntries(kept),
  };
}

function foldDispatchOutcome(
  projection: TurnProjection,
  terminalType: DispatchOutcomeEventType,
  event: { ts: number; payload: Stored<DispatchBlockedPayload & { recoveryId: string }> },
): Partial<TurnProjection> {
  const blocked = terminalType === "turn.dispatch_blocked";
  const { payload } = event;
  // This text replaces any streamed answer in assistantText and is also kept among the facts.
  const assistant = firstAsText(
    payload.assistant,
    blocked ? DISPATCH_BLOCKED_ASSISTANT : DISPATCH_OUTCOME_UNKNOWN_ASSISTANT,
  );
  // Missing flags take the cautious side: manual recovery is required and automatic replay is off.
  // Only a blocked dispatch can be retryable, and it is unless the event says false.
  return {
    status: blocked ? "dispatch_blocked" : "outcome_unknown",
    terminalType,
    terminalAt: event.ts,
    assistantText: assistant,
    payload: {
      ...projection.payload,
      assistant,
      recoveryId: asText(payload.recoveryId),
      manualRecoveryRequired: payload.manualRecoveryRequired !== false,
      automaticReplay: payload.automaticReplay === true,
      retryable: blocked && payload.retryable !== false,
      errorCode: firstAsText(payload.errorCode, blocked ? "DISPATCH_BLOCKED" : "DISPATCH_OUTCOME_UNKNOWN"),
    },
  };
}

/** The scheduled-task card that an event brings, on its own, in its record or in its facts. */
export function scheduledDraftOf(payload: LooseRecord): LooseRecord | null {
  // The first plain record wins, so a malformed draft does not hide a good one further down: with
  // a string in payload.scheduledDraft and a record in payload.meta, the latter is returned.
  // mayLagBehind asks here too, so an event with a card has its row written at once.
  const candidates = [
    payload.scheduledDraft,
    fieldsOf(fieldsOf(payload.record).meta).scheduledDraft,
    fieldsOf(payload.meta).scheduledDraft,
  ];
  return candidates.find(isPlainRecord) ?? null;
}
