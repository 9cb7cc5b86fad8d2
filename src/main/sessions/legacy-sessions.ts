import { createHash } from "node:crypto";
import { getLogger, isPlainRecord } from "../base/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import type { SessionLists, SessionRecord } from "./session-record.ts";

const log = getLogger("sessions");

/** Brings the conversations of the older single-file store, with their inline messages, into the catalogue. */
export function mergeLegacySessions(
  catalogue: SessionCatalogue,
  legacy: SessionLists,
  defaultTitle: string,
): void {
  let appended = 0;
  let repaired = 0;
  for (const [projectId, sessions] of legacy) {
    const list = catalogue.listOf(projectId);
    for (const older of sessions) {
      const known = list.find(({ id }) => id === older.id);
      if (!known) {
        list.push(older);
        appended += 1;
      } else if (mergeSession(known, older, defaultTitle)) {
        repaired += 1;
      }
    }
  }
  if (appended > 0) log.info("[sessions] merged %d legacy session(s) into split store", appended);
  if (repaired > 0)
    log.info("[sessions] repaired %d legacy session(s) with missing inline messages", repaired);
}

/** Whether the known record gained messages. */
function mergeSession(known: SessionRecord, older: SessionRecord, defaultTitle: string): boolean {
  const own = known.messages ?? [];
  const merged = mergeMessageLists(own, older.messages ?? []);
  if (merged.length > 0) known.messages = merged;
  if (known.title === "" || known.title === defaultTitle) known.title = older.title || known.title;
  if (Date.parse(older.updatedAt) > Date.parse(known.updatedAt)) known.updatedAt = older.updatedAt;
  known.messageCount = Math.max(known.messageCount, merged.length, older.messageCount);
  return merged.length > own.length;
}

/** The first list, then what the second holds beyond it: a message that either repeats stays repeated. */
export function mergeMessageLists(first: readonly unknown[], second: readonly unknown[]): unknown[] {
  const merged = [...first];
  const held = new Map<string, number>();
  for (const message of first) count(held, messageKey(message));
  const seen = new Map<string, number>();
  for (const message of second) {
    const key = messageKey(message);
    if (count(seen, key) <= (held.get(key) ?? 0)) continue;
    merged.push(message);
    count(held, key);
  }
  return merged;
}

function count(counts: Map<string, number>, key: string): number {
  const next = (counts.get(key) ?? 0) + 1;
  counts.set(key, next);
  return next;
}

function messageKey(value: unknown): string {
  const message = isPlainRecord(value) ? value : {};
  if (message.id) return `id:${String(message.id)}`;
  const record = isPlainRecord(message.record) ? message.record : {};
  const identity = {
    role: message.role || "assistant",
    content: message.content || "",
    files: message.files || null,
    turnId: message.turnId || record.turnId || null,
    timestamp: message.timestamp || null,
    failed: Boolean(message.failed),
  };
  return `fp:${createHash("sha256").update(JSON.stringify(identity)).digest("hex")}`;
}
