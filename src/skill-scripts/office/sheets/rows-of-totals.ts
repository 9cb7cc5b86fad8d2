/* A row of totals among the others, as people write it: with a name, and often with no more than one of the sums. */
import { columnNumber } from "./sheet-text.ts";

/** In a row's own cells, without those of other sheets. */
const OWN_CELLS = /(?<![!:$a-z])\$?([a-z]{1,3})\{row\}(?::\$?([a-z]{1,3})\{row\})?/gi;

function columnsRead(formula: string): number[] {
  return Array.from(formula.matchAll(OWN_CELLS), ([, first = "", last = first]) => {
    const from = placeOf(first);
    return Array.from({ length: placeOf(last) - from + 1 }, (_, place) => from + place);
  }).flat();
}

const placeOf = (letters: string) => columnNumber(letters.toUpperCase()) - 1;

/** The place of what a row is called. */
export const nameIn = (values: readonly unknown[]): number =>
  values.findIndex((value) => typeof value === "string" && value !== "" && !value.startsWith("="));

/** The columns whose formula belongs into such a row. Where all that one reads is left out there, it would only show 0. */
export function formulasCounted(
  formulas: readonly (string | undefined)[],
  values: readonly unknown[],
): ReadonlySet<number> {
  const counted = new Set<number>();
  const isFilled = (index: number) =>
    counted.has(index) || ((values[index] ?? "") !== "" && index !== nameIn(values));
  const add = () => {
    const { size } = counted;
    for (const [index, formula] of formulas.entries()) {
      const read = columnsRead(formula ?? "");
      if (formula && (!read.length || read.some(isFilled))) counted.add(index);
    }
    // One may read another.
    if (counted.size > size) add();
  };
  add();
  return counted;
}
