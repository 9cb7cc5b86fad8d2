/*
 * Creates the tables for messages and their blobs, together with a full-text index over the
 * message previews. Writers change only `messages`: its three triggers carry each insert, update
 * and delete into the index by row id. Blob links and reference counts have no trigger, so code
 * that adds or removes a message must keep them in step.
 */
import type { Db } from "../db/index.ts";

/** `messages` keeps its implicit row ids, which the full-text index refers to: never run VACUUM on this file. */
export function migrateMessages(db: Db): void {
  // The index reads its text from `messages` and holds no copy, so a 'delete' entry must give the
  // old preview exactly as it was indexed. The update trigger therefore takes out the old words
  // before it adds the new ones.
  db.exec(`
    CREATE TABLE schema_meta (
      key TEXT PRIMARY KEY,
      value TEXT
    );

    CREATE TABLE messages (
      session_id TEXT NOT NULL,
      seq INTEGER NOT NULL,
      id TEXT NOT NULL,
      role TEXT NOT NULL,
      turn_id TEXT,
      created_at INTEGER NOT NULL,
      preview TEXT,
      failed INTEGER NOT NULL DEFAULT 0,
      terminal TEXT,
      cost_usd REAL,
      duration_ms INTEGER,
      envelope_blob BLOB,
      PRIMARY KEY (session_id, seq)
    );
    CREATE UNIQUE INDEX idx_messages_id ON messages (id);

    CREATE TABLE blobs (
      hash TEXT PRIMARY KEY,
      bytes INTEGER NOT NULL,
      mime TEXT,
      refcount INTEGER NOT NULL DEFAULT 0,
      created_at INTEGER NOT NULL
    );

    CREATE TABLE message_blobs (
      message_id TEXT NOT NULL,
      hash TEXT NOT NULL,
      PRIMARY KEY (message_id, hash)
    );

    CREATE VIRTUAL TABLE messages_fts USING fts5(preview, content = 'messages', content_rowid = 'rowid');
    CREATE TRIGGER messages_ai AFTER INSERT ON messages BEGIN
      INSERT INTO messages_fts (rowid, preview) VALUES (new.rowid, new.preview);
    END;
    CREATE TRIGGER messages_ad AFTER DELETE ON messages BEGIN
      INSERT INTO messages_fts (messages_fts, rowid, preview) VALUES ('delete', old.rowid, old.preview);
    END;
    CREATE TRIGGER messages_au AFTER UPDATE ON messages BEGIN
      INSERT INTO messages_fts (messages_fts, rowid, preview) VALUES ('delete', old.rowid, old.preview);
      INSERT INTO messages_fts (rowid, preview) VALUES (new.rowid, new.preview);
    END;
  `);
}
