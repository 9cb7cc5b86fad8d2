/*
 * Stores the context snapshot that a task got for a turn and gives it back unchanged. Storing
 * serialises the snapshot, takes the fingerprint from it and derives an id, then looks up the turn
 * inside a transaction. A first snapshot is inserted together with a verdict on whether it could
 * be given again as it was; a later one is compared with the stored row and either confirmed or
 * refused. Rows hold JSON text, which is parsed when a record is made for the caller.
 */
import { sha256Hex } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { factsFromJson, type JsonObject, objectToJson, timeOrNow } from "./columns.ts";

export interface TaskContextKey {
  sessionId: string;
  ownerScope: string;
  taskId: string;
  turnId: string;
  sourceFingerprint: string;
}

/** What the registry reads of a context snapshot; the rest is stored as it came. */
export interface TaskContextSources {
  readonly sourceFingerprint?: string;
  readonly sources?: {
    readonly files?: readonly { readonly contentRef?: string; readonly path?: string }[];
  };
}

/** Whether the task's context could be given again as it was, or would have to be looked at first. */
export interface TaskContextReplayability {
  readonly mode: "exact" | "revalidate";
  readonly reasons: readonly ("PATH_BACKED_SOURCE" | "UNRESOLVED_SOURCE")[];
}

export interface TaskContextRecord extends Readonly<TaskContextKey> {
  readonly registryId: string;
  /**
   * The looser type is there because the verdict is parsed back from stored JSON.
   */
  readonly replayability: TaskContextReplayability | JsonObject;
  readonly snapshot: JsonObject;
  readonly createdAt: number;
}

/**
 * The fingerprint is left out because it is read from the snapshot itself.
 */
export interface TaskContextInput extends Omit<TaskContextKey, "sourceFingerprint"> {
  /**
   * Derived from the other fields when missing or empty.
   */
  registryId?: string;
  snapshot: TaskContextSources;
  now?: number;
}

export type TaskContextAnswer =
  | {
      readonly ok: true;
      readonly idempotent: boolean;
      readonly reason: null;
      readonly context: TaskContextRecord;
    }
  | {
      readonly ok: false;
      readonly idempotent: false;
      readonly reason: "INVALID_TASK_CONTEXT_SNAPSHOT" | "TASK_CONTEXT_IMMUTABLE";
      /**
       * The stored context when another snapshot is already there; null when the input was
       * invalid.
       */
      readonly context: TaskContextRecord | null;
    };

type TaskContextRow = Omit<TaskContextRecord, "replayability" | "snapshot"> & {
  readonly replayabilityJson: string;
  readonly snapshotJson: string;
};

const MAX_SNAPSHOT_BYTES = 128 * 1024;

/**
 * The aliases have to match the members of TaskContextRow, since rows are spread into records
 * unchecked.
 */
const COLUMNS = `registry_id AS registryId, session_id AS sessionId, owner_scope AS ownerScope, task_id AS taskId,
  turn_id AS turnId, source_fingerprint AS sourceFingerprint, replayability_json AS replayabilityJson,
  snapshot_json AS snapshotJson, created_at AS createdAt`;

/** Stored ids depend on the order of these members. */
export function registryId({
  sessionId,
  ownerScope,
  taskId,
  turnId,
  sourceFingerprint,
}: TaskContextKey): string {
  // JSON quoting keeps neighbouring values apart, so "a" with "bc" and "ab" with "c" give
  // different keys.
  const key = JSON.stringify({ sessionId, ownerScope, taskId, turnId, sourceFingerprint });
  return `ctx_${sha256Hex(key).slice(0, 40)}`;
}

/**
 * A file without a content reference makes the context one to be revalidated: with a path it can
 * be looked up again, without one its source is unresolved. No file list, or an empty one, gives
 * "exact" with no reasons.
 */
export function replayabilityFor(snapshot: TaskContextSources): TaskContextReplayability {
  const files = snapshot.sources?.files;
  const reasons = (Array.isArray(files) ? files : [])
    .filter((file) => !file?.contentRef)
    .map((file) => (file?.path ? "PATH_BACKED_SOURCE" : "UNRESOLVED_SOURCE"));
  // The set drops repeats and keeps the order of first appearance, so two files with paths give
  // one reason.
  return { mode: reasons.length > 0 ? "revalidate" : "exact", reasons: [...new Set(reasons)] };
}

/** What each task was given to work with: one snapshot for a turn and owner, written once. */
export class TaskContextRegistryStore {
  readonly #db: Db;

  constructor(db: Db) {
    this.#db = db;
  }

  persistTaskContextSnapshot(input: TaskContextInput): TaskContextAnswer {
    const { sessionId, ownerScope, taskId, turnId, snapshot } = input;
    const snapshotJson = objectToJson(snapshot, MAX_SNAPSHOT_BYTES);
    // A missing fingerprint becomes an empty string and is refused by the check below.
    const sourceFingerprint = String(snapshot?.sourceFingerprint ?? "");
    if (!sessionId || !ownerScope || !taskId || !turnId || !snapshotJson || !sourceFingerprint)
      return refused("INVALID_TASK_CONTEXT_SNAPSHOT");
    const id = input.registryId || registryId({ sessionId, ownerScope, taskId, turnId, sourceFingerprint });
    // Lookup and insert share the transaction, so a second writer cannot slip in between them.
    return this.#db.transaction((): TaskContextAnswer => {
      const stored = this.#row(sessionId, ownerScope, turnId);
      if (stored) {
        // Compares serialised texts, so members in another order count as another snapshot. With a
        // derived id, a different task shows up as a different id. The creation time is not
        // compared, which lets a repeat come later.
        const same =
          stored.registryId === id &&
          stored.sourceFingerprint === sourceFingerprint &&
          stored.snapshotJson === snapshotJson;
        return same ? accepted(stored, true) : refused("TASK_CONTEXT_IMMUTABLE", stored);
      }
      // The same row object is inserted and turned into the answer, so nothing has to be read
      // back.
      const row: TaskContextRow = {
        registryId: id,
        sessionId,
        ownerScope,
        taskId,
        turnId,
        sourceFingerprint,
        replayabilityJson: JSON.stringify(replayabilityFor(snapshot)),
        snapshotJson,
        createdAt: timeOrNow(input.now),
      };
      this.#db.run(
        `INSERT INTO task_context_registry (registry_id, session_id, owner_scope, task_id, turn_id,
           source_fingerprint, replayability_json, snapshot_json, created_at)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        row.registryId,
        row.sessionId,
        row.ownerScope,
        row.taskId,
        row.turnId,
        row.sourceFingerprint,
        row.replayabilityJson,
        row.snapshotJson,
        row.createdAt,
      );
      return accepted(row, false);
    })();
  }

  getTaskContextSnapshot(sessionId: string, ownerScope: string, turnId: string): TaskContextRecord | null {
    if (!sessionId || !ownerScope || !turnId) return null;
    const row = this.#row(sessionId, ownerScope, turnId);
    return row ? toRecord(row) : null;
  }

  /**
   * The task is not part of the lookup: a second task in the same turn and owner meets the
   * snapshot already stored.
   */
  #row(sessionId: string, ownerScope: string, turnId: string): TaskContextRow | undefined {
    return this.#db.get<TaskContextRow>(
      `SELECT ${COLUMNS} FROM task_context_registry WHERE session_id = ? AND owner_scope = ? AND turn_id = ?`,
      sessionId,
      ownerScope,
      turnId,
    );
  }
}

/**
 * The parsed verdict and snapshot replace their JSON texts; the freeze covers the record's own
 * members.
 */
function toRecord({ replayabilityJson, snapshotJson, ...row }: TaskContextRow): TaskContextRecord {
  return Object.freeze({
    ...row,
    replayability: factsFromJson(replayabilityJson),
    snapshot: factsFromJson(snapshotJson),
  });
}

function accepted(row: TaskContextRow, idempotent: boolean): TaskContextAnswer {
  return Object.freeze({ ok: true, idempotent, reason: null, context: toRecord(row) });
}

function refused(
  reason: "INVALID_TASK_CONTEXT_SNAPSHOT" | "TASK_CONTEXT_IMMUTABLE",
  row?: TaskContextRow,
): TaskContextAnswer {
  return Object.freeze({ ok: false, idempotent: false, reason, context: row ? toRecord(row) : null });
}
