/* Numbers as people type them, such as "4-2", "4—2", "四-2" and "(4.2)". Whoever counts on keeps that form. */
import { withPlainDigits } from "../../../shared/values/index.ts";
import { spellNumber } from "../../../shared/word-numbering/index.ts";

const [CHINESE = [], ROMAN = []] = (["chineseCounting", "upperRoman"] as const).map((form) =>
  Array.from({ length: 99 }, (_, index) => spellNumber(index + 1, form)),
);
export const HAN_NUMBER = "[一二三四五六七八九十]+";
export const ROMAN_NUMBER = "[IVXLC]+";
/** In "4.ª", "4º" and "4°", as one types it. Unicode has the first two among the letters. */
export const ORDINAL_SIGN = "[ªº°]";
/** "DÉCIMA (10).-", "Quarta (4.ª)" and "Fourth [IV]" say their number twice. */
export const IN_BRACKETS = String.raw`\p{Ps}[^\p{Ps}\p{Pe}\s]+\p{Pe}`;
/** Between the number of a chapter and the count. Each keyboard has another dash. */
export const JOINT_SIGN = String.raw`[.．\p{Pd}−]`;

/** 0 for what is no number. */
export const arabicOf = (number: string): number =>
  Number(withPlainDigits(number)) || CHINESE.indexOf(number) + 1;

/** 0 for what is no number. An annex may have the letter "C". */
export const romanOf = (number: string): number => ROMAN.indexOf(number) + 1;

/** "三" where "二" stood, and "٣" where "٢" did. */
export function writtenLike(old: string, count: number): string {
  const zero = old.charCodeAt(0) - Number(withPlainDigits(old.charAt(0)));
  const inDigits = `${count}`.replace(/\d/g, (digit) =>
    zero > 0 ? String.fromCharCode(zero + Number(digit)) : digit,
  );
  return [CHINESE, ROMAN].find((form) => form.includes(old))?.[count - 1] ?? inDigits;
}

/** "4-2" of "四—2". */
export const plainNumber = (number: string): string =>
  number
    .split(new RegExp(JOINT_SIGN, "u"))
    .map((part) => arabicOf(part) || part)
    .join("-");

interface InRow<T> {
  readonly mark: T;
  readonly count: number;
}

/** Null where nobody has written the number since: it was counted somewhere else. */
interface NowInRow<T> extends Pick<InRow<T>, "mark"> {
  readonly written: number | null;
}

/** A row may begin anew at "1" below each heading. Who comes first there takes its place in that list. */
function listsIn<T>(old: readonly InRow<T>[], now: readonly NowInRow<T>[]): [InRow<T>[], NowInRow<T>[]][] {
  const listOf = new Map<T, number>();
  let list = 0;
  for (const [index, { mark, count }] of old.entries()) {
    if (index > 0 && count === 1) list += 1;
    listOf.set(mark, list);
  }
  const last = list;
  list = 0;
  const lists = now.map(({ mark, written }, index) => {
    const next = written === 1 && now.slice(index).find((one) => listOf.has(one.mark));
    list = listOf.get(next ? next.mark : mark) ?? list;
    return list;
  });
  return Array.from({ length: last + 1 }, (_, one) => [
    old.filter(({ mark }) => listOf.get(mark) === one),
    now.filter((_, index) => lists[index] === one),
  ]);
}

/**
 * What those in a row are called `now` that some have come or gone. Only what has gone closes its gap, and one that comes
 * takes a free number, or that of the next, which then counts on as far as it must. So other gaps stay, and a part of a
 * chapter may begin with "图2-6". Those in no order keep their numbers, and are left out.
 */
export const countOn = <T>(old: readonly InRow<T>[], now: readonly NowInRow<T>[]): Map<T, number> =>
  new Map(listsIn(old, now).flatMap((list) => countList(...list)));

/** Nobody can count on in a row that has a number twice. It may begin anew at "1". */
export const isInOrder = (counts: readonly number[]): boolean =>
  counts.every((count, index) => index === 0 || count === 1 || count > (counts[index - 1] ?? 0));

function countList<T>(old: readonly InRow<T>[], now: readonly NowInRow<T>[]): [T, number][] {
  if (!isInOrder(old.map(({ count }) => count))) return [];
  const [known, standing] = [old, now].map((row) => new Set(row.map(({ mark }) => mark))) as [Set<T>, Set<T>];
  let gone = 0;
  const free = old.flatMap(({ mark, count }) => {
    if (standing.has(mark)) return count - gone;
    gone += 1;
    return [];
  });
  let last = 0;
  return now.map(({ mark, written }) => {
    const [following = Number.POSITIVE_INFINITY] = free;
    const next = last || !old[0] ? last + 1 : old[0].count;
    if (known.has(mark)) {
      free.shift();
      last = last ? Math.max(following, next) : following;
    } else {
      const isFree = written !== null && written > last && written <= Math.max(following, next);
      last = isFree ? written : next;
    }
    return [mark, last];
  });
}
