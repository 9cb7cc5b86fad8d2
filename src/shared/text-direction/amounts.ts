/* Numbers that belong to the Arabic word behind them, and would be drawn as a part of the foreign name before them. */

/**
 * What ends the name. Without any of these, the first number behind it is its own, as in "iPhone 15 جديد" or "Word 2019 هو".
 */
const ENDS_OF_NAMES = [
  // It has had a number, as in "Concor 5mg 1 علبة" or "Concor 5 mg 1 علبة", but not in "160 x 85 x 74 سم".
  /\d\S*\p{sc=Latin}\.?\s+/u,
  /\d (?!x )\p{sc=Latin}{1,3}\.?\s+/u,
  // "Vitamin B12 1 حبة", "Augmentin 400/57 5 مل". Others may be groups of one number, as in "AB12 3456".
  /\p{sc=Latin}\S*\d\s+(?=\d{1,2}(?!\d|\s\d))/u,
  /\p{sc=Latin}\s\d+(?:[./]\d+)?\s+(?=\d{1,2}\s\p{L})/u,
  // A sign stands behind it, as in "Panadol 120mg/5ml: 6 مل". In "localhost:8080 على", it parts nothing.
  /\p{sc=Latin}[^\p{L}\n\u200f]{0,40}[%:;,،)]\s+/u,
  /(?<!\S)\d\S*\p{sc=Latin}[:,،]/u,
  // "x - 2 حيث" is a formula.
  /\p{sc=Latin}{2}\S* [–—×*/|-]\s+/u,
  /\p{sc=Latin}{2}\S* \d\S* [–—×*/|-]\s+(?=\d{1,2}\s)/u,
];
/** It goes on in "June 5, 2024 في", "Open 9:00 - 17:00 يوميًا", "Tel.: 065341200 أو" and "Fax (011) 465 2200 أو". */
const GOES_ON =
  /\([0۰]\d+\) |\p{sc=Latin}\.?: (?=[0۰]\d)|\d, (?=(?:19|20)\d\d\s)|(?:\d:|\d\/\d+\/)\d+ [–-] /u;
const NUMBER = "[\\d۰-۹](?:[^\\s\\p{L}]*[\\p{N}%])?";
const AMOUNT = new RegExp(
  `(?=[\\d۰-۹])(?<=${ENDS_OF_NAMES.map(({ source }) => source).join("|")})(?<!${GOES_ON.source})` +
    `${NUMBER}(?: (?:[–-] )?${NUMBER})*(?=\\s?(?=\\p{L})[\\p{sc=Arabic}\\p{sc=Hebrew}])`,
  "gu",
);

/** For a text whose other numbers stay as they were typed. */
export const withAmountsInOrder = (text: string): string => text.replace(AMOUNT, "\u200f\u200e$&");

/** By the places where they begin. */
export const amountsBehindNames = (text: string): Map<number, number> =>
  new Map(Array.from(text.matchAll(AMOUNT), ({ 0: amount, index }) => [index, amount.length]));
