import { withPlainDigits } from "../../../shared/values/index.ts";

const EASTERN_SIGNS: Readonly<Record<string, string>> = { "٫": ".", "٬": ",", "٪": "%" };
const GROUPED_DIGITS = /(?<=\d)[,'\u00a0\u202f](?=\d{3}(?!\d))/g;
/** Read as a decimal, the day of "15.01.2027" would be found in no text that says "15 January". */
const DOTTED_DATE = /(?<![\d.])(\d{1,2})\.(\d{1,2})\.(?=\d{4}(?!\d))/g;
/** "A4" and "X5" are words, "16GB" is a number with its unit. */
const TERM =
  /(?<!\p{Script=Latin})[a-z]{1,2}\d+|\d+(?:\.\d+)?|\p{Script=Han}+|(?:(?!\p{Script=Han})\p{L})+/gu;
/** The article and the particles that Arabic writes as one word with what follows. */
const ARABIC_PREFIX = /^[وف]?(?:[بك]?ال|لل)(?=..)|^و(?=\p{Script=Arabic}{3})/u;
const LATIN_ENDING = /(?<=...)(?:ing|ed|es|s)$/;

/** A footnote's mark or a power is no part of the figure that it stands behind, and normal forms make it one. */
const withFiguresApart = (text: string): string => text.replace(/(?<=\p{Nd})(?=[²³¹⁰-⁻₀-₋])/gu, " ");

export const withWesternNumbers = (text: string): string =>
  withPlainDigits(withFiguresApart(text)).replace(/[٫٬٪]/g, (sign) => EASTERN_SIGNS[sign] ?? sign);

/**
 * The words of a text in the form in which letter case, accents and common endings decide no comparison. Chinese sets
 * no blanks, so it counts in pairs of characters. A number is one term, however its digits are grouped.
 */
export function termsOf(text: string): string[] {
  const plain = withWesternNumbers(
    withFiguresApart(text)
      .normalize("NFKD")
      .replace(/\p{M}+/gu, ""),
  ).toLowerCase();
  const spaced = plain.replace(GROUPED_DIGITS, "").replace(DOTTED_DATE, "$1 $2 ");
  return (spaced.match(TERM) ?? []).flatMap((term) => {
    if (/^\d/.test(term)) return term.includes(".") ? withoutLastZeros(term) : term;
    if (/^\p{Script=Han}/u.test(term)) return pairsOf(term);
    return term.replace(ARABIC_PREFIX, "").replace(LATIN_ENDING, "").replace(/ł/g, "l");
  });
}

/** What a number may mean: where one country writes 8,640.5, another writes 8.640,5. */
function readingsOf(number: string): string[] {
  const other = number.replace(/[.,]/g, (sign) => (sign === "." ? "," : "."));
  return termsOf(other).length === 1 ? [number, other] : [number];
}

export const isNumberIn = (known: ReadonlySet<string>, number: string): boolean =>
  readingsOf(number).some((reading) => termsOf(reading).every((term) => known.has(term)));

/** A page may hold a number of a hundred thousand digits, for which a pattern would take seconds. */
function withoutLastZeros(number: string): string {
  let end = number.length;
  while (number[end - 1] === "0") end -= 1;
  return number.slice(0, number[end - 1] === "." ? end - 1 : end);
}

function pairsOf(run: string): string[] {
  const characters = [...run];
  if (characters.length === 1) return characters;
  return characters.slice(1).map((character, index) => `${characters[index]}${character}`);
}
