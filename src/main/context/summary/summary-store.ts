import { rmSync } from "node:fs";
import path from "node:path";
import { copiesOf, isPlainRecord, JsonDocument } from "../../base/index.ts";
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

/** Null when there is none that can be read. */
export function readSessionSummary(sessionId: string): SessionMemorySummary | null {
  const read = documentOf(sessionId).read();
  return read.state === "ok" ? read.value : null;
}

/** Fields that `change` does not name stay. Throws when the summary cannot be written. */
export function changeSessionSummary(
  sessionId: string,
  change: (summary: SessionMemorySummary, at: string) => Partial<SessionMemorySummary>,
): void {
  const at = new Date().toISOString();
  documentOf(sessionId).update((summary = emptySummary(sessionId)) => ({
    ...summary,
    ...change(summary, at),
    updatedAt: at,
  }));
}

/** Also the copies of damaged summaries, which hold the conversation's words too. */
export function clearSessionSummary(sessionId: string): void {
  const file = fileOf(sessionId);
  for (const each of [file, ...copiesOf(file, "corrupt")]) rmSync(each, { force: true });
}
