/*
 * Passes or fails an answer by comparing its wording with what the turn's records show. Answers
 * that owe nothing leave early; the rest are held against the required kinds of evidence, then
 * against the numbers in the sources if that is switched on, and last against the work they claim.
 * Admitting a gap can excuse the first and the last of these, but not the numbers. Advisory
 * reasons travel along with later verdicts and decide nothing.
 */
import type { EvidenceSummary, EvidenceVerdict } from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { namesIn } from "../claims/names.ts";
import { significantNumbers } from "../claims/numbers.ts";
import { findLinks } from "../claims/source-urls.ts";
import { isNumberIn, termsOf } from "../claims/terms.ts";
import { isSwitchedOn } from "../switches.ts";
import { collectPolicyAdvisoryReasons } from "./advisories.ts";
import { claimsChangedFile, claimsMadeFile } from "./file-claim.ts";
import { wantsWords } from "./file-request.ts";
import type { GateInput } from "./gate-input.ts";
import { readsUserFile, restsOnCommandOutput, restsOnUserMaterial } from "./local-answer.ts";
import { isQuestionBack } from "./question-back.ts";
import { SAYS } from "./words/index.ts";

/** Their answers need the evidence whether or not they claim much. */
const STRICT_TASK_TYPES = ["document_work", "content_extraction"];
/**
 * Narrower than `FILE_NAME`: "report.pdf" counts here, "table.csv" and "photo.png" do not.
 */
const DOCUMENT_NAME = /\S\.(?:docx?|xlsx?|pptx?|pdf)\b/i;
/**
 * Shortens the list and not the ruling: twelve unknown numbers fail the answer and eight are
 * named.
 */
const MAX_LISTED_NUMBERS = 8;

/** The flags alone decide: the counts include calls that failed. */
const EVIDENCE_OF_KIND: Readonly<Record<string, (summary: EvidenceSummary) => boolean>> = {
  file_search: (summary) => summary.hasSearchEvidence,
  file_read: (summary) => summary.hasFileReadEvidence,
  verification: (summary) => summary.hasVerificationEvidence,
  file_write: (summary) => summary.hasFileChangeEvidence,
  fresh: (summary) => summary.hasFreshEvidence,
  external: (summary) => summary.hasFreshEvidence || summary.hasDocumentEvidence,
  document: (summary) => summary.hasDocumentEvidence,
  // An absent flag counts as no evidence.
  document_output: (summary) => summary.hasDocumentOutputEvidence === true,
  source_content: (summary) => summary.hasSourceContentEvidence,
  knowledge_base: (summary) => summary.hasKnowledgeBaseEvidence,
};

/**
 * A kind without an entry above counts as shown, so a new kind can fail no answer until it is
 * entered there.
 */
const hasEvidenceKind = (summary: EvidenceSummary, kind: string): boolean =>
  EVIDENCE_OF_KIND[kind]?.(summary) ?? true;

/**
 * Shared by the early exits, which add `required` themselves. `hasEvidence` is false here because
 * nobody has looked, not because the turn had none.
 */
const NOTHING_CLAIMED = { ok: true, strongClaim: false, hasEvidence: false, reason: "" };

/**
 * The findings are spread first so that they can't overwrite the verdict. `strongClaim` is true
 * for each failure, also where no such words were found.
 */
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

/**
 * Whether the turn did what its answer owes. The first check that fails decides. What the answer says about the world
 * is held against its sources elsewhere.
 */
export function assessFinalAnswerEvidence(input: GateInput): EvidenceVerdict {
  const { assistant, evidencePolicy } = input;
  const { required, externalFact } = evidencePolicy;
  if (!required || !assistant) return { ...NOTHING_CLAIMED, required };
  // A question that also reports work done goes on to the checks below.
  if (isQuestionBack(assistant) && !SAYS.ownWork.occursIn(assistant))
    return { ...NOTHING_CLAIMED, required, clarification: true };
  if (externalFact && givesOnlyAdvice(input)) return { ...NOTHING_CLAIMED, required, owesNothing: true };

  // Used twice: it excuses a missing "external" kind now, and marks a passing verdict as partly
  // checked at the end.
  const isLocal = externalFact && (restsOnUserMaterial(input) || restsOnCommandOutput(input));
  const missingKind = unexcusedMissingKind(input, isLocal);
  if (missingKind) return failed(`missing_required_evidence:${missingKind}`, false);

  const advisoryReasons = collectPolicyAdvisoryReasons(input);
  const advisory = advisoryReasons.length > 0 ? { advisoryReasons } : {};
  const hasEvidence = turnHasEvidence(input);
  // An empty list stands for "switched off" as well as for "all found", and neither fails the
  // answer.
  const ungroundedNumbers = isSwitchedOn("TOVIX_NUMERIC_GROUNDING") ? numbersWithoutSource(input) : [];
  if (ungroundedNumbers.length > 0)
    return failed("numeric_claim_not_in_evidence", hasEvidence, { ungroundedNumbers, ...advisory });

  const strongClaim = SAYS.strongClaim.occursIn(assistant);
  // A changed file counts as claimed work only where the turn has no evidence. With evidence, that
  // claim alone leaves `claimsWork` false in the verdict.
  const claimsWork =
    SAYS.ownWork.occursIn(assistant) ||
    (isMediaTask(input) && claimsMadeFile(assistant)) ||
    (!hasEvidence && claimsChangedFile(assistant));
  if (claimsWork && !hasEvidence && !admitsGap(input))
    return failed("strong_claim_without_evidence", false, advisory);
  // Spreading `false` adds nothing, so the key is absent, and not false, when no tests are
  // claimed. `isPartlyChecked` below works alike.
  const claimsTests = SAYS.testsPass.occursIn(assistant) && { claimsTests: true };
  const findings = { strongClaim, claimsWork, hasEvidence, ...claimsTests, ...advisory };
  const isPartlyChecked = externalFact && (isLocal || admitsGap(input));
  return { ok: true, required, reason: "", ...findings, ...(isPartlyChecked && { isPartlyChecked }) };
}

function numbersWithoutSource({ assistant, corpus, hasImageInput }: GateInput): string[] {
  if (hasImageInput) return [];
  // The line break keeps the texts apart: "12" at the end of one and "5" at the start of the other
  // must not become "125".
  const known = new Set(termsOf(`${corpus.observed}\n${corpus.supplied}`));
  return distinct(significantNumbers(assistant))
    .filter((number) => !isNumberIn(known, number))
    .slice(0, MAX_LISTED_NUMBERS);
}

const isMediaTask = ({ turnPolicy }: GateInput): boolean => turnPolicy?.taskType === "media_generation";

/** "The best phone for a child is a sturdy one" names nothing that a source could hold. Names in other scripts don't show. */
function givesOnlyAdvice({ assistant, evidencePolicy }: GateInput): boolean {
  // An empty list of reasons passes `every` too; the other three conditions decide then.
  return (
    evidencePolicy.externalFactReasonCodes.every((reason) => reason === "superlative_comparison") &&
    !/[\p{Script=Han}\p{Script=Arabic}]/u.test(assistant) &&
    findLinks(assistant).length + significantNumbers(assistant).length === 0 &&
    namesIn(assistant).length === 0
  );
}

function admitsGap({ assistant, evidencePolicy }: GateInput): boolean {
  // On a question about the world, a version such as 2.4.1 beside the admission takes the excuse
  // away.
  return (
    SAYS.gapDisclosure.occursIn(assistant) &&
    !(evidencePolicy.externalFact && SAYS.assertion.occursIn(assistant))
  );
}

function unexcusedMissingKind(input: GateInput, isLocal: boolean): string | undefined {
  const { assistant, evidencePolicy, turnPolicy, summary } = input;
  // Finds the first unmet kind in the policy's order, and the verdict names no other.
  const missing = evidencePolicy.requiredEvidenceKinds.find(
    (kind) => !hasEvidenceKind(summary, kind) && !isNotOwed(kind, input, isLocal),
  );
  if (!missing || admitsGap(input)) return undefined;
  // These fail without any strong wording. For other kinds and tasks, a missing kind matters only
  // when the answer claims strongly.
  const isStrict = missing === "external" || STRICT_TASK_TYPES.includes(turnPolicy?.taskType ?? "");
  return isStrict || SAYS.strongClaim.occursIn(assistant) ? missing : undefined;
}

function isNotOwed(
  kind: string,
  { assistant, summary, fileChangeCount, userText }: GateInput,
  isLocal: boolean,
): boolean {
  if (kind === "external") return isLocal;
  // A file that the user brought can stand in for the source, but reading a guide such as SKILL.md
  // can't.
  if (kind === "source_content") return summary.hasFreshEvidence || summary.events.some(readsUserFile);
  // Documents that were asked for are checked before this gate. Here the request only spoke of one.
  const claimsDocument = DOCUMENT_NAME.test(assistant) && claimsMadeFile(assistant) && !wantsWords(userText);
  // Excused once any file has changed, or when the answer claims no document. Kinds not named in
  // this function come out false here, and stay owed.
  return kind === "document_output" && (fileChangeCount > 0 || !claimsDocument);
}

function turnHasEvidence({ assistant, summary, toolCount, fileChangeCount }: GateInput): boolean {
  const hasObserved =
    toolCount > 0 || fileChangeCount > 0 || summary.counts.events > 0 || summary.hasSearchEvidence;
  // A place such as "main.ts:42" in the answer is enough, even when no tool ran.
  return hasObserved || SAYS.evidenceMarker.occursIn(assistant);
}
