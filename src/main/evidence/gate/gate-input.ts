import type { EvidencePolicy, EvidenceSummary, TurnPolicySummary } from "../../../shared/records/index.ts";
import type { EvidenceCorpus } from "../claims/evidence-corpus.ts";

export type GateTurnPolicy = Pick<
  TurnPolicySummary,
  "taskType" | "rigor" | "requiresSourceCoverage" | "requiresFreshness"
>;

/** An answer, and all that it is held against. */
export interface GateInput {
  readonly assistant: string;
  readonly corpus: EvidenceCorpus;
  readonly evidencePolicy: EvidencePolicy;
  readonly turnPolicy: GateTurnPolicy | null;
  readonly summary: EvidenceSummary;
  readonly userText: string;
  readonly toolCount: number;
  readonly fileChangeCount: number;
  /** The model saw images, and what it read in them stands in no text. */
  readonly hasImageInput: boolean;
}
