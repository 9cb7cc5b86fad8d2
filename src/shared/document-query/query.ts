import { clamp, withoutVowelMarks } from "../values/index.ts";
import { type DocumentChunk, type DocumentQueryRecord, normalizeDocumentQueryRecord } from "./records.ts";

const DEFAULT_LIMIT = 8;
const MAX_LIMIT = 50;

export interface DocumentQuery {
  readonly query?: string | undefined;
  readonly documentId?: string | undefined;
  readonly chunkId?: string | undefined;
  readonly limit?: number | undefined;
}

export type ChunkMatch = Omit<DocumentChunk, "label"> & {
  readonly documentLabel: string;
  readonly documentPath: string;
  /** Only of a search. */
  readonly score?: number;
};

export type DocumentQueryAnswer =
  | {
      readonly ok: true;
      readonly record: Pick<DocumentQueryRecord, "sessionId" | "turnId" | "createdAt">;
      readonly matches: readonly ChunkMatch[];
    }
  | { readonly ok: false; readonly error: "NO_INDEX" | "EMPTY_QUERY"; readonly matches: readonly [] };

/** Finds chunks by their id, or by the words of their label, heading and excerpt. */
export function queryDocumentQueryIndex(
  stored: unknown,
  { query = "", documentId, chunkId, limit }: DocumentQuery,
): DocumentQueryAnswer {
  const normalized = normalizeDocumentQueryRecord(stored);
  if (!normalized) return { ok: false, error: "NO_INDEX", matches: [] };
  const { sessionId, turnId, createdAt, index } = normalized;
  const record = { sessionId, turnId, createdAt };
  const chunks = index.chunks.filter((chunk) => !documentId || chunk.documentId === documentId);
  const matchOf = ({ label, ...chunk }: DocumentChunk): ChunkMatch => {
    const document = index.documents.find(({ id }) => id === chunk.documentId);
    return { ...chunk, documentLabel: label || document?.label || "", documentPath: document?.path ?? "" };
  };
  if (chunkId)
    return { ok: true, record, matches: chunks.filter((chunk) => chunk.chunkId === chunkId).map(matchOf) };

  const terms = termsOf(query);
  if (terms.length === 0) return { ok: false, error: "EMPTY_QUERY", matches: [] };
  const matches = chunks
    .map((chunk) => ({ ...matchOf(chunk), score: scoreOf(chunk, terms) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || (one.chunkId < other.chunkId ? -1 : 1))
    .slice(0, clamp(limit || DEFAULT_LIMIT, 1, MAX_LIMIT));
  return { ok: true, record, matches };
}

/** Chinese has no blanks between words, so each pair of its characters counts as a term too. */
function termsOf(query: string): string[] {
  const runs =
    withoutVowelMarks(query)
      .toLowerCase()
      .match(/[\p{L}\p{M}\p{N}]{2,}/gu) ?? [];
  const pairsOf = (run: string) =>
    Array.from({ length: run.length - 1 }, (_, start) => run.slice(start, start + 2));
  return [...new Set(runs.flatMap((run) => (/[\u3400-\u9fff]/.test(run) ? [run, ...pairsOf(run)] : [run])))];
}

function scoreOf({ label, heading, excerpt }: DocumentChunk, terms: readonly string[]): number {
  const haystack = withoutVowelMarks(`${label} ${heading} ${excerpt}`).toLowerCase();
  return terms
    .filter((term) => haystack.includes(term))
    .reduce((score, term) => score + (term.length > 3 ? 2 : 1), 0);
}
