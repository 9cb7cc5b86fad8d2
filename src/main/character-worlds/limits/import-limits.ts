/*
 * Sets the ceilings for importing a character card in one frozen table and derives a narrower
 * table for a single call. The resolver checks override names first, then the version, then each
 * value, and works on a copy, so the shared defaults stay as they are. Its types come from the
 * table itself, so an entry added there becomes a valid override name without another edit.
 */
import {
  MAX_CHARACTER_CANONICAL_BYTES,
  MAX_CHARACTER_SOURCE_BYTES,
  MAX_CHARACTER_TEXT_FIELD_BYTES,
} from "./characters.ts";
import { limitError } from "./coded-error.ts";
import { KIB, MIB } from "./units.ts";

const CHARACTER_CARD_PARSER_LIMITS_VERSION: number = 4;

const MAX_CHARACTER_PNG_CHUNKS: number = 4096;
const MAX_CHARACTER_PNG_CHUNK_BYTES = 16 * MIB;
const MAX_CHARACTER_PNG_METADATA_BYTES = 16 * MIB;
const MAX_CHARACTER_PNG_CARD_CHUNKS: number = 16;
const MAX_CHARACTER_PNG_CARD_METADATA_BYTES = 16 * MIB;
const MAX_CHARACTER_PNG_PAYLOAD_BYTES = 8 * MIB;
const MAX_CHARACTER_PNG_PIXELS: number = 40_000_000;

/**
 * The report budgets for the five kinds add up to the general ones: 96 + 96 + 224 + 48 + 48
 * entries make 512, and 8 + 8 + 32 + 8 + 8 KiB of paths make 64 KiB. Changing one part alone
 * breaks that sum.
 */
const importLimits = {
  version: CHARACTER_CARD_PARSER_LIMITS_VERSION,
  maxContainerBytes: MAX_CHARACTER_SOURCE_BYTES,
  maxJsonBytes: MAX_CHARACTER_CANONICAL_BYTES,
  maxCanonicalBytes: MAX_CHARACTER_CANONICAL_BYTES,
  maxDepth: 64,
  maxObjects: 10_000,
  maxMembers: 50_000,
  maxArrays: 10_000,
  maxArrayLength: 10_000,
  maxStrings: 50_000,
  maxKeys: 50_000,
  maxStringBytes: MAX_CHARACTER_TEXT_FIELD_BYTES,
  maxTotalStringBytes: MAX_CHARACTER_CANONICAL_BYTES,
  maxKeyBytes: KIB,
  maxTotalKeyBytes: MIB,
  maxStringChars: MIB,
  maxTotalStringChars: 8 * MIB,
  maxKeyChars: KIB,
  maxTotalKeyChars: MIB,
  maxCanonicalFieldChars: MAX_CHARACTER_TEXT_FIELD_BYTES,
  maxPngChunks: MAX_CHARACTER_PNG_CHUNKS,
  maxPngChunkBytes: MAX_CHARACTER_PNG_CHUNK_BYTES,
  maxPngMetadataBytes: MAX_CHARACTER_PNG_METADATA_BYTES,
  maxPngCardChunks: MAX_CHARACTER_PNG_CARD_CHUNKS,
  maxPngCardMetadataBytes: MAX_CHARACTER_PNG_CARD_METADATA_BYTES,
  maxPngDecodedPayloadBytes: MAX_CHARACTER_PNG_PAYLOAD_BYTES,
  maxPngPixels: MAX_CHARACTER_PNG_PIXELS,
  maxParseOperations: 64 * MIB,
  maxParseElapsedMs: 30_000,
  maxReportEntries: 512,
  maxReportPathBytes: 64 * KIB,
  maxReportSupportedEntries: 96,
  maxReportSupportedPathBytes: 8 * KIB,
  maxReportMigratedEntries: 96,
  maxReportMigratedPathBytes: 8 * KIB,
  maxReportPreservedInertEntries: 224,
  maxReportPreservedInertPathBytes: 32 * KIB,
  maxReportIgnoredInvalidEntries: 48,
  maxReportIgnoredInvalidPathBytes: 8 * KIB,
  maxReportRejectedExecutableEntries: 48,
  maxReportRejectedExecutablePathBytes: 8 * KIB,
  maxNumberLexemes: 10_000,
  maxNumberLexemePathBytes: 256 * KIB,
};

export type ImportLimits = Readonly<typeof importLimits>;
export type ImportLimitName = keyof ImportLimits;
export type ImportLimitOverrides = Partial<ImportLimits>;

/**
 * A shallow freeze is enough, since each entry is a number.
 */
export const DEFAULT_IMPORT_LIMITS: ImportLimits = Object.freeze(importLimits);

/** A caller may lower a limit or restate it. Raising one is a coded error; any other misuse is a `TypeError`. */
export function resolveImportLimits(overrides: ImportLimitOverrides = {}): ImportLimits {
  // Own names are compared, so an override called `toString` is unknown although objects inherit
  // one.
  if (Object.keys(overrides).some((name) => !Object.hasOwn(DEFAULT_IMPORT_LIMITS, name)))
    throw new TypeError("Unknown character card parser limit");
  if (overrides.version !== undefined && overrides.version !== DEFAULT_IMPORT_LIMITS.version)
    throw new TypeError("Character card limit version cannot be overridden");

  const resolved = { ...DEFAULT_IMPORT_LIMITS };
  for (const name of Object.keys(resolved) as ImportLimitName[]) {
    if (name === "version" || !Object.hasOwn(overrides, name)) continue;
    const value = overrides[name];
    // An override given as undefined is refused here, unlike an undefined `version`. Zero is
    // allowed; fractions, NaN and numeric strings are not.
    if (value === undefined || !Number.isSafeInteger(value) || value < 0)
      throw new TypeError("Invalid character card parser limit");
    // Each name comes up once, so `resolved[name]` still holds the default: 64 for `maxDepth`
    // passes, 65 is refused with maximum 64 and actual 65.
    if (value > resolved[name]) throw limitError(name, resolved[name], value);
    resolved[name] = value;
  }
  return Object.freeze(resolved);
}
