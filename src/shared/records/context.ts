/** The kinds of memory that a prompt may get, in the order in which the user sees their switches. */
export const MEMORY_CATEGORIES = [
  "session_summary",
  "compaction_state",
  "evidence_gap",
  "project_identity",
  "project_memory",
  "workspace_digest",
  "learned_conventions",
] as const;

export type MemoryKind = (typeof MEMORY_CATEGORIES)[number];

/** Where the content of a memory came from. */
export type MemorySourcePointer =
  | { readonly type: "turn"; readonly turnId: string; readonly engineMessageId?: string }
  | {
      readonly type: "runtime_compaction";
      readonly engineSessionId: string;
      readonly summaryMessageId: string;
    }
  | { readonly type: "file" | "directory"; readonly filePath: string }
  | { readonly type: "learned_conventions"; readonly projectId: string };

/** What a turn's record keeps of one memory: all but its text. */
export type ContextMemoryItem = {
  readonly id: string;
  readonly kind: MemoryKind;
  readonly reason: string;
  readonly trust: string;
  /** Memory is never evidence. */
  readonly proof: false;
  /** Changes when the source does. */
  readonly sourceVersion: string;
  readonly sourcePointers: readonly MemorySourcePointer[];
  /** The share of the request's words that the memory holds, from 0 to 1. */
  readonly relevance: number;
  readonly semanticRelevance: number;
  /** What it takes of the budget, in characters. */
  readonly size: number;
  readonly skipReason?: "memory_budget_exceeded" | "memory_budget_disabled";
};

/** By which vectors the memories were compared with the request. */
export type SemanticIndexDiagnostics =
  | { readonly semanticIndex: "embedding"; readonly entries: number }
  | { readonly semanticIndex: "durable"; readonly entries: number; readonly rebuilt: number }
  | {
      readonly semanticIndex: "local_fallback";
      readonly reason: "index_path_unavailable" | "index_write_failed";
    };

export type ContextMemoryDiagnostics = SemanticIndexDiagnostics & {
  readonly maxChars: number;
  readonly usedChars: number;
  readonly rawCount: number;
  readonly selectedCount: number;
  readonly skippedCount: number;
};

type MemoryChoice<Item> = {
  /** The best first. */
  readonly items: readonly Item[];
  readonly skipped: readonly Item[];
  readonly diagnostics: ContextMemoryDiagnostics | null;
  /** The same items give the same one. Empty without items. */
  readonly fingerprint: string;
  readonly totalChars: number;
};

/** What the agent is reminded of at the start of a turn. `text` is the block for the engine, empty without items. */
export type ContextMemory = MemoryChoice<ContextMemoryItem & { readonly text: string }> & {
  readonly text: string;
};

export type ContextMemoryTrace = MemoryChoice<ContextMemoryItem> & {
  /** The memory has a text. It reaches the engine unless `deduped` says that the engine has it. */
  readonly injected: boolean;
  readonly contextEpoch: number;
  readonly deduped: boolean;
};

/** How many tokens a model takes, and at how many its context is compacted. */
export type ContextBudget = {
  readonly contextWindowTokens: number;
  readonly outputReserveTokens: number;
  readonly usableInputTokens: number;
  /** The share of the usable input at which a compaction starts. */
  readonly tokenPressureThreshold: number;
  readonly compactionTriggerTokens: number;
  readonly tokenSource: string;
  readonly budgetSource: "model_capability" | "default_capability";
};

type CompactionVerdict =
  | {
      readonly action: "compact";
      readonly reason: "pre_turn_token_pressure" | "token_pressure" | "long_session";
      readonly mode: "native";
    }
  | {
      readonly action: "skip";
      readonly reason:
        | "unsupported_runtime"
        | "unsupported_model_compaction"
        | "runner_not_alive"
        | "runner_busy"
        | "recently_compacted"
        | "recent_compaction_failure"
        | "below_token_pressure"
        | "below_threshold"
        | "adapter_missing_compaction"
        | "pre_turn_compaction_exception";
    };

/** Whether the engine's context is compacted now, with the figures that decided it. */
export type CompactionDecision = CompactionVerdict &
  Partial<ContextBudget> & {
    /** Absent for a decision between turns. */
    readonly phase?: "pre_turn";
    readonly turnCount?: number;
    readonly estimatedPromptTokens?: number;
    readonly currentPromptTokens?: number;
    readonly previousPromptTokens?: number;
    readonly lastCompactedAt?: string | null;
    readonly lastCompactionFailedAt?: string | null;
    readonly providerID?: string;
    readonly modelID?: string;
    readonly unsupportedReason?: "disabled_by_env";
    /** Only when a compaction was tried. */
    readonly compacted?: boolean;
    readonly error?: string;
  };

export type ScorecardCheck = {
  readonly id: string;
  readonly ok: boolean;
  readonly level: "required" | "recommended" | "stretch";
  readonly detail: string;
};

/** How well a turn handled its context. Only for diagnosis. */
export type ContextScorecard = {
  readonly schemaVersion: 1;
  /** The percentage of required checks that passed. */
  readonly score: number;
  readonly stretchScore: number;
  readonly overall: "pass" | "attention";
  readonly maturity: { readonly parity: "pass" | "attention"; readonly beat: "pass" | "incomplete" };
  readonly passed: number;
  readonly total: number;
  readonly checks: readonly ScorecardCheck[];
};
