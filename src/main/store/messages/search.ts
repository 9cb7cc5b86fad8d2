import type { Db } from "../db/index.ts";
import { readFlag, removeFlag, writeFlag } from "./flags.ts";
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

const NOTHING_TO_FORGET = "search:forgotten";
/** A few milliseconds' work, whatever the size of the index. */
const PAGES_A_STEP = 16;

/** After messages were removed: the index keeps their words until its parts are merged. */
export const markWordsToForget = (db: Db): void => removeFlag(db, NOTHING_TO_FORGET);

/** Takes one step towards an index without the words of removed messages. False when there is none left to take. */
export function forgetRemovedWords(db: Db): boolean {
  if (readFlag(db, NOTHING_TO_FORGET)) return false;
  const changes = () => db.get<{ count: number }>("SELECT total_changes() AS count")?.count ?? 0;
  const before = changes();
  db.run(`INSERT INTO messages_fts (messages_fts, rank) VALUES ('merge', -${PAGES_A_STEP})`);
  if (changes() - before >= 2) return true;
  writeFlag(db, NOTHING_TO_FORGET, "1");
  return false;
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
