import type { ContextMemoryTrace } from "../../../shared/records/index.ts";
import { shorten } from "../../../shared/values/index.ts";
import { redactSecrets } from "../../base/index.ts";
import { explainContextMemory } from "../recall/explanation.ts";
import type { CharacterSection } from "./character-section.ts";
import type { SessionMemorySummary } from "./summary-record.ts";
import { changeSessionSummary, readSessionSummary } from "./summary-store.ts";

/* Each of these throws when the summary cannot be written. */

interface Attempt {
  readonly runtime: "opencode";
  readonly mode: "native";
  readonly reason: string;
}

/** The engine reports a compaction that we asked for as well, a moment after its answer. */
const ECHO_MS = 10_000;
const ERROR_CHARS = 360;

const FORGOTTEN_BLOCK = { lastContextMemoryFingerprint: "", lastContextMemoryInjection: null };

/** The size of the engine's new summary is not reported, so the count starts again at 0. */
export function markSessionCompacted(
  sessionId: string,
  compaction: Attempt & { readonly engineSessionId: string; readonly summaryMessageId?: string },
): void {
  const { summaryMessageId = "" } = compaction;
  changeSessionSummary(sessionId, (before, at) => {
    const last = before.lastCompaction;
    const isEcho =
      last?.engineSessionId === compaction.engineSessionId &&
      last.reason !== compaction.reason &&
      Date.parse(at) - Date.parse(last.at) < ECHO_MS;
    if (isEcho) return { lastCompaction: { ...last, summaryMessageId } };
    return {
      lastCompactedAt: at,
      lastCompaction: { ...compaction, summaryMessageId, at },
      compactionCount: before.compactionCount + 1,
      turnCountAtCompaction: before.turnCount,
      contextEpoch: before.contextEpoch + 1,
      ...FORGOTTEN_BLOCK,
      retainedContextTokens: 0,
      retainedContextTokenSource: "compacted_reset",
      lastEnginePromptTokens: 0,
      lastEnginePromptTokenSource: "",
      lastCompactionFailedAt: "",
      lastCompactionFailure: null,
    };
  });
}

export function markSessionCompactionFailed(
  sessionId: string,
  failure: Attempt & Readonly<Record<"providerID" | "modelID" | "code" | "error", string>>,
): void {
  changeSessionSummary(sessionId, (before, at) => ({
    lastCompactionFailedAt: at,
    compactionFailureCount: before.compactionFailureCount + 1,
    lastCompactionFailure: { ...failure, error: shorten(redactSecrets(failure.error), ERROR_CHARS), at },
  }));
}

/** The engine has taken a memory block: the same one need not be sent again before the next compaction. */
export function markContextMemoryInjected(sessionId: string, trace: ContextMemoryTrace): void {
  const { fingerprint, items, totalChars } = trace;
  const explanation = explainContextMemory(trace);
  changeSessionSummary(sessionId, ({ contextEpoch }, at) => ({
    lastContextMemoryFingerprint: fingerprint,
    lastContextMemoryInjection: {
      fingerprint,
      itemCount: items.length,
      totalChars,
      contextEpoch,
      explanation,
      at,
    },
  }));
}

/** Null takes an old role out. A change of world books alone is not worth a write. */
export function noteCharacterSection(
  { sessionId, characterWorlds: known }: SessionMemorySummary,
  section: CharacterSection | null,
): void {
  const fields = ["characterRevisionId", "bindingVersion", "personaRevisionId"];
  if (fields.every((field) => known?.[field] === section?.[field])) return;
  changeSessionSummary(sessionId, () => ({ characterWorlds: section }));
}

/** After a rewind: what the user took back must not reach the model through the summary. */
export function forgetSummarizedTurns(sessionId: string): void {
  if (!readSessionSummary(sessionId)) return;
  changeSessionSummary(sessionId, () => ({
    lastTurnId: "",
    lastEngineMessageId: "",
    recentTurnPointers: [],
    lastUserIntent: "",
    lastAssistantResult: "",
    lastIntentContract: null,
    recentUserIntents: [],
    recentFiles: [],
    recentEvidenceGaps: [],
    lastEvidenceGap: null,
    pendingTask: "",
    retainedContextTokens: 0,
    retainedContextTokenSource: "",
    ...FORGOTTEN_BLOCK,
  }));
}
