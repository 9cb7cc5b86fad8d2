/*
 * Works out what a card export loses, from the import's stored compatibility report, the preserved
 * card itself and what the builder left out. An export of the original file gets a lossless report
 * at once; a rebuilt card starts from that same object and overrides what differs. Each loss shows
 * up twice, in a list of its own kind and in `entries`, and the overall `lossy` flag is derived
 * from the entries. Paths pass through one filter that bounds, dedupes and sorts them, so equal
 * input gives equal reports.
 */
import { compareCodeUnits, fieldsOf, listOf, numberOf } from "../../../shared/values/index.ts";
import { FIELD_DEFINITIONS } from "../cards/index.ts";
import type { RevisionSource } from "../plain-data/index.ts";
import { type ExportedRevision, importedCardOf } from "./imported-card.ts";

/**
 * Counted in UTF-16 units, while the next limit counts UTF-8 bytes. Both are needed: 4096
 * characters of three bytes each pass this one but take 12288 bytes.
 */
const MAX_PATH_UNITS = 4096;
const MAX_PATH_BYTES = 8192;

interface AliasConflict {
  readonly canonicalField: string;
  readonly selectedPath: string;
  readonly omittedPath: string;
}

interface Conversion {
  readonly kind: "format_version" | "container";
  readonly from: string;
  readonly to: string;
  readonly lossy: true;
}

/**
 * `kind` decides which other members an entry has, so narrow on it before reading `path` or
 * `from`.
 */
export type LossEntry = { readonly lossy: boolean } & (
  | {
      readonly kind: "ignored_invalid" | "omitted_executable" | "field_migration" | "left_behind";
      readonly path: string;
    }
  | {
      readonly kind: "alias_conflict";
      readonly path: string;
      readonly selectedPath: string;
      readonly canonicalField: string;
    }
  | {
      readonly kind: "format_conversion" | "container_conversion";
      readonly from: string;
      readonly to: string;
    }
  | { readonly kind: "compatibility_report_truncated"; readonly omittedEntries: number }
);

/** What an exported file does not carry over. Paths are pointers into the imported card. */
export interface ExportLossReport {
  readonly schemaVersion: 1;
  readonly lossy: boolean;
  readonly preservedOriginal: boolean;
  readonly sourceFormat: string;
  readonly outputFormat: string;
  readonly unknownFields: "preserved_original" | "preserved_inert";
  readonly executableFields: "preserved_original_inert_in_tovix" | "omitted_inert" | "none_omitted";
  readonly omittedExecutable: readonly string[];
  readonly ignoredInvalid: readonly string[];
  readonly aliasConflicts: readonly AliasConflict[];
  readonly conversions: readonly Conversion[];
  /**
   * Paths of invalid values, losing aliases, executable keys and a book left behind. Migrations
   * and conversions appear only in other members.
   */
  readonly unpreserved: readonly string[];
  readonly preservedInert: readonly string[];
  readonly entries: readonly LossEntry[];
}

export interface ExportOutput {
  readonly mode: "original" | "canonical_v3";
  /** Of the file that is written; without it, plain JSON. */
  readonly container?: string;
  /**
   * The pointers that `buildCanonicalV3` returned for the same revision.
   */
  readonly omittedExecutable?: readonly string[];
  /** The character has a world book. */
  readonly pinsWorldBook?: boolean;
}

/** Never fails: what the stored source lacks counts as empty. */
export function buildExportLossReport(
  { source }: Pick<ExportedRevision, "source">,
  output: ExportOutput,
): ExportLossReport {
  // `||` also turns an empty format into "unknown", which a rebuilt card then reports as converted
  // to V3.
  const sourceFormat = source.format || "unknown";
  const lossless: ExportLossReport = {
    schemaVersion: 1,
    lossy: false,
    preservedOriginal: true,
    sourceFormat,
    outputFormat: sourceFormat,
    unknownFields: "preserved_original",
    executableFields: "preserved_original_inert_in_tovix",
    omittedExecutable: [],
    ignoredInvalid: [],
    aliasConflicts: [],
    conversions: [],
    unpreserved: [],
    preservedInert: pathList(fieldsOf(source.compatibility).preservedInert),
    entries: [],
  };
  return output.mode === "original" ? lossless : reportOfRebuiltCard(lossless, source, output);
}

function reportOfRebuiltCard(
  lossless: ExportLossReport,
  source: RevisionSource,
  output: ExportOutput,
): ExportLossReport {
  const compatibility = fieldsOf(source.compatibility);
  const ignoredInvalid = pathList(compatibility.ignoredInvalid);
  // The import's list and the builder's can name the same key; the merge keeps it once.
  const omittedExecutable = pathList(compatibility.rejectedExecutable, output.omittedExecutable);
  const aliasConflicts = aliasConflictsOf(source);
  const conversions = conversionsOf(lossless.sourceFormat, source.container, output.container ?? "json");
  // Any falsy `character_book`, such as null, counts as lacking.
  const lacksBook = output.pinsWorldBook && !importedCardOf(source).otherFields.character_book;
  const leftBehind = lacksBook ? ["/data/character_book"] : [];

  // The order of the groups is part of the result: losses of content first, then migrations and
  // conversions, and the note on truncation last.
  const entries: LossEntry[] = [
    ...ignoredInvalid.map((path) => ({ kind: "ignored_invalid", path, lossy: true }) as const),
    ...aliasConflicts.map(entryOfAliasConflict),
    ...omittedExecutable.map((path) => ({ kind: "omitted_executable", path, lossy: true }) as const),
    ...leftBehind.map((path) => ({ kind: "left_behind", path, lossy: true }) as const),
    ...pathList(compatibility.migrated).map(
      (path) => ({ kind: "field_migration", path, lossy: false }) as const,
    ),
    ...conversions.map(entryOfConversion),
    ...entriesOfTruncation(compatibility, ignoredInvalid, omittedExecutable),
  ];
  const omittedAliases = aliasConflicts.map(({ omittedPath }) => omittedPath);
  const unpreserved = pathList(ignoredInvalid, omittedAliases, omittedExecutable, leftBehind);
  // The spread leaves only `schemaVersion` and `sourceFormat` as they were. A path that the import
  // called preserved is dropped when it, or something above it, is among the unpreserved ones.
  return {
    ...lossless,
    lossy: entries.some(({ lossy }) => lossy),
    preservedOriginal: false,
    outputFormat: "v3_json",
    unknownFields: "preserved_inert",
    executableFields: omittedExecutable.length > 0 ? "omitted_inert" : "none_omitted",
    omittedExecutable,
    ignoredInvalid,
    aliasConflicts,
    conversions,
    unpreserved,
    preservedInert: lossless.preservedInert.filter(
      (path) => !unpreserved.some((lost) => isAtOrBelow(path, lost)),
    ),
    entries,
  };
}

/**
 * The slash keeps siblings apart: `/data/mood/0` is below `/data/mood`, but `/data/moody` is not,
 * as its next character is "y".
 */
function isAtOrBelow(path: string, parent: string): boolean {
  return path === parent || (path.startsWith(parent) && path[parent.length] === "/");
}

/** The texts of the lists that are short enough to show, once each, sorted. */
function pathList(...lists: unknown[]): string[] {
  const paths = lists
    .flatMap(listOf)
    .filter((path) => typeof path === "string")
    .filter((path) => path.length <= MAX_PATH_UNITS && Buffer.byteLength(path) <= MAX_PATH_BYTES);
  // The default sort compares UTF-16 code units, so the order does not depend on the locale.
  return [...new Set(paths)].sort();
}

/** Where a card gave one field under several keys with different values, only the first was imported. */
function aliasConflictsOf(source: RevisionSource): AliasConflict[] {
  const { fields, fieldsPointer } = importedCardOf(source);
  const conflicts = FIELD_DEFINITIONS.flatMap(({ field, keys }) => {
    // The order of `keys` in the definition picks the winner, not the order in the card. If the
    // card has none of them, `selected` is the empty default, but `others` is empty too, so no
    // path is built from it.
    const [selected = "", ...others] = keys.filter((key) => Object.hasOwn(fields, key));
    // Aliases with equal values lose nothing and are skipped. The comparison is by JSON text, so
    // objects with the same members in another order count as different.
    return others
      .filter((key) => JSON.stringify(fields[key]) !== JSON.stringify(fields[selected]))
      .map((key) => ({
        canonicalField: field,
        selectedPath: `${fieldsPointer}/${selected}`,
        omittedPath: `${fieldsPointer}/${key}`,
      }));
  });
  return conflicts.sort((left, right) => compareCodeUnits(left.omittedPath, right.omittedPath));
}

function entryOfAliasConflict({ omittedPath, selectedPath, canonicalField }: AliasConflict): LossEntry {
  return { kind: "alias_conflict", path: omittedPath, selectedPath, canonicalField, lossy: true };
}

/**
 * Builds both candidates and keeps those that change something. A V2 card in a PNG written as JSON
 * gives two, a V3 card in plain JSON none. An empty `from` is dropped as well.
 */
function conversionsOf(format: string, container: string, written: string): Conversion[] {
  const conversions: Conversion[] = [
    { kind: "format_version", from: format, to: "v3_json", lossy: true },
    { kind: "container", from: container, to: written, lossy: true },
  ];
  return conversions.filter(({ from, to }) => from && from !== to);
}

function entryOfConversion({ kind, from, to, lossy }: Conversion): LossEntry {
  return { kind: kind === "container" ? "container_conversion" : "format_conversion", from, to, lossy };
}

/** The import's report counts more than it lists. Only unlisted losses make this entry lossy. */
function entriesOfTruncation(
  compatibility: Record<string, unknown>,
  ignoredInvalid: readonly string[],
  omittedExecutable: readonly string[],
): LossEntry[] {
  const counts = fieldsOf(compatibility.counts);
  // Paths dropped for their length count as unlisted. The floor of 0 matters because the builder's
  // pointers can make the listed ones outnumber the import's count.
  const unlisted = (count: unknown, listed: readonly string[]) =>
    Math.max(0, (numberOf(count) ?? 0) - listed.length);
  const lost =
    unlisted(counts.ignoredInvalid, ignoredInvalid) + unlisted(counts.rejectedExecutable, omittedExecutable);
  // The larger number, not the sum, since the import's count may include the same losses: 50
  // invalid values with 48 listed and 2 entries cut give 2, not 4.
  const omittedEntries = Math.max(lost, numberOf(fieldsOf(compatibility.truncation).omittedEntries) ?? 0);
  return omittedEntries > 0
    ? [{ kind: "compatibility_report_truncated", omittedEntries, lossy: lost > 0 }]
    : [];
}
