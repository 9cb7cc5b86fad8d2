import type { Db } from "../db/index.ts";

/** A turn that repeats a request names the turn in which the request was first made. Null in every other turn. */
export function migrateFirstAttempts(db: Db): void {
  db.exec("ALTER TABLE turn_inputs ADD COLUMN first_turn_id TEXT");
}
