import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import path from "node:path";
import Database from "better-sqlite3";
import { errorMessage, getLogger } from "../../../base/index.ts";

const BUSY_TIMEOUT_MS = 5000;
const MAX_SCHEDULED_EVIDENCE_ROWS = 250_000;
/** Enough to tell one from several. */
const MAX_RUNS_OF_A_TURN = 3;

export interface ScheduledRun {
  id: string;
  ownerScope: string | null;
  turnId: string | null;
}

export interface ScheduledLookup {
  rows: readonly ScheduledRun[];
  /** How many of the rows name the turn. */
  turnMatchCount: number;
  lookupFailed: boolean;
}

export type ScheduledEvidence = (
  turnId: string,
  sessionId: string,
  runIds: readonly string[],
) => ScheduledLookup;

interface RunRecord {
  id: unknown;
  owner_principal: unknown;
  execution_session_id: unknown;
  turn_id: unknown;
}

/**
 * Reads the scheduled runs that lie beside the message database: who owned the run that produced a turn.
 * The file belongs to another store, so it is opened read-only and closed before anything is changed.
 */
export function openScheduledEvidence(messageDbPath: string): ScheduledEvidence {
  const filePath = path.join(path.dirname(messageDbPath), "scheduled-tasks.db");
  if (messageDbPath === ":memory:" || !existsSync(filePath)) return noRuns(false);
  try {
    return readRuns(filePath);
  } catch (error) {
    getLogger("schema").warn("scheduled runs are no evidence for old turns: %s", errorMessage(error));
    return noRuns(true);
  }
}

function noRuns(lookupFailed: boolean): ScheduledEvidence {
  return () => ({ rows: [], turnMatchCount: 0, lookupFailed });
}

function readRuns(filePath: string): ScheduledEvidence {
  const connection = new Database(filePath, {
    readonly: true,
    fileMustExist: true,
    timeout: BUSY_TIMEOUT_MS,
  });
  try {
    const columns = connection.pragma("table_info(scheduled_task_runs)") as { name: string }[];
    if (columns.length === 0) return noRuns(false);
    const turnId = columns.some((column) => column.name === "turn_id") ? "turn_id" : "NULL AS turn_id";
    const records = connection
      .prepare<[], RunRecord>(
        `SELECT id, owner_principal, execution_session_id, ${turnId} FROM scheduled_task_runs ORDER BY rowid`,
      )
      .iterate();
    return indexRuns(records);
  } finally {
    connection.close();
  }
}

function indexRuns(records: Iterable<RunRecord>): ScheduledEvidence {
  const byRun = new Map<string, ScheduledRun>();
  const byTurn = new Map<string, ScheduledRun[]>();
  let count = 0;
  for (const record of records) {
    count += 1;
    if (count > MAX_SCHEDULED_EVIDENCE_ROWS) throw new Error("too many scheduled runs");
    const { id, execution_session_id: sessionId } = record;
    if (!isText(id) || !isText(sessionId)) continue;
    const turnId = isText(record.turn_id) ? record.turn_id : null;
    const run = { id, turnId, ownerScope: ownerScopeFromPrincipal(record.owner_principal) };
    byRun.set(pairKey(sessionId, id), run);
    if (turnId === null) continue;
    const key = pairKey(sessionId, turnId);
    const runsOfTurn = byTurn.get(key) ?? [];
    if (runsOfTurn.length < MAX_RUNS_OF_A_TURN) byTurn.set(key, [...runsOfTurn, run]);
  }
  return (turnId, sessionId, runIds) => {
    const ofTurn = byTurn.get(pairKey(sessionId, turnId)) ?? [];
    const named = runIds.flatMap((runId) => byRun.get(pairKey(sessionId, runId)) ?? []);
    return { rows: [...new Set([...ofTurn, ...named])], turnMatchCount: ofTurn.length, lookupFailed: false };
  };
}

/** Something within one conversation, as a key of a map. */
export function pairKey(sessionId: string, id: string): string {
  return JSON.stringify([sessionId, id]);
}

/** The owner scope as it was derived when owners came in; stored rows rest on it, so it never changes. */
function ownerScopeFromPrincipal(principal: unknown): string | null {
  const match = /^(user|device):(.+)$/s.exec(String(principal ?? "").trim());
  const id = match?.[2]?.trim();
  if (!match || !id) return null;
  const kind = match[1] === "user" ? "account" : "device";
  const digest = createHash("sha256").update(`tovix-character-worlds|${kind}|${id}`).digest("hex");
  return `profile:${kind}:${digest}`;
}

function isText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}
