import { distinct } from "../../../shared/values/index.ts";
import { type Operand, resultsOf, type Unit } from "./arithmetic.ts";
import {
  isYear,
  operandsIn,
  readingsOf,
  roundsTo,
  scaleAfter,
  unitAt,
  WRITTEN_NUMBER,
  withWesternDigits,
} from "./number-values.ts";
import { withoutLinks } from "./source-urls.ts";

/** Thousands, percentages, durations, decimals, versions, prices, and whatever has four digits. Small counts are left alone. */
const SIGNIFICANT_NUMBER =
  /(?<![\d.])(?:\d{1,3}(?:,\d{3})+(?:\.\d+)?|\d+(?:\.\d+)?(?:%| *(?:ms\b|毫秒))|\d+(?:\.\d+){1,2}|\d{4,}|(?<=[$€£¥￥])\d{2,3})/g;
const PERCENT = /^ ?(?:%|per ?cent|个百分点|بالمئة|بالمائة|في المئة|في المائة)/i;
/** "B12", "COVID-19" and "error 404" are names, and "[12]" points to a source. */
const NO_NUMBER_BEFORE = /[\p{Script=Latin}_#[]-?$|(?:error|status|code|错误|خطأ) ?$/iu;
/** Each written step may be the ground of the next one: a price, its sum, the difference of two sums. */
const MAX_STEPS = 3;
/** "16" for 16.2 is a rounded result, and "3" for 3.4 is chance. */
const RESULT_PRECISION = 0.015;
const DATE_REACH = 18;
const SHARE: Unit = { kind: "share", name: "percent" };
/** In statements, to both sides of a computed number. */
const OPERAND_REACH = 4;

export const significantNumbers = (text: string): string[] =>
  withWesternDigits(withoutLinks(text)).match(SIGNIFICANT_NUMBER) ?? [];

interface NumberClaim {
  readonly written: string;
  readonly readings: readonly string[];
  readonly unit: Unit | null;
  /** 1e6 in "5.4 million". */
  readonly scale: number;
}

/** What the numbers of an answer are held against. */
export interface NumberSources {
  /** All that the numbers of the sources may mean. */
  readonly values: readonly number[];
  readonly question: string;
  /** The texts whose numbers one statement may have been worked out from. */
  operandsFor(statement: number): readonly string[];
}

/** The numbers of each statement that neither stand in the sources nor follow from them, as they are written. */
export function unfoundedNumbers(
  statements: readonly string[],
  { values, question, operandsFor }: NumberSources,
): string[][] {
  const isGiven = ({ readings, scale }: NumberClaim) =>
    readings.some((digits) => roundsTo(digits, values, scale > 1));
  const claims = statements.map(numberClaimsIn);
  const founded = claims.map((numbers) => numbers.filter(isGiven));
  let open = claims.map((numbers, at) => numbers.filter((number) => !founded[at]?.includes(number)));
  const asked = operandsIn(question);
  /** "Half of it" names a number, too. */
  const spoken = (at: number) => operandsIn((statements[at] ?? "").replace(WRITTEN_NUMBER, " "));

  const follows = (number: NumberClaim, at: number, assumed: readonly NumberClaim[] = []) => {
    const near = founded.slice(Math.max(0, at - OPERAND_REACH), at + OPERAND_REACH + 1).flat();
    if (isYear(number.written, number.unit))
      return near.some(({ written }) => Math.abs(Number(written) - Number(number.written)) === 1);
    const own = operandsOf([...assumed, ...(founded[at] ?? [])]);
    const named = [...own, ...spoken(at), ...asked, ...operandsOf(near)];
    return [[], ...operandsFor(at).map(operandsIn)].some((inSource) => {
      const results = resultsOf(number.unit, named, inSource);
      return number.readings.some((digits) => roundsTo(digits, results, number.scale > 1, RESULT_PRECISION));
    });
  };
  /** "For a rope of 28 mm that means …": what follows from a number shows that it was only assumed. */
  const isWorkedExample = (numbers: readonly NumberClaim[], at: number) =>
    numbers.length > 2 &&
    numbers.some((first) => numbers.every((number) => number === first || follows(number, at, [first])));

  for (let step = 0; step < MAX_STEPS && open.flat().length > 0; step += 1) {
    const followers = open.map((numbers, at) => numbers.filter((number) => follows(number, at)));
    if (followers.flat().length === 0) break;
    for (const [at, numbers] of followers.entries()) founded[at]?.push(...numbers);
    open = open.map((numbers, at) => numbers.filter((number) => !followers[at]?.includes(number)));
  }
  return open.map((numbers, at) =>
    isWorkedExample(numbers, at) ? [] : distinct(numbers.map(({ written }) => written)),
  );
}

const operandsOf = (numbers: readonly NumberClaim[]): Operand[] =>
  numbers
    .filter(({ written, unit }) => !isYear(written, unit))
    .map(({ readings, scale, unit }) => ({ value: Number(readings[0]) * scale, unit }));

/** The engine is told to say as of when its answer holds, and knows the date without a tool. */
function isToday(written: string, around: string): boolean {
  const today = new Date();
  const year = String(today.getFullYear());
  const days = [today.getMonth() + 1, today.getDate()];
  return written === year || (around.includes(year) && days.includes(Number(written)));
}

function numberClaimsIn(statement: string): NumberClaim[] {
  const text = withWesternDigits(withoutLinks(statement));
  return [...text.matchAll(WRITTEN_NUMBER)].flatMap(({ 0: written, index }) => {
    const behind = text.slice(index + written.length);
    const scale = scaleAfter(behind);
    const unit = PERCENT.test(behind) ? SHARE : unitAt(text, index, index + written.length);
    const isSmallCount = /^(?:\d|00)$/.test(written) && scale === 1 && unit !== SHARE;
    if (
      isSmallCount ||
      isToday(written, text.slice(Math.max(0, index - DATE_REACH), index + DATE_REACH)) ||
      NO_NUMBER_BEFORE.test(text.slice(0, index))
    )
      return [];
    return [
      {
        written: unit === SHARE ? `${written}%` : written,
        readings: readingsOf(written),
        unit,
        scale,
      },
    ];
  });
}
