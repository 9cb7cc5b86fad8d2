/*
 * Stores the final result of a turn's task in `task_results` and later marks it as delivered.
 * `persistTaskResult` has to come first and leaves the delivery pending; `markTaskResultDelivered`
 * then works on that row. Both write inside a transaction and build their answer from the row as
 * read back, so callers see stored values rather than their own input. Facts lie in the row as
 * JSON text and are parsed when it becomes a record. Expected refusals are returned, while a
 * database error such as a broken constraint passes through as an exception.
 */
import type { Db } from "../db/index.ts";
import { factsFromJson, factsToJson, type JsonObject } from "./columns.ts";

export interface TaskResultRecord {
  readonly sessionId: string;
  readonly ownerScope: string;
  readonly taskId: string;
  readonly turnId: string;
  /**
   * Null when there is none; `toRecord` turns an empty text into null as well.
   */
  readonly attemptId: string | null;
  readonly terminalType: string;
  readonly verification: JsonObject;
  readonly deliveryStatus: "pending" | "delivered";
  readonly delivery: JsonObject;
  readonly createdAt: number;
  readonly updatedAt: number;
}

export type TaskResultRefusal =
  "INVALID_TASK_RESULT" | "TASK_RESULT_IMMUTABLE" | "INVALID_DELIVERY" | "NOT_FOUND";

export type TaskResultAnswer =
  | {
      readonly ok: true;
      readonly idempotent: boolean;
      readonly reason: null;
      readonly result: TaskResultRecord;
    }
  | {
      readonly ok: false;
      readonly idempotent: false;
      readonly reason: TaskResultRefusal;
      /**
       * Filled only for TASK_RESULT_IMMUTABLE, with the stored result that the new one differs
       * from.
       */
      readonly result: TaskResultRecord | null;
    };

export interface TaskResultInput {
  sessionId: string;
  ownerScope: string;
  taskId: string;
  turnId: string;
  attemptId?: string | null;
  /** The turn's terminal event type, such as "turn.completed". */
  terminalType: string;
  verification?: unknown;
}

/**
 * Carries no task id, because session, owner and turn are enough to find the row.
 */
export interface TaskResultDeliveryInput {
  sessionId: string;
  ownerScope: string;
  turnId: string;
  delivery?: unknown;
}

type TaskResultRow = Omit<TaskResultRecord, "verification" | "delivery"> & {
  readonly verificationJson: string;
  readonly deliveryJson: string;
};

/**
 * Limits verification and delivery each on its own.
 */
const MAX_RESULT_BYTES = 64 * 1024;

const COLUMNS = `session_id AS sessionId, owner_scope AS ownerScope, task_id AS taskId, turn_id AS turnId,
  attempt_id AS attemptId, terminal_type AS terminalType, verification_json AS verificationJson,
  delivery_status AS deliveryStatus, delivery_json AS deliveryJson, created_at AS createdAt, updated_at AS updatedAt`;

/**
 * What came out of the task that a turn served. A result is written once and never changes;
 * only its delivery moves, once, from pending to delivered. Reports that arrive twice change nothing.
 */
export class TaskResultStore {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  persistTaskResult(input: TaskResultInput): TaskResultAnswer {
    const { sessionId, ownerScope, taskId, turnId, terminalType } = input;
    if (!sessionId || !ownerScope || !taskId || !turnId || !terminalType)
      return refused("INVALID_TASK_RESULT");
    // The same text serves for the comparison and for the insert, so a repeat is judged by what
    // would be stored, not by the object that was passed in.
    const verificationJson = factsToJson(input.verification, MAX_RESULT_BYTES);
    return this.#db.transaction((): TaskResultAnswer => {
      const stored = this.#row(sessionId, ownerScope, turnId);
      if (stored) {
        // `attemptId` is left out on purpose of this check: when attempt "b" reports the outcome
        // that "a" has stored, the report is accepted and "a" stays.
        const same =
          stored.taskId === taskId &&
          stored.terminalType === terminalType &&
          stored.verificationJson === verificationJson;
        return same ? accepted(stored, true) : refused("TASK_RESULT_IMMUTABLE", stored);
      }
      // One reading of the clock gives a new row equal `createdAt` and `updatedAt`.
      const now = Date.now();
      this.#db.run(
        `INSERT INTO task_results (session_id, owner_scope, task_id, turn_id, attempt_id, terminal_type,
           verification_json, delivery_status, delivery_json, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, 'pending', '{}', ?, ?)`,
        sessionId,
        ownerScope,
        taskId,
        turnId,
        input.attemptId ?? null,
        terminalType,
        verificationJson,
        now,
        now,
      );
      return answerFor(this.#row(sessionId, ownerScope, turnId), false);
    })();
  }

  /** The facts of the first delivery stay; a later mark is accepted and changes nothing. */
  markTaskResultDelivered({
    sessionId,
    ownerScope,
    turnId,
    delivery,
  }: TaskResultDeliveryInput): TaskResultAnswer {
    if (!sessionId || !ownerScope || !turnId) return refused("INVALID_DELIVERY");
    return this.#db.transaction((): TaskResultAnswer => {
      // The condition on `delivery_status` lets only the first mark write. A second one matches no
      // row, so `changes` is 0 and the answer is idempotent. A turn without a result gives 0 as
      // well, but then the lookup below finds nothing and the answer is NOT_FOUND.
      const { changes } = this.#db.run(
        `UPDATE task_results SET delivery_status = 'delivered', delivery_json = ?, updated_at = ?
         WHERE session_id = ? AND owner_scope = ? AND turn_id = ? AND delivery_status <> 'delivered'`,
        factsToJson(delivery, MAX_RESULT_BYTES),
        Date.now(),
        sessionId,
        ownerScope,
        turnId,
      );
      return answerFor(this.#row(sessionId, ownerScope, turnId), changes === 0);
    })();
  }

  getTaskResult(sessionId: string, ownerScope: string, turnId: string): TaskResultRecord | null {
    if (!sessionId || !ownerScope || !turnId) return null;
    const row = this.#row(sessionId, ownerScope, turnId);
    return row ? toRecord(row) : null;
  }

  /**
   * The owner is part of the key, so another owner's result looks the same as none.
   */
  #row(sessionId: string, ownerScope: string, turnId: string): TaskResultRow | undefined {
    return this.#db.get<TaskResultRow>(
      `SELECT ${COLUMNS} FROM task_results WHERE session_id = ? AND owner_scope = ? AND turn_id = ?`,
      sessionId,
      ownerScope,
      turnId,
    );
  }
}

/**
 * The frozen record holds freshly parsed facts; the freeze itself does not reach into them.
 */
function toRecord({ verificationJson, deliveryJson, ...row }: TaskResultRow): TaskResultRecord {
  return Object.freeze({
    ...row,
    attemptId: row.attemptId || null,
    verification: factsFromJson(verificationJson),
    delivery: factsFromJson(deliveryJson),
  });
}

function accepted(row: TaskResultRow, idempotent: boolean): TaskResultAnswer {
  return Object.freeze({ ok: true, idempotent, reason: null, result: toRecord(row) });
}

function refused(reason: TaskResultRefusal, row?: TaskResultRow): TaskResultAnswer {
  return Object.freeze({ ok: false, idempotent: false, reason, result: row ? toRecord(row) : null });
}

/**
 * `idempotent` counts only when there is a row; without one it is ignored and the answer is a
 * refusal.
 */
function answerFor(row: TaskResultRow | undefined, idempotent: boolean): TaskResultAnswer {
  return row ? accepted(row, idempotent) : refused("NOT_FOUND");
}
