/*
 * Holds the rules by which a task's row in `task_lifecycles` is created, moved from status to
 * status, marked as delivered and read back. Each writing method checks its input first, then
 * opens a transaction in which it reads the row, decides, writes and reads the row again for its
 * answer. A row must have been created before it can be moved or marked. Expected failures come
 * back as a refusal with a reason, not as an exception. Rows carry their facts as JSON text and
 * become frozen records just before they leave the store.
 */
import type { Db } from "../db/index.ts";
import { factsFromJson, factsToJson, type JsonObject, rowLimit, timeOrNow } from "./columns.ts";
import {
  isTaskLifecycleStatus,
  type TaskLifecycleStatus,
  TERMINAL_STATUSES,
  TRANSITIONS,
  VERIFICATION_STATUSES,
} from "./task-lifecycle-statuses.ts";

/**
 * Session, owner scope and turn find the row. `taskId` is not part of the lookup but is compared
 * afterwards, so another task for the same turn meets the stored row and is refused.
 */
export interface TaskLifecycleIdentity {
  sessionId: string;
  ownerScope: string;
  taskId: string;
  turnId: string;
}

/** Records of other stores that belong to the task; empty when there is none. */
interface TaskLifecycleLinks {
  graphId: string;
  attemptId: string;
  checkpointId: string;
  processJobId: string;
  taskCoreFingerprint: string;
}

export interface TaskLifecycleRecord extends Readonly<TaskLifecycleIdentity>, Readonly<TaskLifecycleLinks> {
  readonly status: TaskLifecycleStatus;
  /**
   * Starts as pending. It becomes delivered through `markTaskLifecycleDelivered` or through a
   * transition to the status of that name, and no write here turns it back.
   */
  readonly deliveryStatus: "pending" | "delivered";
  /**
   * Starts at 0 and grows by one with each written transition, also one that names the status the
   * row already has.
   */
  readonly version: number;
  readonly verification: JsonObject;
  readonly delivery: JsonObject;
  readonly metadata: JsonObject;
  readonly createdAt: number;
  /**
   * Set by creation, by transitions and by the first delivery mark. A repeat that is accepted as
   * idempotent leaves it, and so keeps the task's place in the list.
   */
  readonly updatedAt: number;
}

export type TaskLifecycleRefusal =
  | "INVALID_TASK_LIFECYCLE"
  | "TASK_LIFECYCLE_IMMUTABLE"
  | "TASK_LIFECYCLE_VERIFICATION_MISMATCH"
  | "TASK_LIFECYCLE_NOT_FOUND"
  | "TASK_LIFECYCLE_IDENTITY_CONFLICT"
  | "TASK_LIFECYCLE_VERSION_CONFLICT"
  | "TASK_LIFECYCLE_STATUS_CONFLICT"
  | "TASK_LIFECYCLE_TRANSITION_INVALID";

/**
 * Narrow on `ok` before using the rest. `idempotent` is true when the work had been done before
 * and nothing was written; a transition never answers so. On a refusal `lifecycle` is null when
 * the input was rejected before the lookup or no row was found.
 */
export type TaskLifecycleAnswer =
  | {
      readonly ok: true;
      readonly idempotent: boolean;
      readonly reason: null;
      readonly lifecycle: TaskLifecycleRecord;
    }
  | {
      readonly ok: false;
      readonly idempotent: false;
      readonly reason: TaskLifecycleRefusal;
      readonly lifecycle: TaskLifecycleRecord | null;
    };

export interface EnsureTaskLifecycleInput extends TaskLifecycleIdentity {
  status?: TaskLifecycleStatus;
  taskCoreFingerprint?: string;
  graphId?: string;
  attemptId?: string;
  metadata?: unknown;
  now?: number;
}

/** A field that is left out keeps its stored value. */
export interface TransitionTaskLifecycleInput extends TaskLifecycleIdentity, Partial<TaskLifecycleLinks> {
  status: TaskLifecycleStatus;
  /** The statuses from which the caller expects to move; any when empty. */
  fromStatuses?: readonly TaskLifecycleStatus[];
  /** The version that the caller last saw. */
  expectedVersion?: number | null;
  verification?: unknown;
  delivery?: unknown;
  metadata?: unknown;
  now?: number;
}

export interface TaskLifecycleDeliveryInput extends TaskLifecycleIdentity {
  delivery?: unknown;
  now?: number;
}

/**
 * A row as `COLUMNS` selects it: the facts are still JSON text, while the other fields already
 * have their final names, so `toRecord` can spread them.
 */
type TaskLifecycleRow = Omit<TaskLifecycleRecord, "verification" | "delivery" | "metadata"> & {
  readonly verificationJson: string;
  readonly deliveryJson: string;
  readonly metadataJson: string;
};

/**
 * Applies to verification, delivery and metadata separately, not to their sum.
 */
const MAX_JSON_BYTES = 64 * 1024;
/**
 * An identity text over this length is refused, while a link is cut to it: shortening an identity
 * could make two turns share one row.
 */
const MAX_TEXT_CHARS = 240;

const COLUMNS = `session_id AS sessionId, owner_scope AS ownerScope, task_id AS taskId, turn_id AS turnId, status,
  delivery_status AS deliveryStatus, version, graph_id AS graphId, attempt_id AS attemptId,
  checkpoint_id AS checkpointId, process_job_id AS processJobId, task_core_fingerprint AS taskCoreFingerprint,
  verification_json AS verificationJson, delivery_json AS deliveryJson, metadata_json AS metadataJson,
  created_at AS createdAt, updated_at AS updatedAt`;

/**
 * The way of a turn's task from admission to its end, one versioned row a turn.
 * A refused call writes nothing and names its reason; the answer carries the row as it stands.
 */
export class TaskLifecycleStore {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  /** Creates the row once. A repeat is accepted when it names the same task and links. */
  ensureTaskLifecycle(input: EnsureTaskLifecycleInput): TaskLifecycleAnswer {
    const status = input.status ?? "admitted";
    if (!isValidIdentity(input) || !isTaskLifecycleStatus(status)) return refused("INVALID_TASK_LIFECYCLE");
    // The links are trimmed and cut before the comparison as well as before the insert; otherwise
    // a repeat with an overlong link would differ from its own stored form.
    const graphId = boundedText(input.graphId);
    const attemptId = boundedText(input.attemptId);
    const taskCoreFingerprint = boundedText(input.taskCoreFingerprint);
    return this.#db.transaction((): TaskLifecycleAnswer => {
      const stored = this.#row(input);
      if (stored) {
        // Status and metadata are not compared: a repeat that brings others is answered with the
        // stored ones. The links are compared with their present values, so once a transition has
        // changed `graphId` from "g1" to "g2", a repeat with "g1" is refused.
        const same =
          stored.taskId === input.taskId &&
          stored.taskCoreFingerprint === taskCoreFingerprint &&
          stored.graphId === graphId &&
          stored.attemptId === attemptId;
        return same ? accepted(stored, true) : refused("TASK_LIFECYCLE_IMMUTABLE", stored);
      }
      const now = timeOrNow(input.now);
      // Checkpoint, process job, verification and delivery facts are not named here, so a new row
      // takes the table's defaults for them.
      this.#db.run(
        `INSERT INTO task_lifecycles (session_id, owner_scope, task_id, turn_id, status, delivery_status, version,
           graph_id, attempt_id, task_core_fingerprint, metadata_json, created_at, updated_at)
         VALUES (?, ?, ?, ?, ?, 'pending', 0, ?, ?, ?, ?, ?, ?)`,
        input.sessionId,
        input.ownerScope,
        input.taskId,
        input.turnId,
        status,
        graphId,
        attemptId,
        taskCoreFingerprint,
        factsToJson(input.metadata, MAX_JSON_BYTES),
        now,
        now,
      );
      return this.#acceptedRow(input);
    })();
  }

  /**
   * Moves the row to a status and replaces the links and facts that are given. Naming the current
   * status is allowed and serves to update only those. The checks before the transaction need
   * nothing but the input; the ones in `refuseTransition` need the stored row.
   */
  transitionTaskLifecycle(input: TransitionTaskLifecycleInput): TaskLifecycleAnswer {
    if (!isValidIdentity(input) || !isTaskLifecycleStatus(input.status))
      return refused("INVALID_TASK_LIFECYCLE");
    if (contradictsVerification(input)) return refused("TASK_LIFECYCLE_VERIFICATION_MISMATCH");
    return this.#db.transaction((): TaskLifecycleAnswer => {
      const stored = this.#row(input);
      if (!stored) return refused("TASK_LIFECYCLE_NOT_FOUND");
      const refusal = refuseTransition(stored, input);
      if (refusal) return refused(refusal, stored);
      // When no row was changed, the version read above is no longer the stored one. The row is
      // read afresh so that the refusal shows what is there now.
      return this.#writeTransition(stored, input)
        ? this.#acceptedRow(input)
        : refused("TASK_LIFECYCLE_VERSION_CONFLICT", this.#row(input));
    })();
  }

  /** Records that the answer reached the conversation. Status and version stay as they are. */
  markTaskLifecycleDelivered(input: TaskLifecycleDeliveryInput): TaskLifecycleAnswer {
    if (!isValidIdentity(input)) return refused("INVALID_TASK_LIFECYCLE");
    return this.#db.transaction((): TaskLifecycleAnswer => {
      const stored = this.#row(input);
      if (!stored) return refused("TASK_LIFECYCLE_NOT_FOUND");
      if (stored.taskId !== input.taskId) return refused("TASK_LIFECYCLE_IDENTITY_CONFLICT", stored);
      // Comes after the task check, so a repeat for another task is refused rather than accepted.
      // The facts and time of the first delivery stay.
      if (stored.deliveryStatus === "delivered") return accepted(stored, true);
      // A caller that saw version 3 before this mark can still move the row with `expectedVersion`
      // 3.
      this.#db.run(
        `UPDATE task_lifecycles SET delivery_status = 'delivered', delivery_json = ?, updated_at = ?
         WHERE session_id = ? AND owner_scope = ? AND turn_id = ?`,
        factsToJson(input.delivery, MAX_JSON_BYTES),
        timeOrNow(input.now),
        input.sessionId,
        input.ownerScope,
        input.turnId,
      );
      return this.#acceptedRow(input);
    })();
  }

  getTaskLifecycle(sessionId: string, ownerScope: string, turnId: string): TaskLifecycleRecord | null {
    if (!sessionId || !ownerScope || !turnId) return null;
    const row = this.#row({ sessionId, ownerScope, turnId });
    return row ? toRecord(row) : null;
  }

  /** The latest first; `activeOnly` leaves out the tasks that can go nowhere else. */
  listTaskLifecycles(
    sessionId: string,
    ownerScope: string,
    { limit, activeOnly = false }: { limit?: number; activeOnly?: boolean } = {},
  ): TaskLifecycleRecord[] {
    if (!sessionId || !ownerScope) return [];
    // The statuses are a constant of the program, so they go into the SQL as quoted text, and the
    // bound parameters stay the same with and without the filter.
    const ended = TERMINAL_STATUSES.map((status) => `'${status}'`).join(", ");
    // `turn_id` settles the order of rows with an equal `updated_at`, so that the limit cuts the
    // list at a definite place.
    return this.#db
      .all<TaskLifecycleRow>(
        `SELECT ${COLUMNS} FROM task_lifecycles WHERE session_id = ? AND owner_scope = ?
         ${activeOnly ? `AND status NOT IN (${ended})` : ""}
         ORDER BY updated_at DESC, turn_id DESC LIMIT ?`,
        sessionId,
        ownerScope,
        rowLimit(limit, 100, 500),
      )
      .map(toRecord);
  }

  #row({
    sessionId,
    ownerScope,
    turnId,
  }: Omit<TaskLifecycleIdentity, "taskId">): TaskLifecycleRow | undefined {
    return this.#db.get<TaskLifecycleRow>(
      `SELECT ${COLUMNS} FROM task_lifecycles WHERE session_id = ? AND owner_scope = ? AND turn_id = ?`,
      sessionId,
      ownerScope,
      turnId,
    );
  }

  /**
   * Reads back what was just written, so the answer shows the stored values, including table
   * defaults and the raised version.
   */
  #acceptedRow(identity: TaskLifecycleIdentity): TaskLifecycleAnswer {
    const row = this.#row(identity);
    return row ? accepted(row, false) : refused("TASK_LIFECYCLE_NOT_FOUND");
  }

  #writeTransition(stored: TaskLifecycleRow, input: TransitionTaskLifecycleInput): boolean {
    // Only undefined keeps the stored link; an empty string clears it.
    const text = (given: string | undefined, kept: string) =>
      given === undefined ? kept : boundedText(given);
    const facts = (given: unknown, kept: string) =>
      given === undefined ? kept : factsToJson(given, MAX_JSON_BYTES);
    // The version in the WHERE clause makes the write depend on the row that was judged: with 4
    // read and 5 in the table, nothing matches and `changes` is 0. A delivery already made is kept
    // whatever status comes next.
    const { changes } = this.#db.run(
      `UPDATE task_lifecycles SET status = ?, delivery_status = ?, version = version + 1, graph_id = ?,
         attempt_id = ?, checkpoint_id = ?, process_job_id = ?, task_core_fingerprint = ?, verification_json = ?,
         delivery_json = ?, metadata_json = ?, updated_at = ?
       WHERE session_id = ? AND owner_scope = ? AND turn_id = ? AND version = ?`,
      input.status,
      input.status === "delivered" ? "delivered" : stored.deliveryStatus,
      text(input.graphId, stored.graphId),
      text(input.attemptId, stored.attemptId),
      text(input.checkpointId, stored.checkpointId),
      text(input.processJobId, stored.processJobId),
      text(input.taskCoreFingerprint, stored.taskCoreFingerprint),
      facts(input.verification, stored.verificationJson),
      facts(input.delivery, stored.deliveryJson),
      facts(input.metadata, stored.metadataJson),
      timeOrNow(input.now),
      stored.sessionId,
      stored.ownerScope,
      stored.turnId,
      stored.version,
    );
    return changes === 1;
  }
}

/**
 * A text of spaces alone is refused, but spaces around a text are neither removed nor ignored: "
 * a" and "a" are two identities.
 */
function isValidIdentity({ sessionId, ownerScope, taskId, turnId }: TaskLifecycleIdentity): boolean {
  return [sessionId, ownerScope, taskId, turnId].every(
    (text) => typeof text === "string" && text.trim() !== "" && text.length <= MAX_TEXT_CHARS,
  );
}

/**
 * A missing text becomes "", the stored form of no link. Trimming comes before cutting, so leading
 * spaces do not use up the 240 characters.
 */
function boundedText(text: string | undefined): string {
  return String(text ?? "")
    .trim()
    .slice(0, MAX_TEXT_CHARS);
}

/** A task must not be called verified on the strength of a verification that says something else. */
function contradictsVerification({ status, verification }: TransitionTaskLifecycleInput): boolean {
  // A verification that is left out, is no object or has an empty or missing `status` contradicts
  // nothing. For a status in the list, `{ status: "" }` passes and `{ status: "other" }` does not.
  if (!VERIFICATION_STATUSES.includes(status)) return false;
  if (typeof verification !== "object" || verification === null || !("status" in verification)) return false;
  return Boolean(verification.status) && verification.status !== status;
}

/**
 * Gives the first reason that applies, or null when the move may go ahead. The order decides what
 * the caller learns: a stale version is reported before an unexpected status, and both before a
 * move that the table of transitions forbids.
 */
function refuseTransition(
  stored: TaskLifecycleRow,
  { taskId, status, fromStatuses = [], expectedVersion }: TransitionTaskLifecycleInput,
): TaskLifecycleRefusal | null {
  if (stored.taskId !== taskId) return "TASK_LIFECYCLE_IDENTITY_CONFLICT";
  // Null means no expectation, but 0 is compared like any other number, because it is the version
  // of a new row.
  if (expectedVersion !== undefined && expectedVersion !== null && expectedVersion !== stored.version)
    return "TASK_LIFECYCLE_VERSION_CONFLICT";
  if (fromStatuses.length > 0 && !fromStatuses.includes(stored.status))
    return "TASK_LIFECYCLE_STATUS_CONFLICT";
  // Staying in the same status needs no entry in `TRANSITIONS`. A stored status without an entry
  // allows no other move, since `?.` then gives undefined.
  if (status !== stored.status && !TRANSITIONS[stored.status]?.includes(status))
    return "TASK_LIFECYCLE_TRANSITION_INVALID";
  return null;
}

function toRecord({
  verificationJson,
  deliveryJson,
  metadataJson,
  ...row
}: TaskLifecycleRow): TaskLifecycleRecord {
  // The freeze is shallow: it fixes the record's own fields, not the contents of the three fact
  // objects.
  return Object.freeze({
    ...row,
    verification: factsFromJson(verificationJson),
    delivery: factsFromJson(deliveryJson),
    metadata: factsFromJson(metadataJson),
  });
}

function accepted(row: TaskLifecycleRow, idempotent: boolean): TaskLifecycleAnswer {
  return Object.freeze({ ok: true, idempotent, reason: null, lifecycle: toRecord(row) });
}

function refused(reason: TaskLifecycleRefusal, row?: TaskLifecycleRow): TaskLifecycleAnswer {
  return Object.freeze({ ok: false, idempotent: false, reason, lifecycle: row ? toRecord(row) : null });
}
