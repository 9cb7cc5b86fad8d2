import { rmSync } from "node:fs";
import path from "node:path";
import { copiesOf, isPlainRecord, JsonDocument, StorageError } from "../../base/index.ts";
import { sessionSummariesDir } from "../../config/index.ts";
import { fileNameOf } from "../../memory/index.ts";
import { emptySummary, type SessionMemorySummary, summaryOf } from "./summary-record.ts";

const fileOf = (sessionId: string) => path.join(sessionSummariesDir(), fileNameOf(sessionId, ".json"));

const documentOf = (sessionId: string) =>
  new JsonDocument({
    file: () => fileOf(sessionId),
    parse: (content) => (isPlainRecord(content) ? summaryOf(sessionId, content) : undefined),
    isExpendable: true,
  });

/**
 * By file, what a full disk refused. The file is out of date then: going by it, the context would be compacted, and
 * paid for, again at every turn. The next change writes it.
 */
const unwritten = new Map<string, SessionMemorySummary>();

/** Null when there is none that can be read. */
export function readSessionSummary(sessionId: string): SessionMemorySummary | null {
  const kept = unwritten.get(fileOf(sessionId));
  if (kept) return kept;
  const read = documentOf(sessionId).read();
  return read.state === "ok" ? read.value : null;
}

/** Fields that `change` does not name stay. Throws when the summary cannot be written. */
export function changeSessionSummary(
  sessionId: string,
  change: (summary: SessionMemorySummary, at: string) => Partial<SessionMemorySummary>,
): void {
  const at = new Date().toISOString();
  const file = fileOf(sessionId);
  const document = documentOf(sessionId);
  const read = document.read();
  if (read.state === "unreadable") throw new StorageError(file, read.reason);
  const before = unwritten.get(file) ?? (read.state === "ok" ? read.value : emptySummary(sessionId));
  const after = { ...before, ...change(before, at), updatedAt: at };
  unwritten.set(file, after);
  document.write(after);
  unwritten.delete(file);
}

/** Also the copies of damaged summaries, which hold the conversation's words too. */
export function clearSessionSummary(sessionId: string): void {
  const file = fileOf(sessionId);
  unwritten.delete(file);
  for (const each of [file, ...copiesOf(file, "corrupt")]) rmSync(each, { force: true });
}
