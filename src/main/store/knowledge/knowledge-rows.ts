/*
 * Stores a workspace's indexes, their text chunks and the stamps of their source files, and
 * searches the chunks. Writers replace a whole index or a single source inside a transaction: old
 * rows go first, the index row is ensured, then chunks and stamps follow. Each chunk is saved with
 * a flattened search text, which the ranked full-text query and its plain substring fallback both
 * read. The connection opens in the constructor and stays open until close.
 */
import path from "node:path";
import { errorMessage, getLogger } from "../../base/index.ts";
import { type Db, openDatabase } from "../db/index.ts";
import type {
  FileEvidenceIndex,
  IndexMatch,
  IndexSummary,
  KnowledgeChunk,
  KnowledgeWorkspace,
  SourceStamp,
} from "./records.ts";
import { KNOWLEDGE_MIGRATIONS } from "./schema.ts";

const log = getLogger("knowledge");

/**
 * Bounds the full-text query only; the substring fallback tests every token it is given.
 */
const MAX_QUERY_TOKENS = 32;
/**
 * Both search queries select these columns, so a match has the same shape whichever one answers.
 */
const MATCH_COLUMNS = `chunk_id AS chunkId, source_path AS sourcePath, source_type AS sourceType,
  range_type AS rangeType, range_start AS rangeStart, range_end AS rangeEnd, coverage, confidence, excerpt`;

/** The indexes of one workspace. Several processes may have the file open; each change is one transaction. */
export class KnowledgeRows {
  readonly #workspace: KnowledgeWorkspace;
  readonly #db: Db;

  constructor(workspace: KnowledgeWorkspace) {
    this.#workspace = workspace;
    this.#db = openDatabase(workspace.dbPath);
    try {
      this.#db.migrate(KNOWLEDGE_MIGRATIONS);
    } catch (error) {
      // The caller gets no object when the constructor throws, so nobody else could close the
      // connection.
      this.#db.close();
      throw error;
    }
  }

  replaceIndex(index: FileEvidenceIndex): void {
    const { indexId } = index;
    this.#db.transaction(() => {
      this.#db.run("DELETE FROM chunks WHERE index_id = ?", indexId);
      // The index row must go before #ensureIndex runs, because that insert skips an id that
      // exists and would keep the old coverage and file counts.
      this.#db.run("DELETE FROM indexes WHERE index_id = ?", indexId);
      this.#ensureIndex(index);
      for (const chunk of index.chunks) this.#insertChunk(indexId, chunk);
      for (const [sourcePath, stamp] of index.stamps) this.#upsertSourceStamp(indexId, sourcePath, stamp);
    })();
  }

  /** The first source makes the index, as an automatic one. */
  replaceSource(
    indexId: string,
    sourcePath: string,
    chunks: readonly KnowledgeChunk[],
    stamp: SourceStamp,
  ): void {
    this.#db.transaction(() => {
      // For an index that exists this changes nothing, so its coverage, creation time and counts
      // stay as they were.
      this.#ensureIndex({
        indexId,
        createdAt: new Date().toISOString(),
        sourcePath: this.#workspace.workspacePath,
        coverage: "auto",
        ...{ filesSeen: 0, filesIndexed: 0, filesSkipped: 0, skipped: [] },
      });
      // Old chunks leave before the new ones arrive: chunk_id is unique, so a chunk that keeps its
      // id would otherwise fail to insert.
      this.evictSources([sourcePath], indexId);
      for (const chunk of chunks) this.#insertChunk(indexId, chunk);
      this.#upsertSourceStamp(indexId, sourcePath, stamp);
    })();
  }

  /** From every index, unless one is named. Answers the number of chunks removed. */
  evictSources(sourcePaths: readonly string[], indexId: string | null = null): number {
    if (sourcePaths.length === 0) return 0;
    // With a null index id, coalesce yields the row's own index_id, so the condition holds for
    // each row. With "a" it holds only for rows of index "a".
    const rows = "WHERE source_path = ? AND index_id = coalesce(?, index_id)";
    return this.#db.transaction(() =>
      sourcePaths.reduce((removed, sourcePath) => {
        this.#db.run(`DELETE FROM source_stamps ${rows}`, sourcePath, indexId);
        // Only chunks are counted. Two sources with 3 and 0 chunks answer 3, even if both had
        // stamps.
        return removed + this.#db.run(`DELETE FROM chunks ${rows}`, sourcePath, indexId).changes;
      }, 0),
    )();
  }

  findIndex(indexId: string): Pick<IndexSummary, "coverage" | "sourcePath"> | undefined {
    return this.#db.get(
      "SELECT coverage, source_path AS sourcePath FROM indexes WHERE index_id = ?",
      indexId,
    );
  }

  /** Of how many sources the index holds no text, but what a folder's listing tells of them. */
  countWithoutText(indexId: string): number {
    const row = this.#db.get<{ count: number }>(
      "SELECT count(*) AS count FROM chunks WHERE index_id = ? AND range_type = 'metadata'",
      indexId,
    );
    return row?.count ?? 0;
  }

  readSourceStamps(indexId: string): Map<string, SourceStamp> {
    const rows = this.#db.all<SourceStamp & { sourcePath: string }>(
      `SELECT source_path AS sourcePath, mtime_ms AS mtimeMs, size, content_hash AS contentHash
       FROM source_stamps WHERE index_id = ?`,
      indexId,
    );
    // The path becomes the key and is left out of the stamp itself.
    return new Map(rows.map(({ sourcePath, ...stamp }) => [sourcePath, stamp]));
  }

  /** The chunks that hold any of the tokens, the best first; unranked when the full-text table is damaged. */
  search(indexId: string, tokens: readonly string[], limit: number): IndexMatch[] {
    try {
      // bm25 gives better matches lower numbers, so the sign is turned: -4.2 becomes 4.2 and sorts
      // above 1.5. Equal scores fall back to chunk_id, which keeps the order stable. CROSS JOIN
      // makes SQLite start from the full-text matches and look up each chunk by its rowid.
      return this.#db.all(
        `SELECT -bm25(chunks_fts) AS score, ${MATCH_COLUMNS}
         FROM chunks_fts CROSS JOIN chunks ON chunks.id = chunks_fts.rowid
         WHERE chunks_fts MATCH ? AND index_id = ? ORDER BY score DESC, chunk_id LIMIT ?`,
        buildFtsQuery(tokens),
        indexId,
        limit,
      );
    } catch (error) {
      log.warn("full-text search failed: %s", errorMessage(error));
      // Reads the chunks table alone, without the full-text table. Each match scores 1 and comes
      // in order of id. The stored text is lowercased but the tokens are not, so a token with
      // capital ASCII letters finds nothing here. Tokens match inside words too: "art" finds
      // "party".
      return this.#db.all(
        `SELECT 1 AS score, ${MATCH_COLUMNS} FROM chunks
         WHERE index_id = ? AND EXISTS (SELECT 1 FROM json_each(?) WHERE instr(lower(search_text), value))
         ORDER BY id LIMIT ?`,
        indexId,
        JSON.stringify(tokens),
        limit,
      );
    }
  }

  close(): void {
    this.#db.close();
  }

  /**
   * An existing row with this id wins, so a caller that wants new values must delete it first.
   */
  #ensureIndex(index: IndexSummary): void {
    this.#db.run(
      `INSERT OR IGNORE INTO indexes (index_id, workspace_key, workspace_path, source_path, created_at, coverage,
         files_seen, files_indexed, files_skipped, skipped_json) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      index.indexId,
      this.#workspace.workspaceKey,
      this.#workspace.workspacePath,
      index.sourcePath,
      index.createdAt,
      index.coverage,
      index.filesSeen,
      index.filesIndexed,
      index.filesSkipped,
      JSON.stringify(index.skipped),
    );
  }

  /**
   * The insert trigger on chunks adds the search text to the full-text table, so no second
   * statement is needed here.
   */
  #insertChunk(indexId: string, chunk: KnowledgeChunk): void {
    this.#db.run(
      `INSERT INTO chunks (index_id, chunk_id, source_path, source_type, range_type, range_start, range_end,
         coverage, confidence, excerpt, text, tokens_json, search_text, index_policy, required_packs_json,
         recommended_actions_json) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      indexId,
      chunk.chunkId,
      chunk.sourcePath,
      chunk.sourceType,
      chunk.rangeType,
      chunk.rangeStart,
      chunk.rangeEnd,
      chunk.coverage,
      chunk.confidence,
      chunk.excerpt,
      chunk.text,
      JSON.stringify(chunk.tokens),
      searchTextOf(chunk),
      chunk.indexPolicy ?? "",
      JSON.stringify(chunk.requiredPacks ?? []),
      JSON.stringify(chunk.recommendedActions ?? []),
    );
  }

  /**
   * Index and path form the key, so a second stamp for the same source replaces the first and gets
   * a new indexing time.
   */
  #upsertSourceStamp(indexId: string, sourcePath: string, stamp: SourceStamp): void {
    this.#db.run(
      `INSERT OR REPLACE INTO source_stamps (index_id, source_path, mtime_ms, size, content_hash, indexed_at)
       VALUES (?, ?, ?, ?, ?, ?)`,
      indexId,
      sourcePath,
      stamp.mtimeMs,
      stamp.size,
      stamp.contentHash,
      new Date().toISOString(),
    );
  }
}

/** The tokens stand in it too: SQLite takes a run of Chinese characters for one word, and they are its pairs. */
function searchTextOf(chunk: KnowledgeChunk): string {
  const { sourcePath, sourceType, rangeType, excerpt, text, tokens } = chunk;
  const route = [chunk.indexPolicy, chunk.requiredPacks, chunk.recommendedActions];
  // Both the full path and the bare file name go in. Lists are flattened into single words, and a
  // missing policy or list joins as nothing, with the spare spaces collapsed afterwards.
  return [sourcePath, path.basename(sourcePath), sourceType, rangeType, excerpt, text, tokens, ...route]
    .flat()
    .join(" ")
    .replace(/\s+/g, " ")
    .trim();
}

/**
 * Quotes make each token a literal string, so a token such as OR or a* is not read as query
 * syntax. Inner quotes are doubled: a"b becomes "a""b". Tokens beyond the limit are dropped from
 * the end.
 */
function buildFtsQuery(tokens: readonly string[]): string {
  return tokens
    .slice(0, MAX_QUERY_TOKENS)
    .map((token) => `"${token.replaceAll('"', '""')}"`)
    .join(" OR ");
}
