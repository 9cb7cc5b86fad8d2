/*
 * Types how remembered context enters a turn and how a finished turn feeds it again. Before a
 * turn, values read by session, project or path go into `buildContextMemoryAsync`, and two helpers
 * can alter the text for the engine. Afterwards a `TurnRecord` goes back into the session summary,
 * the memory proposals and the scorecard. The `SessionSummaryRecord` links both directions, and
 * null stands for a conversation without one.
 */
import type {
  CharacterWorldsSnapshot,
  CompactionDecision,
  ContextMemoryItem,
  ContextScorecard,
  ConversationMessage,
  IntentContract,
  MemoryUsage,
  ToolRecord,
  TurnRecord,
} from "../../../../shared/records/index.ts";
import type { MemoryProposalNotice } from "../../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import type { ProjectRecord } from "../../../projects/index.ts";
import type { SessionRecord } from "../../../sessions/index.ts";
import type { EnginePayload } from "../engine-payload.ts";
import type { TurnRunner } from "../runner.ts";
import type { TurnPolicy } from "../turn-policy.ts";
import type { EmitForTurn } from "./event-bus.ts";

/**
 * The named fields are optional, so a missing token count is distinct from 0 and needs its own
 * case. Further fields are let through as `unknown`, as is `contextEpoch`, and must be narrowed
 * before use.
 */
export type SessionSummaryRecord = {
  readonly retainedContextTokens?: number;
  readonly lastEnginePromptTokens?: number;
  readonly lastIntentContract?: IntentContract | null;
  readonly contextEpoch?: unknown;
  readonly lastContextMemoryFingerprint?: string;
  readonly [field: string]: unknown;
};

export type ContextMemory = {
  readonly items: readonly ContextMemoryItem[];
  readonly skipped: readonly ContextMemoryItem[];
  readonly diagnostics?: LooseRecord | null;
  readonly text: string;
  readonly fingerprint: string;
  readonly totalChars: number;
};

/**
 * The first method is awaited with the runner and payload of the coming turn, and may answer null
 * instead of a decision. The second returns nothing, so its caller cannot learn from it whether a
 * compaction took place.
 */
export interface ContextCompaction {
  maybeCompactBeforeTurn(
    sessionId: string,
    runner: TurnRunner,
    enginePayload: EnginePayload,
    characterSnapshot: CharacterWorldsSnapshot | null,
  ): Promise<CompactionDecision | null>;
  scheduleBackgroundCompaction(sessionId: string): void;
}

/** What the engine remembers between turns, and what of it is put into the next prompt. */
export interface ContextServices {
  createContextCompactionRuntime(options: { emit: EmitForTurn }): ContextCompaction;
  /**
   * The caller gathers the sources first: `disabledKinds`, `projectMemory`, `learnedConventions`
   * and `workspaceDigest` have the types that the readers below return, so their results fit in
   * unchanged. `includeSessionSummary` is separate from `sessionSummary`, so a summary can be
   * handed over while the flag is false.
   */
  buildContextMemoryAsync(input: {
    readonly userText: string;
    readonly sessionSummary: SessionSummaryRecord | null;
    readonly project: ProjectRecord | null;
    readonly disabledKinds: readonly string[];
    readonly projectMemory: LooseRecord | null;
    readonly workspaceDigest: string;
    readonly learnedConventions: string;
    readonly turnPolicy: TurnPolicy;
    readonly includeSessionSummary: boolean;
    readonly coldStart: boolean;
    readonly shortFollowup: boolean;
  }): Promise<ContextMemory>;
  explainContextMemory(trace: LooseRecord): LooseRecord;
  markContextMemoryInjected(sessionId: string, facts: LooseRecord): void;
  readSessionSummary(sessionId: string): SessionSummaryRecord | null;
  updateSessionSummaryFromRecord(sessionId: string, record: TurnRecord): unknown;
  readMemoryPreferences(projectId: string): { readonly disabledKinds: readonly string[] };
  readProjectMemoryIndex(projectPath: string, options: { readonly maxChars: number }): LooseRecord | null;
  readLearnedConventions(projectId: string): string;
  buildWorkspaceDigest(workspacePath: string): string;
  buildProcedureCardContext(input: {
    readonly projectId: string;
    readonly text: string;
    readonly relation?: string;
    readonly requireExplicitReuse?: boolean;
  }): string;
  /**
   * Null and a card with an empty `steps` list are different answers, so test for null before
   * reading the steps.
   */
  recordProcedureCardFromTurn(input: {
    readonly projectId: string;
    readonly userText: string;
    readonly tools: readonly ToolRecord[];
    readonly capabilityGrade?: string;
  }): { readonly steps: readonly unknown[] } | null;
  /**
   * Three outcomes need handling: null, a `status` alone, and a `status` with a `proposal` that
   * can be shown.
   */
  promoteMemoryProposalsFromRecord(
    projectId: string,
    record: TurnRecord,
  ): { readonly status: string; readonly proposal?: MemoryProposalNotice } | null;
  summarizeMemoryUsage(contextMemory: unknown): MemoryUsage | null;
  evaluateContextOsScorecard(record: TurnRecord): ContextScorecard | null;
  estimateTokensForText(
    text: string,
    model: { readonly provider?: string; readonly model?: string },
  ): { readonly tokens: number; readonly source: string };
  /**
   * `text` comes back whatever the two flags say, so a caller can go on with it without falling
   * back to `userText`.
   */
  withSessionRehydratePrefix(input: {
    readonly coldStart: boolean;
    readonly usedResume: boolean;
    readonly session: SessionRecord;
    readonly project: ProjectRecord | null;
    readonly userText: string;
    readonly summary: SessionSummaryRecord | null;
  }): { readonly text: string; readonly rehydrated: boolean; readonly legacyContextHydrated: boolean };
  /**
   * Here too `text` is present when `applied` is false.
   */
  withShortFollowupContext(input: {
    readonly userText: string;
    readonly engineText: string;
    readonly messages: readonly ConversationMessage[];
    readonly summary: SessionSummaryRecord | null;
  }): { readonly text: string; readonly applied: boolean };
  /** Registers skill drafts that the engine left behind; gives the new skills' ids. */
  collectLearnedSkillDrafts(context: {
    readonly sessionId: string;
    readonly projectId: string;
    readonly workspacePath: string;
  }): readonly string[];
}
