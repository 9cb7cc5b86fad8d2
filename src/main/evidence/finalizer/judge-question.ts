import type { EvidenceVerdict } from "../../../shared/records/index.ts";
import { firstUnits } from "../../../shared/values/index.ts";
import { bareName } from "../claims/entity-coverage.ts";
import { extractHttpUrls } from "../claims/source-urls.ts";
import type { GateInput } from "../gate/gate-input.ts";
import type { JudgeQuestion } from "../judge/prompt.ts";
import { comparable, linesOf } from "../text-forms.ts";

const MAX_JUDGED_CLAIMS = 5;
const MAX_SEMANTIC_SOURCES = 6;
const WINDOWS_PER_CLAIM = 2;
/** With the name in its middle, an excerpt has some 450 characters. */
const WINDOW_RADIUS = 215;
const MAX_SENTENCE_CHARS = 300;

/** What a failed verdict leaves for the judge. Null for nothing: what the evidence does not name is never put to it. */
export function judgeQuestionFor(
  verdict: EvidenceVerdict,
  { assistant, corpus, userText }: GateInput,
): JudgeQuestion | null {
  const claims = (verdict.pendingClaims ?? []).slice(0, MAX_JUDGED_CLAIMS).map((label) => {
    const line = linesOf(assistant).find((candidate) => comparable(candidate).includes(comparable(label)));
    return {
      label,
      windows: corpus.evidenceWindows(bareName(label), WINDOW_RADIUS, WINDOWS_PER_CLAIM),
      sentence: sentenceAround(line ?? "", label),
    };
  });
  const urls = verdict.authorityPending ? extractHttpUrls(assistant).slice(0, MAX_SEMANTIC_SOURCES) : [];
  return claims.length + urls.length > 0 ? { claims, urls, userText } : null;
}

/** In a long paragraph the name may stand beyond the cut. */
function sentenceAround(line: string, label: string): string {
  const latestStart = Math.max(0, line.length - MAX_SENTENCE_CHARS);
  const start = Math.min(latestStart, Math.max(0, line.indexOf(label) - MAX_SENTENCE_CHARS / 2));
  return firstUnits(line.slice(start), MAX_SENTENCE_CHARS);
}
