/* An index that the knowledge database did not take lies in a JSON file, and is searched in memory. */

import { fieldsOf } from "../../../shared/values/index.ts";
import { readJsonFile, writeJsonFileAtomic } from "../../base/index.ts";
import type { FileEvidenceIndex, KnowledgeChunk } from "../../store/index.ts";
import { tokenize } from "../../words/index.ts";
import { failure } from "../file-intelligence/index.ts";
import { hasText, noteWithoutText } from "./chunks.ts";
import { partitionMatchesByFreshness } from "./freshness.ts";
import { DEFAULT_QUERY_LIMIT, type IndexQuery } from "./knowledge-store.ts";
import { fallbackIndexPath } from "./names.ts";

const SHORT_TERM_LENGTH = 3;

/** Answers the file's path. */
export function writeFallbackIndex(index: FileEvidenceIndex, workspaceIndexError: string): string {
  const indexPath = fallbackIndexPath(index.indexId);
  writeJsonFileAtomic(indexPath, { schemaVersion: 1, ...index, workspaceIndexError });
  return indexPath;
}

export function queryFallbackIndex({ indexId, query, limit = DEFAULT_QUERY_LIMIT }: IndexQuery) {
  const indexPath = fallbackIndexPath(indexId);
  const file = readJsonFile(indexPath);
  if (file.state !== "ok") {
    const message = file.state === "missing" ? "No index has this id." : file.reason;
    return failure("INDEX_UNAVAILABLE", { indexPath, message });
  }
  if (!isIndex(file.value)) return failure("INDEX_INVALID", { indexPath });
  const { chunks, coverage, sourcePath, stamps } = file.value;
  const terms = tokenize(query);
  if (terms.length === 0) return failure("EMPTY_QUERY", { indexId });
  const found = chunks
    .map((chunk) => matchOf(chunk, terms))
    .filter(({ score }) => score > 0)
    .sort((left, right) => right.score - left.score || left.chunkId.localeCompare(right.chunkId))
    .slice(0, limit);
  const { fresh, stale } = partitionMatchesByFreshness(found, sourcePath, new Map(stamps));
  return {
    ok: true as const,
    coverage,
    confidence: "exact",
    indexId,
    sourcePath,
    matches: fresh,
    ...noteWithoutText(chunks.filter((chunk) => !hasText(chunk)).length),
    ...(stale.size > 0 && { staleSourcePaths: [...stale.keys()] }),
  };
}

function isIndex(value: unknown): value is FileEvidenceIndex {
  const { indexId, chunks } = fieldsOf(value);
  return Boolean(indexId) && Array.isArray(chunks);
}

function matchOf(chunk: KnowledgeChunk, terms: readonly string[]) {
  const { text, tokens, indexPolicy, requiredPacks, recommendedActions, ...place } = chunk;
  return { score: scoreChunk(chunk, terms), ...place };
}

function scoreChunk(chunk: KnowledgeChunk, terms: readonly string[]): number {
  const tokens = new Set(chunk.tokens);
  const excerpt = chunk.excerpt.toLowerCase();
  const pointsOf = (term: string) => {
    if (tokens.has(term)) return term.length > SHORT_TERM_LENGTH ? 2 : 1;
    return excerpt.includes(term) ? 1 : 0;
  };
  return terms.reduce((score, term) => score + pointsOf(term), 0);
}
