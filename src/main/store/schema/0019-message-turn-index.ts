import type { Db } from "../db/index.ts";

/** Serves the lookups of one turn's messages: rewinding to a turn, and recovery after a crash. */
export function migrateMessageRecoveryIndex(db: Db): void {
  db.exec("CREATE INDEX idx_messages_session_turn_role ON messages (session_id, turn_id, role);");
}
