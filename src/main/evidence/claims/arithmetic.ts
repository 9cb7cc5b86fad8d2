/** What a number counts: money and people, a length of time, a share, or something that is measured. */
export interface Unit {
  readonly kind: "amount" | "time" | "share" | "measure";
  readonly name: string;
}

/** A number that a result may have been worked out from. */
export interface Operand {
  readonly value: number;
  /** Null when nothing says what it counts. */
  readonly unit: Unit | null;
}

/** With more of them, nearly any number would follow from some pair. */
const MAX_OPERANDS = 16;
/** A price or a number a month, and the same a year. */
const PERIODS = [7, 12, 52, 365];
const MINUTES: Readonly<Record<string, number>> = {
  minute: 1,
  hour: 60,
  day: 1440,
  week: 10_080,
  month: 43_800,
  year: 525_600,
};
/** Miles, pounds, inches and ounces in metric units. */
const MEASURES = [10, 100, 1000, 1.609, 0.4536, 2.54, 28.35];

/**
 * What one step of everyday arithmetic makes of the numbers that a statement names, and of those in a source that it may
 * rest on. Euros are not added to days, and two numbers of the source alone must count the same thing: with everything
 * that stands on a page, any small number could be made.
 */
export function resultsOf(
  unit: Unit | null,
  named: readonly Operand[],
  inSource: readonly Operand[] = [],
): number[] {
  const own = named.slice(0, MAX_OPERANDS);
  const others = inSource.slice(0, MAX_OPERANDS);
  const pairsOf = (
    some: readonly Operand[],
    rest: readonly Operand[],
    work: (a: Operand, b: Operand) => number[],
  ) => some.flatMap((a) => rest.flatMap((b) => (a.value === b.value ? [] : [...work(a, b), ...work(b, a)])));
  const isSame = (a: Operand, b: Operand) => a.unit !== null && a.unit.name === b.unit?.name;
  const together = (work: (a: Operand, b: Operand) => number[]) => [
    ...pairsOf(own, [...own, ...others], (a, b) => (isAlike(a.unit, b.unit) ? work(a, b) : [])),
    ...pairsOf(others, others, (a, b) => (isSame(a, b) ? work(a, b) : [])),
  ];
  if (unit?.kind === "share")
    return [...together(compared), ...own.filter(isShare).map(({ value }) => 100 - value)];
  const total = own.reduce((sum, { value }) => sum + value, 0);
  return [
    ...[...named, ...inSource].flatMap((operand) => converted(operand, unit)),
    ...together((a, b) => (isAlike(a.unit, unit) && isAlike(b.unit, unit) ? added(a.value, b.value) : [])),
    ...pairsOf(own, others, (a, b) => (isCountOf(a, b, unit) ? [a.value * b.value] : [])),
    ...pairsOf(own, own, (a, b) => [a.value * b.value, a.value / b.value, (a.value * b.value) / 100]),
    ...pairsOf(own, others, (a, b) => (isShare(b) ? changedBy(a.value, b.value / 100) : [])),
    ...pairsOf(own, own, (a, b) => (isShare(b) ? changedBy(a.value, b.value / 100) : [])),
    ...(own.length > 1 ? [total, total / own.length] : []),
  ];
}

const isShare = ({ unit }: Operand) => unit?.kind === "share";
const isAlike = (a: Unit | null, b: Unit | null) => (a && b ? a.name === b.name : (a ?? b)?.kind !== "share");
/** Three persons and ten euros make thirty euros. */
const isCountOf = (a: Operand, b: Operand, unit: Unit | null) =>
  (!a.unit || !b.unit || a.unit.name !== b.unit.name) &&
  (!unit || [a, b].some((operand) => operand.unit?.name === unit.name) || (!a.unit && !b.unit));
const added = (a: number, b: number) => [a + b, a - b, 2 * (a + b), 2 * a + b];
const changedBy = (a: number, share: number) => [
  a * share,
  a * (1 + share),
  a * (1 - share),
  a / (1 + share),
];

function compared({ value: a, unit }: Operand, { value: b }: Operand): number[] {
  return unit?.kind === "share" ? [a + b, a - b] : [(100 * a) / b, (100 * Math.abs(a - b)) / b];
}

function converted({ value, unit: from }: Operand, unit: Unit | null): number[] {
  const by = (factors: readonly number[]) => factors.flatMap((factor) => [value * factor, value / factor]);
  const kinds = [from?.kind, unit?.kind];
  if (unit?.kind === "time")
    return from?.kind === "time" ? [(value * minutesIn(from)) / minutesIn(unit)] : [];
  if (kinds.includes("time") || kinds.includes("share")) return [];
  if (kinds.includes("measure")) return [...by(MEASURES), value * 1.8 + 32, (value - 32) / 1.8];
  return isAlike(from, unit) ? by(PERIODS) : [];
}

const minutesIn = ({ name }: Unit): number => MINUTES[name] ?? 1;
