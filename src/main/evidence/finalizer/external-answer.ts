import type { EvidenceVerdict, ExternalFactPolicy } from "../../../shared/records/index.ts";
import { distinct, shorten } from "../../../shared/values/index.ts";
import { isSideEffectFreeToolRun } from "../../tools/index.ts";
import { type OpenStatement, openStatementsOf } from "../claims/open-statements.ts";
import { externalFactRiskTier } from "../external-facts/policy.ts";
import { assessFinalAnswerEvidence } from "../gate/final-answer-gate.ts";
import type { GateInput } from "../gate/gate-input.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import { isSwitchedOff } from "../switches.ts";
import type { AnswerTexts } from "../texts/index.ts";
import type { AnswerRequest, Outcome } from "./answer-request.ts";
import { withoutInventedAddresses } from "./invented-links.ts";

const MAX_NAMED = 8;
const MAX_NAMED_CHARS = 80;
const MAX_REASON_CHARS = 120;

/**
 * Looks in an answer about outside facts for what is shown to be wrong, and names it in one note below the answer.
 * Whatever is only open stays as it is: without a judge that is all but the links.
 */
export async function reviewExternalAnswer(
  request: AnswerRequest,
  gateInput: GateInput,
  {
    policy,
    texts,
    judge,
  }: { readonly policy: ExternalFactPolicy; readonly texts: AnswerTexts; readonly judge: Judge },
): Promise<Outcome> {
  const { corpus, summary } = gateInput;
  const { assistant, inventedSites } = isSwitchedOff("TOVIX_EVIDENCE_CITATION_REPAIR")
    ? { assistant: request.assistant, inventedSites: [] }
    : withoutInventedAddresses(request.assistant, corpus, { hasResearched: summary.hasFreshEvidence });
  const verdict = { ...assessFinalAnswerEvidence(gateInput), riskTier: externalFactRiskTier(policy) };
  const claims = await reviewClaims(assistant, gateInput, judge);
  const { unsupportedClaims } = claims;
  if (inventedSites.length + unsupportedClaims.length === 0)
    return { assistant, assessment: { ...verdict, ...claims } };

  const assessment: EvidenceVerdict = {
    ...verdict,
    ...claims,
    ok: false,
    reason: inventedSites.length > 0 ? "source_link_not_in_evidence" : "claim_not_in_evidence",
    inventedSites,
  };
  return {
    assistant: `${assistant}\n\n${noteOn(unsupportedClaims, inventedSites, texts)}`,
    assessment,
    triggerVerifyRetry: mayLookAgain(request, policy),
    retryReason: [...unsupportedClaims, ...inventedSites].join("; "),
  };
}

interface ClaimsReview
  extends Pick<EvidenceVerdict, "semanticJudged" | "judgeUnavailable" | "isPartlyChecked"> {
  readonly unsupportedClaims: readonly string[];
}

async function reviewClaims(assistant: string, input: GateInput, judge: Judge): Promise<ClaimsReview> {
  // Nothing that was looked up could show an answer to be wrong; and what the model saw in images no text holds.
  if (!input.summary.hasFreshEvidence || input.hasImageInput) return { unsupportedClaims: [] };
  const { open, isAllCovered } = await openStatementsOf(assistant, input.userText, input.corpus);
  if (open.length === 0) return { unsupportedClaims: [], ...(!isAllCovered && { isPartlyChecked: true }) };
  const judgement = isSwitchedOff("TOVIX_EVIDENCE_LLM_JUDGE")
    ? ({ ok: false, reason: "switched_off" } as const)
    : await judge({
        userText: input.userText,
        answer: assistant,
        claims: open.map(({ text, details, passages }) => ({
          sentence: text,
          details,
          windows: passages.map(({ page, text: words }) => `${page.address && `(${page.address}) `}${words}`),
        })),
      });
  if (!judgement.ok) {
    const judgeUnavailable = judgement.reason.slice(0, MAX_REASON_CHARS);
    return { unsupportedClaims: [], judgeUnavailable, isPartlyChecked: true };
  }
  const wrong = open.flatMap((statement, index) => {
    const ruling = judgement.rulings[index];
    return ruling?.isSupported === false ? whatIsWrong(statement, ruling.wrong) : [];
  });
  const isPartlyChecked = !isAllCovered || judgement.rulings.includes(null);
  return {
    unsupportedClaims: named(wrong),
    semanticJudged: true,
    ...(isPartlyChecked && { isPartlyChecked }),
  };
}

function whatIsWrong({ text, details }: OpenStatement, words: string): readonly string[] {
  if (words && text.includes(words)) return [words];
  return details.length > 0 ? details : [text];
}

const named = (claims: readonly string[]): string[] =>
  distinct(claims.map((claim) => shorten(claim, MAX_NAMED_CHARS))).slice(0, MAX_NAMED);

function noteOn(claims: readonly string[], sites: readonly string[], texts: AnswerTexts): string {
  const listed = (items: readonly string[], open: string, close: string) =>
    items.map((item) => `${open}${item}${close}`).join(texts.listSeparator);
  const [openQuote = "", closeQuote = ""] = texts.quotes;
  const parts = [
    claims.length > 0 && texts.notInSources.replace("{claims}", () => listed(claims, openQuote, closeQuote)),
    sites.length > 0 && texts.linkRemoved.replace("{sites}", () => listed(sites, "`", "`")),
  ];
  return `${texts.note}${parts.filter(Boolean).join(texts.sentenceSeparator)}`;
}

/** Whether one more pass is allowed, and can do no harm. */
function mayLookAgain(request: AnswerRequest, policy: ExternalFactPolicy): boolean {
  if (request.recoveryAttempt || policy.researchProhibited || policy.scopeClarificationRecommended)
    return false;
  if (isSwitchedOff("TOVIX_EXTERNAL_FACT_VERIFY_RETRY") || isSwitchedOff("TOVIX_EVIDENCE_VERIFY_RETRY"))
    return false;
  return isSideEffectFreeToolRun(request.tools);
}
