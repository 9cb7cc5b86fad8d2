import type { SourceContentEvidence } from "./preflight-types.ts";

/** A whole record from what is known: only a source that was seen from end to end counts as complete. */
export function sourceContentEvidence(
  known: Partial<Omit<SourceContentEvidence, "complete">>,
): SourceContentEvidence {
  const count = (value: number | undefined) => Math.max(0, value ?? 0);
  const status = known.status ?? "unavailable";
  const sourceCount = count(known.sourceCount);
  const observedCount = count(known.observedCount);
  return {
    sourceType: known.sourceType ?? "unknown",
    method: known.method ?? "unknown",
    status,
    sourceCount,
    observedCount,
    failedCount: count(known.failedCount),
    extractedChars: count(known.extractedChars),
    coverageLimited: known.coverageLimited === true,
    unread: known.unread ?? [],
    complete: status === "complete" && sourceCount > 0 && observedCount >= sourceCount,
  };
}
