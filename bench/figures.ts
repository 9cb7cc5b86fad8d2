/** One line of a benchmark's table. */
export interface Figure {
  readonly name: string;
  readonly value: number;
}

/**
 * An even count gives the upper of the two middle values, and an empty list gives NaN.
 */
export const median = (values: readonly number[]): number =>
  [...values].sort((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

export const rounded = (figures: readonly Figure[], digits = 1): Figure[] =>
  figures.map(({ name, value }) => ({ name, value: Number(value.toFixed(digits)) }));
