import type { IntentContract } from "../../../shared/records/index.ts";
import {
  isPlainRecord,
  type LooseRecord,
  listOf,
  numberOf,
  recordOf,
  recordsOf,
  textOf,
} from "../../../shared/values/index.ts";
import type { CharacterSection } from "./character-section.ts";

export type TurnPointer = Readonly<Record<"turnId" | "engineMessageId" | "terminal" | "at", string>>;

/** An answer that lacked evidence. */
export type EvidenceGap = Readonly<
  Record<"reason" | "turnId" | "userIntent" | "assistantPreview" | "at", string>
>;

export type LastCompaction = Readonly<
  Record<"runtime" | "mode" | "reason" | "engineSessionId" | "summaryMessageId" | "at", string>
>;

/** What of a conversation outlives the engine's compactions. A time is ISO 8601, or empty for never. */
export type SessionMemorySummary = {
  readonly schemaVersion: 1;
  readonly sessionId: string;
  readonly updatedAt: string;
  readonly turnCount: number;

  readonly lastTurnId: string;
  readonly lastEngineMessageId: string;
  /** The oldest first, as in all lists here. */
  readonly recentTurnPointers: readonly TurnPointer[];
  readonly lastUserIntent: string;
  readonly lastAssistantResult: string;
  /** Null when the last turn had none, so that a terse follow-up cannot reach back to an unrelated task. */
  readonly lastIntentContract: IntentContract | null;
  readonly recentUserIntents: readonly string[];
  readonly recentFiles: readonly string[];
  readonly recentEvidenceGaps: readonly EvidenceGap[];
  readonly lastEvidenceGap: EvidenceGap | null;
  /** The request of a turn that did not finish. */
  readonly pendingTask: string;

  readonly lastEnginePromptChars: number;
  readonly lastEnginePromptTokens: number;
  readonly lastEnginePromptTokenSource: string;
  readonly maxEnginePromptTokens: number;
  /** What the engine's context is taken to hold now. */
  readonly retainedContextTokens: number;
  readonly retainedContextTokenSource: string;
  readonly maxRetainedContextTokens: number;

  readonly lastCompactedAt: string;
  readonly lastCompaction: LastCompaction | null;
  readonly compactionCount: number;
  readonly turnCountAtCompaction: number;
  readonly contextEpoch: number;
  readonly lastCompactionFailedAt: string;
  readonly compactionFailureCount: number;
  /** For diagnosis. */
  readonly lastCompactionFailure: LooseRecord | null;

  /** Of the memory block that the engine's context holds. */
  readonly lastContextMemoryFingerprint: string;
  /** For the user's export. */
  readonly lastContextMemoryInjection: LooseRecord | null;
  readonly characterWorlds: CharacterSection | null;
};

function textFields<Name extends string>(stored: LooseRecord, ...names: Name[]): Record<Name, string> {
  return Object.fromEntries(names.map((name) => [name, textOf(stored[name])])) as Record<Name, string>;
}

const countOf = (value: unknown): number => Math.max(0, numberOf(value) ?? 0);
const textsOf = (value: unknown): string[] => listOf(value).map(textOf).filter(Boolean);
const gapOf = (gap: LooseRecord) =>
  textFields(gap, "reason", "turnId", "userIntent", "assistantPreview", "at");

/** The tasks check a contract field by field before they use it. */
const isIntentContract = (value: unknown): value is IntentContract => isPlainRecord(value);

/** A summary as any version stored it. What is missing or odd reads as nothing. */
export function summaryOf(sessionId: string, stored: LooseRecord): SessionMemorySummary {
  const { lastCompaction, lastEvidenceGap, lastIntentContract } = stored;
  const hasRetained = "retainedContextTokens" in stored;
  return {
    schemaVersion: 1,
    sessionId,
    turnCount: countOf(stored.turnCount),
    ...textFields(stored, "updatedAt", "lastTurnId", "lastEngineMessageId"),
    recentTurnPointers: recordsOf(stored.recentTurnPointers).map((pointer) =>
      textFields(pointer, "turnId", "engineMessageId", "terminal", "at"),
    ),
    ...textFields(stored, "lastUserIntent", "lastAssistantResult", "pendingTask"),
    lastIntentContract: isIntentContract(lastIntentContract) ? lastIntentContract : null,
    recentUserIntents: textsOf(stored.recentUserIntents),
    recentFiles: textsOf(stored.recentFiles),
    recentEvidenceGaps: recordsOf(stored.recentEvidenceGaps).map(gapOf),
    lastEvidenceGap: isPlainRecord(lastEvidenceGap) ? gapOf(lastEvidenceGap) : null,

    lastEnginePromptChars: countOf(stored.lastEnginePromptChars),
    lastEnginePromptTokens: countOf(stored.lastEnginePromptTokens),
    lastEnginePromptTokenSource: textOf(stored.lastEnginePromptTokenSource),
    maxEnginePromptTokens: countOf(stored.maxEnginePromptTokens),
    retainedContextTokens: countOf(
      hasRetained ? stored.retainedContextTokens : stored.lastEnginePromptTokens,
    ),
    retainedContextTokenSource: textOf(
      hasRetained ? stored.retainedContextTokenSource : stored.lastEnginePromptTokenSource,
    ),
    maxRetainedContextTokens: countOf(stored.maxRetainedContextTokens),

    ...textFields(stored, "lastCompactedAt", "lastCompactionFailedAt", "lastContextMemoryFingerprint"),
    lastCompaction: isPlainRecord(lastCompaction)
      ? textFields(lastCompaction, "runtime", "mode", "reason", "engineSessionId", "summaryMessageId", "at")
      : null,
    compactionCount: countOf(stored.compactionCount),
    turnCountAtCompaction: countOf(stored.turnCountAtCompaction),
    contextEpoch: countOf(stored.contextEpoch),
    compactionFailureCount: countOf(stored.compactionFailureCount),
    lastCompactionFailure: recordOf(stored.lastCompactionFailure),
    lastContextMemoryInjection: recordOf(stored.lastContextMemoryInjection),
    characterWorlds: recordOf(stored.characterWorlds),
  };
}

export const emptySummary = (sessionId: string): SessionMemorySummary => summaryOf(sessionId, {});
