/**
 * The PDF library adds up glyph widths with a function that older browsers lack; without it their text comes out
 * garbled. Adding from left to right is exact enough.
 */
type Sum = (values: Iterable<number>) => number;

const math: Math & { sumPrecise?: Sum } = Math;

math.sumPrecise ??= (values) => {
  let sum = 0;
  for (const value of values) sum += Number(value);
  return sum;
};
