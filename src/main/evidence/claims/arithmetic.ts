/** With more of them, nearly any number would follow from some pair. */
const MAX_OPERANDS = 8;
/** What turns a price a month into one a year, and the like. */
const PERIODS = [7, 12, 52, 365];

/** What one step of everyday arithmetic makes of the operands. */
export function resultsOf(operands: readonly number[], unit: "percent" | "plain"): number[] {
  const used = operands.slice(0, MAX_OPERANDS);
  const ofPair = (a: number, b: number) =>
    unit === "percent"
      ? [a + b, a - b, (100 * a) / b, (100 * Math.abs(a - b)) / b]
      : [a + b, a - b, a * b, a / b, (a * b) / 100, a * (1 + b / 100), a * (1 - b / 100)];
  const total = used.reduce((sum, operand) => sum + operand, 0);
  const pairs = used.flatMap((a) => used.flatMap((b) => (a === b ? [] : ofPair(a, b))));
  const periods = unit === "plain" ? used.flatMap((a) => PERIODS.flatMap((b) => [a * b, a / b])) : [];
  return used.length > 1 ? [...periods, ...pairs, total, total / used.length] : periods;
}
