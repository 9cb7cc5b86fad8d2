/*
 * Walks the turn inputs in rowid order and writes an owner, a status, a reason and the admission
 * keys to each. The metadata supplies claims, the scheduled evidence and the character revision
 * supply proof, and `resolveMigration` joins them into one verdict. `AdmissionKeys` stores it and
 * remembers across rows who took a key first, so a later claim to that key turns both rows into
 * conflicts. The order of the walk therefore decides which row keeps a key.
 */
import { errorMessage, getLogger } from "../../../base/index.ts";
import type { Db } from "../../db/index.ts";
import { type LegacyAdmissionFacts, legacyAdmissionFacts } from "./metadata.ts";
import { LEGACY_AMBIGUOUS_OWNER_SCOPE, TURN_INPUT_MIGRATION_CONFLICT } from "./ownership.ts";
import { type MigrationResolution, resolveMigration } from "./resolution.ts";
import { openScheduledEvidence, pairKey } from "./scheduled-evidence.ts";

const MIGRATION_BATCH_SIZE = 256;

interface LegacyRow {
  rowid: number;
  session_id: string;
  turn_id: string;
  delivery: string;
  metadata_json: unknown;
}

/**
 * Decides the owner of every turn input that was admitted before owners came in. Of rows that share an
 * admission key none is trusted, and the first one keeps the key, which then blocks the same admission.
 */
export function migrateLegacyTurnAdmissions(db: Db): void {
  const evidence = openScheduledEvidence(db.filePath);
  const keys = new AdmissionKeys(db);
  for (const row of legacyRows(db)) {
    const facts = legacyAdmissionFacts(row.metadata_json);
    const lookup = evidence(row.turn_id, row.session_id, facts.scheduledTaskRunIds);
    const turn = { turnId: row.turn_id, delivery: row.delivery };
    const resolution = resolveMigration(turn, facts, lookup, characterRevisionOwner(db, facts));
    keys.store(row, facts, resolution);
  }
}

function* legacyRows(db: Db): Generator<LegacyRow> {
  // Starts far below zero because rowids may be negative.
  let rowid = Number.MIN_SAFE_INTEGER;
  while (true) {
    // A batch is read in full before its rows are handed out, so no query is open while the caller
    // updates the same table. The updates leave the rowid alone, so the walk neither skips nor
    // repeats a row.
    const batch = db.all<LegacyRow>(
      `SELECT rowid, session_id, turn_id, delivery, metadata_json FROM turn_inputs
       WHERE rowid > ? ORDER BY rowid LIMIT ${MIGRATION_BATCH_SIZE}`,
      rowid,
    );
    yield* batch;
    const last = batch.at(-1);
    // Only an empty batch ends the walk: 256 rows take two queries, the second one empty.
    if (!last) return;
    rowid = last.rowid;
  }
}

/** A revision that cannot be read proves nothing, and does not keep the database from opening. */
function characterRevisionOwner(db: Db, { characterRevisionId }: LegacyAdmissionFacts): string | null {
  if (!characterRevisionId) return null;
  try {
    const revision = db.get<{ owner_scope: string }>(
      "SELECT owner_scope FROM character_revisions WHERE id = ?",
      characterRevisionId,
    );
    const owner = revision?.owner_scope;
    // The ambiguous scope is a placeholder, not an owner. Passed on, it would count as proof and
    // mark the turn as owned.
    return owner && owner !== LEGACY_AMBIGUOUS_OWNER_SCOPE ? owner : null;
  } catch (error) {
    getLogger("schema").warn("a character revision proves no owner: %s", errorMessage(error));
    return null;
  }
}

/** Which row holds which key, while the rows are gone through. */
class AdmissionKeys {
  readonly #db: Db;
  /**
   * From session and run id to the rowid of the row that keeps the run id.
   */
  readonly #runs = new Map<string, number>();
  readonly #commands = new Map<string, number>();

  constructor(db: Db) {
    this.#db = db;
  }

  /**
   * If row 1 holds a run and row 2 a command, a row 3 of the same session that claims both
   * quarantines rows 1 and 2, becomes a conflict itself and stores neither key.
   */
  store(row: LegacyRow, facts: LegacyAdmissionFacts, resolution: MigrationResolution): void {
    // Taken from the verdict, not from the metadata: a turn found through its scheduled run has a
    // run id even if its metadata names none.
    const runId = resolution.scheduledTaskRunId;
    const runKey = runId === null ? null : pairKey(row.session_id, runId);
    const commandKey =
      facts.externalCommandId === null ? null : pairKey(row.session_id, facts.externalCommandId);
    const runHolder = runKey === null ? undefined : this.#runs.get(runKey);
    const commandHolder = commandKey === null ? undefined : this.#commands.get(commandKey);

    // One shared key is enough to overrule the verdict, even a proven owner.
    const repeated = runHolder !== undefined || commandHolder !== undefined;
    if (runHolder !== undefined) this.#quarantine(runHolder);
    if (commandHolder !== undefined) this.#quarantine(commandHolder);
    // The holder of the run id blocks that run by itself; the whole conversation need not be blocked.
    const blockedByHolder = runHolder !== undefined && !facts.identityConflict;

    // The three command fields go together: if another row holds the command id, this row loses
    // its idempotency key and payload hash as well.
    const command = commandHolder === undefined ? facts : null;
    this.#db.run(
      `UPDATE turn_inputs SET owner_scope = ?, migration_status = ?, migration_reason = ?,
         scheduled_session_barrier = ?, scheduled_task_run_id = ?,
         external_command_id = ?, external_idempotency_key = ?, external_payload_hash = ?
       WHERE rowid = ?`,
      repeated ? LEGACY_AMBIGUOUS_OWNER_SCOPE : resolution.ownerScope,
      repeated ? TURN_INPUT_MIGRATION_CONFLICT : resolution.status,
      repeated ? "duplicate_admission_key" : resolution.reason,
      blockedByHolder ? 0 : resolution.scheduledSessionBarrier,
      runHolder === undefined ? runId : null,
      command?.externalCommandId ?? null,
      command?.externalIdempotencyKey ?? null,
      command?.externalPayloadHash ?? null,
      row.rowid,
    );
    // Set for the first holder only, so a third claim still leads back to the row that has the
    // key.
    if (runKey !== null && runHolder === undefined) this.#runs.set(runKey, row.rowid);
    if (commandKey !== null && commandHolder === undefined) this.#commands.set(commandKey, row.rowid);
  }

  /**
   * Leaves the keys and the barrier of the earlier row in place, so it goes on holding its key. A
   * further repeat writes the same values again.
   */
  #quarantine(rowid: number): void {
    this.#db.run(
      `UPDATE turn_inputs SET owner_scope = ?, migration_status = ?, migration_reason = 'duplicate_admission_key'
       WHERE rowid = ?`,
      LEGACY_AMBIGUOUS_OWNER_SCOPE,
      TURN_INPUT_MIGRATION_CONFLICT,
      rowid,
    );
  }
}
