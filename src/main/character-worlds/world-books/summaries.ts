/*
 * Reduces a stored world book to plain objects at three levels: the book alone, the book with a
 * report on its current revision, and one revision with its entries. All of them reach the entries
 * through entriesOf, which swaps a damaged level for an empty record or list, so later steps read
 * fields without checks. The report covers all entries, while the list of single entries has a
 * limit. Health is judged from the report alone, and nothing is kept between calls.
 */
import { fieldsOf, type LooseRecord, listOf, numberOf, textOf } from "../../../shared/values/index.ts";

/*
 * All that the page is told of a world book: ids, names, counts and choices. Contents, keys, extensions and decorator
 * lines stay in the main process. Stored data of any shape gives a summary, never an error.
 */

export const MAX_ENTRY_SUMMARIES = 200;
const MAX_APPLIED_DECORATORS = 8;
const MAX_ESTIMATED_CHARS = 4_000_000;
/** The character context cannot place these exactly and moves them to its end. */
const SAFE_BEHAVIOR_POSITIONS: readonly unknown[] = ["at_depth", "outlet"];

export type WorldBookCompatibilitySummary = ReturnType<typeof summarizeCompatibilityReport>;

const cut = (value: unknown, length = 128) => textOf(value).slice(0, length);
/**
 * Gives 0 for whatever is no positive safe integer: -1, 2.5 and the string "3" all end as 0.
 */
const countOf = (value: unknown) =>
  typeof value === "number" && Number.isSafeInteger(value) && value > 0 ? value : 0;
const timeOf = (value: unknown) => (typeof value === "string" ? value : null);
/**
 * A damaged entry becomes an empty record instead of being dropped, so [null, {}] still counts as
 * two.
 */
const entriesOf = (revision: unknown) => listOf(fieldsOf(fieldsOf(revision).canonical).entries).map(fieldsOf);
const directivesOf = (entry: LooseRecord) => listOf(fieldsOf(entry.decorators).directives).map(fieldsOf);
/**
 * Only a strict true counts as applied. Inert is what remains, so the two counts add up to the
 * number of directives.
 */
const isApplied = (directive: LooseRecord) => directive.applied === true;
const hasExtensions = (entry: LooseRecord) => Object.keys(fieldsOf(entry.preservedExtensions)).length > 0;

/** `currentRevision` is null when it is missing or unreadable. */
export function summarizeWorldBookEntity(entity: unknown, currentRevision: unknown) {
  const { id, displayName, currentRevisionId, archivedAt } = fieldsOf(entity);
  // A null entryCount tells that there is no revision to count in; 0 stands for a revision whose
  // entry list is empty or damaged.
  return {
    id: cut(id),
    name: cut(displayName, 256),
    entryCount: currentRevision ? entriesOf(currentRevision).length : null,
    currentRevisionId: cut(currentRevisionId),
    archivedAt: timeOf(archivedAt),
  };
}

export function summarizeWorldBookDetail(entity: unknown, currentRevision: unknown) {
  const entries = entriesOf(currentRevision);
  // Without a revision the report is null rather than full of zeros, which healthOf would read as
  // healthy.
  const report = currentRevision ? summarizeCompatibilityReport(entries) : null;
  const contentLength = entries.reduce((sum, { content }) => sum + textOf(content).length, 0);
  // The estimate takes four characters for a token and rounds up: 3015 characters give 754, and
  // the cap holds it at 1,000,000. Scope and conflict status are fixed values, not results of a
  // check.
  return {
    ...summarizeWorldBookEntity(entity, currentRevision),
    revision: currentRevision ? summarizeRevisionMetadata(currentRevision) : null,
    report,
    scope: "conversation" as const,
    health: healthOf(report),
    conflictStatus: "not_evaluated" as const,
    estimatedContextTokens: Math.ceil(Math.min(contentLength, MAX_ESTIMATED_CHARS) / 4),
  };
}

export function summarizeWorldBookRevision(revision: unknown) {
  const entries = entriesOf(revision);
  // entryCount is the full number even when the list is cut: 201 entries give truncated true and
  // 200 summaries.
  return {
    ...summarizeRevisionMetadata(revision),
    entryCount: entries.length,
    truncated: entries.length > MAX_ENTRY_SUMMARIES,
    entries: entries.slice(0, MAX_ENTRY_SUMMARIES).map(summarizeEntry),
  };
}

function healthOf(report: WorldBookCompatibilitySummary | null): "unavailable" | "needs_review" | "healthy" {
  if (!report) return "unavailable";
  return report.inertDecoratorCount > 0 || report.safeBehaviorPositionCount > 0 ? "needs_review" : "healthy";
}

function summarizeRevisionMetadata(revision: unknown) {
  const fields = fieldsOf(revision);
  // Picks three named fields from the source, so anything else in it, such as a path, stays
  // behind.
  const { kind, format, container } = fieldsOf(fields.source);
  return {
    id: cut(fields.id),
    worldBookId: cut(fields.worldBookId),
    revisionNumber: countOf(fields.revisionNumber),
    contentHash: cut(fields.contentHash),
    revisionHash: cut(fields.revisionHash),
    source: { kind: cut(kind), format: cut(format), container: cut(container) },
    createdAt: timeOf(fields.createdAt),
  };
}

function summarizeCompatibilityReport(entries: readonly LooseRecord[]) {
  const count = (test: (entry: LooseRecord) => boolean) => entries.filter(test).length;
  const countFlag = (name: string) => count(({ activation }) => fieldsOf(activation)[name] === true);
  const directives = entries.flatMap(directivesOf);
  const appliedDecoratorCount = directives.filter(isApplied).length;
  return {
    entryCount: entries.length,
    enabledCount: count(({ enabled }) => enabled !== false),
    constantCount: countFlag("constant"),
    appliedDecoratorCount,
    inertDecoratorCount: directives.length - appliedDecoratorCount,
    preservedDecoratorEntryCount: count(({ preservedDecorators }) => listOf(preservedDecorators).length > 0),
    preservedExtensionEntryCount: count(hasExtensions),
    safeBehaviorPositionCount: count(({ insertion }) =>
      SAFE_BEHAVIOR_POSITIONS.includes(fieldsOf(insertion).position),
    ),
    regexEntryCount: countFlag("useRegex"),
    vectorizedEntryCount: countFlag("vectorized"),
  };
}

function summarizeEntry(entry: LooseRecord) {
  const activation = fieldsOf(entry.activation);
  const insertion = fieldsOf(entry.insertion);
  const directives = directivesOf(entry);
  const applied = directives.filter(isApplied);
  // The inert count is taken from the uncut list, so an entry with ten applied directives shows
  // eight names and the other two don't turn up as inert. A probability of 0 passes ??, which
  // replaces null and undefined only, while an empty position falls back through ||.
  return {
    id: cut(entry.id),
    title: cut(entry.title || entry.id),
    enabled: entry.enabled !== false,
    constant: activation.constant === true,
    primaryKeyCount: listOf(activation.primaryKeys).length,
    secondaryKeyCount: listOf(activation.secondaryKeys).length,
    selective: activation.selective === true,
    probability: numberOf(activation.probability) ?? 100,
    position: cut(insertion.position) || "before_character",
    order: countOf(insertion.order),
    appliedDecorators: applied
      .filter(({ name }) => typeof name === "string")
      .slice(0, MAX_APPLIED_DECORATORS)
      .map(({ name }) => cut(name, 64)),
    inertDecoratorCount: directives.length - applied.length,
    hasPreservedExtensions: hasExtensions(entry),
  };
}
