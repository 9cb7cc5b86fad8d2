import type { Db } from "../db/index.ts";
import { clampLimit } from "./pages.ts";

export interface SearchHit {
  session_id: string;
  id: string;
  role: string;
  created_at: number;
  preview: string;
}

/** Finds the messages whose preview holds every word, newest first. */
export function searchPreviews(db: Db, text: string, limit: number | undefined): SearchHit[] {
  const query = quoteWords(text);
  if (!query) return [];
  return db.all<SearchHit>(
    `SELECT session_id, id, role, created_at, messages.preview
     FROM messages_fts JOIN messages ON messages.rowid = messages_fts.rowid
     WHERE messages_fts MATCH ? ORDER BY created_at DESC LIMIT ?`,
    query,
    clampLimit(limit),
  );
}

/**
 * What a person types is words, not a query expression: each becomes a phrase of its own. One without a
 * letter or digit isn't in the index and would make the whole search find nothing.
 */
function quoteWords(text: string): string {
  return text
    .split(/[\s\0]+/)
    .filter((word) => /[\p{L}\p{N}]/u.test(word))
    .map((word) => `"${word.replaceAll('"', '""')}"`)
    .join(" ");
}
