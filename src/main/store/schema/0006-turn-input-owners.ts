/*
 * Extends `turn_inputs` in three steps within one call: add the columns, let
 * `migrateLegacyTurnAdmissions` sort the rows already there, then build the indices. The steps
 * depend on each other in that order, since the indices use the new columns and the values that
 * sorting leaves in them.
 */
import type { Db } from "../db/index.ts";
import { migrateLegacyTurnAdmissions } from "./legacy-turn-inputs/admissions.ts";

/**
 * Turn inputs get an owner and the keys under which a scheduled run or a phone command is admitted once.
 * The unique indices come last: classifying the old rows leaves each key to one row only.
 */
export function migrateTurnInputOwners(db: Db): void {
  // SQLite adds a NOT NULL column only with a default that isn't null. Old rows take these
  // defaults, and so does a later insert that leaves the columns out, so new code must name its
  // owner and status.
  db.exec(`
    ALTER TABLE turn_inputs ADD COLUMN owner_scope TEXT NOT NULL DEFAULT 'legacy_ambiguous';
    ALTER TABLE turn_inputs ADD COLUMN migration_status TEXT NOT NULL DEFAULT 'legacy_ambiguous';
    ALTER TABLE turn_inputs ADD COLUMN migration_reason TEXT NOT NULL DEFAULT 'legacy_unclassified';
    ALTER TABLE turn_inputs ADD COLUMN scheduled_session_barrier INTEGER NOT NULL DEFAULT 0
      CHECK (scheduled_session_barrier IN (0, 1));
    ALTER TABLE turn_inputs ADD COLUMN scheduled_task_run_id TEXT;
    ALTER TABLE turn_inputs ADD COLUMN external_command_id TEXT;
    ALTER TABLE turn_inputs ADD COLUMN external_idempotency_key TEXT;
    ALTER TABLE turn_inputs ADD COLUMN external_payload_hash TEXT;
  `);
  migrateLegacyTurnAdmissions(db);
  // Rows with a null key stay out of the partial indices, so ordinary inputs never collide. The
  // unique ones ignore `migration_status`: a row that isn't 'owned' still holds its key. A query
  // can use a quarantine index only if its own conditions imply the index's WHERE.
  db.exec(`
    CREATE UNIQUE INDEX idx_turn_inputs_scheduled_admission
      ON turn_inputs (owner_scope, session_id, scheduled_task_run_id)
      WHERE scheduled_task_run_id IS NOT NULL;
    CREATE UNIQUE INDEX idx_turn_inputs_external_admission
      ON turn_inputs (owner_scope, session_id, external_command_id)
      WHERE external_command_id IS NOT NULL;
    CREATE INDEX idx_turn_inputs_owner_session_status
      ON turn_inputs (owner_scope, migration_status, session_id, status, admitted_seq);
    CREATE INDEX idx_turn_inputs_quarantine_scheduled
      ON turn_inputs (owner_scope, session_id, scheduled_task_run_id)
      WHERE scheduled_task_run_id IS NOT NULL AND migration_status <> 'owned';
    CREATE INDEX idx_turn_inputs_quarantine_external
      ON turn_inputs (owner_scope, session_id, external_command_id)
      WHERE external_command_id IS NOT NULL AND migration_status <> 'owned';
    CREATE INDEX idx_turn_inputs_quarantine_scheduled_session
      ON turn_inputs (owner_scope, session_id, scheduled_session_barrier)
      WHERE scheduled_session_barrier = 1 AND migration_status <> 'owned';
  `);
}
