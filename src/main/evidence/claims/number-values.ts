const EASTERN_DIGIT = /[\u0660-\u0669\u06f0-\u06f9]/g;
const EASTERN_SIGNS: Readonly<Record<string, string>> = { "٫": ".", "٬": ",", "٪": "%", "％": "%" };
/** Digits with the signs that group them, or set off their decimals, in any country. */
const WRITTEN_NUMBER = /\d{1,15}(?:[.,]\d{1,15}|[ '\u00a0\u202f]\d{3}(?!\d)){0,5}/g;
/** "5.4 million" and "541万" stand for a number that is this much larger; a source may count in thousands too. */
const SCALES = [1e3, 1e4, 1e6, 1e8, 1e9, 1e12];

export const withWesternDigits = (text: string): string =>
  text
    .replace(EASTERN_DIGIT, (digit) => String(digit.charCodeAt(0) % 16))
    .replace(/[٫٬٪％]/g, (sign) => EASTERN_SIGNS[sign] ?? sign);

/** All that the numbers of a text may mean: "1.299" is either a bit more than one, or more than a thousand. */
export function valuesIn(text: string): number[] {
  const written = new Set(withWesternDigits(text).match(WRITTEN_NUMBER));
  return [...written].flatMap((number) => [
    Number(number.replace(/[^\d.]/g, "")),
    Number(number.replace(/[^\d,]/g, "").replace(",", ".")),
  ]);
}

/** Whether one of the values gives `digits` when it is rounded to as many places. */
export function roundsTo(digits: string, values: readonly number[], isScaled: boolean): boolean {
  const [whole = "", decimals = ""] = digits.split(".");
  // "5,400,000" is rounded to its last zeros, which can't be said of the year 2030.
  const step = decimals ? 10 ** -decimals.length : 10 ** (/0{3,}$/.exec(whole)?.[0].length ?? 0);
  const wanted = Number(digits);
  const tolerance = Math.min(step / 2, wanted / 10);
  const scales = isScaled ? [1, ...SCALES] : [1];
  return scales.some((scale) => values.some((value) => Math.abs(value / scale - wanted) <= tolerance));
}
