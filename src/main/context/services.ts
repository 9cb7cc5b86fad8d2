/*
 * Gathers the context functions that a turn needs into one object, and binds those that depend on
 * the neighbours or on shared state. At the start of a turn the caller reads the session summary
 * and hands it back inside the questions, where it is formatted as text for the prefixes. Memory
 * building shares one embeddings instance across turns. At the end, the record of the turn feeds
 * the summary, lessons and drafts that later turns read; functions that need no binding are passed
 * through as they are.
 */
import type { ProductEnvironment } from "../config/index.ts";
import { estimateTokensForText } from "../engine-text/index.ts";
import {
  buildProcedureCardContext,
  buildWorkspaceDigest,
  collectLearnedSkillDrafts,
  type DraftingTurn,
  forgetLessons,
  noteWhetherPrivate,
  promoteMemoryProposalsFromRecord,
  readMemoryPreferences,
  readOwnConventions,
  readProjectMemoryIndex,
  recordProcedureCardFromTurn,
  type SkillInboxNeighbours,
} from "../memory/index.ts";
import { type CompactionHost, ContextCompaction } from "./compaction/compaction-runtime.ts";
import type { EngineCapabilities } from "./compaction/decisions.ts";
import { type RehydrationQuestion, withSessionRehydratePrefix } from "./continuity/rehydration.ts";
import { type FollowupQuestion, withShortFollowupContext } from "./continuity/short-followup.ts";
import { buildContextMemory } from "./recall/context-memory.ts";
import { resolveEmbeddingConfig } from "./recall/embedding-config.ts";
import { Embeddings } from "./recall/embeddings.ts";
import { summarizeMemoryUsage } from "./recall/explanation.ts";
import type { ContextMemoryRequest } from "./recall/memory-items.ts";
import { evaluateContextOsScorecard } from "./scorecard.ts";
import { forgetSummarizedTurns, markContextMemoryInjected } from "./summary/summary-marks.ts";
import type { SessionMemorySummary } from "./summary/summary-record.ts";
import { readSessionSummary } from "./summary/summary-store.ts";
import { formatSessionSummary } from "./summary/summary-text.ts";
import { noteEvidenceGap, updateSessionSummaryFromRecord } from "./summary/summary-update.ts";

/**
 * What the host must supply: the needs of skill drafting, plus engine capabilities for compaction
 * and the environment for embeddings.
 */
interface ContextNeighbours extends SkillInboxNeighbours {
  readonly capabilities: EngineCapabilities;
  getRemoteRuntimeEnvSync(): ProductEnvironment;
}

type WithSummary = { readonly summary: SessionMemorySummary | null };

/** What a turn is told beyond the user's words, and what is kept of it for later ones. */
export type ContextServices = ReturnType<typeof createContextServices>;

export function createContextServices(neighbours: ContextNeighbours) {
  // The settings are wrapped in a function, so creating the services resolves nothing yet. The
  // environment getter is handed over detached from its object, so an implementation must not rely
  // on "this".
  const embeddings = new Embeddings(() => resolveEmbeddingConfig(neighbours.getRemoteRuntimeEnvSync));
  const textOf = ({ summary }: WithSummary) => formatSessionSummary(summary);
  return {
    createContextCompactionRuntime: (host: CompactionHost) => new ContextCompaction(host, neighbours),

    // At the start of a turn.
    readSessionSummary,
    estimateTokensForText,
    // The name inside the arrow is the imported function, not this property, so the call does not
    // recurse.
    withSessionRehydratePrefix: (question: RehydrationQuestion & WithSummary) =>
      withSessionRehydratePrefix(question, textOf(question)),
    withShortFollowupContext: (question: FollowupQuestion & WithSummary) =>
      withShortFollowupContext(question, textOf(question)),
    readMemoryPreferences,
    readProjectMemoryIndex,
    buildWorkspaceDigest,
    readOwnConventions,
    buildContextMemoryAsync: (request: ContextMemoryRequest) => buildContextMemory(request, embeddings),
    buildProcedureCardContext,
    markContextMemoryInjected,

    // At its end.
    collectLearnedSkillDrafts: (turn: DraftingTurn) => collectLearnedSkillDrafts(neighbours, turn),
    evaluateContextOsScorecard,
    summarizeMemoryUsage,
    updateSessionSummaryFromRecord,
    noteEvidenceGap,
    promoteMemoryProposalsFromRecord,
    noteWhetherPrivate,
    recordProcedureCardFromTurn,

    /** After a rewind. */
    forgetTurns(sessionId: string, goes: (turnId: string) => boolean) {
      // The summary is cleared of turn details whichever turns go; the predicate narrows only the
      // lessons. A summary that cannot be written throws here, before any lesson is forgotten.
      forgetSummarizedTurns(sessionId);
      forgetLessons(sessionId, goes);
    },
  };
}
