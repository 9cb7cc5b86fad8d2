import { distinct } from "../../../shared/values/index.ts";
import { resultsOf } from "./arithmetic.ts";
import type { EvidenceCorpus } from "./evidence-corpus.ts";
import { roundsTo, withWesternDigits } from "./number-values.ts";
import { withoutLinks } from "./source-urls.ts";

const MAX_LISTED = 8;

/** Thousands, percentages, durations, decimals, versions, prices, and whatever has four digits. Small counts are left alone. */
const SIGNIFICANT_NUMBER =
  /(?<![\d.])(?:\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:\.\d+)?(?:%| *(?:ms\b|毫秒))|\d+(?:\.\d+){1,2}|\d{4,}|(?<=[$€£¥￥])\d{2,3})/g;
const SCALE_WORD = /^ ?(?:thousand|[mb]illion|trillion|(?:k|m|bn?)\b|万|亿|ألف|مليون|مليار)/i;
const OPERAND = /\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:\.\d+)?/g;
/** Years, and what any text holds. */
const NO_QUANTITY = /^(?:[01]|(?:19|20)\d\d)$/;
/** In characters, to both sides of a computed number. */
const OPERAND_REACH = 300;

const digitsOf = (written: string) => written.replace(/[^\d.]/g, "");
const plain = (text: string) => withWesternDigits(withoutLinks(text));

export const significantNumbers = (text: string): string[] => plain(text).match(SIGNIFICANT_NUMBER) ?? [];

export interface NumberFindings {
  /** As the answer writes them. The evidence holds them neither as they stand nor unrounded. */
  readonly ungrounded: string[];
  /** A number stands in no source, but follows from those beside it. That may be chance. */
  readonly hasComputed: boolean;
}

export function assessNumbers(answer: string, userText: string, corpus: EvidenceCorpus): NumberFindings {
  const text = plain(answer);
  // The engine is told to say as of when its answer holds, and knows the date without a tool.
  const seen = new Set([String(new Date().getFullYear())]);
  const ungrounded: string[] = [];
  let hasComputed = false;
  for (const { 0: written, index } of text.matchAll(SIGNIFICANT_NUMBER)) {
    const digits = digitsOf(written);
    if (seen.has(digits)) continue;
    seen.add(digits);
    const isScaled = SCALE_WORD.test(text.slice(index + written.length));
    if (corpus.holdsNumber(digits) || roundsTo(digits, corpus.values(), isScaled)) continue;
    const beside = text.slice(Math.max(0, index - OPERAND_REACH), index + OPERAND_REACH);
    const operands = operandsIn(`${beside}\n${plain(userText.slice(0, OPERAND_REACH))}`, corpus, digits);
    if (roundsTo(digits, resultsOf(operands, written.endsWith("%") ? "percent" : "plain"), isScaled))
      hasComputed = true;
    else if (ungrounded.push(written) === MAX_LISTED) break;
  }
  return { ungrounded, hasComputed };
}

/**
 * Only numbers that the evidence holds, and those that follow from them and are written out as a step between: a sum
 * of invented ones is invented.
 */
function operandsIn(text: string, corpus: EvidenceCorpus, result: string): number[] {
  const written = (text.match(OPERAND) ?? []).filter((number) => !NO_QUANTITY.test(number));
  const digits = distinct(written.map(digitsOf)).filter((other) => other !== result);
  const given = digits.filter((other) => corpus.values().includes(Number(other)));
  const results = resultsOf(given.map(Number), "plain");
  const steps = digits.filter((other) => !given.includes(other) && roundsTo(other, results, false));
  return [...given, ...steps].map(Number);
}
