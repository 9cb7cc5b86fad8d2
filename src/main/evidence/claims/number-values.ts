import type { Operand, Unit } from "./arithmetic.ts";
import WORDS from "./number-words.json" with { type: "json" };

const EASTERN_DIGIT = /[\u0660-\u0669\u06f0-\u06f9]/g;
const EASTERN_SIGNS: Readonly<Record<string, string>> = { "٫": ".", "٬": ",", "٪": "%", "％": "%" };
/** Digits with the signs that group them, or set off their decimals, in any country. */
export const WRITTEN_NUMBER = /\d{1,15}(?:[.,]\d{1,15}|[ '\u00a0\u202f]\d{3}(?!\d)){0,5}/g;
/** "5.4 million" and "541万" stand for a number that is this much larger; a source may count in thousands too. */
const SCALES = [1e3, 1e4, 1e6, 1e8, 1e9, 1e12];
const SCALE_WORDS: readonly [word: RegExp, scale: number][] = [
  [/^ ?(?:thousand|ألف|k\b)/i, 1e3],
  [/^ ?万/, 1e4],
  [/^ ?(?:million|mn?\b|مليون)/i, 1e6],
  [/^ ?亿/, 1e8],
  [/^ ?(?:billion|bn?\b|مليار)/i, 1e9],
  [/^ ?(?:trillion|万亿)/i, 1e12],
];
const DURATION = /(\d{1,3}) ?(?:h|hrs?|hours?|小时|个小时|ساعات|ساعة)(?: ?(?:and|و))? ?(\d{1,2})(?!\d)/gi;
const YEAR = /^(?:1[5-9]|20)\d\d$/;
const CLOCK_TIME = /(?<!\d)\d{1,2}:\d{2}(?!\d)/g;

const listed = (words: string, first: number, step: number) =>
  words.split(" ").map((word, index): [string, number] => [word, first + index * step]);
const SPELLED = new Map([
  ...listed(WORDS.en, 0, 1),
  ...listed(WORDS.enTens, 20, 10),
  ...listed(WORDS.ar, 0, 1),
  ...listed(WORDS.arTens, 20, 10),
  ...Object.entries(WORDS.fractions),
]);
const HAN_NUMBER = /[一二两三四五六七八九十百]+/g;

const UNITS = new Map(
  (["amount", "time", "share", "measure"] as const).flatMap((kind) =>
    Object.entries(WORDS.units[kind]).flatMap(([name, spellings]) =>
      spellings.split(" ").map((spelling): [string, Unit] => [spelling, { kind, name }]),
    ),
  ),
);
const UNIT_BEFORE = /(?:[€$£¥￥]|\b[A-Z]{3}) ?$/;
const UNIT_BEHIND = /^[ \u00a0-]?(\p{Script=Han}+|%|°?[\p{L}\p{M}]+)/u;

export const withWesternDigits = (text: string): string =>
  text
    .replace(EASTERN_DIGIT, (digit) => String(digit.charCodeAt(0) % 16))
    .replace(/[٫٬٪％]/g, (sign) => EASTERN_SIGNS[sign] ?? sign);

/** How many times larger the word behind a number makes it. */
export const scaleAfter = (text: string): number =>
  SCALE_WORDS.findLast(([word]) => word.test(text))?.[1] ?? 1;

/** The digits of a written number: "1.299" is either a bit more than one, or more than a thousand. */
export function readingsOf(written: string): string[] {
  const signs = written.match(/[.,]/g) ?? [];
  const digits = written.replace(/[^\d.,]/g, "");
  const plain = digits.replace(/[.,]/g, "");
  const last = signs.at(-1) ?? "";
  const decimal = `${digits.slice(0, digits.lastIndexOf(last)).replace(/[.,]/g, "")}.${digits.slice(digits.lastIndexOf(last) + 1)}`;
  if (signs.length === 0 || (signs.length > 1 && signs[0] === last)) return [plain];
  if (signs.length > 1 || !/[.,]\d{3}$/.test(digits)) return [decimal];
  return last === "," ? [plain, decimal] : [decimal, plain];
}

/** What a number counts, where a sign or the word beside it is a known unit: "€" and "euros" are one. */
export function unitAt(text: string, start: number, end: number): Unit | null {
  const sign = UNIT_BEFORE.exec(text.slice(Math.max(0, start - 5), start))?.[0]
    .trim()
    .toLowerCase();
  const word = withoutMarks(UNIT_BEHIND.exec(text.slice(end, end + 30))?.[1] ?? "").toLowerCase();
  const spellings = /^\p{Script=Han}/u.test(word) ? [word.slice(0, 2), word.slice(0, 1)] : [word];
  return [sign ?? "", ...spellings].map((spelling) => UNITS.get(spelling)).find(Boolean) ?? null;
}

const withoutMarks = (text: string) => text.normalize("NFKD").replace(/\p{M}/gu, "");

/** Whether it is a date: "1940" alone, and not "1,940" or "1940 euros". */
export const isYear = (written: string, unit: Unit | null): boolean =>
  YEAR.test(written) && (!unit || unit.name === "year");

/** The numbers of a text that something can be worked out from. Nobody multiplies by the year or the time of day. */
export function operandsIn(text: string): Operand[] {
  const plain = withWesternDigits(text).replace(CLOCK_TIME, " ");
  const written = [...plain.matchAll(WRITTEN_NUMBER)].flatMap(({ 0: number, index }) => {
    const end = index + number.length;
    const unit = unitAt(plain, index, end);
    const value = Number(readingsOf(number)[0]) * scaleAfter(plain.slice(end, end + 12));
    return isYear(number, unit) ? [] : [{ value, unit }];
  });
  const durations = durationsIn(plain).map((value) => ({ value, unit: null }));
  return [...written, ...durations, ...spelledOperandsIn(plain)].filter(
    ({ value }) => value > 0 && value !== 1,
  );
}

/** All that the numbers of a text may mean, with the durations and the numbers in words. */
export function valuesIn(text: string): number[] {
  const plain = withWesternDigits(text);
  const digits = [...plain.matchAll(WRITTEN_NUMBER)].flatMap(({ 0: written, index }) => {
    const scale = scaleAfter(plain.slice(index + written.length, index + written.length + 12));
    return readingsOf(written).flatMap((reading) => [Number(reading) * scale, Number(reading)]);
  });
  return [
    ...new Set([...digits, ...durationsIn(plain), ...spelledOperandsIn(plain).map(({ value }) => value)]),
  ].filter(Number.isFinite);
}

/** "1 h 50 min", in minutes and in hours. */
const durationsIn = (text: string): number[] =>
  [...text.matchAll(DURATION)].flatMap(([, hours, minutes]) => {
    const total = Number(hours) * 60 + Number(minutes);
    return [total, total / 60];
  });

/** "Four hours", "half", 三十分钟. */
function spelledOperandsIn(text: string): Operand[] {
  const words =
    withoutMarks(text)
      .toLowerCase()
      .match(/\p{L}+/gu) ?? [];
  const spelled = words.flatMap((word, index) => {
    const value = SPELLED.get(word);
    if (value === undefined) return [];
    const next = words[index + 1] ?? "";
    const ones = SPELLED.get(next) ?? 0;
    const unit = UNITS.get(next) ?? null;
    return value >= 20 && ones > 0 && ones < 10
      ? [
          { value, unit },
          { value: value + ones, unit },
        ]
      : [{ value, unit }];
  });
  const han = [...text.matchAll(HAN_NUMBER)].map(({ 0: number, index }) => ({
    value: hanValue(number),
    unit: unitAt(text, index, index + number.length),
  }));
  return [...spelled, ...han, ...(text.includes("半") ? [{ value: 0.5, unit: null }] : [])];
}

function hanValue(written: string): number {
  let [total, digit] = [0, 0];
  for (const character of written.replaceAll("两", "二")) {
    const unit = { 十: 10, 百: 100 }[character];
    if (unit) total += (digit || 1) * unit;
    digit = unit ? 0 : WORDS.han.indexOf(character);
  }
  return total + digit;
}

/** Whether one of the values gives `digits` when it is rounded to as many places. */
export function roundsTo(
  digits: string,
  values: readonly number[],
  isScaled: boolean,
  precision = 0.1,
): boolean {
  const [whole = "", decimals = ""] = digits.split(".");
  const wanted = Number(digits);
  // "5,400,000" is rounded to its last zeros, which can't be said of the year 2030, and of "5,440" only a little.
  const zeros = /0{3,}$/.exec(whole)?.[0].length ?? 0;
  const slack = /(?<=..)0{1,2}$/.test(whole) && !YEAR.test(digits) ? wanted / 1000 : 0;
  const step = decimals ? 10 ** -decimals.length : 10 ** zeros;
  const tolerance = Math.min(Math.max(step * 0.501, slack), wanted * precision);
  const scales = isScaled ? [1, ...SCALES] : [1];
  return scales.some((scale) => values.some((value) => Math.abs(value / scale - wanted) <= tolerance));
}
