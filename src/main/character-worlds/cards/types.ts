import type { CharacterCanonical, PreservedJsonDocument } from "../plain-data/index.ts";
import type { WorldBookCanonical } from "../world-books/index.ts";

export type CardFormat = "v1_json" | "v2_json" | "v3_json";

export type ReportSection =
  "supported" | "migrated" | "preservedInert" | "ignoredInvalid" | "rejectedExecutable";

export type SectionCounts = Readonly<Record<ReportSection, number>>;

export interface ReportTruncation {
  readonly omittedEntries: number;
  readonly omittedByBucket: SectionCounts;
}

export type CardWarning = { readonly code: string; readonly [detail: string]: unknown };

/** How a card was taken in: for each section, sorted JSON Pointers into the card. */
export type CardCompatibility = Readonly<Record<ReportSection, readonly string[]>> & {
  /** Of all positions, also those that the lists had no room for. */
  readonly counts: SectionCounts;
  readonly level: "lossless_data" | "preserved_inert" | "safe_behavior";
  readonly truncation: ReportTruncation | null;
  readonly warnings: readonly CardWarning[];
};

export interface EmbeddedBookSummary {
  readonly name: string;
  readonly entryCount: number;
  readonly supportedFields: number;
  readonly inertFields: number;
}

export interface EmbeddedCharacterBook {
  readonly canonical: WorldBookCanonical;
  readonly summary: EmbeddedBookSummary;
}

export interface ParsedCharacterCard {
  readonly ok: true;
  readonly format: CardFormat;
  readonly canonical: CharacterCanonical;
  readonly characterBook: EmbeddedCharacterBook | null;
  /** The card's JSON as it was read, executable keys included. */
  readonly preserved: PreservedJsonDocument;
  readonly compatibility: CardCompatibility;
  /** Missing for a JSON file. */
  readonly container?: "png" | "apng";
}
