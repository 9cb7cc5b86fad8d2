import type { EvidencePolicy, EvidenceSummary, TurnPolicySummary } from "../../../shared/records/index.ts";
import type { ClaimsCheck } from "../claims/entity-coverage.ts";

export type GateTurnPolicy = Pick<
  TurnPolicySummary,
  "taskType" | "rigor" | "requiresSourceCoverage" | "requiresFreshness"
>;

/** An answer, and all that it is held against. */
export interface GateInput extends ClaimsCheck {
  readonly evidencePolicy: EvidencePolicy;
  readonly turnPolicy: GateTurnPolicy | null;
  readonly summary: EvidenceSummary;
  readonly userText: string;
  readonly toolCount: number;
  readonly fileChangeCount: number;
  /** The model saw images, whose numbers no text holds. */
  readonly skipNumericGrounding: boolean;
}
