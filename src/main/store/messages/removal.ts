import type { Db } from "../db/index.ts";
import type { BlobLinks } from "./blob-links.ts";
import type { MessageRole } from "./envelope.ts";
import { historyFlagKey, writeFlag } from "./flags.ts";
import { markWordsToForget } from "./search.ts";

/**
 * Takes messages away together with everything that would show them again: the projections of their turns,
 * which pages merge in, their events, which can be read again, the open inputs, which a restart would announce
 * or run, old transcripts, which are imported into an empty conversation, and what a character remembers of them.
 * One transaction holds it all, so a removed turn stays gone.
 *
 * The rows of turn inputs stay: they keep a phone command or a scheduled run that is delivered twice from
 * running twice.
 */
export class MessageRemoval {
  readonly #db: Db;
  readonly #blobLinks: BlobLinks;

  constructor(db: Db, blobLinks: BlobLinks) {
    this.#db = db;
    this.#blobLinks = blobLinks;
  }

  removeLast(sessionId: string, role?: MessageRole): boolean {
    return this.#db.transaction(() => {
      const last = this.#db.get<{ seq: number; role: string }>(
        "SELECT seq, role FROM messages WHERE session_id = ? ORDER BY seq DESC LIMIT 1",
        sessionId,
      );
      if (!last || (role && role !== last.role)) return false;
      const turns = this.#turnsFrom(sessionId, last.seq);
      this.#deleteMessages(sessionId, last.seq);
      this.#forgetTurns(sessionId, turns);
      return true;
    })();
  }

  deleteFromTurn(sessionId: string, turnId: string): number {
    if (!turnId) return 0;
    return this.#db.transaction(() => {
      const first = this.#db.get<{ seq: number; createdAt: number }>(
        `SELECT seq, created_at AS createdAt FROM messages
         WHERE session_id = ? AND turn_id = ? ORDER BY seq LIMIT 1`,
        sessionId,
        turnId,
      );
      if (!first) return 0;
      const stored = this.#turnsFrom(sessionId, first.seq);
      const turns = [
        ...stored,
        ...this.#repetitionsOf(sessionId, stored),
        ...this.#unstoredTurnsSince(sessionId, first.seq, first.createdAt),
      ];
      const removed = this.#deleteMessages(sessionId, first.seq);
      this.#forgetTurns(sessionId, turns);
      return removed;
    })();
  }

  /** For an answer that was withdrawn and stays on record. */
  forgetMemoryOf(messageId: string): void {
    this.#db.run(
      `UPDATE character_scene_memory SET invalidated_at = ? WHERE invalidated_at IS NULL
         AND (session_id, turn_id) IN (SELECT session_id, turn_id FROM messages WHERE id = ?)`,
      Date.now(),
      messageId,
    );
  }

  clear(sessionId: string): void {
    this.#db.transaction(() => {
      this.#deleteWholeHistory(sessionId);
      this.#db.run(DELETE_EVENTS_BUT_THE_LAST, sessionId, sessionId);
      this.#db.run(EMPTY_EVENTS, sessionId);
      writeFlag(this.#db, historyFlagKey(sessionId), "cleared");
    })();
  }

  deleteConversation(sessionId: string): void {
    this.#db.transaction(() => {
      this.#deleteWholeHistory(sessionId);
      this.#db.run("DELETE FROM runtime_events WHERE session_id = ?", sessionId);
      this.#db.run(DELETE_CHECKPOINT_CONTENTS, sessionId);
      this.#db.run(BLANK_RESTORES, sessionId);
      this.#deleteRows(sessionId, CAST_TABLES);
      writeFlag(this.#db, historyFlagKey(sessionId), "deleted");
    })();
  }

  #deleteWholeHistory(sessionId: string): void {
    this.#deleteMessages(sessionId, 0);
    this.#deleteRows(sessionId, ["turn_projection", ...WORK_TABLES, ...CHARACTER_HISTORY_TABLES]);
    this.#db.run(`${CLOSE_OPEN_INPUTS} AND session_id = ?`, Date.now(), sessionId);
    this.#db.run(
      "UPDATE turn_inputs SET user_text = '', files_json = '[]', metadata_json = '{}' WHERE session_id = ?",
      sessionId,
    );
  }

  #deleteRows(sessionId: string, tables: readonly string[]): void {
    for (const table of tables) this.#db.run(`DELETE FROM ${table} WHERE session_id = ?`, sessionId);
  }

  #deleteMessages(sessionId: string, fromSeq: number): number {
    this.#blobLinks.dropFrom(sessionId, fromSeq);
    const { changes } = this.#db.run(
      "DELETE FROM messages WHERE session_id = ? AND seq >= ?",
      sessionId,
      fromSeq,
    );
    if (changes > 0) markWordsToForget(this.#db);
    const remaining = this.#db.get("SELECT 1 FROM messages WHERE session_id = ? LIMIT 1", sessionId);
    if (!remaining) writeFlag(this.#db, historyFlagKey(sessionId), "cleared");
    return changes;
  }

  #turnsFrom(sessionId: string, fromSeq: number): string[] {
    return this.#db
      .all<{ turnId: string }>(
        `SELECT DISTINCT turn_id AS turnId FROM messages
         WHERE session_id = ? AND seq >= ? AND turn_id IS NOT NULL`,
        sessionId,
        fromSeq,
      )
      .map((row) => row.turnId);
  }

  /** A repetition stores no message of the user, and no answer when it is stopped early. */
  #repetitionsOf(sessionId: string, turnIds: readonly string[]): string[] {
    return this.#db
      .all<{ turnId: string }>(
        `SELECT turn_id AS turnId FROM turn_inputs
         WHERE session_id = ? AND first_turn_id IN (SELECT value FROM json_each(?))`,
        sessionId,
        JSON.stringify(turnIds),
      )
      .map((row) => row.turnId);
  }

  /** Turns that began after the cut and never came to store a message. Waiting inputs have not begun. */
  #unstoredTurnsSince(sessionId: string, cutSeq: number, cutTime: number): string[] {
    return this.#db
      .all<{ turnId: string }>(
        `SELECT turn_id AS turnId FROM turn_projection AS turn
         WHERE session_id = ? AND started_at >= ? AND NOT EXISTS (
           SELECT 1 FROM messages WHERE session_id = turn.session_id AND turn_id = turn.turn_id AND seq < ?)`,
        sessionId,
        cutTime,
        cutSeq,
      )
      .map((row) => row.turnId);
  }

  #forgetTurns(sessionId: string, turnIds: readonly string[]): void {
    this.#db.run(INVALIDATE_MEMORY, Date.now(), sessionId, JSON.stringify(turnIds));
    for (const turnId of turnIds) {
      this.#db.run("DELETE FROM turn_projection WHERE session_id = ? AND turn_id = ?", sessionId, turnId);
      this.#db.run(`${DELETE_EVENTS_BUT_THE_LAST} AND turn_id = ?`, sessionId, sessionId, turnId);
      this.#db.run(`${EMPTY_EVENTS} AND turn_id = ?`, sessionId, turnId);
      const now = Date.now();
      this.#db.run(`${CLOSE_OPEN_INPUTS} AND session_id = ? AND turn_id = ?`, now, sessionId, turnId);
      this.#db.run(`${CANCEL_OPEN_TASKS} AND session_id = ? AND turn_id = ?`, now, sessionId, turnId);
      this.#db.run(
        `${DROP_OPEN_RECOVERIES} AND session_id = ? AND source_turn_id = ?`,
        now,
        sessionId,
        turnId,
      );
    }
  }
}

/**
 * A session's last event stays as an empty shell: the next one is numbered after it, and readers follow by
 * number.
 */
const DELETE_EVENTS_BUT_THE_LAST = `DELETE FROM runtime_events
  WHERE seq < (SELECT MAX(seq) FROM runtime_events WHERE session_id = ?) AND session_id = ?`;
const EMPTY_EVENTS = `UPDATE runtime_events
  SET payload_json = '{}', turn_id = NULL, original_type = NULL, original_event_id = NULL WHERE session_id = ?`;

/** Copies of files and messages. The checkpoints themselves stay: restores that are on record name them. */
const DELETE_CHECKPOINT_CONTENTS = `DELETE FROM runtime_checkpoint_component_data
  WHERE checkpoint_id IN (SELECT id FROM runtime_checkpoints WHERE session_id = ?)`;

/** They quote what the turns had done. */
const BLANK_RESTORES = `UPDATE runtime_checkpoint_restores
  SET unresolved_effects_json = '[]', error = '' WHERE session_id = ?`;

/** "interrupted" and not "cancelled": a retry of the turn still takes over its character and task. */
const CLOSE_OPEN_INPUTS = `UPDATE turn_inputs
  SET status = 'interrupted', terminal_type = 'turn.interrupted', terminal_at = ?
  WHERE migration_status = 'owned' AND terminal_at IS NULL
    AND status IN ('admitted', 'dispatching', 'outcome_unknown', 'promoted', 'accepted')`;

const CANCEL_OPEN_TASKS = `UPDATE task_lifecycles
  SET status = CASE status WHEN 'verifying' THEN 'failed' ELSE 'cancelled' END, version = version + 1, updated_at = ?
  WHERE status IN ('admitted', 'running', 'waiting_user', 'verifying', 'outcome_unknown')`;

/** What a parent was still to be told about a removed turn would bring the turn's work back. */
const DROP_OPEN_RECOVERIES = `UPDATE parent_closure_recoveries
  SET status = 'unavailable', reason = 'TURN_REMOVED', claim_token = NULL, claim_expires_at = NULL, updated_at = ?
  WHERE status IN ('prepared', 'claimed')`;

/** What the turns set out to do, found out and reported. Tasks and messages of a graph go with it. */
const WORK_TABLES = [
  "agent_task_graphs",
  "runtime_hook_executions",
  "task_results",
  "task_lifecycles",
  "task_context_registry",
  "parent_closure_recoveries",
];

/** What characters keep of a conversation's turns, and who takes part in it. The binding's events are append-only. */
const CHARACTER_HISTORY_TABLES = [
  "character_scene_memory",
  "character_scene_memory_checkpoints",
  "group_response_variants",
];
const CAST_TABLES = ["group_scenes", "character_session_previews", "world_book_checkpoints"];

const INVALIDATE_MEMORY = `UPDATE character_scene_memory SET invalidated_at = ?
  WHERE invalidated_at IS NULL AND session_id = ? AND turn_id IN (SELECT value FROM json_each(?))`;
