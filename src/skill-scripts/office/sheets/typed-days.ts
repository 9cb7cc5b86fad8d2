/* Days that are texts, as many programs write them, such as "14.09.2026" or "2026年9月14日". */
import { withPlainDigits } from "../../../shared/values/index.ts";
import { datesIn } from "../templates/dates.ts";

const MOST_TRIED = 100;
/** Such as its weekday, its time zone or "o'clock". */
const MOST_LETTERS_BESIDE = 9;
const PARTS = /^(\p{Nd}+)(\P{Nd}+)(\p{Nd}+)(\P{Nd}+)(\p{Nd}+)(\P{Nd}*?)(?:[\sT]\p{Nd}.*)?$/u;
const ORDERS = ["ymd", "dmy", "mdy"] as const;

/** Whether most texts say a day, in any writing. */
export function areDays(texts: readonly string[]): boolean {
  const tried = texts.slice(0, MOST_TRIED);
  const days = tried.filter((text) => {
    const [date] = datesIn(text);
    const beside = date ? text.slice(0, date.start) + text.slice(date.end) : text;
    return date && (beside.match(/\p{L}/gu) ?? []).length <= MOST_LETTERS_BESIDE;
  });
  return 2 * days.length > tried.length;
}

/** Not one that a heading mentions, as "Prices of 14.09.2026" does. */
export const beginsWithDay = (text: string): boolean => datesIn(text)[0]?.start === 0;

/**
 * A day such as "2026-11-30" as most others are written. Null where they name its month, or leave open which of their numbers
 * is that.
 */
export function dayLike(day: string, others: readonly string[]): string | null {
  const written = others.slice(-MOST_TRIED).flatMap((text) => {
    const [, first = "", before = "", second = "", between = "", third = "", behind = ""] =
      PARTS.exec(text) ?? [];
    const numbers = [first, second, third].map(withPlainDigits);
    return first ? { first, numbers, marks: [before, between, behind] } : [];
  });
  const like = written.at(-1);
  const alike = written.filter(({ marks }) => marks.join("0") === like?.marks.join("0"));
  if (!like || 2 * alike.length <= Math.min(others.length, MOST_TRIED)) return null;
  const parts = day.split("-");
  const shown = ORDERS.flatMap((order) => {
    const lengthOf = (letter: string, numbers: readonly string[]) => numbers[order.indexOf(letter)]?.length;
    const numberOf = (letter: string, numbers: readonly string[]) => Number(numbers[order.indexOf(letter)]);
    const isShortYear = order !== "ymd" && lengthOf("y", like.numbers) === 2;
    const isFitting = alike.every(
      ({ numbers }) =>
        lengthOf("y", numbers) === (isShortYear ? 2 : 4) &&
        numberOf("m", numbers) <= 12 &&
        numberOf("d", numbers) <= 31,
    );
    // Nobody writes the month first with points.
    if (!isFitting || (order === "mdy" && like.marks[0]?.startsWith("."))) return [];
    const hasZeros = !alike.some(({ numbers }) =>
      ["m", "d"].some((letter) => lengthOf(letter, numbers) === 1),
    );
    const written = [...order].map((letter, index) => {
      const part = parts["ymd".indexOf(letter)] ?? "";
      const number =
        letter === "y" ? part.slice(isShortYear ? 2 : 0) : hasZeros ? part : String(Number(part));
      return number + like.marks[index];
    });
    return written.join("");
  });
  const [only, ...more] = new Set(shown);
  return only && !more.length ? withDigitsOf(like.first, only) : null;
}

/** Arabic texts may have digits of their own. */
function withDigitsOf(example: string, text: string): string {
  const zero = (example.codePointAt(0) ?? 0) - Number(withPlainDigits(example).charAt(0));
  return text.replace(/\d/g, (digit) => String.fromCodePoint(zero + Number(digit)));
}
