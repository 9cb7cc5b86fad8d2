/*
 * Defines the tables of the knowledge database as an ordered list of steps. The order matters,
 * since the last step alters a table that the second one creates. The steps create without an
 * existence check, so running one again on the same database fails.
 */
import type { Db, Migration } from "../db/index.ts";

/**
 * The full-text table keeps its index but no copy of the text, which it reads from chunks by id.
 * The triggers keep the two in step on insert, delete and update. Removing an entry needs the
 * exact old search_text, because FTS5 works out from it which terms to take away; an update
 * therefore deletes with the old row and then inserts the new one.
 */
function createChunkTables(db: Db): void {
  db.exec(`
    CREATE TABLE indexes (
      index_id TEXT PRIMARY KEY,
      workspace_key TEXT NOT NULL,
      workspace_path TEXT NOT NULL,
      source_path TEXT NOT NULL,
      created_at TEXT NOT NULL,
      coverage TEXT NOT NULL DEFAULT 'indexed',
      files_seen INTEGER NOT NULL DEFAULT 0,
      files_indexed INTEGER NOT NULL DEFAULT 0,
      files_skipped INTEGER NOT NULL DEFAULT 0,
      skipped_json TEXT NOT NULL DEFAULT '[]'
    );
    CREATE TABLE chunks (
      id INTEGER PRIMARY KEY,
      index_id TEXT NOT NULL,
      chunk_id TEXT NOT NULL UNIQUE,
      source_path TEXT NOT NULL,
      source_type TEXT NOT NULL,
      range_type TEXT NOT NULL,
      range_start INTEGER NOT NULL DEFAULT 0,
      range_end INTEGER NOT NULL DEFAULT 0,
      coverage TEXT NOT NULL DEFAULT '',
      confidence TEXT NOT NULL DEFAULT '',
      excerpt TEXT NOT NULL DEFAULT '',
      text TEXT NOT NULL DEFAULT '',
      tokens_json TEXT NOT NULL DEFAULT '[]',
      search_text TEXT NOT NULL DEFAULT '',
      index_policy TEXT NOT NULL DEFAULT '',
      required_packs_json TEXT NOT NULL DEFAULT '[]',
      recommended_actions_json TEXT NOT NULL DEFAULT '[]'
    );
    CREATE INDEX idx_chunks_index ON chunks(index_id);
    CREATE INDEX idx_chunks_source ON chunks(source_path);
    CREATE VIRTUAL TABLE chunks_fts USING fts5(search_text, content='chunks', content_rowid='id');
    CREATE TRIGGER chunks_ai AFTER INSERT ON chunks BEGIN
      INSERT INTO chunks_fts(rowid, search_text) VALUES (new.id, new.search_text);
    END;
    CREATE TRIGGER chunks_ad AFTER DELETE ON chunks BEGIN
      INSERT INTO chunks_fts(chunks_fts, rowid, search_text) VALUES ('delete', old.id, old.search_text);
    END;
    CREATE TRIGGER chunks_au AFTER UPDATE ON chunks BEGIN
      INSERT INTO chunks_fts(chunks_fts, rowid, search_text) VALUES ('delete', old.id, old.search_text);
      INSERT INTO chunks_fts(rowid, search_text) VALUES (new.id, new.search_text);
    END;
  `);
}

/**
 * The double key lets one file have a separate stamp in each index that holds it.
 */
function createSourceStamps(db: Db): void {
  db.exec(`
    CREATE TABLE source_stamps (
      index_id TEXT NOT NULL,
      source_path TEXT NOT NULL,
      mtime_ms INTEGER NOT NULL DEFAULT 0,
      size INTEGER NOT NULL DEFAULT 0,
      indexed_at TEXT NOT NULL DEFAULT '',
      PRIMARY KEY (index_id, source_path)
    );
  `);
}

/**
 * SQLite accepts a NOT NULL column on an existing table only with a non-null default, which rows
 * already there then take.
 */
function migrateContentHash(db: Db): void {
  db.exec("ALTER TABLE source_stamps ADD COLUMN content_hash TEXT NOT NULL DEFAULT '';");
}

/** The steps of a workspace's knowledge database, which is a file of its own. */
export const KNOWLEDGE_MIGRATIONS: readonly Migration[] = [
  createChunkTables,
  createSourceStamps,
  migrateContentHash,
];
