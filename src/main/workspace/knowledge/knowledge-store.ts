/*
 * Stores the evidence indexes of one workspace in its database and answers queries from them. A
 * query looks up the index, splits the text into tokens, searches the rows and then compares the
 * hits with the files on disk. Only fresh hits are returned; the stale ones are also removed from
 * the database. Callers go through withKnowledgeStore, which closes the database when their work
 * is done.
 */
import { errorMessage, getLogger } from "../../base/index.ts";
import { type FileEvidenceIndex, KnowledgeRows, type KnowledgeWorkspace } from "../../store/index.ts";
import { tokenize } from "../../words/index.ts";
import { failure } from "../file-intelligence/index.ts";
import { noteWithoutText } from "./chunks.ts";
import { partitionMatchesByFreshness } from "./freshness.ts";
import { registerIndexLocation } from "./index-registry.ts";
import { locateWorkspace } from "./names.ts";

const log = getLogger("knowledge");

export const DEFAULT_QUERY_LIMIT = 8;

export interface IndexQuery {
  readonly indexId: string;
  readonly query: string;
  readonly limit?: number;
}

/** Its calls hold their thread, also while another process writes: the main process uses it in a worker only. */
export class WorkspaceKnowledgeStore {
  readonly workspace: KnowledgeWorkspace;
  readonly rows: KnowledgeRows;

  constructor(folder: string) {
    this.workspace = locateWorkspace(folder);
    this.rows = new KnowledgeRows(this.workspace);
  }

  async writeIndex(index: FileEvidenceIndex): Promise<void> {
    // The rows come first: if writing them throws, the registry gets no entry for an index that
    // does not exist.
    this.rows.replaceIndex(index);
    await this.register(index.indexId, index.sourcePath);
  }

  register(indexId: string, sourcePath: string): Promise<void> {
    return registerIndexLocation({ indexId, ...this.workspace, sourcePath });
  }

  /** Never cites a file that is gone or has changed. Such matches are named, and not replaced by further ones. */
  queryIndex({ indexId, query, limit = DEFAULT_QUERY_LIMIT }: IndexQuery) {
    const { workspaceKey, workspacePath, dbPath } = this.workspace;
    const index = this.rows.findIndex(indexId);
    if (!index) return failure("INDEX_UNAVAILABLE", { indexId, workspaceKey });
    const tokens = tokenize(query);
    if (tokens.length === 0) return failure("EMPTY_QUERY", { indexId, workspaceKey });
    const found = this.rows.search(indexId, tokens, limit);
    // The limit has been applied before this check, so with a limit of 8 and three stale matches
    // the caller gets five.
    const { fresh, stale } = partitionMatchesByFreshness(
      found,
      workspacePath,
      this.rows.readSourceStamps(indexId),
    );
    return {
      ok: true as const,
      ...index,
      confidence: "exact",
      indexId,
      indexPath: dbPath,
      workspaceKey,
      workspacePath,
      matches: fresh,
      ...noteWithoutText(this.rows.countWithoutText(indexId)),
      ...(stale.size > 0 && {
        staleSourcePaths: [...stale.keys()],
        evictedStale: this.#evict(indexId, stale),
      }),
    };
  }

  /** A changed file leaves only this index: a later one may hold it as it is now. */
  #evict(indexId: string, stale: ReadonlyMap<string, string>): number | undefined {
    // Eviction is a side job of a query: if it fails, the answer still goes out, with evictedStale
    // undefined. Sources removed before the failure are then not counted.
    try {
      return [...stale].reduce(
        (removed, [source, why]) =>
          removed + this.rows.evictSources([source], why === "gone" ? null : indexId),
        0,
      );
    } catch (error) {
      log.warn("stale sources stay in the index: %s", errorMessage(error));
      return undefined;
    }
  }
}

export async function withKnowledgeStore<Result>(
  folder: string,
  work: (store: WorkspaceKnowledgeStore) => Result | Promise<Result>,
): Promise<Result> {
  const store = new WorkspaceKnowledgeStore(folder);
  try {
    // The await is needed: without it, finally would close the database while an asynchronous work
    // is still using it.
    return await work(store);
  } finally {
    store.rows.close();
  }
}
