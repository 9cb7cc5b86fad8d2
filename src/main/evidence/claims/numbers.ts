import type { EvidenceCorpus } from "./evidence-corpus.ts";
import { withoutLinks } from "./source-urls.ts";

const MAX_LISTED = 8;

/** Thousands, percentages, durations, decimals and versions, and whatever has four digits. Small counts are left alone. */
const SIGNIFICANT_NUMBER =
  /(?<![\d.])(?:\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:\.\d+)?(?:%| *(?:ms\b|毫秒))|\d+(?:\.\d+){1,2}|\d{4,})/g;

export const significantNumbers = (text: string): string[] =>
  withoutLinks(text).match(SIGNIFICANT_NUMBER) ?? [];

/** The numbers of an answer that the evidence does not hold, as the answer writes them. */
export function ungroundedSignificantNumbers(answer: string, corpus: EvidenceCorpus): string[] {
  const byDigits = new Map(
    significantNumbers(answer).map((number) => [number.replace(/[^\d.]/g, ""), number]),
  );
  // The engine is told to say as of when its answer holds, and knows the date without a tool.
  byDigits.delete(String(new Date().getFullYear()));
  return [...byDigits]
    .flatMap(([digits, written]) => (corpus.holdsNumber(digits) ? [] : [written]))
    .slice(0, MAX_LISTED);
}
