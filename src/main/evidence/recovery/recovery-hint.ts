import type { EvidenceSummary, VerificationPlan } from "../../../shared/records/index.ts";
import { isRanking, normalizeVerificationPlan } from "../plan/verification-plan.ts";
import TEXTS from "./hint-texts.json" with { type: "json" };

/** Tells the one further pass what was wrong with the first answer, which it completes. The user never sees it. */
export function buildEvidenceRecoveryHint(failure: {
  readonly language: "zh" | "en";
  /** What the note below the first answer names. */
  readonly reason: string;
  readonly verificationPlan: VerificationPlan | null;
  readonly evidenceSummary: EvidenceSummary | null;
}): string {
  const texts = TEXTS[failure.language];
  const lookups = failure.evidenceSummary?.counts.externalSources ?? 0;
  return [
    texts.opening.replace("{findings}", () => failure.reason),
    texts.lookUp,
    texts.answer,
    texts.gap,
    isRanking(normalizeVerificationPlan(failure.verificationPlan)) && texts.ranking,
    lookups > 0 && texts.priorResearch.replace("{count}", String(lookups)),
  ]
    .filter(Boolean)
    .join("\n");
}
