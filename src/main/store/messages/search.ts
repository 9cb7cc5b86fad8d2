import { setImmediate as nextRound } from "node:timers/promises";
import type { SaidHit } from "../../../shared/channels/index.ts";
import { readTaskPrompt } from "../../../shared/conversation/index.ts";
import { forFinding, forSearch, holds, placesPattern } from "../../../shared/values/index.ts";
import type { Db } from "../db/index.ts";
import { ENVELOPE_COLUMNS, type EnvelopeRow, messageText, unpackEnvelope } from "./envelope.ts";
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

interface SaidRow extends EnvelopeRow {
  readonly place: number;
  readonly sessionId: string;
  readonly turnId: string | null;
  readonly createdAt: number;
}

const SAID_COLUMNS = `messages.rowid AS place, session_id AS sessionId, turn_id AS turnId, created_at AS createdAt, ${ENVELOPE_COLUMNS.replace("preview", "messages.preview")}`;
const MOST_HITS = 30;
/** Opened together: a long turn's record has megabytes, and the main process has more to do. */
const ROWS_A_ROUND = 8;
const LONGEST_SEARCH_MS = 5000;
const LINE_BEFORE = 40;
const LINE_LENGTH = 160;
const LONGEST_LINK = 2000;

export interface SaidOptions {
  /** Of this conversation all places are found, not only the latest. */
  readonly sessionId?: string;
  isWanted(): boolean;
}

/**
 * Finds what was said, the latest place of each conversation. The index knows whole words of each message's beginning
 * and answers for all of them at once; further down, and within Chinese sentences, the messages themselves are read,
 * newest first, for as long as somebody waits for it.
 */
export async function findSaid(
  db: Db,
  text: string,
  { sessionId: only = "", isWanted }: SaidOptions,
): Promise<SaidHit[]> {
  const words = forFinding(text)
    .split(/[\s\0]+/)
    .filter(Boolean);
  const hits = new Map<string, SaidHit>();
  const take = (row: SaidRow) => {
    const place = only ? row.id : row.sessionId;
    const known = hits.get(place);
    if (known && known.createdAt >= row.createdAt) return;
    const said = textIfReadable(row);
    const compared = forFinding(said);
    if (!words.every((word) => holds(compared, word))) return;
    const { sessionId, turnId, createdAt } = row;
    hits.set(place, { sessionId, turnId: turnId ?? "", createdAt, line: lineAround(said, words[0] ?? "") });
  };
  if (words.length === 0) return [];
  if (!only) for (const row of indexed(db, text)) take(row);
  const endsAt = performance.now() + LONGEST_SEARCH_MS;
  let before = Number.MAX_SAFE_INTEGER;
  while (isWanted() && (only || hits.size < MOST_HITS) && performance.now() < endsAt) {
    const rows = db.all<SaidRow>(
      `SELECT ${SAID_COLUMNS} FROM messages WHERE rowid < ? AND superseded = 0 ${only && "AND +session_id = ?"}
       ORDER BY rowid DESC LIMIT ?`,
      before,
      ...(only ? [only] : []),
      ROWS_A_ROUND,
    );
    for (const row of rows) take(row);
    const last = rows.at(-1);
    if (!last) break;
    before = last.place;
    await nextRound();
  }
  return [...hits.values()].sort((one, other) => other.createdAt - one.createdAt);
}

function indexed(db: Db, text: string): SaidRow[] {
  const query = quoteWords(text);
  if (!query) return [];
  return db.all<SaidRow>(
    `SELECT ${SAID_COLUMNS} FROM messages_fts JOIN messages ON messages.rowid = messages_fts.rowid
     WHERE messages_fts MATCH ? AND superseded = 0 ORDER BY created_at DESC LIMIT ?`,
    `${query}*`,
    MOST_HITS,
  );
}

/** With the names of attached files. A search passes over a damaged message; whoever opens its conversation is told. */
function textIfReadable(row: SaidRow): string {
  try {
    const message = unpackEnvelope(row);
    // In its place the page shows the card, or what a scheduled run was asked.
    const { title, prompt } =
      message.meta?.scheduledDraft?.draft ?? readTaskPrompt(messageText(message)) ?? {};
    return [
      title ? `${title}\n${prompt}` : messageText(message),
      ...(message.files ?? []).map(({ name }) => name),
    ]
      .filter(Boolean)
      .join("\n");
  } catch {
    return row.preview ?? "";
  }
}

/**
 * Of markdown, which the page shows as what it means: boxes to tick, links, emphasis, code, headings, quotations and the
 * lines of tables.
 */
const MARKS =
  /^(?:\s*[-*+] \[)?[ x]\] |\]\((?:<[^<>\n]*>|(?:[^()\s]|\([^()\s]*\))*)\)|!?\[(?=[^\]]*\]\()|[*`|]+|:?-{3,}:?|^(?:#+|>+) /gm;

function lineAround(said: string, word: string): string {
  const placeIn = (text: string) => forSearch(text).search(new RegExp(placesPattern(word)));
  const at = Math.max(0, placeIn(said));
  const from = Math.max(0, at - LONGEST_LINK);
  // A link that is cut in two would be none any more, and show its address.
  const shown = said
    .slice(from, at + LONGEST_LINK)
    .replace(MARKS, " ")
    .replace(/\s+/g, " ")
    .trim();
  const place = placeIn(shown);
  // It may stand in an address only.
  const start = Math.max(0, (place < 0 ? Math.min(at - from, shown.length) : place) - LINE_BEFORE);
  const end = start + LINE_LENGTH;
  const isWhole = end >= shown.length && at + LONGEST_LINK >= said.length;
  return `${from + start > 0 ? "…" : ""}${shown.slice(start, end).trim()}${isWhole ? "" : "…"}`;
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
