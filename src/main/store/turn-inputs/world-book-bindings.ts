/*
 * Checks an unknown value entry by entry and returns sound world book bindings, one for each
 * scope. A single unsound or contradictory entry rejects the whole list, so a caller never gets a
 * part of it.
 */
import { isIdentifier, isPlainData } from "./bounded-json.ts";

/** A world book pinned for a turn, at most one for each scope. */
export type WorldBookBinding = {
  readonly scope: BookScope;
  readonly worldBookRevisionId: string;
  readonly mergeStrategy: (typeof MERGE_STRATEGIES)[number];
};

type BookScope = (typeof BOOK_SCOPES)[number];

export const BOOK_SCOPES = ["chat", "persona", "character", "global"] as const;
export const MERGE_STRATEGIES = ["constant", "keyed"] as const;
const BINDING_KEYS = ["scope", "worldBookRevisionId", "mergeStrategy"];
const MAX_ID_BYTES = 512;

/** Null when an entry is unsound, or when two of them name different books for one scope. */
export function normalizeWorldBookBindings(value: unknown): WorldBookBinding[] | null {
  // The length is checked before repeats are merged, so five entries are refused even when all are
  // equal.
  if (!Array.isArray(value) || value.length > BOOK_SCOPES.length) return null;
  const byScope = new Map<BookScope, WorldBookBinding>();
  for (const entry of value) {
    const binding = worldBookBindingOf(entry);
    if (!binding) return null;
    // An equal repeat folds into the first entry: two identical "chat" entries give one binding.
    const first = byScope.get(binding.scope) ?? binding;
    if (first.worldBookRevisionId !== binding.worldBookRevisionId) return null;
    if (first.mergeStrategy !== binding.mergeStrategy) return null;
    byScope.set(binding.scope, first);
  }
  return [...byScope.values()];
}

function worldBookBindingOf(entry: unknown): WorldBookBinding | null {
  if (!isPlainData(entry) || !Object.keys(entry).every((key) => BINDING_KEYS.includes(key))) return null;
  const { worldBookRevisionId } = entry;
  const scope = BOOK_SCOPES.find((known) => known === entry.scope);
  // A missing or null strategy counts as "constant", while an unknown one finds nothing and voids
  // the entry.
  const mergeStrategy = MERGE_STRATEGIES.find((known) => known === (entry.mergeStrategy ?? "constant"));
  if (!scope || !mergeStrategy) return null;
  return isIdentifier(worldBookRevisionId, MAX_ID_BYTES)
    ? { scope, worldBookRevisionId, mergeStrategy }
    : null;
}
