/*
 * Sets the ceilings for expanding the macros of a text, as a frozen table whose type follows its
 * entries.
 */
import { KIB } from "./units.ts";

export const CHARACTER_MACRO_LIMITS_VERSION = 1;

/**
 * Output may be twice the input, 512 KiB against 256 KiB, which leaves room for values longer than
 * the macros they replace.
 */
const macroLimits = {
  version: CHARACTER_MACRO_LIMITS_VERSION as number,
  maxInputBytes: 256 * KIB,
  maxOutputBytes: 512 * KIB,
  maxTokens: 65_536,
  maxNesting: 8,
  maxExpansions: 1000,
  maxArgs: 64,
  maxArgBytes: 64 * KIB,
  maxTotalArgBytes: 256 * KIB,
  maxNameBytes: 64,
  maxContextStringBytes: 256 * KIB,
  maxContextTotalBytes: 512 * KIB,
  maxSeedBytes: 4 * KIB,
  maxDiceCount: 100,
  maxDiceSides: 1_000_000,
  maxDiceModifierAbs: 1_000_000,
  maxRandomDrawsPerChoice: 64,
  maxOperations: 1_000_000,
  maxElapsedMs: 1000,
  maxWarnings: 128,
};

export type MacroLimits = Readonly<typeof macroLimits>;

export const DEFAULT_MACRO_LIMITS: MacroLimits = Object.freeze(macroLimits);
