import type { Db } from "../db/index.ts";

/** Tells what became of a conversation's history from before the message database. */
export const historyFlagKey = (sessionId: string) => `imported:${sessionId}`;

export function readFlag(db: Db, key: string): string | null {
  return db.get<{ value: string | null }>("SELECT value FROM schema_meta WHERE key = ?", key)?.value ?? null;
}

export function writeFlag(db: Db, key: string, value: string): void {
  db.run("INSERT OR REPLACE INTO schema_meta (key, value) VALUES (?, ?)", key, value);
}

export function removeFlag(db: Db, key: string): void {
  db.run("DELETE FROM schema_meta WHERE key = ?", key);
}
