/* Numbers of telephones, accounts and people, which each writer parts into groups of their own. */
import { withPlainDigits } from "../../../shared/values/index.ts";

/** Shorter ones stand for many things. */
const LEAST_DIGITS = 6;
const WRITTEN_NUMBER = /(?:\+\s?)?\d(?:[\s./()\p{Pd}]{0,3}\d)+/gu;
/** The signs of keyboards, dashes and unseen marks. With all that are no letters, each number took a second to compile. */
const BETWEEN = String.raw`[\s\p{Pd}!-/:-@[-\x60{-\u00bf\u200b-\u206f\uff01-\uff0f]{0,3}`;
const CODE_OF_COUNTRY = String.raw`(?:(?:\+|00)${BETWEEN}\d{1,3}${BETWEEN})?`;

/**
 * For each long number of a text, the source of an expression that finds it in any grouping, with the country's code and without, in
 * what `forSearch` gives.
 */
export const patternsOfNumbers = (text: string): string[] =>
  (withPlainDigits(text).match(WRITTEN_NUMBER) ?? []).flatMap((written) => {
    const digits = written.replace(/\D/g, "").replace(/^0+/, "");
    // A country's code, of up to three digits, takes the place of the first zero.
    const mayLack = /^(?:\+|00)/.test(written) ? 3 : 0;
    if (digits.length - mayLack < LEAST_DIGITS) return [];
    const code = [...digits.slice(0, mayLack)].map((digit) => `(?:${digit}${BETWEEN})?`).join("");
    return [`${CODE_OF_COUNTRY}(?:0${BETWEEN})?${code}${[...digits.slice(mayLack)].join(BETWEEN)}`];
  });
