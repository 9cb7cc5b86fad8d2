import type { EvidenceSummary, EvidenceVerdict } from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { extractEntityClaims } from "../claims/entity-claims.ts";
import { bareName } from "../claims/entity-coverage.ts";
import { assessNumbers, significantNumbers } from "../claims/numbers.ts";
import { assessClaimEvidenceCoverage } from "../claims/ranked-claims.ts";
import { findLinks } from "../claims/source-urls.ts";
import { isSwitchedOn } from "../switches.ts";
import { collectPolicyAdvisoryReasons } from "./advisories.ts";
import { claimsChangedFile, claimsMadeFile } from "./file-claim.ts";
import { wantsWords } from "./file-request.ts";
import type { GateInput } from "./gate-input.ts";
import { readsUserFile, restsOnCommandOutput, restsOnUserMaterial } from "./local-answer.ts";
import { assessPlanAfterCitations, type CitationAssessment } from "./plan-gate.ts";
import { isQuestionBack } from "./question-back.ts";
import { SAYS } from "./words/index.ts";

/** Their answers need the evidence whether or not they claim much. */
const STRICT_TASK_TYPES = ["architecture_audit", "document_work", "content_extraction"];
const DOCUMENT_NAME = /\S\.(?:docx?|xlsx?|pptx?|pdf)\b/i;
const MAX_LISTED_LINKS = 5;

/** The flags alone decide: the counts include calls that failed. */
const EVIDENCE_OF_KIND: Readonly<Record<string, (summary: EvidenceSummary) => boolean>> = {
  file_search: (summary) => summary.hasSearchEvidence,
  file_read: (summary) => summary.hasFileReadEvidence,
  verification: (summary) => summary.hasVerificationEvidence,
  file_write: (summary) => summary.hasFileChangeEvidence,
  fresh: (summary) => summary.hasFreshEvidence,
  external: (summary) => summary.hasFreshEvidence || summary.hasDocumentEvidence,
  document: (summary) => summary.hasDocumentEvidence,
  document_output: (summary) => summary.hasDocumentOutputEvidence === true,
  source_content: (summary) => summary.hasSourceContentEvidence,
  knowledge_base: (summary) => summary.hasKnowledgeBaseEvidence,
};

const hasEvidenceKind = (summary: EvidenceSummary, kind: string): boolean =>
  EVIDENCE_OF_KIND[kind]?.(summary) ?? true;

const NOTHING_CLAIMED = { ok: true, strongClaim: false, hasEvidence: false, reason: "" };
const NO_CITATIONS = { citationCount: 0, groundedCitationCount: 0 };

const failed = (
  reason: string,
  hasEvidence: boolean,
  findings: Partial<EvidenceVerdict> = {},
): EvidenceVerdict => ({
  ...findings,
  ok: false,
  required: true,
  strongClaim: true,
  hasEvidence,
  reason,
});

/** Whether an answer is backed by what its turn observed. The first check that fails decides. */
export function assessFinalAnswerEvidence(input: GateInput): EvidenceVerdict {
  const { assistant, evidencePolicy, summary, corpus, userText } = input;
  const { required, externalFact } = evidencePolicy;
  if (!required || !assistant) return { ...NOTHING_CLAIMED, required };
  if (isClarification(input)) return { ...NOTHING_CLAIMED, required, clarification: true, ...NO_CITATIONS };
  if (externalFact && givesOnlyAdvice(input)) return { ...NOTHING_CLAIMED, required, owesNothing: true };
  if (externalFact && evidencePolicy.scopeClarificationRequired)
    return failed("scope_clarification_required", false);

  const isOfUserMaterial = externalFact && restsOnUserMaterial(input);
  const isLocal = isOfUserMaterial || (externalFact && restsOnCommandOutput(input));
  const missingKind = unexcusedMissingKind(input, isLocal);
  if (missingKind) return failed(`missing_required_evidence:${missingKind}`, false);
  if (hidesPartialReading(input)) return failed("partial_source_content_without_disclosure", true);

  const { reason, ...citations } = externalFact ? assessExternalFactCitations(input, isLocal) : {};
  if (reason) return failed(reason, summary.hasFreshEvidence, citations);
  const claimCoverage = externalFact ? assessClaimEvidenceCoverage(assistant, userText, corpus) : null;
  if (claimCoverage && !claimCoverage.ok) {
    const { unsupportedClaims } = claimCoverage;
    return failed("external_claim_not_in_evidence", summary.hasFreshEvidence, {
      claimCoverage,
      unsupportedClaims,
    });
  }

  const advisoryReasons = collectPolicyAdvisoryReasons(input);
  const advisory = advisoryReasons.length > 0 ? { advisoryReasons } : {};
  const hasEvidence = turnHasEvidence(input);
  // Sums and shares worked out from the user's own files stand in none of them.
  const checksNumbers = (externalFact && !isOfUserMaterial) || isSwitchedOn("TOVIX_NUMERIC_GROUNDING");
  const numbers =
    checksNumbers && !input.skipNumericGrounding ? assessNumbers(assistant, userText, corpus) : null;
  const ungroundedNumbers = numbers?.ungrounded ?? [];
  if (ungroundedNumbers.length > 0)
    return failed("numeric_claim_not_in_evidence", hasEvidence, { ungroundedNumbers, ...advisory });

  const strongClaim = SAYS.strongClaim.occursIn(assistant);
  const claimsWork =
    SAYS.ownWork.occursIn(assistant) ||
    (isMediaTask(input) && claimsMadeFile(assistant)) ||
    (!hasEvidence && claimsChangedFile(assistant));
  if (claimsWork && !hasEvidence && !admitsGap(input))
    return failed("strong_claim_without_evidence", false, advisory);
  const claimsTests = SAYS.testsPass.occursIn(assistant) && { claimsTests: true };
  const findings = { strongClaim, claimsWork, hasEvidence, ...claimsTests, ...citations, ...advisory };
  const isPartlyChecked =
    externalFact && (isLocal || numbers?.hasComputed || admitsGap(input) || hasUncheckedName(input));
  return { ok: true, required, reason: "", ...findings, ...(isPartlyChecked && { isPartlyChecked }) };
}

const isMediaTask = ({ turnPolicy }: GateInput): boolean => turnPolicy?.taskType === "media_generation";

/** Only some plans fail an answer for a name that no source holds. */
function hasUncheckedName({ assistant, plan, corpus }: GateInput): boolean {
  if (plan.entityEvidenceRequired) return false;
  const names = extractEntityClaims(assistant, { ...plan, entityEvidenceRequired: true });
  return names.some((name) => !corpus.observed.includes(bareName(name)));
}

function isClarification({ assistant, evidencePolicy, plan }: GateInput): boolean {
  if (isQuestionBack(assistant)) return !SAYS.ownWork.occursIn(assistant);
  return (
    evidencePolicy.allowClarificationWithoutEvidence &&
    SAYS.scopeQuestion.occursIn(assistant) &&
    extractEntityClaims(assistant, plan).length === 0
  );
}

/** "The best phone for a child is a sturdy one" names nothing that a source could hold. Names in other scripts don't show. */
function givesOnlyAdvice({ assistant, evidencePolicy, plan }: GateInput): boolean {
  return (
    evidencePolicy.externalFactReasonCodes.every((reason) => reason === "superlative_comparison") &&
    !/[\p{Script=Han}\p{Script=Arabic}]/u.test(assistant) &&
    findLinks(assistant).length + significantNumbers(assistant).length === 0 &&
    extractEntityClaims(assistant, { ...plan, entityEvidenceRequired: true }).length === 0
  );
}

function admitsGap({ assistant, evidencePolicy }: GateInput): boolean {
  return (
    SAYS.gapDisclosure.occursIn(assistant) &&
    !(evidencePolicy.externalFact && SAYS.assertion.occursIn(assistant))
  );
}

function unexcusedMissingKind(input: GateInput, isLocal: boolean): string | undefined {
  const { assistant, evidencePolicy, turnPolicy, summary } = input;
  const missing = evidencePolicy.requiredEvidenceKinds.find(
    (kind) => !hasEvidenceKind(summary, kind) && !isNotOwed(kind, input, isLocal),
  );
  if (!missing || admitsGap(input)) return undefined;
  const isStrict = evidencePolicy.externalFact || STRICT_TASK_TYPES.includes(turnPolicy?.taskType ?? "");
  return isStrict || SAYS.strongClaim.occursIn(assistant) ? missing : undefined;
}

function isNotOwed(
  kind: string,
  { assistant, summary, fileChangeCount, userText }: GateInput,
  isLocal: boolean,
): boolean {
  if (kind === "external") return isLocal;
  if (kind === "source_content") return summary.events.some(readsUserFile);
  // Documents that were asked for are checked before this gate. Here the request only spoke of one.
  const claimsDocument = DOCUMENT_NAME.test(assistant) && claimsMadeFile(assistant) && !wantsWords(userText);
  return kind === "document_output" && (fileChangeCount > 0 || !claimsDocument);
}

function hidesPartialReading({ assistant, turnPolicy, summary }: GateInput): boolean {
  return (
    turnPolicy?.taskType === "content_extraction" &&
    summary.sourceContentCoverage.status === "partial" &&
    !SAYS.partialDisclosure.occursIn(assistant)
  );
}

function assessExternalFactCitations(input: GateInput, isLocal: boolean): CitationAssessment {
  const { assistant, evidencePolicy, summary, corpus } = input;
  const cited = findLinks(assistant);
  // Whoever asks about a page need not be told that the answer comes from it.
  const links = cited.length > 0 ? cited : findLinks(input.userText).filter((link) => corpus.wasOpened(link));
  // A search that found nothing has no source to cite. "Look at this site" is advice; a page from memory is invented.
  const citesNoPage = cited.every(({ url }) => !summary.hasFreshEvidence && new URL(url).pathname === "/");
  if (admitsGap(input) && citesNoPage && !isLocal) return { disclosedGap: true, ...NO_CITATIONS };
  if (!evidencePolicy.requireSourceLinks) return NO_CITATIONS;
  if (links.length === 0)
    return {
      ...NO_CITATIONS,
      ...(isLocal ? { documentCitation: true } : { reason: "external_fact_without_source_link" }),
    };

  const urls = distinct(links.map(({ url }) => url));
  const ungrounded = distinct(links.filter((link) => !corpus.holdsLink(link)).map(({ url }) => url));
  const counts = { citationCount: urls.length, groundedCitationCount: urls.length - ungrounded.length };
  if (ungrounded.length === 0) return { ...assessPlanAfterCitations(input, urls), ...counts };
  return {
    reason: "source_link_not_in_evidence",
    ungroundedUrls: ungrounded.slice(0, MAX_LISTED_LINKS),
    ...counts,
  };
}

function turnHasEvidence({ assistant, summary, toolCount, fileChangeCount }: GateInput): boolean {
  const hasObserved =
    toolCount > 0 || fileChangeCount > 0 || summary.counts.events > 0 || summary.hasSearchEvidence;
  return hasObserved || SAYS.evidenceMarker.occursIn(assistant);
}
