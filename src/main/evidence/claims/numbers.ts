import type { EvidenceCorpus } from "./evidence-corpus.ts";
import { roundsTo, withWesternDigits } from "./number-values.ts";
import { withoutLinks } from "./source-urls.ts";

const MAX_LISTED = 8;

/** Thousands, percentages, durations, decimals, versions, prices, and whatever has four digits. Small counts are left alone. */
const SIGNIFICANT_NUMBER =
  /(?<![\d.])(?:\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:\.\d+)?(?:%| *(?:ms\b|毫秒))|\d+(?:\.\d+){1,2}|\d{4,}|(?<=[$€£¥￥])\d{2,3})/g;
const SCALE_WORD = /^ ?(?:thousand|[mb]illion|trillion|(?:k|m|bn?)\b|万|亿|ألف|مليون|مليار)/i;

const plain = (text: string) => withWesternDigits(withoutLinks(text));

export const significantNumbers = (text: string): string[] => plain(text).match(SIGNIFICANT_NUMBER) ?? [];

/** The numbers of an answer that the evidence holds neither as they stand nor unrounded, as the answer writes them. */
export function ungroundedSignificantNumbers(answer: string, corpus: EvidenceCorpus): string[] {
  const text = plain(answer);
  // The engine is told to say as of when its answer holds, and knows the date without a tool.
  const seen = new Set([String(new Date().getFullYear())]);
  const ungrounded: string[] = [];
  for (const { 0: written, index } of text.matchAll(SIGNIFICANT_NUMBER)) {
    const digits = written.replace(/[^\d.]/g, "");
    if (seen.has(digits)) continue;
    seen.add(digits);
    const isScaled = SCALE_WORD.test(text.slice(index + written.length));
    if (corpus.holdsNumber(digits) || roundsTo(digits, corpus.values(), isScaled)) continue;
    if (ungrounded.push(written) === MAX_LISTED) break;
  }
  return ungrounded;
}
