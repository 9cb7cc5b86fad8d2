/* Amounts by their value, since "1.850,00 €" may stand elsewhere as "1850 euros". */
import { figureIn, wholeFigureIn } from "../sheets/figures-as-text.ts";
import { datesIn } from "./dates.ts";

export interface Amount {
  readonly value: number;
  readonly start: number;
  readonly end: number;
}

/** With all that is joined to it, so that "12,500" holds no 12 and "1850-2" no 1850. A blank may part thousands. */
const FIGURE = /\p{Nd}+(?:[^\p{L}\p{N}\s]\p{Nd}+|(?<!\p{Nd}{4})\s\p{Nd}{3}(?!\p{Nd}))*/gu;
/** These never stand before decimals. */
const BETWEEN_THOUSANDS = /['’\s]/g;

export const amountsIn = (text: string): Amount[] =>
  Array.from(text.matchAll(FIGURE)).flatMap(({ 0: figure, index }) => {
    const written = figure.replace(BETWEEN_THOUSANDS, "");
    const value = wholeFigureIn(written) ?? figureIn(written, true);
    return value === null ? [] : [{ value, start: index, end: index + figure.length }];
  });

function amountsBesideDates(text: string): Amount[] {
  const amounts = amountsIn(text);
  const dates = amounts.length > 1 ? datesIn(text) : [];
  return amounts.filter((one) => !dates.some(({ start, end }) => one.start < end && start < one.end));
}

const BEFORE_PRICE = /(?:\p{Sc}|(?<!\p{L})(\p{Lu}{3}))\s?$/u;
const BEHIND_PRICE = /^\s?(?:\p{Sc}|(\p{Lu}{3})(?!\p{L}))/u;

/** The sign or the code of the currency beside an amount. */
export function currencyOf(text: string, { start, end }: Amount): string | undefined {
  const beside = [BEFORE_PRICE.exec(text.slice(0, start)), BEHIND_PRICE.exec(text.slice(end))];
  return beside
    .flatMap((one) => (one ? [one[1] ?? one[0].trim()] : []))
    .find((one) => !/\p{L}/u.test(one) || Intl.supportedValuesOf("currency").includes(one));
}

/** Of a clause or a day, which others have as well. */
const MOST_DIGITS_OF_MANY = 2;

/** "3,85 €" may stand there as "3,85€" or "3,85 euros", too. In "13,85" it is part of another one. */
export function isWholeFigure(text: string, start: number, end: number): boolean {
  const figure = text.slice(start, end);
  const digits = /\p{P}\s/u.test(figure) ? [] : (figure.match(/\p{N}/gu) ?? []);
  return digits.length > MOST_DIGITS_OF_MANY && !isInLongerNumber(text, start, end);
}

export const isInLongerNumber = (text: string, start: number, end: number): boolean =>
  /\p{N}[^\p{L}\s]?$/u.test(text.slice(0, start)) || /^[^\p{L}\s]?\p{N}/u.test(text.slice(end));

/** A short number is known by its currency alone: "5 €" is "EUR 5" and "5,00 €", and neither "5 days" nor "5,00 %". */
export const meaningsOf = (text: string, amount: Amount): string[] => [
  ...(currencyOf(text, amount) ? [`price ${amount.value}`] : []),
  ...(isWholeFigure(text, amount.start, amount.end) ? [`figure ${amount.value}`] : []),
];

/** The meanings that no new text has. Beside other figures a number may be a year, which stands rightly elsewhere. */
export function amountsTakenOut(changes: Readonly<Record<string, string>>): Set<string> {
  const written = new Set(
    Object.values(changes).flatMap((text) => amountsIn(text).map(({ value }) => value)),
  );
  const gone = Object.keys(changes).flatMap((text) => {
    const [amount, ...others] = amountsBesideDates(text);
    return amount && !others.length && !written.has(amount.value) ? meaningsOf(text, amount) : [];
  });
  return new Set(gone);
}
