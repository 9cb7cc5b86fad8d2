/*
 * Keeps checkpoint manifests, their components and optional payloads in the database, together
 * with the record of each restore. `prepare` writes a manifest and returns its integrity hash,
 * which `commit` asks for again before the checkpoint counts. Other methods reach a manifest
 * through `get`, so the check of conversation and hash sits in one place. `beginRestore` hands out
 * a plan and a safety checkpoint but applies nothing itself; the caller does that and then ends
 * the record with `completeRestore` or `failRestore`.
 */
import { randomUUID } from "node:crypto";
import { parseJson } from "../../../shared/values/index.ts";
import { getLogger } from "../../base/index.ts";
import type { Db } from "../db/index.ts";
import { CodedError, rowLimit } from "../tasks/index.ts";
import {
  type CheckpointComponent,
  type CheckpointEffect,
  type CheckpointRestorePlan,
  checkpointHash,
  createRuntimeCheckpointManifest,
  type NewCheckpointManifest,
  type RuntimeCheckpointManifest,
  restorePlanForCheckpoint,
  verifyRuntimeCheckpointManifest,
} from "./checkpoint-manifest.ts";

/**
 * These two fields come from columns of the row, not from the manifest, so committing changes
 * neither the manifest's JSON nor its integrity hash.
 */
export interface StoredCheckpoint extends RuntimeCheckpointManifest {
  readonly status: "preparing" | "committed";
  /**
   * Null while preparing; `commit` sets it in the same statement as the status.
   */
  readonly committedAt: number | null;
}

export interface CheckpointComponentData extends CheckpointComponent {
  readonly payload: unknown;
  /**
   * False when no row was stored for the payload. `payload` is null then, which must not be taken
   * for the component's content.
   */
  readonly payloadAvailable: boolean;
}

/** Each component may bring its `payload`, which must hash to the component's hash. */
export type NewCheckpoint = Omit<NewCheckpointManifest, "components"> & {
  readonly components?: readonly (NonNullable<NewCheckpointManifest["components"]>[number] & {
    readonly payload?: unknown;
  })[];
};

/**
 * An id that is left out or empty is taken from the source checkpoint, where the source has one,
 * except `id`, which goes to the manifest as given. A `createdAt` of 0 is kept, because only null
 * and undefined fall back to the clock.
 */
export interface CheckpointFork {
  /** The new conversation. */
  sessionId: string;
  turnId: string;
  id?: string;
  taskRunId?: string;
  engineSessionId?: string;
  engineMessageId?: string;
  createdAt?: number;
}

export interface StartedCheckpointRestore {
  readonly restore: {
    readonly id: string;
    readonly checkpointId: string;
    readonly safetyCheckpointId: string;
    readonly sessionId: string;
    readonly status: "restoring";
    readonly createdAt: number;
  };
  readonly safetyCheckpoint: StoredCheckpoint;
  readonly plan: CheckpointRestorePlan;
}

export interface CompletedCheckpointRestore {
  readonly id: string;
  readonly sessionId: string;
  readonly status: "restored";
  readonly completedAt: number;
  /**
   * What the caller of `completeRestore` passed in, not what the plan listed at the start.
   */
  readonly unresolvedEffects: readonly CheckpointEffect[];
}

interface CheckpointRow {
  sessionId: string;
  status: StoredCheckpoint["status"];
  integrityHash: string;
  manifestJson: string;
  committedAt: number | null;
}

const MAX_ERROR_CHARS = 2000;

const log = getLogger("checkpoints");

/**
 * The states of conversations that the user can go back to, and what came of going back. A checkpoint is
 * prepared, then committed, and never changes after that; only committed ones are listed, restored or forked.
 * Everything read back is checked against its hash. Failures are thrown with their code and change nothing.
 */
export class RuntimeCheckpointStore {
  readonly #db: Db;
  readonly #now: () => number;

  constructor(db: Db, { now = Date.now }: { now?: () => number } = {}) {
    if (!db) throw new CodedError("RUNTIME_CHECKPOINT_DB_REQUIRED");
    this.#db = db;
    this.#now = now;
  }

  /**
   * Manifest, components and payloads go in as one transaction: if the third payload has the wrong
   * hash, the two before it and the manifest's row are undone as well. The caller needs the
   * `integrityHash` of the result for `commit`.
   */
  prepare(input: NewCheckpoint): RuntimeCheckpointManifest {
    const manifest = createRuntimeCheckpointManifest(input);
    this.#db.transaction(() => {
      this.#insertCheckpoint(manifest);
      for (const component of manifest.components) {
        this.#insertComponent(manifest.id, component);
        const payload = payloadOf(component, input.components ?? []);
        // A component without a payload gets its component row but no payload row, and
        // `componentData` later reports it as unavailable.
        if (payload !== null) this.#insertPayload(manifest.id, component, payload);
      }
    })();
    return manifest;
  }

  /**
   * Gives checkpoints that are still preparing too, since `commit` has to read them; callers that
   * need a committed one go through `#getCommitted`.
   */
  get(checkpointId: string, sessionId: string): StoredCheckpoint {
    const row = this.#db.get<CheckpointRow>(
      `SELECT session_id AS sessionId, status, integrity_hash AS integrityHash, manifest_json AS manifestJson,
         committed_at AS committedAt
       FROM runtime_checkpoints WHERE id = ?`,
      checkpointId,
    );
    if (!row) throw new CodedError("RUNTIME_CHECKPOINT_NOT_FOUND", checkpointId);
    // Knowing an id is not enough: the checkpoint must belong to the conversation that asks.
    if (row.sessionId !== sessionId) throw new CodedError("RUNTIME_CHECKPOINT_SCOPE_MISMATCH", checkpointId);
    const { ok, manifest } = verifyRuntimeCheckpointManifest(parseJson(row.manifestJson) ?? null);
    // The manifest must pass its own check and also match the hash in its column. The second
    // comparison catches a row whose JSON was exchanged for another manifest that is sound in
    // itself.
    if (!ok || manifest.integrityHash !== row.integrityHash)
      throw new CodedError("RUNTIME_CHECKPOINT_INTEGRITY_MISMATCH", checkpointId);
    return { ...manifest, status: row.status, committedAt: row.committedAt };
  }

  /**
   * Follows the order of the manifest's components. One payload with a wrong hash makes the whole
   * call throw, so no caller gets a partly checked set.
   */
  componentData(checkpointId: string, sessionId: string): CheckpointComponentData[] {
    const { components } = this.get(checkpointId, sessionId);
    return components.map((component) => {
      const row = this.#db.get<{ payloadJson: string }>(
        `SELECT payload_json AS payloadJson FROM runtime_checkpoint_component_data
         WHERE checkpoint_id = ? AND type = ? AND ref_id = ?`,
        checkpointId,
        component.type,
        component.refId,
      );
      if (!row) return { ...component, payload: null, payloadAvailable: false };
      const payload = parseJson(row.payloadJson) ?? null;
      // The hash is taken of the parsed value here, but of the value before serialising in
      // `#insertPayload`. A payload must therefore give the same hash after a round trip through
      // JSON.
      requireHash(component, payload);
      return { ...component, payload, payloadAvailable: true };
    });
  }

  /** The newest first. A damaged checkpoint is left out, so that the others can still be reached. */
  list(sessionId: string, { limit }: { limit?: number } = {}): StoredCheckpoint[] {
    const most = rowLimit(limit, 50, 200);
    // The query has no LIMIT because damaged checkpoints drop out only after reading. If three are
    // wanted and the newest is damaged, the loop reads four and still returns three. The id
    // settles the order of checkpoints made at the same time.
    const ids = this.#db.all<{ id: string }>(
      `SELECT id FROM runtime_checkpoints WHERE session_id = ? AND status = 'committed'
       ORDER BY created_at DESC, id DESC`,
      sessionId,
    );
    const checkpoints: StoredCheckpoint[] = [];
    for (const { id } of ids) {
      // Stops before the next read, so older manifests are not parsed and hashed for nothing.
      if (checkpoints.length === most) break;
      const checkpoint = this.#getUndamaged(id, sessionId);
      if (checkpoint) checkpoints.push(checkpoint);
    }
    return checkpoints;
  }

  /** A repeat with the right hash gives the checkpoint as it was first committed. */
  commit(checkpointId: string, sessionId: string, integrityHash: string): StoredCheckpoint {
    return this.#db.transaction(() => {
      const checkpoint = this.get(checkpointId, sessionId);
      if (integrityHash !== checkpoint.integrityHash)
        throw new CodedError("RUNTIME_CHECKPOINT_INTEGRITY_MISMATCH", checkpointId);
      // Comes after the comparison of hashes, so a repeat with a wrong hash still fails. Nothing
      // is written, and `committedAt` keeps its first value.
      if (checkpoint.status === "committed") return checkpoint;
      if (checkpoint.status !== "preparing")
        throw new CodedError("RUNTIME_CHECKPOINT_STATE_INVALID", checkpointId);
      // The conditions checked above are repeated in the WHERE clause, so the row changes only if
      // they still hold at the moment of writing. Any count other than 1 is a conflict.
      const { changes } = this.#db.run(
        `UPDATE runtime_checkpoints SET status = 'committed', committed_at = ?
         WHERE id = ? AND session_id = ? AND status = 'preparing' AND integrity_hash = ?`,
        this.#now(),
        checkpointId,
        sessionId,
        integrityHash,
      );
      if (changes !== 1) throw new CodedError("RUNTIME_CHECKPOINT_STATE_CONFLICT", checkpointId);
      return this.get(checkpointId, sessionId);
    })();
  }

  /**
   * Opens the record of a restore. The caller names the safety checkpoint in which it captured the present
   * state; without one, a checkpoint is made that only lists the target's components.
   */
  beginRestore(
    checkpointId: string,
    sessionId: string,
    input: { id?: string; createdAt?: number; safetyCheckpointId?: string } = {},
  ): StartedCheckpointRestore {
    // One transaction covers the safety checkpoint and the restore's row, so a failed insert
    // leaves no safety checkpoint behind without its restore.
    return this.#db.transaction((): StartedCheckpointRestore => {
      const target = this.#getCommitted(checkpointId, sessionId);
      // An empty id counts as missing. The safety checkpoint's id is derived from this one: a
      // restore `r1` gets `safety_r1`.
      const id = input.id || `restore_${randomUUID()}`;
      const createdAt = input.createdAt ?? this.#now();
      const safetyCheckpoint = input.safetyCheckpointId
        ? this.#getSafetyCheckpoint(input.safetyCheckpointId, sessionId)
        : this.#createSafetyCheckpoint(target, `safety_${id}`, createdAt);
      // The plan's unresolved effects are stored with the row at once, so they stay on record even
      // if the restore fails or never ends.
      const plan = restorePlanForCheckpoint(target);
      const safetyCheckpointId = safetyCheckpoint.id;
      this.#db.run(
        `INSERT INTO runtime_checkpoint_restores (id, checkpoint_id, safety_checkpoint_id, session_id, status,
           unresolved_effects_json, created_at)
         VALUES (?, ?, ?, ?, 'restoring', ?, ?)`,
        id,
        checkpointId,
        safetyCheckpointId,
        sessionId,
        JSON.stringify(plan.unresolvedEffects),
        createdAt,
      );
      return {
        restore: { id, checkpointId, safetyCheckpointId, sessionId, status: "restoring", createdAt },
        safetyCheckpoint,
        plan,
      };
    })();
  }

  completeRestore(
    restoreId: string,
    sessionId: string,
    input: { unresolvedEffects?: readonly CheckpointEffect[]; completedAt?: number } = {},
  ): CompletedCheckpointRestore {
    // The list replaces the one stored by `beginRestore`. Leaving it out records that nothing is
    // unresolved, so a caller with open effects must pass them.
    const { unresolvedEffects = [], completedAt = this.#now() } = input;
    const { changes } = this.#db.run(
      `UPDATE runtime_checkpoint_restores SET status = 'restored', completed_at = ?, unresolved_effects_json = ?
       WHERE id = ? AND session_id = ? AND status = 'restoring'`,
      completedAt,
      JSON.stringify(unresolvedEffects),
      restoreId,
      sessionId,
    );
    // A missing restore, one of another conversation and one that has already ended all give this
    // same error.
    if (changes !== 1) throw new CodedError("RUNTIME_CHECKPOINT_RESTORE_STATE_INVALID", restoreId);
    return { id: restoreId, sessionId, status: "restored", completedAt, unresolvedEffects };
  }

  /** False when the restore is missing or has already ended: it runs where another failure must survive. */
  failRestore(
    restoreId: string,
    sessionId: string,
    error: string,
    completedAt: number = this.#now(),
  ): boolean {
    // Only a restore in progress is touched, so a late failure can't overwrite a completed one.
    // The unresolved effects from the start stay in the row, and the message is cut to
    // `MAX_ERROR_CHARS`.
    const { changes } = this.#db.run(
      `UPDATE runtime_checkpoint_restores SET status = 'failed', completed_at = ?, error = ?
       WHERE id = ? AND session_id = ? AND status = 'restoring'`,
      completedAt,
      String(error || "restore failed").slice(0, MAX_ERROR_CHARS),
      restoreId,
      sessionId,
    );
    return changes === 1;
  }

  /** Copies a checkpoint, with its payloads, into the conversation that was forked from it. */
  fork(sourceCheckpointId: string, sourceSessionId: string, input: CheckpointFork): StoredCheckpoint {
    // The source is read under its own conversation; the copy is prepared and committed under the
    // new one. Payloads pass through `componentData`, which checks their hashes, and a component
    // whose payload is unavailable has none in the fork either.
    const source = this.#getCommitted(sourceCheckpointId, sourceSessionId);
    const { id, integrityHash } = this.prepare({
      id: input.id,
      parentCheckpointId: source.id,
      sessionId: input.sessionId,
      turnId: input.turnId,
      taskRunId: input.taskRunId || source.taskRunId,
      engineSessionId: input.engineSessionId || source.engineSessionId,
      engineMessageId: input.engineMessageId || source.engineMessageId,
      kind: "fork",
      eventSeq: source.eventSeq,
      components: this.componentData(sourceCheckpointId, sourceSessionId),
      effects: source.effects,
      createdAt: input.createdAt ?? this.#now(),
    });
    return this.commit(id, input.sessionId, integrityHash);
  }

  #getCommitted(checkpointId: string, sessionId: string): StoredCheckpoint {
    const checkpoint = this.get(checkpointId, sessionId);
    if (checkpoint.status !== "committed")
      throw new CodedError("RUNTIME_CHECKPOINT_NOT_COMMITTED", checkpointId);
    return checkpoint;
  }

  #getUndamaged(checkpointId: string, sessionId: string): StoredCheckpoint | null {
    try {
      return this.get(checkpointId, sessionId);
    } catch (error) {
      // Only the store's own coded errors mean a damaged checkpoint. Anything else, such as a
      // failing database, would hit the other checkpoints too and must reach the caller.
      if (!(error instanceof CodedError)) throw error;
      log.warn(`Checkpoint ${checkpointId} is damaged and left out: ${error.message}`);
      return null;
    }
  }

  #getSafetyCheckpoint(checkpointId: string, sessionId: string): StoredCheckpoint {
    const checkpoint = this.get(checkpointId, sessionId);
    // The kind is checked as well, so that an ordinary checkpoint can't pass for a capture of the
    // present state.
    if (checkpoint.status !== "committed" || checkpoint.kind !== "pre_restore_safety")
      throw new CodedError("RUNTIME_CHECKPOINT_SAFETY_INVALID", checkpointId);
    return checkpoint;
  }

  /**
   * The target's components carry hashes but no payloads, so no payload rows are written. It is
   * committed at once, because `#getSafetyCheckpoint` asks the same of a checkpoint that the
   * caller names.
   */
  #createSafetyCheckpoint(target: StoredCheckpoint, id: string, createdAt: number): StoredCheckpoint {
    const { integrityHash } = this.prepare({
      ...target,
      id,
      parentCheckpointId: target.id,
      kind: "pre_restore_safety",
      createdAt,
    });
    return this.commit(id, target.sessionId, integrityHash);
  }

  /**
   * The columns repeat parts of the manifest for queries, while `get` rebuilds the checkpoint from
   * `manifest_json`. The status always starts as preparing.
   */
  #insertCheckpoint(manifest: RuntimeCheckpointManifest): void {
    this.#db.run(
      `INSERT INTO runtime_checkpoints (id, parent_checkpoint_id, session_id, turn_id, task_run_id,
         engine_session_id, engine_message_id, kind, event_seq, status, integrity_hash, manifest_json, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 'preparing', ?, ?, ?)`,
      manifest.id,
      manifest.parentCheckpointId || null,
      manifest.sessionId,
      manifest.turnId,
      manifest.taskRunId,
      manifest.engineSessionId,
      manifest.engineMessageId,
      manifest.kind,
      manifest.eventSeq,
      manifest.integrityHash,
      JSON.stringify(manifest),
      manifest.createdAt,
    );
  }

  /**
   * The methods here read components from the manifest, not from these rows. SQLite has no boolean
   * type, so `reversible` is stored as 1 or 0.
   */
  #insertComponent(checkpointId: string, component: CheckpointComponent): void {
    this.#db.run(
      `INSERT INTO runtime_checkpoint_components (checkpoint_id, type, ref_id, version, hash, reversible)
       VALUES (?, ?, ?, ?, ?, ?)`,
      checkpointId,
      component.type,
      component.refId,
      component.version,
      component.hash,
      component.reversible ? 1 : 0,
    );
  }

  #insertPayload(checkpointId: string, component: CheckpointComponent, payload: unknown): void {
    // Runs before the insert; its error undoes the whole `prepare`.
    requireHash(component, payload);
    this.#db.run(
      `INSERT INTO runtime_checkpoint_component_data (checkpoint_id, type, ref_id, payload_json)
       VALUES (?, ?, ?, ?)`,
      checkpointId,
      component.type,
      component.refId,
      JSON.stringify(payload),
    );
  }
}

/** The manifest trims names, so they are compared trimmed: a file called "notes " keeps its content. */
function payloadOf(component: CheckpointComponent, given: NonNullable<NewCheckpoint["components"]>): unknown {
  // If two given components share a type and id after trimming, the first one supplies the
  // payload.
  const source = given.find(
    ({ type, refId }) => type.trim() === component.type && refId.trim() === component.refId,
  );
  return source?.payload ?? null;
}

/**
 * Used on writing and on reading, so a payload that changed in the database is noticed as surely
 * as a wrong one handed in.
 */
function requireHash(component: CheckpointComponent, payload: unknown): void {
  if (checkpointHash(payload) !== component.hash)
    throw new CodedError("RUNTIME_CHECKPOINT_COMPONENT_HASH_MISMATCH", component.refId);
}
