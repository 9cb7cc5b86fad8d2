import type { CitationFindings } from "../../../shared/records/index.ts";
import { assessEntityClaimEvidence, type ClaimsCheck } from "../claims/entity-coverage.ts";
import { satisfiesAuthorityHosts } from "../plan/authority-hosts.ts";
import { wantsPrimarySources } from "../plan/verification-plan.ts";

/** With a reason when the answer fails. */
export type CitationAssessment = CitationFindings & { readonly reason?: string };

/**
 * Holds an answer whose links are all real against its plan. It rules on no meaning: what waits for the judge is
 * listed as pending.
 */
export function assessPlanAfterCitations(
  check: ClaimsCheck,
  answerUrls: readonly string[],
): CitationAssessment {
  const { plan, rulings } = check;
  if (!satisfiesAuthorityHosts(answerUrls, plan.authorityHosts))
    return { reason: "authoritative_source_required", authorityPinned: true };

  const entityCoverage = assessEntityClaimEvidence(check);
  const { unsupportedClaims = [], pendingClaims = [], conflictingClaims = [] } = entityCoverage ?? {};
  const authorityPending =
    (plan.authorityUrlPolicy !== "none" || wantsPrimarySources(plan)) &&
    plan.authorityHosts.length === 0 &&
    !rulings?.authoritativeUrls.length;
  const failures: [holds: boolean, reason: string][] = [
    [conflictingClaims.length > 0, "entity_claim_conflicts_with_evidence"],
    [unsupportedClaims.length > 0, "entity_claim_not_in_evidence"],
    [authorityPending, "authoritative_source_required"],
    [pendingClaims.length > 0, "semantic_support_unverified"],
  ];
  const reason = failures.find(([holds]) => holds)?.[1];
  if (!reason) return { entityCoverage };
  return { reason, authorityPending, entityCoverage, unsupportedClaims, pendingClaims, conflictingClaims };
}
