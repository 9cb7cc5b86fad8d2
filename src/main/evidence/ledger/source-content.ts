import type {
  SourceContentCoverage,
  SourceContentEvent,
  UnreadSource,
} from "../../../shared/records/index.ts";
import { recordsOf, type Stored, textOf } from "../../../shared/values/index.ts";

/** What a preflight says of the attachments that it read. */
export type SourceObservation = Stored<SourceContentEvent>;

export const countOf = (value: unknown): number => Math.max(0, Number(value) || 0);

export const sumOf = <Item>(items: readonly Item[], count: (item: Item) => number): number =>
  items.reduce((sum, item) => sum + count(item), 0);

/** Null when there was nothing to read. */
export function sourceContentEvent(observation: SourceObservation): SourceContentEvent | null {
  const sourceCount = countOf(observation.sourceCount);
  const observedCount = countOf(observation.observedCount);
  const status = textOf(observation.status).toLowerCase() || (observedCount > 0 ? "partial" : "unavailable");
  if (sourceCount === 0 && status === "unavailable") return null;
  const wasRead = (status === "complete" || status === "partial") && observedCount > 0;
  const wasAllRead = status === "complete" && sourceCount > 0 && observedCount >= sourceCount;
  return {
    kind: "source_content",
    sourceType: textOf(observation.sourceType) || "unknown",
    method: textOf(observation.method) || "unknown",
    status,
    sourceCount,
    observedCount,
    failedCount: countOf(observation.failedCount),
    extractedChars: countOf(observation.extractedChars),
    coverageLimited: Boolean(observation.coverageLimited),
    unread: recordsOf(observation.unread).flatMap(unreadSource),
    complete: Boolean(observation.complete) || wasAllRead,
    success: sourceCount > 0 && (status === "available" || wasRead),
    timestamp: Date.now(),
  };
}

function unreadSource({
  name,
  isLocked,
  charsRead,
  lastPage,
  textPath,
  nextLine,
}: Stored<UnreadSource>): UnreadSource[] {
  const readInPart = countOf(charsRead);
  const page = countOf(lastPage);
  if (!textOf(name)) return [];
  return [
    {
      name: textOf(name),
      ...(isLocked === true && { isLocked }),
      ...(readInPart > 0 && { charsRead: readInPart }),
      ...(page > 0 && { lastPage: page }),
      ...(textOf(textPath) && { textPath: textOf(textPath), nextLine: countOf(nextLine) }),
    },
  ];
}

export function sourceContentCoverage(events: readonly SourceContentEvent[]): SourceContentCoverage {
  const status = coverageStatus(events);
  return {
    status,
    sourceCount: sumOf(events, (event) => event.sourceCount),
    observedCount: sumOf(events, (event) => event.observedCount),
    complete: status === "complete",
  };
}

function coverageStatus(events: readonly SourceContentEvent[]): SourceContentCoverage["status"] {
  if (events.length === 0) return "none";
  if (!events.some(({ success }) => success)) return "unavailable";
  if (events.some(({ success, status }) => !success || status === "partial")) return "partial";
  return events.some(({ status }) => status === "available") ? "available" : "complete";
}
