import type { EvidenceVerdict, ExternalFactPolicy } from "../../../shared/records/index.ts";
import { distinct, shorten } from "../../../shared/values/index.ts";
import { isSideEffectFreeToolRun } from "../../tools/index.ts";
import type { EvidenceCorpus } from "../claims/evidence-corpus.ts";
import { excerptsFor } from "../claims/excerpts.ts";
import { withoutLinks } from "../claims/source-urls.ts";
import { externalFactRiskTier } from "../external-facts/policy.ts";
import { assessFinalAnswerEvidence } from "../gate/final-answer-gate.ts";
import type { GateInput } from "../gate/gate-input.ts";
import { MAX_ANSWER_CHARS } from "../judge/prompt.ts";
import type { Judge } from "../judge/semantic-judge.ts";
import type { AskYesOrNo } from "../judge/yes-or-no.ts";
import { isSwitchedOff } from "../switches.ts";
import { comparable } from "../text-forms.ts";
import type { AnswerTexts } from "../texts/index.ts";
import type { AnswerRequest, Outcome } from "./answer-request.ts";
import { type LinksCheck, withoutInventedAddresses } from "./invented-links.ts";

const MAX_NAMED = 8;
const MAX_NAMED_CHARS = 80;
const MAX_REASON_CHARS = 120;
const LINKS_LEAD_ON =
  "Each link in the answer is a place for the user to go to (a site, a guide, a download, a form), and none is given as the source of a fact or figure that the answer tells.";

interface ExternalReviewMeans {
  readonly policy: ExternalFactPolicy;
  readonly texts: AnswerTexts;
  readonly judge: Judge;
  readonly askYesOrNo?: AskYesOrNo;
}

/**
 * Looks in an answer about outside facts for what is shown to be wrong, and names it in one note below the answer.
 * Whatever is only open stays as it is: without a judge that is all but links that stand in none of the sources read.
 */
export async function reviewExternalAnswer(
  request: AnswerRequest,
  gateInput: GateInput,
  { policy, texts, judge, askYesOrNo }: ExternalReviewMeans,
): Promise<Outcome> {
  const { assistant, inventedSites } = await checkLinks(request, gateInput, askYesOrNo);
  const verdict = { ...assessFinalAnswerEvidence(gateInput), riskTier: externalFactRiskTier(policy) };
  const claims = verdict.clarification
    ? { unsupportedClaims: [] }
    : await reviewClaims(assistant, gateInput, judge);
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

async function checkLinks(
  { assistant, userText }: AnswerRequest,
  { corpus, summary }: GateInput,
  askYesOrNo: AskYesOrNo | undefined,
): Promise<LinksCheck> {
  const unchecked = { assistant, inventedSites: [] };
  if (isSwitchedOff("TOVIX_EVIDENCE_CITATION_REPAIR")) return unchecked;
  const hasResearched = summary.hasFreshEvidence;
  const checked = withoutInventedAddresses(assistant, corpus, { hasResearched });
  if (checked.inventedSites.length === 0 || summary.counts.externalSources > 0) return checked;
  // Nothing was looked up that an address could be missing from: only the model can tell that one passes for a source.
  const question = { texts: { user_request: userText, answer: assistant }, statements: [LINKS_LEAD_ON] };
  const [leadOn = true] = (await askYesOrNo?.(question)) ?? [];
  return leadOn ? unchecked : checked;
}

interface ClaimsReview
  extends Pick<EvidenceVerdict, "semanticJudged" | "judgeUnavailable" | "isPartlyChecked"> {
  readonly unsupportedClaims: readonly string[];
}

async function reviewClaims(assistant: string, input: GateInput, judge: Judge): Promise<ClaimsReview> {
  // Nothing that was looked up could show an answer to be wrong; and what the model saw in images no text holds.
  const hasSources = input.summary.hasFreshEvidence || input.corpus.isSourceOf(assistant);
  if (!hasSources || input.hasImageInput) return { unsupportedClaims: [] };
  return compareWithSources(assistant, input.userText, input.corpus, judge);
}

export async function compareWithSources(
  assistant: string,
  userText: string,
  corpus: EvidenceCorpus,
  judge: Judge,
  isFromMemory = false,
): Promise<ClaimsReview> {
  const excerpts = await excerptsFor(assistant, userText, await corpus.passages());
  if (excerpts.length === 0) return { unsupportedClaims: [], isPartlyChecked: true };
  const judgement = isSwitchedOff("TOVIX_EVIDENCE_LLM_JUDGE")
    ? ({ ok: false, reason: "switched_off" } as const)
    : await judge({ userText, answer: assistant, excerpts, isFromMemory });
  if (!judgement.ok) {
    const judgeUnavailable = judgement.reason.slice(0, MAX_REASON_CHARS);
    return { unsupportedClaims: [], judgeUnavailable, isPartlyChecked: true };
  }
  return {
    // What the answer doesn't say, the user can't find in it.
    unsupportedClaims: named(judgement.wrong.filter((words) => says(assistant, words))),
    semanticJudged: true,
    ...((!judgement.isCovered || assistant.length > MAX_ANSWER_CHARS) && { isPartlyChecked: true }),
  };
}

/** Whoever quotes leaves out markup and addresses, and sets dots for more. */
function says(answer: string, words: string): boolean {
  const said = comparable(withoutLinks(answer));
  return comparable(words) !== "" && words.split(/\.{3}|…/).every((part) => said.includes(comparable(part)));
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
