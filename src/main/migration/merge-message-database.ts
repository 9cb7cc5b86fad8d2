import { existsSync } from "node:fs";
import { errorMessage } from "../base/index.ts";
import { blobStoreDir } from "../config/index.ts";
import {
  BlobLinks,
  BlobStore,
  collectBlobRefs,
  type Db,
  historyFlagKey,
  openDatabase,
  openMessageDatabase,
  type SqlValue,
  unpackEnvelope,
} from "../store/index.ts";
import { copyDatabase } from "./directories.ts";
import { tell, UnusableFile, warn } from "./report.ts";

interface MessageRow {
  session_id: string;
  seq: number;
  id: string;
  role: string;
  turn_id: string | null;
  created_at: number;
  preview: string | null;
  failed: number;
  terminal: string | null;
  cost_usd: number | null;
  duration_ms: number | null;
  envelope_blob: Uint8Array | null;
}

const PAGE_ROWS = 500;
/** Read and written in this order. */
const COLUMNS =
  "session_id, seq, id, role, turn_id, created_at, preview, failed, terminal, cost_usd, duration_ms, envelope_blob";
const NEXT_ROWS = `SELECT ${COLUMNS} FROM messages WHERE (session_id, seq) > (?, ?) ORDER BY session_id, seq LIMIT ${PAGE_ROWS}`;
const NEXT_SEQ = "SELECT COALESCE(MAX(seq), 0) + 1 AS seq FROM messages WHERE session_id = ?";
const INSERT_ROW = `INSERT INTO messages (${COLUMNS}) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`;

/**
 * Adds the messages that today's database lacks, each conversation's after those that it has. Conversations
 * that the user has deleted or cleared stay as they are. Throws when either file is unusable: then nothing
 * was changed. True when anything was copied.
 */
export function mergeMessageDatabase(
  earlierPath: string,
  currentPath: string,
  deletedIds: ReadonlySet<string> = new Set(),
): boolean {
  if (!existsSync(earlierPath)) return false;
  const earlier = open(openDatabase, earlierPath);
  try {
    if (!existsSync(currentPath)) {
      earlier.checkpoint();
      // The write lock keeps an earlier version that still runs from changing the file under the copy.
      earlier.transaction(() => copyDatabase(earlierPath, currentPath))();
      return true;
    }
    if (!hasMessages(earlier)) return false;
    const current = open(openMessageDatabase, currentPath);
    try {
      const copied = current.transaction(() => copyMissingRows(earlier, current, deletedIds))();
      if (copied > 0) tell(`merged ${copied} legacy message row(s) from ${earlierPath}`);
      return copied > 0;
    } finally {
      close(current);
    }
  } finally {
    close(earlier);
  }
}

function copyMissingRows(earlier: Db, current: Db, deletedIds: ReadonlySet<string>): number {
  const links = new BlobLinks(current, new BlobStore(blobStoreDir()));
  const receivers = new Set<string>();
  let copied = 0;
  for (const row of rowsOf(earlier)) {
    if (!row.id || deletedIds.has(row.session_id)) continue;
    if (!receivers.has(row.session_id) && wasDiscarded(current, row.session_id)) continue;
    if (current.get("SELECT 1 FROM messages WHERE id = ?", row.id)) continue;
    const seq = current.get<{ seq: number }>(NEXT_SEQ, row.session_id)?.seq ?? 1;
    current.run(INSERT_ROW, ...(Object.values({ ...row, seq }) satisfies SqlValue[]));
    links.add(row.id, blobRefsOf(row));
    receivers.add(row.session_id);
    copied += 1;
  }
  for (const sessionId of receivers) {
    const mark = "INSERT OR REPLACE INTO schema_meta (key, value) VALUES (?, 'done:db-merge')";
    current.run(mark, historyFlagKey(sessionId));
  }
  return copied;
}

/** A page at a time: the whole history of years need not fit into memory. */
function* rowsOf(earlier: Db): Generator<MessageRow> {
  let last: Pick<MessageRow, "session_id" | "seq"> | undefined = { session_id: "", seq: -1 };
  while (last) {
    const rows: MessageRow[] = earlier.all<MessageRow>(NEXT_ROWS, last.session_id, last.seq);
    yield* rows;
    last = rows.at(-1);
  }
}

/** Without its links a message would lose its images to the next clean-up of the blob folder. */
function blobRefsOf(row: MessageRow) {
  try {
    return collectBlobRefs(
      unpackEnvelope({ id: row.id, role: row.role, preview: row.preview, envelope: row.envelope_blob }),
    );
  } catch (error) {
    warn(`a message is copied without its images: ${errorMessage(error)}`);
    return new Map();
  }
}

function wasDiscarded(current: Db, sessionId: string): boolean {
  const key = historyFlagKey(sessionId);
  const flag = current.get<{ value: string }>("SELECT value FROM schema_meta WHERE key = ?", key)?.value;
  return flag === "cleared" || flag === "deleted";
}

function hasMessages(db: Db): boolean {
  return db.get("SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'messages'") !== undefined;
}

function open(opener: (file: string) => Db, file: string): Db {
  try {
    return opener(file);
  } catch (error) {
    throw new UnusableFile(file, error);
  }
}

function close(db: Db): void {
  try {
    db.close();
  } catch (error) {
    warn(`closing ${db.filePath}: ${errorMessage(error)}`);
  }
}
