/*
 * Asks an embeddings service for vectors and turns them into one similarity per memory, in the
 * order of the items. Vectors of items are kept on disk per project and model, so a request
 * carries the query and only those items whose text or source is new. A failure anywhere on this
 * path starts a pause shared by all projects of the instance, during which callers get null and
 * have to rank in another way.
 */
import { fieldsOf, recordsOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, redactSecrets } from "../../base/index.ts";
import { proxyAwareFetch } from "../../service/index.ts";
import type { EmbeddingConfig } from "./embedding-config.ts";
import type { Similarities } from "./lexical-index.ts";
import { entryKey, type MemoryItem, memoryItemText } from "./memory-items.ts";
import {
  cosineSimilarity,
  fileKey,
  isVector,
  readVectors,
  type Vector,
  writeVectors,
} from "./vector-store.ts";

const EMBEDDING_REQUEST_TIMEOUT_MS = 15_000;
const PAUSE_AFTER_FAILURE_MS = 10 * 60_000;
const MAX_SEMANTIC_CACHE_ENTRIES = 512;
const SCHEMA_VERSION = 2;

const log = getLogger("memory-embeddings");

/** Compares memories with a request through an outside embeddings service, which a turn waits for. */
export class Embeddings {
  readonly #resolveConfig: () => EmbeddingConfig | null;
  readonly #timeoutMs: number;
  /**
   * Epoch milliseconds. It lives in memory only, so a new instance starts without a pause.
   */
  #pausedUntil = 0;

  constructor(resolveConfig: () => EmbeddingConfig | null, timeoutMs = EMBEDDING_REQUEST_TIMEOUT_MS) {
    this.#resolveConfig = resolveConfig;
    this.#timeoutMs = timeoutMs;
  }

  /** Null without a service, when it fails, and for a while after that. Never rejects. */
  async semanticRelevance(
    items: readonly MemoryItem[],
    query: string,
    projectId: string,
  ): Promise<Similarities | null> {
    // A blank query gives null without starting a pause.
    if (!query.trim() || Date.now() < this.#pausedUntil) return null;
    try {
      const config = this.#resolveConfig();
      // The await keeps a rejection inside this try; a bare returned promise would skip the catch
      // and reach the caller. A missing configuration is no failure and starts no pause.
      return config && (await this.#compare(config, items, query, projectId));
    } catch (error) {
      this.#pausedUntil = Date.now() + PAUSE_AFTER_FAILURE_MS;
      log.warn("memories are ranked by their words for a while: %s", redactSecrets(errorMessage(error)));
      return null;
    }
  }

  async #compare(
    config: EmbeddingConfig,
    items: readonly MemoryItem[],
    query: string,
    projectId: string,
  ): Promise<Similarities> {
    // The model is part of the name because vectors of different models cannot be compared.
    const name = `${fileKey(projectId)}__${fileKey(`emb:${config.model}`)}`;
    const cache = readVectors(name, SCHEMA_VERSION);
    const missing = items.filter((item) => !cache.has(entryKey(item)));
    // The query goes first, so the vectors after it line up with the missing items. Three uncached
    // items make four texts; once they are cached, the next request has one.
    const texts = [query, ...missing.map(memoryItemText)];
    const [wanted, ...vectors] = await embed(config, texts, AbortSignal.timeout(this.#timeoutMs));
    // Without the query's vector nothing can be compared, so this counts as a failure and starts
    // the pause.
    if (!wanted) throw new Error("The answer has no vector for the request.");
    // An item that got no vector stays out of the cache. It is compared as an empty vector this
    // time and sent again next time.
    missing.forEach((item, index) => {
      const vector = vectors[index];
      if (vector) cache.set(entryKey(item), vector);
    });
    const keys = items.map(entryKey);
    if (missing.length > 0)
      writeVectors(name, { schemaVersion: SCHEMA_VERSION, entries: entriesToKeep(cache, keys) });
    return {
      values: keys.map((key) => cosineSimilarity(wanted, cache.get(key) ?? [])),
      diagnostics: { semanticIndex: "embedding", entries: keys.length },
    };
  }
}

/** Each edit of an item makes a new entry. Those of the current items stay, and of the others the newest. */
function entriesToKeep(cache: ReadonlyMap<string, Vector>, currentKeys: readonly string[]) {
  const entries = Array.from(cache, ([key, vector]) => ({ key, vector }));
  const current = entries.filter(({ key }) => currentKeys.includes(key));
  const others = entries.filter(({ key }) => !currentKeys.includes(key));
  // Cutting from the front drops the earliest of the other entries first. With 510 others and 5
  // current ones, the first 3 others go.
  return [...others, ...current].slice(-MAX_SEMANTIC_CACHE_ENTRIES);
}

/** A vector or null for each text. The service may answer its rows in any order. */
async function embed(
  { baseUrl, apiKey, model }: EmbeddingConfig,
  input: readonly string[],
  signal: AbortSignal,
): Promise<(Vector | null)[]> {
  // A redirect is an error, so the key and the texts are not carried on to another address.
  const response = await proxyAwareFetch(`${baseUrl}/embeddings`, {
    method: "POST",
    headers: { "content-type": "application/json", authorization: `Bearer ${apiKey}` },
    body: JSON.stringify({ model, input }),
    redirect: "error",
    signal,
  });
  if (!response.ok) throw new Error(`embeddings http ${response.status}`);
  const rows = recordsOf(fieldsOf(await response.json()).data);
  return input.map((_, slot) => {
    // A row without an integer index counts by its position. If the rows arrive with indexes 1 and
    // 0, slot 0 takes the second row.
    const row = rows.find(({ index }, position) => (Number.isInteger(index) ? index : position) === slot);
    return isVector(row?.embedding) ? row.embedding : null;
  });
}
