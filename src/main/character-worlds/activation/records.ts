import type { WorldBookActivationLimits } from "../limits/index.ts";
import type {
  EntryInsertion,
  WorldBookCanonical,
  WorldBookCheckpoint,
  WorldBookEntry,
} from "../world-books/index.ts";
import type { MatchingSourceName, ScanCorpus } from "./corpus.ts";

export interface SeedIdentity {
  readonly ownerScope: string;
  readonly sessionId: string;
  readonly turnId: string;
}

export interface GenerationContext {
  readonly characterName: string;
  readonly characterTags?: readonly string[];
  readonly kind: string;
  readonly greetingIndex?: number;
}

export interface WorldBookActivationInput {
  /** A normalized book, or a revision that holds one. */
  readonly bookRevision: WorldBookCanonical | { readonly canonical: WorldBookCanonical };
  readonly corpus: ScanCorpus;
  /** What the last completed turn left, as it was stored. */
  readonly checkpoint?: unknown;
  readonly seedIdentity: SeedIdentity;
  readonly compatibilityProfile?: string;
  readonly generationContext?: GenerationContext;
  readonly budget?: Partial<WorldBookActivationLimits>;
  /** Without it the whole book is hashed on every call. */
  readonly revisionHash?: string;
}

/** How an entry engaged. All but "primary_key" need no key match. */
export type Route = "sticky" | "constant" | "delay_due" | "stateful" | "primary_key";

export type SourceScope = "sticky" | "constant" | "stateful" | "chat" | "recursion" | MatchingSourceName;

export type OmissionReason =
  | "regex_inert"
  | "decorator_suppressed"
  | "vectorized_semantic_unavailable"
  | "character_filter"
  | "generation_filter"
  | "decorator_activate_only_after"
  | "decorator_greeting_mismatch"
  | "stateful_suppressed"
  | "cooldown_active"
  | "delay_pending"
  | "probability"
  | "selective_logic"
  | "group_conflict"
  | "budget_entries"
  | "budget_tokens";

export interface Engagement {
  readonly route: Route;
  readonly sourceScope: SourceScope;
  /** Distinct primary keys. */
  readonly matchedKeyCount: number;
  readonly recursionLevel: number;
}

/** An entry that passed the gates within one frontier. */
export interface ActivationCandidate extends Engagement {
  readonly entry: WorldBookEntry;
  /** The end of the running sticky effect that brought the entry in. */
  readonly carriedStickyUntilSeq: number | null;
}

/** The keys are the book's own, as matching copies; no text of the conversation enters a trace. */
export interface TraceCandidate extends Engagement {
  readonly entryId: string;
  readonly matchedKeys?: readonly string[];
  readonly matchedKeysTruncated?: number;
  readonly matchedSecondaryKeys?: readonly string[];
}

export interface GroupRound {
  readonly winnerId: string;
  readonly eliminated: readonly string[];
  readonly mode: "prioritized" | "weighted";
}

/** How the conflict of entries that are linked by shared groups was settled. Lists of ids are sorted. */
export interface InclusionGroupDecision {
  readonly component: readonly string[];
  /** The first to win. */
  readonly winnerId: string;
  readonly winners: readonly string[];
  readonly eliminated: readonly string[];
  readonly mode: GroupRound["mode"] | "single";
  readonly rounds: readonly GroupRound[];
}

export interface InsertionPlanEntry extends Omit<EntryInsertion, "priority">, Omit<Engagement, "route"> {
  readonly entryId: string;
  readonly content: string;
  readonly contentHash: string;
  readonly reason: Route;
}

export interface ActivationTrace {
  readonly matchingPolicyVersion: string;
  readonly unicodeVersion: string;
  readonly revisionHash: string;
  readonly seedIdentity: SeedIdentity;
  readonly compatibilityProfile: string;
  readonly mode: "min_activation" | "recursion";
  readonly minActivationsUnmet: boolean;
  readonly decorators: { readonly applied: number; readonly inert: number };
  readonly candidates: readonly TraceCandidate[];
  readonly groups: readonly InclusionGroupDecision[];
  /** Entries that ask for a kind of matching that is never done. */
  readonly inert: { readonly regex: readonly string[]; readonly vectorized: readonly string[] };
  /** How many items each bounded list left out. */
  readonly truncated: { readonly candidates: number; readonly omitted: number; readonly checkpoint: number };
}

export interface ActivationComplexity {
  keyBytes: number;
  automatonStates: number;
  unitsScanned: number;
  scanChars: number;
  matchEvents: number;
  candidatesEvaluated: number;
  probabilityDraws: number;
  groupRounds: number;
  recursionFrontiers: number;
  sweeps: number;
  operations: number;
}

export interface WorldBookActivationResult {
  /** In prompt order. */
  readonly activated: readonly InsertionPlanEntry[];
  /** Each entry's first omission. A later frontier may still have admitted the entry. */
  readonly omitted: readonly { readonly entryId: string; readonly reason: OmissionReason }[];
  /** To be stored only when the turn has completed, so that a retry starts from the same state. */
  readonly nextCheckpoint: WorldBookCheckpoint;
  readonly trace: ActivationTrace;
  readonly complexity: Readonly<ActivationComplexity>;
}
