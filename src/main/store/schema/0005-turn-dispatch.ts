import type { Db } from "../db/index.ts";

/** A turn input is handed to the engine at most once: the attempt that claims it signs the row first. */
export function migrateTurnDispatch(db: Db): void {
  db.exec(`
    ALTER TABLE turn_inputs ADD COLUMN dispatch_attempt_id TEXT;
    ALTER TABLE turn_inputs ADD COLUMN dispatch_started_at INTEGER;
    ALTER TABLE turn_inputs ADD COLUMN accepted_at INTEGER;
  `);
}
