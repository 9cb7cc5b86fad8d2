/* Indexes that somebody asks for: of one file or folder, written once, under a new id each time. */

import path from "node:path";
import { errorMessage } from "../../base/index.ts";
import type { FileEvidenceIndex, KnowledgeChunk, SourceStamp } from "../../store/index.ts";
import { failure } from "../file-intelligence/index.ts";
import { hasText, noteWithoutText } from "./chunks.ts";
import { queryFallbackIndex, writeFallbackIndex } from "./fallback-index.ts";
import { workspaceOfIndex } from "./index-registry.ts";
import { type IndexQuery, withKnowledgeStore } from "./knowledge-store.ts";
import { newIndexId } from "./names.ts";
import { ARCHIVE_LIMIT_REACHED, createSourceReader, type SourceLimits } from "./source-reader.ts";
import { candidateFiles, type Walk } from "./walk.ts";

const DEFAULT_MAX_FILES = 200;
const MAX_NAMED_SKIPS = 20;
/** An index is in memory until it is written, and the limits of the walk alone would allow gigabytes. */
const MAX_INDEX_CHARACTERS = 32 * 1024 * 1024;
const SIZE_LIMIT_REACHED = "index size limit reached";

export interface IndexRequest extends SourceLimits {
  readonly path: string;
  /** Whose database takes the index. Without it the indexed folder's, or that of the indexed file's folder. */
  readonly workspacePath?: string;
  readonly maxFiles?: number;
}

/** Rejects only when the index can be written nowhere. */
export async function indexPath(request: IndexRequest) {
  if (!request.path) return failure("PATH_REQUIRED");
  const root = path.resolve(request.path);
  const walk = await candidateFiles(root, request.maxFiles ?? DEFAULT_MAX_FILES);
  const index = await buildIndex(root, walk, request);
  const { indexId, coverage, filesSeen, filesIndexed, filesSkipped, chunks } = index;
  const counts = {
    sourcePath: root,
    filesSeen,
    filesSkipped,
    skipped: index.skipped.slice(0, MAX_NAMED_SKIPS),
  };
  if (chunks.length === 0) return failure("NO_INDEXABLE_CONTENT", counts);
  const isOneFile = walk.files[0] === root;
  const place = await keep(index, request.workspacePath || (isOneFile ? path.dirname(root) : root));
  const labels = { ok: true, coverage, confidence: "exact" } as const;
  const withoutText = noteWithoutText(chunks.filter((chunk) => !hasText(chunk)).length);
  return { ...labels, indexId, ...place, filesIndexed, chunkCount: chunks.length, ...counts, ...withoutText };
}

async function buildIndex(root: string, walk: Walk, limits: SourceLimits): Promise<FileEvidenceIndex> {
  const indexId = newIndexId(root);
  const readSource = createSourceReader(limits);
  const chunks: KnowledgeChunk[] = [];
  const stamps: [string, SourceStamp][] = [];
  const skipped: { sourcePath: string; reason: string }[] = [];
  let characters = 0;
  for (const sourcePath of walk.files) {
    const source =
      characters < MAX_INDEX_CHARACTERS ? await readSource(sourcePath) : { reason: SIZE_LIMIT_REACHED };
    if ("reason" in source) skipped.push({ sourcePath, reason: source.reason });
    if ("reason" in source || source.chunks.length === 0) continue;
    stamps.push([sourcePath, source.stamp]);
    for (const chunk of source.chunks) {
      chunks.push({ chunkId: `${indexId}-chunk${chunks.length + 1}`, sourcePath, ...chunk });
      characters += chunk.text.length;
    }
  }
  const limited = skipped.some(
    ({ reason }) => reason === ARCHIVE_LIMIT_REACHED || reason === SIZE_LIMIT_REACHED,
  );
  return {
    indexId,
    createdAt: new Date().toISOString(),
    sourcePath: root,
    coverage: walk.truncated || limited ? "sampled" : "indexed",
    filesSeen: walk.files.length,
    filesIndexed: stamps.length,
    filesSkipped: skipped.length,
    skipped,
    chunks,
    stamps,
  };
}

async function keep(index: FileEvidenceIndex, workspacePath: string) {
  try {
    return await withKnowledgeStore(workspacePath, async (store) => {
      await store.writeIndex(index);
      const { dbPath, workspaceKey } = store.workspace;
      return { indexPath: dbPath, workspaceKey, workspaceDbPath: dbPath };
    });
  } catch (error) {
    return {
      indexPath: writeFallbackIndex(index, errorMessage(error)),
      workspaceKey: "",
      workspaceDbPath: "",
    };
  }
}

/** Also answers for a workspace's automatic index. */
export async function queryIndex(query: IndexQuery) {
  const workspacePath = workspaceOfIndex(query.indexId);
  if (!workspacePath) return queryFallbackIndex(query);
  return withKnowledgeStore(workspacePath, (store) => store.queryIndex(query)).catch((error) =>
    failure("INDEX_UNAVAILABLE", { indexId: query.indexId, message: errorMessage(error) }),
  );
}
