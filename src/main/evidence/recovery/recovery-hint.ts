import type { EvidenceSummary, VerificationPlan } from "../../../shared/records/index.ts";
import { isRanking, normalizeVerificationPlan } from "../plan/verification-plan.ts";
import TEXTS from "./hint-texts.json" with { type: "json" };

const GAP_OF_REASON: readonly [reason: RegExp, gap: keyof typeof TEXTS.en.gap][] = [
  [/authoritative_source_required/, "authority"],
  [/entity_claim_|external_claim_not_in_evidence/, "items"],
  [/numeric_claim_not_in_evidence/, "numbers"],
  [/source_link_not_in_evidence|external_fact_without_source_link/, "links"],
];

/** Tells the one further pass what the first one lacked. The user never sees it. */
export function buildEvidenceRecoveryHint(failure: {
  readonly language: "zh" | "en";
  readonly reason: string;
  readonly verificationPlan: VerificationPlan | null;
  readonly evidenceSummary: EvidenceSummary | null;
}): string {
  const texts = TEXTS[failure.language];
  const plan = normalizeVerificationPlan(failure.verificationPlan);
  const gap = GAP_OF_REASON.find(([reason]) => reason.test(failure.reason))?.[1] ?? "other";
  const lookups = failure.evidenceSummary?.counts.externalSources ?? 0;
  return [
    ...texts.opening,
    `3. ${texts.gap[gap]}`,
    ...texts.closing,
    plan.classificationEvidenceRequired ? texts.classification : isRanking(plan) && texts.ranking,
    lookups > 0 && texts.priorResearch.replace("{count}", String(lookups)),
  ]
    .filter(Boolean)
    .join("\n");
}
