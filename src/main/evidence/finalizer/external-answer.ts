import type { EvidenceVerdict, ExternalFactPolicy } from "../../../shared/records/index.ts";
import { isSideEffectFreeToolRun } from "../../tools/index.ts";
import { externalFactRiskTier } from "../external-facts/policy.ts";
import { assessFinalAnswerEvidence } from "../gate/final-answer-gate.ts";
import type { GateInput } from "../gate/gate-input.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import { repairAnswerCitations } from "../recovery/citation-repair.ts";
import { salvageSupportedExternalAnswer } from "../recovery/salvage.ts";
import { isSwitchedOff } from "../switches.ts";
import type { AnswerTexts } from "../texts/index.ts";
import type { AnswerRequest, Outcome } from "./answer-request.ts";
import { judgeQuestionFor } from "./judge-question.ts";

const MAX_LISTED_LINKS = 5;
const MAX_REASON_CHARS = 120;

/** Gaps that one more pass of research can close. */
const RETRYABLE_RESEARCH_GAP_RE =
  /^(?:missing_required_evidence:external|authoritative_source_required|entity_claim_|external_claim_not_in_evidence|numeric_claim_not_in_evidence|external_fact_without_source_link|source_link_not_in_evidence)/;

/** An answer on its way through repair and judge. */
interface Review {
  readonly input: GateInput;
  readonly verdict: EvidenceVerdict;
  /** What was done so far, for the stored verdict. */
  readonly marks: Partial<EvidenceVerdict>;
}

const reviewOf = (input: GateInput, marks: Review["marks"]): Review => ({
  input,
  verdict: assessFinalAnswerEvidence(input),
  marks,
});

/** Keeps as much of an answer about outside facts as the evidence supports, and says so where it does not. */
export async function reviewExternalAnswer(
  request: AnswerRequest,
  gateInput: GateInput,
  {
    policy,
    texts,
    judge,
  }: { readonly policy: ExternalFactPolicy; readonly texts: AnswerTexts; readonly judge: Judge },
): Promise<Outcome> {
  const first = reviewOf(gateInput, { riskTier: externalFactRiskTier(policy) });
  const isSettled = first.verdict.ok || isSwitchedOff("TOVIX_EVIDENCE_LLM_JUDGE");
  const { input, verdict, marks } = isSettled
    ? first
    : await withRulings(withRepairedCitations(first, texts), judge);
  const { assistant } = input;

  // What an invented link was meant to back has not been looked up yet, however well the rest passes.
  const gap = marks.citationStrippedUrls?.length ? first.verdict : verdict;
  const retry = shouldAutoVerifyExternalFact(request, policy, gap) && {
    triggerVerifyRetry: true,
    retryReason: gap.reason,
  };
  if (verdict.ok) return { assistant, assessment: { ...verdict, ...marks }, ...retry };

  const salvaged = salvageSupportedExternalAnswer(
    { assistant, assessment: verdict },
    texts.supportedSubset,
    (candidate) => assessFinalAnswerEvidence({ ...input, assistant: candidate }),
  );
  return {
    assistant: salvaged?.assistant ?? `${assistant}\n\n${texts.unverified}`,
    assessment: { ...(salvaged?.assessment ?? { ...verdict, deliveredUnverifiedWithNote: true }), ...marks },
    ...retry,
  };
}

function withRepairedCitations(review: Review, texts: AnswerTexts): Review {
  if (isSwitchedOff("TOVIX_EVIDENCE_CITATION_REPAIR")) return review;
  const { input, verdict, marks } = review;
  const answer = { assistant: input.assistant, assessment: verdict };
  const repair = repairAnswerCitations(answer, input.corpus, texts.sourcesHeading);
  if (!repair) return review;
  return reviewOf(
    { ...input, assistant: repair.assistant },
    {
      ...marks,
      citationRepaired: true,
      citationStrippedUrls: repair.strippedUrls.slice(0, MAX_LISTED_LINKS),
      citationAppendedSources: repair.appendedSources,
    },
  );
}

/** The judge's rulings only enter the gate, which then runs all its checks again. */
async function withRulings(review: Review, judge: Judge): Promise<Review> {
  const { input, verdict, marks } = review;
  const question = judgeQuestionFor(verdict, input);
  if (!question) return review;
  const judgement = await judge(question);
  if (!judgement.ok)
    return { ...review, marks: { ...marks, judgeUnavailable: judgement.reason.slice(0, MAX_REASON_CHARS) } };
  const { supportedClaims, authoritativeUrls, informalLabel } = judgement.verdict;
  return reviewOf(
    { ...input, rulings: judgement.verdict },
    {
      ...marks,
      semanticJudged: true,
      judgeAcceptedClaims: supportedClaims,
      ...(authoritativeUrls.length > 0 && { judgeAcceptedAuthorityUrls: authoritativeUrls }),
      ...(informalLabel && { informalLabelFramed: true }),
    },
  );
}

/** Whether one more pass is worth its cost, and can do no harm. */
function shouldAutoVerifyExternalFact(
  request: AnswerRequest,
  policy: ExternalFactPolicy,
  verdict: EvidenceVerdict,
): boolean {
  if (
    verdict.ok ||
    request.recoveryAttempt ||
    policy.researchProhibited ||
    policy.scopeClarificationRecommended
  )
    return false;
  if (isSwitchedOff("TOVIX_EXTERNAL_FACT_VERIFY_RETRY") || isSwitchedOff("TOVIX_EVIDENCE_VERIFY_RETRY"))
    return false;
  const canImprove =
    !request.evidenceSummary.hasFreshEvidence || RETRYABLE_RESEARCH_GAP_RE.test(verdict.reason);
  return canImprove && isSideEffectFreeToolRun(request.tools);
}
