/*
 * Ranks memories by hashed word vectors computed on this machine. Stored vectors are reused where
 * an item's key still matches, the others are computed anew, and the set is written back only if
 * something was computed. The diagnostics tell whether the index could be used, but the
 * similarities are returned either way.
 */
import type { SemanticIndexDiagnostics } from "../../../shared/records/index.ts";
import { DEFAULT_DIMENSIONS, embedText } from "./lexical.ts";
import { entryKey, type MemoryItem, memoryItemText } from "./memory-items.ts";
import { cosineSimilarity, fileKey, readVectors, writeVectors } from "./vector-store.ts";

/** How near each item is to the request, in the order of the items. */
export interface Similarities {
  readonly values: readonly number[];
  readonly diagnostics: SemanticIndexDiagnostics;
}

const SCHEMA_VERSION = 1;

/** Needs no service. The workspace's index keeps the vectors of the current items for as long as they stay. */
export function rankWithDurableVectorIndex(
  items: readonly MemoryItem[],
  query: string,
  projectId: string,
): Similarities {
  const name = fileKey(projectId);
  // Without a project there is no index to read or write, so each vector is computed for this call
  // alone.
  const known = projectId ? readVectors(name, SCHEMA_VERSION) : null;
  let rebuilt = 0;
  const entries = items.map((item) => {
    const { id, kind, sourceVersion } = item;
    const key = entryKey(item);
    const stored = known?.get(key);
    // A stored vector of another length could not be compared with the query's, so it is rebuilt
    // like a missing one.
    if (stored?.length === DEFAULT_DIMENSIONS) return { key, id, kind, sourceVersion, vector: stored };
    rebuilt += 1;
    return { key, id, kind, sourceVersion, vector: embedText(memoryItemText(item)) };
  });
  const wanted = embedText(query);
  const values = entries.map(({ vector }) => cosineSimilarity(wanted, vector));
  if (!known)
    return { values, diagnostics: { semanticIndex: "local_fallback", reason: "index_path_unavailable" } };

  const head = { schemaVersion: SCHEMA_VERSION, projectKey: name, dimensions: DEFAULT_DIMENSIONS };
  // Nothing is written when all vectors were found. A write holds the current items only, which is
  // how vectors of edited or vanished items drop out.
  const isStored =
    rebuilt === 0 || writeVectors(name, { ...head, updatedAt: new Date().toISOString(), entries });
  return {
    values,
    diagnostics: isStored
      ? { semanticIndex: "durable", entries: entries.length, rebuilt }
      : { semanticIndex: "local_fallback", reason: "index_write_failed" },
  };
}
