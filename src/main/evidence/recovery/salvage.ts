/*
 * Saves a failed answer whose fault is limited to certain named claims. The verdict's reason and
 * claim lists decide whether a rescue is worth trying; then each line that names a bad claim, or
 * boasts of completeness, is dropped. What remains goes back through the caller's `reassess`, and
 * only a passing verdict yields a new answer, with the disclosure added after that check.
 */
import type { EvidenceVerdict } from "../../../shared/records/index.ts";
import { distinct } from "../../../shared/values/index.ts";
import { Vocabulary } from "../../words/index.ts";
import { withoutLinks } from "../claims/source-urls.ts";
import { comparable, linesOf } from "../text-forms.ts";

const SALVAGEABLE_CLAIM_REASONS = [
  "entity_claim_not_in_evidence",
  "entity_claim_conflicts_with_evidence",
  "external_claim_not_in_evidence",
];
const MAX_LISTED = 10;

/** Such a line is no longer true of what is left. */
const COMPLETENESS_CLAIM = new Vocabulary([
  [["共", "合计", "总计", "仅", "只有"], /[\d一二三四五六七八九十百]/],
  ...["完整", "全部", "全量", "唯一"],
  /\b(?:total|only)\s+\d+\b/,
  [
    ["=complete", "=exhaustive"],
    ["list", "roster", "result"],
  ],
]);

export interface CheckedAnswer {
  readonly assistant: string;
  readonly assessment: EvidenceVerdict;
}

/** The answer without the lines that name unsupported claims. Null unless what is left says something and passes. */
export function salvageSupportedExternalAnswer(
  { assistant, assessment }: CheckedAnswer,
  disclosure: string,
  reassess: (candidate: string) => EvidenceVerdict,
): CheckedAnswer | null {
  const {
    reason,
    unsupportedClaims = [],
    conflictingClaims = [],
    entityCoverage,
    claimCoverage,
  } = assessment;
  // With other reasons, dropping lines that name a claim would not cure the answer.
  if (!SALVAGEABLE_CLAIM_REASONS.includes(reason)) return null;
  const claims = [...unsupportedClaims, ...conflictingClaims];
  const labels = distinct(claims.map((claim) => (typeof claim === "string" ? claim : claim.label)));
  // Something supported has to be left: 2 bad labels of 3 claims go on, 3 of 3 do not. Without any
  // coverage the count is 0, so this gives up too.
  if (labels.length >= ((entityCoverage ?? claimCoverage)?.claimCount ?? 0)) return null;

  const forms = labels.map(comparable);
  // Both sides are reduced alike, so "Foo-Bar" is found in "foo bar". Links are taken out first,
  // so a name that stands only in an address removes nothing.
  const namesRemoved = (line: string) => forms.some((form) => comparable(withoutLinks(line)).includes(form));
  const kept = linesOf(assistant).filter((line) => !namesRemoved(line) && !COMPLETENESS_CLAIM.occursIn(line));
  if (!kept.some(carriesContent)) return null;
  const candidate = withoutGaps(kept.join("\n"));
  // Our own sentence makes no claim, so it is left out of the check.
  const verdict = reassess(candidate);
  if (!verdict.ok) return null;
  return {
    assistant: `${candidate}\n\n${disclosure}`,
    assessment: { ...verdict, salvagedSupportedSubset: true, removedClaims: labels.slice(0, MAX_LISTED) },
  };
}

function carriesContent(line: string): boolean {
  const words = withoutLinks(line).trim();
  // A line that ends in a colon only introduces others, and "3." is a bare list number: neither is
  // an answer by itself.
  return !/[:：]$/.test(words) && /[\p{L}\p{N}]/u.test(words.replace(/^[\s\d.、()]+/, ""));
}

/**
 * Dropped lines leave their blank neighbours behind: "a\n\n\nb" becomes "a\n\nb".
 */
export const withoutGaps = (text: string): string => text.replace(/\n{3,}/g, "\n\n").trim();
