import type { RuntimeEvent, RuntimeEventOf } from "../../../shared/runtime-events/index.ts";
import { type LiveTurn, newLiveTurn } from "../model/index.ts";
import { endingAsText } from "../view/ending.ts";
import { applyEffect, enterPhase } from "./event-effects.ts";
import { amendAnswer, removeSupersededAssistant, upsertCommittedMessage } from "./messages/index.ts";
import { addNotice, isEngineNotice } from "./notices.ts";
import { isRecoveryProjectionEvent } from "./recovery.ts";
import { type RuntimeSession, settleSession } from "./runtime-session.ts";
import type { CachedSession } from "./session-cache.ts";
import { commitAnswer, endLiveTurn, isTerminalEvent, type TerminalEvent } from "./turn-end.ts";

/** A turn ended just now, not in a replay of what was. */
export interface TurnOutcome {
  sessionId: string;
  turnId: string;
  type: TerminalEvent["type"];
  ok: boolean;
  /** 0 when the page did not see the turn start. */
  durationMs: number;
  /** How it ended, in the user's language. */
  snippet: string;
}

export type TurnEndListener = (outcome: TurnOutcome) => void;

const TASK_EVENT = /^(?:task|agent)\./;

/** Takes one event into its conversation. Answers the turn's outcome when the event ended it. */
export function applyRuntimeEvent(cached: CachedSession, event: RuntimeEvent): TurnOutcome | null {
  const { session } = cached;
  if (Number.isInteger(event.seq)) {
    if (event.seq <= cached.eventSeq) return null;
    cached.eventSeq = event.seq;
  }
  if (applyToSession(cached, event)) return null;
  const { turnId } = event;
  if (!turnId) {
    if (isEngineNotice(event) && session.liveTurn) addNotice(session.liveTurn, event);
    return null;
  }
  if (cached.terminalTurns.has(turnId)) return null;
  if (isTerminalEvent(event)) return endTurn(cached, event, turnId);
  if (cached.recoveryTurns.has(turnId) || !isOfCurrentTurn(session, turnId)) return null;
  // A task is written down before its turn starts, and the start may still be put off.
  if (TASK_EVENT.test(event.type) && session.liveTurn?.turnId !== turnId) return null;

  const turn = ensureLiveTurn(session, turnId, event.ts);
  turn.updatedAt = event.ts;
  // Reading attachments or installing a program comes before the turn's start, and may take minutes: Stop must show.
  if (session.phase === "idle" && isEngineNotice(event) && event.payload.notice?.level === "progress")
    enterPhase(turn, session, "starting");
  if (isRecoveryProjectionEvent(event)) {
    enterPhase(turn, session, "recovery_required");
    turn.recoveryEvent = event;
  } else applyEffect(turn, event, session);
  return null;
}

/** What concerns the conversation, whichever turn it comes with. False for the events of turns. */
function applyToSession(cached: CachedSession, event: RuntimeEvent): boolean {
  const { session } = cached;
  switch (event.type) {
    case "assistant.supersedes":
      removeSupersededAssistant(session, event.payload.supersedes);
      // Where its end came just before, it was not drawn from the conversation yet.
      if (session.liveTurn?.final && session.liveTurn.turnId === event.payload.supersedes)
        session.liveTurn = null;
      return true;
    case "assistant.checked":
      amendAnswer(session, event.turnId, event.payload);
      return true;
    case "user.committed":
      if (!event.turnId || !cached.terminalTurns.has(event.turnId)) commitUserMessage(session, event);
      return true;
    case "queue.updated":
      session.queue = event.payload.items;
      return true;
    case "prompt_suggestions.updated":
      session.promptSuggestions = event.payload.suggestions;
      return true;
    case "character.application":
      session.characterApplication = { ...event.payload, turnId: event.turnId };
      return true;
    case "turn.started":
      startTurn(cached, event);
      return true;
    default:
      return false;
  }
}

function commitUserMessage(session: RuntimeSession, event: RuntimeEventOf<"user.committed">): void {
  const { text, files, steer, steerSeq } = event.payload;
  const steering = steer ? { steer: true, steerSeq } : null;
  upsertCommittedMessage(session, {
    role: "user",
    content: text,
    ...(files && { files }),
    ...(event.turnId && { turnId: event.turnId }),
    timestamp: new Date(event.ts).toISOString(),
    ...(steering && { ...steering, meta: steering }),
  });
}

/** A turn that is over here takes no further events: shown as started, it would never end. */
function startTurn(
  { session, terminalTurns, recoveryTurns }: CachedSession,
  event: RuntimeEventOf<"turn.started">,
): void {
  const { turnId, ts } = event;
  if (!turnId || terminalTurns.has(turnId) || recoveryTurns.has(turnId)) return;
  const turn = ensureLiveTurn(session, turnId, ts);
  turn.speaker = event.payload.speaker ?? null;
  enterPhase(turn, session, "starting");
  session.attention = null;
  session.characterApplication = null;
}

/**
 * A late word of an earlier turn must not push the running one off the screen, nor bring back one that has its
 * answer. Only its start makes a turn the current one while another runs.
 */
function isOfCurrentTurn({ turnId: running, liveTurn, committedMessages }: RuntimeSession, turnId: string) {
  if (running) return running === turnId;
  const isAnswered = () =>
    committedMessages.some((message) => message.role === "assistant" && message.turnId === turnId);
  return liveTurn?.turnId === turnId || !isAnswered();
}

/** The record of the turn: a new one, unless the turn is on screen already. */
function ensureLiveTurn(session: RuntimeSession, turnId: string, ts: number): LiveTurn {
  const { liveTurn } = session;
  const turn = liveTurn?.turnId === turnId ? liveTurn : newLiveTurn(turnId, ts);
  session.liveTurn = turn;
  session.turnId = turnId;
  session._turnStartedAt ||= Date.now();
  return turn;
}

function endTurn(cached: CachedSession, event: TerminalEvent, turnId: string): TurnOutcome | null {
  const { session, terminalTurns, recoveryTurns } = cached;
  recoveryTurns.delete(turnId);
  terminalTurns.add(turnId);
  if (!isOfCurrentTurn(session, turnId)) {
    commitAnswer(session, event, null);
    return null;
  }
  const { _turnStartedAt } = session;
  const turn = ensureLiveTurn(session, turnId, event.ts);
  turn.updatedAt = event.ts;
  endLiveTurn(turn, event);
  settleSession(session);
  commitAnswer(session, event, turn);
  return {
    sessionId: session.sessionId,
    turnId,
    type: event.type,
    ok: event.type === "turn.completed",
    durationMs: _turnStartedAt ? Date.now() - _turnStartedAt : 0,
    snippet: endingAsText(turn),
  };
}
