import { resultsOf } from "../../../evidence/claims/arithmetic.ts";
import { operandsIn, roundsTo, valuesIn } from "../../../evidence/claims/number-values.ts";
import { termsOf } from "../../../evidence/claims/terms.ts";
import type { JudgeClaim } from "../../../evidence/judge/prompt.ts";
import type { Judge } from "../../../evidence/judge/semantic-judge.ts";

/** Spellings of one name begin alike. */
const stemsOf = (text: string) =>
  termsOf(text).map((term) => (/^[\d\p{Script=Han}]/u.test(term) ? term : term.slice(0, 5)));
const isNumber = (detail: string) => /^[\d.,]+%?$/.test(detail);
const MIN_QUOTED_WORDS = 4;

/**
 * Decides from the passages that it is shown and from nothing else: a number must stand there or follow from those that
 * do, and of a name or quotation most words must stand there. Passages about something else show nothing.
 */
export const readingJudge: Judge = async ({ userText, claims }) => ({
  ok: true,
  rulings: claims.map((claim) => ({ isSupported: isBorneOut(claim, userText), wrong: "" })),
});

function isBorneOut({ sentence, details, windows }: JudgeClaim, userText: string): boolean {
  const seen = stemsOf(`${windows.join("\n")}\n${userText}`);
  const shareIn = (known: ReadonlySet<string>, wanted: readonly string[]) =>
    wanted.length === 0 ? 1 : wanted.filter((term) => known.has(term)).length / wanted.length;
  const words = new Set(seen);
  const rest = stemsOf(
    details.reduce((text, detail) => text.replace(detail.replace("%", ""), " "), sentence),
  );
  const sharesNumber = rest.some((term) => /^\d/.test(term) && words.has(term));
  if (rest.length > 3 && !sharesNumber && shareIn(words, rest) < 0.34) return true;
  return details.every((detail) => {
    if (isNumber(detail)) return isNumberSeen(detail, sentence, windows, userText);
    const wanted = stemsOf(detail);
    return wanted.length < MIN_QUOTED_WORDS
      ? shareIn(words, wanted) > 0.5
      : shareIn(new Set(pairsOf(seen)), pairsOf(wanted)) > 0.5;
  });
}

/** Words that follow each other, by which a quotation is told from a text about the same. */
const pairsOf = (terms: readonly string[]) => terms.slice(1).map((term, index) => `${terms[index]} ${term}`);

function isNumberSeen(
  detail: string,
  sentence: string,
  windows: readonly string[],
  userText: string,
): boolean {
  const digits = detail.replace(/[,%]/g, "");
  const values = valuesIn(windows.join("\n"));
  if (values.includes(Number(digits))) return true;
  const named = operandsIn(sentence).filter(({ value }) => values.includes(value));
  const unit = detail.endsWith("%") ? ({ kind: "share", name: "percent" } as const) : null;
  return roundsTo(digits, resultsOf(unit, [...named, ...operandsIn(userText)]), false);
}
