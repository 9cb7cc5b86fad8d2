/*
 * Tallies the positions of a card by section and lists their pointers as far as the caps allow.
 * Each pointer that is listed uses up room in two places, the overall allowance and that of its
 * section; without room in both, only the counters move. At the end the listed paths are sorted
 * and split by section, and the level is worked out from the full counts.
 */
import { cardError, type ImportLimits } from "../limits/index.ts";
import type { JsonPointerStack } from "../plain-data/index.ts";
import type { CardCompatibility, ReportSection, SectionCounts } from "./types.ts";

/** How many pointers a list may still take, and how much path weight. */
interface Room {
  entries: number;
  pathBytes: number;
}

/**
 * Calls `make` once for each section, so object values such as the rooms are separate and can be
 * used up independently.
 */
function bySection<Value>(make: (section: ReportSection) => Value): Record<ReportSection, Value> {
  return {
    supported: make("supported"),
    migrated: make("migrated"),
    preservedInert: make("preservedInert"),
    ignoredInvalid: make("ignoredInvalid"),
    rejectedExecutable: make("rejectedExecutable"),
  };
}

/**
 * Stems of limit names. The constructor appends `Entries` and `PathBytes`, so `supported` leads to
 * `maxReportSupportedEntries`; `as const` lets the compiler check the names that result.
 */
const CAP_NAMES = {
  supported: "maxReportSupported",
  migrated: "maxReportMigrated",
  preservedInert: "maxReportPreservedInert",
  ignoredInvalid: "maxReportIgnoredInvalid",
  rejectedExecutable: "maxReportRejectedExecutable",
} as const;

/** Collects how each position of one card was taken in. Positions beyond the caps are counted and not listed. */
export class CompatibilityReport {
  readonly #overallRoom: Room;
  readonly #sectionRooms: Record<ReportSection, Room>;
  readonly #observed = bySection(() => 0);
  readonly #omitted = bySection(() => 0);
  readonly #listed = new Map<string, ReportSection>();

  constructor(limits: ImportLimits) {
    this.#overallRoom = { entries: limits.maxReportEntries, pathBytes: limits.maxReportPathBytes };
    this.#sectionRooms = bySection((section) => ({
      entries: limits[`${CAP_NAMES[section]}Entries`],
      pathBytes: limits[`${CAP_NAMES[section]}PathBytes`],
    }));
  }

  get observed(): SectionCounts {
    return { ...this.#observed };
  }

  add(section: ReportSection, pointer: JsonPointerStack): void {
    const rooms = [this.#overallRoom, this.#sectionRooms[section]];
    // The caps come first, so that no pointer text is built for the many positions of a hostile card.
    if (rooms.some((room) => room.entries < 1 || room.pathBytes < pointer.pathBytes)) {
      this.#observed[section]++;
      this.#omitted[section]++;
      return;
    }
    const path = pointer.toString();
    const listedIn = this.#listed.get(path);
    // A repeat in the same section is neither counted nor charged again. A second section for the
    // same path is an error, since a position may have one outcome only.
    if (listedIn === section) return;
    if (listedIn)
      throw cardError("CARD_JSON_INVALID", "Compatibility pointer was classified more than once", { path });

    this.#observed[section]++;
    this.#listed.set(path, section);
    // With 20 path bytes left in the section and 15 overall, a pointer of 12 leaves 8 and 3.
    // Another of 12 is then omitted, while one of 3 still fits if entries remain.
    for (const room of rooms) {
      room.entries--;
      room.pathBytes -= pointer.pathBytes;
    }
  }

  finalize(): CardCompatibility {
    const paths = [...this.#listed.keys()].sort();
    const omittedEntries = Object.values(this.#omitted).reduce((sum, count) => sum + count, 0);
    // Null when nothing was omitted, which also keeps the list of warnings empty.
    const truncation = omittedEntries > 0 ? { omittedEntries, omittedByBucket: { ...this.#omitted } } : null;
    return {
      ...bySection((section) => paths.filter((path) => this.#listed.get(path) === section)),
      counts: this.observed,
      level: levelOf(this.#observed),
      truncation,
      warnings: truncation ? [{ code: "COMPATIBILITY_REPORT_TRUNCATED", ...truncation }] : [],
    };
  }
}

/**
 * The gravest section decides: 40 supported positions and one invalid give `safe_behavior`.
 * Migrated positions alone stay `lossless_data`. Omitted positions are in these counts too, so a
 * full list cannot improve the level.
 */
function levelOf(counts: SectionCounts): CardCompatibility["level"] {
  if (counts.rejectedExecutable > 0 || counts.ignoredInvalid > 0) return "safe_behavior";
  return counts.preservedInert > 0 ? "preserved_inert" : "lossless_data";
}
