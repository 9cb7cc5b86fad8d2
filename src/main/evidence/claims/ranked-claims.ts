/*
 * Reads the numbered lines of an answer as a ranking and looks up the name on each in the evidence
 * corpus. A line is first cut down to its rank and label, then the label is judged, and the result
 * counts every claim taken while listing only the first unsupported ones.
 */
import type { RankedClaimCoverage, RankedLabel } from "../../../shared/records/index.ts";
import { Vocabulary } from "../../words/index.ts";
import { comparable, linesOf } from "../text-forms.ts";
import type { EvidenceCorpus } from "./evidence-corpus.ts";
import { withoutLinks } from "./source-urls.ts";

const MAX_CLAIMS = 50;
const MAX_LISTED = 10;
const MAX_LABEL_CHARS = 160;

const RANKING_REQUEST = new Vocabulary([
  "排名",
  "排行榜",
  "榜单",
  "rank",
  /前\s*\d|第\s*\d+\s*名|\btop\s*\d+\b/,
]);
const NUMBERED_CLAIM_RE = /^\s*(\d{1,3})\s*[.)、:]\s+(.+)$/;
/** What follows the name on its line is the model's own wording. */
const AFTER_NAME = /\s[-–—|]\s|[—：，（،]|[:,]\s|\s\(/;

/** Whether the items of a ranking stand in the evidence. Null for an answer that is no ranking. */
export function assessClaimEvidenceCoverage(
  assistant: string,
  userText: string,
  corpus: EvidenceCorpus,
): RankedClaimCoverage | null {
  const ranked = extractRankedClaims(assistant);
  if (ranked.length < 2 || !RANKING_REQUEST.occursIn(`${userText}\n${assistant}`)) return null;
  // A label in a script that the corpus lacks counts as supported, since a search for the name
  // could not settle it.
  const claims = ranked.map((claim) => ({
    ...claim,
    supported: corpus.holdsName(claim.label) || corpus.lacksScriptOf(claim.label),
  }));
  const unsupported = claims.filter(({ supported }) => !supported);
  return {
    ok: unsupported.length === 0,
    schemaVersion: 1,
    claimCount: claims.length,
    supportedClaimCount: claims.length - unsupported.length,
    claims,
    unsupportedClaims: unsupported.slice(0, MAX_LISTED).map(({ rank, label }) => ({ rank, label })),
  };
}

function extractRankedClaims(answer: string): RankedLabel[] {
  const claims = linesOf(answer).flatMap((line) => {
    // A line without a number gives no match, so its label is empty and the length test drops it
    // before the undefined rank is used.
    const [, rank, text = ""] = NUMBERED_CLAIM_RE.exec(line) ?? [];
    const label = claimLabel(text);
    return comparable(label).length < 2 ? [] : [{ rank: Number(rank), label }];
  });
  return claims.slice(0, MAX_CLAIMS);
}

function claimLabel(text: string): string {
  const plain = withoutLinks(text.replace(/\[([^\]]{0,300})\]\([^)]*\)/g, "$1")).replace(/[*_`#]/g, " ");
  const [name = ""] = plain.trim().split(AFTER_NAME);
  return name.trim().slice(0, MAX_LABEL_CHARS);
}
