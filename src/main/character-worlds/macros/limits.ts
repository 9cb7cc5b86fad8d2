import { types } from "node:util";
import { DEFAULT_MACRO_LIMITS, type MacroLimits, tightenLimits } from "../limits/index.ts";

/** `ok` is false for overrides that would run code when they are read; the hard limits then hold. */
export function resolveMacroLimits(overrides?: Partial<MacroLimits>): { limits: MacroLimits; ok: boolean } {
  if (types.isProxy(overrides)) return { limits: DEFAULT_MACRO_LIMITS, ok: false };
  const limits = tightenLimits(DEFAULT_MACRO_LIMITS, overrides, 0);
  // An input must fit the output, because it is what a failed expansion answers.
  const maxInputBytes = Math.min(limits.maxInputBytes, limits.maxOutputBytes);
  return { limits: Object.freeze({ ...limits, maxInputBytes }), ok: true };
}

/** Starts the time budget. The answer tells whether it is spent. */
export function startClock({ maxElapsedMs }: MacroLimits): () => boolean {
  const start = performance.now();
  return () => performance.now() - start > maxElapsedMs;
}
