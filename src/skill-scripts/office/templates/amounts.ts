/* Amounts by their value, since "1.850,00 €" may stand elsewhere as "1850 euros". */
import { figureIn, wholeFigureIn } from "../sheets/figures-as-text.ts";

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

/** The values that no new text has. Beside other figures a number may be a year, which stands rightly elsewhere. */
export function amountsTakenOut(changes: Readonly<Record<string, string>>): Set<number> {
  const written = new Set(
    Object.values(changes).flatMap((text) => amountsIn(text).map(({ value }) => value)),
  );
  const gone = Object.keys(changes).flatMap((text) => {
    const [amount, ...others] = amountsIn(text);
    return amount && !others.length && !written.has(amount.value) ? [amount.value] : [];
  });
  return new Set(gone);
}
