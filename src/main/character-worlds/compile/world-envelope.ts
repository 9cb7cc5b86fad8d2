/*
 * Turns a world book into blocks for the prompt envelope. `prepareWorldUnits` resolves which
 * entries are active and redacts them, `worldCandidates` orders the resulting units for packing,
 * and `contractEntries` describes the units that were shipped. Omitted entries and failures are
 * noted on the shared `run`, so a book that cannot be resolved ends in a warning and not in an
 * exception.
 */
import { errorCode } from "../../base/index.ts";
import {
  type InsertionPlanEntry,
  resolveWorldBookActivation,
  type WorldBookActivationResult,
} from "../activation/index.ts";
import {
  type InsertionPosition,
  mergeWorldBooks,
  normalizeWorldBookCanonical,
} from "../world-books/index.ts";
import type { Compilation } from "./compilation.ts";
import type {
  ActivatedWorldEntry,
  BlockFields,
  PackingCandidate,
  SafeBehavior,
  WorldBookInput,
  WorldUnit,
} from "./records.ts";

/**
 * The `Record` type makes a new insertion position a type error until it has a bucket here.
 */
const WORLD_POSITION_BUCKETS: Record<InsertionPosition, string> = {
  before_character: "world_entry_before_character",
  after_character: "world_entry_after_character",
  before_examples: "world_entry_before_examples",
  after_examples: "world_entry_after_examples",
  author_note_top: "world_author_note_top",
  author_note_bottom: "world_author_note_bottom",
  at_depth: "world_at_depth",
  outlet: "world_outlet",
};

/**
 * Several routes share one contract reason: `stateful` is told as `sticky`, and `delay_due` as
 * `primary_key`.
 */
const ROUTE_TO_CONTRACT_REASON: Record<InsertionPlanEntry["reason"], string> = {
  constant: "constant",
  primary_key: "primary_key",
  sticky: "sticky",
  stateful: "sticky",
  delay_due: "primary_key",
};

export interface PreparedWorld {
  readonly resolution: WorldBookActivationResult;
  readonly revisionId: string;
  /** In the order of the insertion plan. */
  readonly units: readonly WorldUnit[];
  readonly safeBehaviors: readonly SafeBehavior[];
}

interface WorldReader {
  readonly characterName: string;
  readonly compatibilityProfile: string | null;
}

/** The envelope has no place inside the history, and no outlets. */
const goesToTail = ({ position }: InsertionPlanEntry) => position === "at_depth" || position === "outlet";

/** Null when the book cannot be used: the character is then compiled without it. */
export function prepareWorldUnits(
  book: WorldBookInput,
  reader: WorldReader,
  run: Compilation,
): PreparedWorld | null {
  const revisionId = book.revision.id;
  // Checked before any work, because the id goes into each unit and from there into the contract
  // entries. An empty string is refused like an absent id.
  if (!revisionId) {
    run.warnings.push({ code: "WORLD_BOOK_REVISION_INVALID", reason: "missing_revision_id" });
    run.diagnose("world_book_revision_invalid");
    return null;
  }
  const resolution = resolve(book, reader, run);
  // `resolve` has already noted the warning, so nothing is added here.
  if (!resolution) return null;

  // `planIndex` is taken before empty units are filtered out and so keeps the place in the full
  // plan: when the second of three entries is empty, the units left have 0 and 2.
  const all = resolution.activated.map((entry, planIndex) => {
    return { entry, planIndex, revisionId, content: run.redact("world_entry", entry.content).trim() };
  });
  // An entry that redaction and trimming leave blank is noted as omitted, beside those that the
  // resolver itself left out.
  const empty = all.flatMap(({ entry, content }) => (content ? [] : [{ ...entry, reason: "empty" }]));
  for (const { entryId, reason } of [...resolution.omitted, ...empty])
    run.omitted.push({ source: "world_entry", id: entryId, reason });
  const safeBehaviors = resolution.activated
    .filter(goesToTail)
    .map(
      ({ entryId, position }) =>
        ({ entryId, position, mappedTo: "envelope_tail", behavior: "safe_behavior" }) as const,
    );
  return { resolution, revisionId, units: all.filter(({ content }) => content), safeBehaviors };
}

/** Constant entries get the budget first. */
export function worldCandidates(units: readonly WorldUnit[], run: Compilation): PackingCandidate[] {
  // The sort is stable and works on a copy, so plan order holds within each rank: `sticky`,
  // `constant`, `primary_key` becomes `constant`, `sticky`, `primary_key`. The rank uses the
  // resolver's reason, so a constant entry reached by recursion still comes first.
  const rankOf = ({ entry }: WorldUnit) => (entry.reason === "constant" ? 0 : 1);
  return units
    .toSorted((left, right) => rankOf(left) - rankOf(right))
    .map((unit) => ({
      type: WORLD_POSITION_BUCKETS[unit.entry.position],
      compatibility: goesToTail(unit.entry) ? "safe_behavior" : "lossless_data",
      // Redacted again, since a macro can complete a blocked phrase.
      parts: [["content", run.redact("world_entry", run.expandMacros(unit.content))]],
      extraFields: worldBlockFields(unit.entry),
      omittedSource: "world_entry",
      revisionId: unit.revisionId,
      worldUnit: unit,
    }));
}

export function contractEntries(shipped: readonly WorldUnit[]): ActivatedWorldEntry[] {
  return shipped.map(({ entry, revisionId }) => ({
    worldBookRevisionId: revisionId,
    entryId: entry.entryId,
    reason: contractReason(entry),
    recursionLevel: entry.recursionLevel,
    contentHash: entry.contentHash,
  }));
}

function resolve(
  book: WorldBookInput,
  reader: WorldReader,
  run: Compilation,
): WorldBookActivationResult | null {
  const { corpus, checkpoint, seedIdentity, budget = {}, greetingIndex = null, revision } = book;
  const { characterName, compatibilityProfile } = reader;
  // When merging yields no entries, the book's own revision is used.
  const bookRevision = mergedBookOf(book) ?? revision;
  try {
    // Optional values are left out rather than passed as null. The greeting index is compared with
    // null because 0 must get through, which a plain truth test would drop.
    return resolveWorldBookActivation({
      ...{ bookRevision, corpus, checkpoint, seedIdentity, budget },
      ...(compatibilityProfile && { compatibilityProfile }),
      ...(revision.revisionHash && { revisionHash: revision.revisionHash }),
      generationContext: { characterName, kind: "normal", ...(greetingIndex !== null && { greetingIndex }) },
    });
  } catch (error) {
    // Only a code is kept of the failure; the error's message goes no further.
    run.warnings.push({ code: "WORLD_BOOK_RESOLVER_FAILED", reason: errorCode(error) || "error" });
    run.diagnose("world_book_resolver_failed");
    return null;
  }
}

/** Every entry becomes a constant one. The nearer scope stands first, and is the last to lose the budget. */
function mergedBookOf({ books, mergeStrategy }: WorldBookInput) {
  const merged = mergeWorldBooks(books, mergeStrategy);
  if (merged.length === 0) return null;
  // Place decides both numbers in opposite directions: three merged entries get the orders 0, 1, 2
  // and the priorities 3, 2, 1.
  const entries = merged.map(({ entryId, content }, place) => ({
    id: entryId,
    content,
    activation: { constant: true },
    insertion: { order: place, priority: merged.length - place },
  }));
  return normalizeWorldBookCanonical({ schemaVersion: 1, name: "merged-lore", entries });
}

/** A block at the tail says so, and where its author wanted it. */
function worldBlockFields(entry: InsertionPlanEntry): BlockFields {
  const { entryId, position, role, depth, reverseDepth, outletName } = entry;
  return {
    entryId,
    reason: contractReason(entry),
    ...(goesToTail(entry) && { placement: "envelope_tail" }),
    ...(position === "at_depth" && { role, depth, ...(reverseDepth && { reverseDepth }) }),
    ...(position === "outlet" && { outletName }),
  };
}

/**
 * Recursion outranks the route: a constant entry is told as `constant` at level 0, but as
 * `recursion` from level 1 on.
 */
function contractReason({ recursionLevel, reason }: InsertionPlanEntry): string {
  return recursionLevel > 0 ? "recursion" : ROUTE_TO_CONTRACT_REASON[reason];
}
