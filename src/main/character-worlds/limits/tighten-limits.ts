/**
 * A table of hard limits, lowered by a caller's own stored whole numbers of at least `minimum`. Any other override is
 * ignored, and `version` is no limit.
 */
export function tightenLimits<Name extends string>(
  hard: Readonly<Record<Name, number>>,
  overrides: unknown,
  minimum: 0 | 1,
): Readonly<Record<Name, number>> {
  const limits: Record<Name, number> = { ...hard };
  for (const name in hard) {
    const value: unknown = Object.getOwnPropertyDescriptor(overrides ?? {}, name)?.value;
    if (name === "version" || typeof value !== "number" || !Number.isSafeInteger(value) || value < minimum)
      continue;
    limits[name] = Math.min(hard[name], value);
  }
  return Object.freeze(limits);
}
