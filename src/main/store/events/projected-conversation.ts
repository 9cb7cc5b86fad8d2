/*
 * Rebuilds a session's chat messages from the turn rows and stored events, without writing
 * anything. The newest rows are read and caught up with their events, then put oldest first, and
 * each turn yields its user messages followed by at most one assistant message. The answer
 * combines two sources: the stored event that ended the turn, which may carry a full turn record,
 * and the projection, which fills in whatever that event lacks. Where no record was stored, one is
 * built from the projection alone.
 */
import type {
  ConversationMessage,
  MessageMeta,
  RecoveryMeta,
  ScheduledDraftCard,
  StoredTurnRecord,
  TurnEndType,
} from "../../../shared/records/index.ts";
import type { TurnTerminalPayload } from "../../../shared/runtime-events/index.ts";
import { DISPATCH_OUTCOME_UNKNOWN_ASSISTANT } from "../../../shared/runtime-events/index.ts";
import { fieldsOf, type Stored } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { currentTurnRecord } from "../messages/index.ts";
import { ASSISTANT_LIMIT, asText, firstAsText } from "./compaction/values.ts";
import { parseRecord } from "./json.ts";
import { type ProjectionRow, projectionOf, TURN_TIME } from "./projection-rows.ts";
import { scheduledDraftOf, type TurnProjection } from "./turn-projection.ts";
import { type ProjectedUserMessage, userMessagesOf } from "./user-messages.ts";

/** A conversation message rebuilt from a turn's projection, in the form of a stored one. */
export type ProjectedConversationItem = ConversationMessage & {
  id: string;
  role: "user" | "assistant";
  content: string;
  turnId: string;
  /** ISO 8601. */
  timestamp: string;
  meta: MessageMeta;
};

type TerminalEvent = { ts: number; payload_json: string };

/**
 * Marks a message as rebuilt. A stored record that names its own source keeps it, while the
 * message's meta gets this value in either case.
 */
const SOURCE = "tovix-projection";

/**
 * The limit counts turns, not messages: with a limit of 2, two turns that each have one user
 * message and an answer give four items.
 */
export function projectConversation(
  db: Db,
  sessionId: string,
  limit: number,
  includeOpen: boolean,
): ProjectedConversationItem[] {
  return newestTurns(db, sessionId, limit, includeOpen).flatMap((turn) => itemsOf(db, turn));
}

/**
 * Sorting downwards before the LIMIT picks the newest turns, and the reverse afterwards restores
 * reading order; an ascending sort would pick the oldest ones. Turns with equal times are ordered
 * by rowid. Binding 1 for includeOpen makes the OR true for each row, so open turns pass too.
 */
function newestTurns(db: Db, sessionId: string, limit: number, includeOpen: boolean): TurnProjection[] {
  return db
    .all<ProjectionRow>(
      `SELECT * FROM turn_projection WHERE session_id = ? AND (terminal_type IS NOT NULL OR ?)
       ORDER BY ${TURN_TIME} DESC, rowid DESC LIMIT ?`,
      sessionId,
      includeOpen ? 1 : 0,
      limit,
    )
    .map((row) => projectionOf(db, row))
    .reverse();
}

/**
 * The ending event is looked up only for a turn whose projection has a terminal type, which spares
 * open turns the query. User messages come before the answer regardless of their timestamps.
 */
function itemsOf(db: Db, turn: TurnProjection): ProjectedConversationItem[] {
  const messages = userMessagesOf(turn).map((message, index) => userItem(turn, message, index));
  const answer = assistantItem(db, turn, turn.terminalType ? terminalEventOf(db, turn) : undefined);
  return answer ? [...messages, answer] : messages;
}

/**
 * A turn can hold several events that ended it: a dispatch in doubt is announced again after each restart, and
 * a real end may follow it. The latest one speaks for the turn, and a real end goes before a doubt.
 */
function terminalEventOf(db: Db, turn: TurnProjection): TerminalEvent | undefined {
  // With turn.completed at seq 5 and an outcome in doubt at seq 9, the first query finds seq 5 and
  // the second does not run.
  return (
    db.get<TerminalEvent>(
      `SELECT ts, payload_json FROM runtime_events WHERE session_id = ? AND turn_id = ?
         AND type IN ('turn.completed', 'turn.failed', 'turn.interrupted', 'turn.stalled')
       ORDER BY seq DESC LIMIT 1`,
      turn.sessionId,
      turn.turnId,
    ) ??
    db.get<TerminalEvent>(
      `SELECT ts, payload_json FROM runtime_events WHERE session_id = ? AND turn_id = ?
         AND type IN ('turn.dispatch_outcome_unknown', 'turn.dispatch_blocked')
       ORDER BY seq DESC LIMIT 1`,
      turn.sessionId,
      turn.turnId,
    )
  );
}

function userItem(
  turn: TurnProjection,
  message: ProjectedUserMessage,
  index: number,
): ProjectedConversationItem {
  // A steering message without a number falls back on its index, so the ids within a turn stay
  // distinct: at index 1 the id ends in ":user:steer:1".
  const steerSeq = message.steerSeq ?? null;
  // A message without its own time gets the turn's start plus its index in milliseconds, which
  // keeps the order: a start of 1000 and index 2 give 1002.
  const startedAt = turn.startedAt ?? turn.updatedAt;
  return {
    id: `projection:${turn.turnId}:user${message.steer ? `:steer:${steerSeq ?? index}` : ""}`,
    role: "user",
    content: message.text,
    ...(message.files ? { files: message.files } : {}),
    turnId: turn.turnId,
    timestamp: isoTime(message.ts ?? startedAt + index),
    meta: { canonicalSource: SOURCE, projected: true, ...(message.steer ? { steer: true, steerSeq } : {}) },
  };
}

/**
 * Answers null only for a running turn that has neither a terminal type nor text. A turn that has
 * ended gets a message even when its content is empty.
 */
function assistantItem(
  db: Db,
  turn: TurnProjection,
  event: TerminalEvent | undefined,
): ProjectedConversationItem | null {
  const payload: Stored<TurnTerminalPayload> = parseRecord(event?.payload_json);
  const content = assistantTextOf(turn, payload);
  if (turn.status === "running" && !turn.terminalType && !content) return null;

  // An open turn has neither of the first two times, so its answer is dated by its last folded
  // event.
  const terminalAt = turn.terminalAt ?? event?.ts ?? turn.updatedAt;
  const terminal = terminalOf(db, turn);
  // Interrupted and stalled turns do not count as failed, but a dispatch that was blocked or is in
  // doubt does.
  const failed =
    terminal === "turn.failed" || turn.status === "outcome_unknown" || turn.status === "dispatch_blocked";
  const scheduledDraft = scheduledDraftOf(payload) ?? turn.payload.scheduledDraft;
  // The draft goes through currentTurnRecord inside a bare record, so it gets the same treatment
  // as one that sits in a stored record.
  const draft = currentTurnRecord({ meta: { scheduledDraft } }).meta?.scheduledDraft ?? undefined;
  // A stored record is preferred because it holds tools, blocks and usage that the projection
  // cannot supply. Only its answer is replaced, since that may have been cut for storage.
  const record = isPlainRecord(payload.record)
    ? { ...currentTurnRecord(payload.record), assistantText: uncut(turn, payload.record.assistantText) }
    : recordFrom(turn, { terminal, terminalAt, failed, content, draft });
  // The projection's draft is added only where the record has none, so a record's own draft is not
  // replaced.
  const meta = record.meta ?? {};
  const missingDraft = draft && !meta.scheduledDraft ? { scheduledDraft: draft } : {};
  // The spread order matters: in the message's meta, the terminal, the recovery facts and the
  // source come after the record's meta and override it.
  return {
    id: `projection:${turn.turnId}:assistant`,
    role: "assistant",
    content,
    turnId: turn.turnId,
    timestamp: isoTime(terminalAt),
    record: {
      ...record,
      meta: { ...meta, canonicalSource: meta.canonicalSource || SOURCE, projected: true, ...missingDraft },
    },
    ...(failed ? { failed } : {}),
    meta: {
      ...meta,
      terminal,
      ...recoveryFacts(turn),
      canonicalSource: SOURCE,
      projected: true,
      ...missingDraft,
    },
  };
}

/**
 * Candidates stand in order of preference: the ending event's own answer, its record's answer,
 * then what the projection gathered. Trimming turns an answer of mere whitespace into an empty
 * string, and assistantItem then leaves out an open turn that has nothing else.
 */
function assistantTextOf(turn: TurnProjection, payload: Stored<TurnTerminalPayload>): string {
  return firstAsText(
    uncut(turn, payload.assistant),
    uncut(turn, fieldsOf(payload.record).assistantText),
    turn.assistantText,
    turn.payload.assistant,
    turn.status === "outcome_unknown" ? DISPATCH_OUTCOME_UNKNOWN_ASSISTANT : "",
  ).trim();
}

/** Events are stored with a long answer cut; the projection still has the whole of it. */
function uncut(turn: TurnProjection, stored: unknown): string {
  const text = asText(stored);
  // Only the first ASSISTANT_LIMIT characters are compared, so whatever follows them in the stored
  // text does not matter. If the limit were 5, a stored "Hello..." and a projected "Hello world"
  // would give "Hello world". A stored answer that begins differently is returned as it is.
  const wasCut =
    text.length > ASSISTANT_LIMIT && turn.assistantText.startsWith(text.slice(0, ASSISTANT_LIMIT));
  return wasCut ? turn.assistantText : text;
}

/** An open turn that has a text already is shown as one that stalled, unless only the ledger got its end. */
function terminalOf(db: Db, turn: TurnProjection): TurnEndType {
  if (turn.terminalType) return turn.terminalType;
  if (turn.status === "outcome_unknown") return "turn.dispatch_outcome_unknown";
  if (turn.status === "dispatch_blocked") return "turn.dispatch_blocked";
  const row = db.get<{ end: TurnEndType | null }>(
    "SELECT terminal_type AS end FROM turn_inputs WHERE turn_id = ?",
    turn.turnId,
  );
  // A turn without a row there and a row whose end is still null both come out as stalled.
  return row?.end ?? "turn.stalled";
}

/** What the page needs to offer the right way on after a dispatch in doubt. */
function recoveryFacts(turn: TurnProjection): RecoveryMeta {
  // Only an explicit false lifts the need for manual recovery; a missing value counts as true.
  const manualRecoveryRequired = turn.payload.manualRecoveryRequired !== false;
  if (turn.status === "outcome_unknown") {
    return { outcomeUnknown: true, manualRecoveryRequired, recoveryId: firstAsText(turn.payload.recoveryId) };
  }
  if (turn.status === "dispatch_blocked") {
    return { dispatchBlocked: true, manualRecoveryRequired, retryable: true };
  }
  return {};
}

/**
 * Values that assistantItem has already worked out, handed over so that the record and the message
 * around it agree.
 */
type Ending = {
  terminal: TurnEndType;
  terminalAt: number;
  failed: boolean;
  content: string;
  draft?: ScheduledDraftCard;
};

/** A turn record for a turn that left none: what the projection knows, and nothing where it knows nothing. */
function recordFrom(turn: TurnProjection, ending: Ending): StoredTurnRecord {
  const startedAt = turn.startedAt ?? turn.updatedAt;
  const outcomeUnknown = turn.status === "outcome_unknown";
  // The duration is held at zero when the end lies before the start: a start of 5000 and an end of
  // 4000 give 0, not -1000.
  return {
    turnId: turn.turnId,
    sessionId: turn.sessionId,
    startedAt,
    endedAt: ending.terminalAt,
    terminal: ending.terminal,
    user: turn.userText ? { text: turn.userText, files: null } : null,
    assistantText: ending.content,
    thinkingText: turn.thinkingText,
    contentBlocks: [],
    protocolUnknown: [],
    tools: [],
    fileChanges: [],
    artifacts: [],
    resultBlocks: [],
    timeline: [],
    activityLabel: turn.activityLabel,
    durationMs: Math.max(0, ending.terminalAt - startedAt),
    totalCostUsd: null,
    engineMessageId: null,
    processEvents: [],
    notices: [],
    usage: null,
    meta: {
      terminal: ending.terminal,
      failed: ending.failed,
      outcomeUnknown,
      dispatchBlocked: turn.status === "dispatch_blocked",
      manualRecoveryRequired: outcomeUnknown && turn.payload.manualRecoveryRequired !== false,
      recoveryId: outcomeUnknown ? firstAsText(turn.payload.recoveryId) : "",
      retryable: turn.status === "dispatch_blocked",
      stalled: ending.terminal === "turn.stalled",
      interrupted: ending.terminal === "turn.interrupted",
      resultFromCli: false,
      toolsSummary: { count: turn.toolCount },
      canonicalSource: SOURCE,
      projected: true,
      ...(ending.draft ? { scheduledDraft: ending.draft } : {}),
    },
  };
}

function isoTime(milliseconds: number): string {
  // toISOString throws a RangeError for NaN or a time out of range, so one bad time would fail the
  // whole conversation.
  return new Date(milliseconds).toISOString();
}
