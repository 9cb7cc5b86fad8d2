import type { GateInput } from "./gate-input.ts";
import { SAYS } from "./words/index.ts";

/** Wording that claims more than the turn shows. It is recorded, and never fails an answer. */
export function collectPolicyAdvisoryReasons({
  assistant,
  summary,
  turnPolicy,
  fileChangeCount,
}: GateInput): string[] {
  const says = (words: keyof typeof SAYS) => SAYS[words].occursIn(assistant);
  const { counts, coverage, hasSearchEvidence, hasFileReadEvidence } = summary;
  const changedNothing = fileChangeCount === 0 && !summary.hasFileChangeEvidence;
  // Another command that went well does not make up for checks that failed.
  const isChecked =
    summary.hasVerificationEvidence || (summary.hasCommandEvidence && counts.verifications === 0);
  const claimsOfSource = turnPolicy?.requiresSourceCoverage === true && says("sourceClaim");
  // One command may have gone through all files.
  const claimsCoverage =
    !summary.hasCommandEvidence &&
    (says("coverage") || (turnPolicy?.rigor === "coverage" && (says("noFinding") || says("strongClaim"))));
  const findings = {
    root_cause_without_source_evidence: counts.events === 0 && says("rootCause"),
    fixed_claim_without_change_evidence: changedNothing && says("fixed"),
    verified_claim_without_verification: !isChecked && says("verified"),
    media_output_without_file_evidence:
      turnPolicy?.taskType === "media_generation" && changedNothing && says("mediaOutput"),
    source_claim_without_search_evidence: claimsOfSource && !hasSearchEvidence,
    source_claim_without_file_read_evidence: claimsOfSource && !hasFileReadEvidence,
    coverage_claim_without_candidate_set: claimsCoverage && !hasSearchEvidence,
    coverage_claim_without_full_inspection:
      claimsCoverage && coverage.candidateCount > 0 && !coverage.fullInspection,
    // A request may speak of the "latest day" in its own files, and whoever has looked there knows how they are now.
    fresh_claim_without_fresh_evidence:
      turnPolicy?.requiresFreshness === true &&
      counts.events === 0 &&
      says("fresh") &&
      !says("gapDisclosure"),
  };
  return Object.entries(findings).flatMap(([reason, holds]) => (holds ? [reason] : []));
}
