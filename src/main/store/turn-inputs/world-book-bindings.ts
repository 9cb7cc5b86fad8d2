import { isIdentifier, isPlainData } from "./bounded-json.ts";

/** A world book pinned for a turn, at most one for each scope. */
export type WorldBookBinding = {
  readonly scope: BookScope;
  readonly worldBookRevisionId: string;
  readonly mergeStrategy: MergeStrategy;
};

type BookScope = "chat" | "persona" | "character" | "global";
type MergeStrategy = "constant" | "keyed";

const BOOK_SCOPES: readonly unknown[] = ["chat", "persona", "character", "global"] satisfies BookScope[];
const MERGE_STRATEGIES: readonly unknown[] = ["constant", "keyed"] satisfies MergeStrategy[];
const BINDING_KEYS = ["scope", "worldBookRevisionId", "mergeStrategy"];
const MAX_ID_BYTES = 512;

/** Null when an entry is unsound, or when two of them name different books for one scope. */
export function normalizeWorldBookBindings(value: unknown): WorldBookBinding[] | null {
  if (!Array.isArray(value) || value.length > BOOK_SCOPES.length) return null;
  const byScope = new Map<BookScope, WorldBookBinding>();
  for (const entry of value) {
    const binding = worldBookBindingOf(entry);
    if (!binding) return null;
    const first = byScope.get(binding.scope) ?? binding;
    if (first.worldBookRevisionId !== binding.worldBookRevisionId) return null;
    if (first.mergeStrategy !== binding.mergeStrategy) return null;
    byScope.set(binding.scope, first);
  }
  return [...byScope.values()];
}

function worldBookBindingOf(entry: unknown): WorldBookBinding | null {
  if (!isPlainData(entry) || !Object.keys(entry).every((key) => BINDING_KEYS.includes(key))) return null;
  const { scope, worldBookRevisionId } = entry;
  const mergeStrategy = entry.mergeStrategy ?? "constant";
  if (!isBookScope(scope) || !isMergeStrategy(mergeStrategy)) return null;
  return isIdentifier(worldBookRevisionId, MAX_ID_BYTES)
    ? { scope, worldBookRevisionId, mergeStrategy }
    : null;
}

function isBookScope(value: unknown): value is BookScope {
  return BOOK_SCOPES.includes(value);
}

function isMergeStrategy(value: unknown): value is MergeStrategy {
  return MERGE_STRATEGIES.includes(value);
}
