import { compareCodeUnits, fieldsOf, listOf, recordsOf, textOf } from "../../../shared/values/index.ts";

export const SCOPE_PRECEDENCE: readonly string[] = ["chat", "persona", "character", "global"];

export interface MergeUnit {
  readonly scope: string;
  readonly entryId: string;
  readonly content: string;
  /** The unit's place among those of its own book. */
  readonly order: number;
  readonly activationKeys: readonly string[];
}

interface ScopedBook {
  readonly scope: string;
  readonly revision?: { readonly canonical?: unknown } | null;
}

/** Ids that only tell an entry's place in its book, so that two books share them by accident. */
const POSITIONAL_ID = /^(entry-)?[0-9]+$/;
/** Leaves room for the scope within the length that an entry id may have. */
const MAX_RENAMED_ID_CHARS = 512;

/**
 * The entries of several bound books as one list, the nearer scope first and without repeats. With "keyed", an entry
 * also gives way to an earlier one that has one of its keys.
 */
export function mergeWorldBooks(
  books: readonly (ScopedBook | null)[] | null | undefined,
  strategy = "constant",
): MergeUnit[] {
  const ordered = (books ?? []).filter((book): book is ScopedBook => Boolean(book?.revision)).sort(byScope);
  const units = ordered.flatMap(unitsOf);
  if (ordered.length === 1) return units;
  const distinct = withoutRepeats(units);
  return withUniqueIds(strategy === "keyed" ? withoutSharedKeys(distinct) : distinct);
}

function byScope(left: ScopedBook, right: ScopedBook): number {
  const rank = ({ scope }: ScopedBook) =>
    SCOPE_PRECEDENCE.includes(scope) ? SCOPE_PRECEDENCE.indexOf(scope) : SCOPE_PRECEDENCE.length;
  return rank(left) - rank(right) || compareCodeUnits(left.scope, right.scope);
}

/** Every unit goes into every prompt, so what its author switched off makes none. */
function unitsOf({ scope, revision }: ScopedBook): MergeUnit[] {
  return recordsOf(fieldsOf(revision?.canonical).entries)
    .filter((entry) => entry.enabled !== false && fieldsOf(entry.activation).forceState !== "suppress")
    .map((entry, order) => ({
      scope,
      entryId:
        (typeof entry.id === "number" && entry.id ? String(entry.id) : textOf(entry.id)) || `e${order}`,
      content: textOf(entry.content),
      order,
      activationKeys: listOf(fieldsOf(entry.activation).primaryKeys).filter((key) => typeof key === "string"),
    }));
}

function withoutRepeats(units: readonly MergeUnit[]): MergeUnit[] {
  const contentsById = new Map<string, Set<string>>();
  return units.filter(({ entryId, content, order }) => {
    const contents = contentsById.get(entryId) ?? new Set();
    const isPositional = POSITIONAL_ID.test(entryId) || entryId === `e${order}`;
    const isRepeat = isPositional ? contents.has(content) : contents.size > 0;
    contentsById.set(entryId, contents.add(content));
    return !isRepeat;
  });
}

function withoutSharedKeys(units: readonly MergeUnit[]): MergeUnit[] {
  const taken = new Set<string>();
  return units.filter(({ activationKeys }) => {
    if (activationKeys.some((key) => taken.has(key))) return false;
    for (const key of activationKeys) taken.add(key);
    return true;
  });
}

function withUniqueIds(units: readonly MergeUnit[]): MergeUnit[] {
  const taken = new Set<string>();
  return units.map((unit, place) => {
    const scoped = `${unit.scope}:${unit.entryId}`.slice(0, MAX_RENAMED_ID_CHARS);
    let entryId = taken.has(unit.entryId) ? scoped : unit.entryId;
    // Two books of one scope can hold the same positional id.
    for (let suffix = place; taken.has(entryId); suffix += units.length) entryId = `${scoped}:${suffix}`;
    taken.add(entryId);
    return { ...unit, entryId };
  });
}
