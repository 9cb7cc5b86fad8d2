/*
 * Turns one file at a time into chunks for an index, together with a stamp that later shows
 * whether the file has changed. Files with an index policy are described by their metadata, plain
 * text is cut by lines, and anything else comes back as a reason. The returned function keeps the
 * archive count and the deadline between calls, so one reader should serve one whole run.
 */
import { readFile, stat } from "node:fs/promises";
import { decodeText, errorMessage } from "../../base/index.ts";
import { isArchiveFilePath } from "../../files/index.ts";
import type { SourceStamp } from "../../store/index.ts";
import { inspectPath, isBinary } from "../file-intelligence/index.ts";
import { chunksForMetadata, chunksForText, type EvidenceChunk } from "./chunks.ts";
import { stampOf } from "./freshness.ts";
import { contentHash } from "./names.ts";

const DEFAULT_CHUNK_LINE_COUNT = 80;
const DEFAULT_MAX_FILE_BYTES = 5 * 1024 * 1024;
const DEFAULT_MAX_ARCHIVES = 20;
const DEFAULT_ARCHIVE_INSPECTION_MS = 30_000;
const LEAST_LISTING_MS = 1000;

export const ARCHIVE_LIMIT_REACHED = "archive inspection limit reached";

export type ReadSource =
  { readonly chunks: readonly EvidenceChunk[]; readonly stamp: SourceStamp } | { readonly reason: string };

export interface SourceLimits {
  readonly chunkLineCount?: number;
  readonly maxArchives?: number;
}

/** Cuts the files of one run into chunks. The run's archives share a budget. A file's failure is its reason. */
export function createSourceReader({
  chunkLineCount = DEFAULT_CHUNK_LINE_COUNT,
  maxArchives = DEFAULT_MAX_ARCHIVES,
}: SourceLimits = {}): (filePath: string) => Promise<ReadSource> {
  // The time counts from the creation of the reader, not from the first archive.
  const deadline = Date.now() + DEFAULT_ARCHIVE_INSPECTION_MS;
  let archives = 0;
  return async (filePath) => {
    const timeLeft = deadline - Date.now();
    // Only archives raise the count: with the default of 20, the 21st is refused, while text files
    // are still read.
    if (isArchiveFilePath(filePath) && (++archives > maxArchives || timeLeft < 0))
      return { reason: ARCHIVE_LIMIT_REACHED };
    // An archive that starts with 5 ms left still gets a full second, so a run may slightly
    // overstep its 30 seconds.
    return readSource(filePath, chunkLineCount, Math.max(LEAST_LISTING_MS, timeLeft)).catch((error) => ({
      reason: errorMessage(error),
    }));
  };
}

async function readSource(
  filePath: string,
  chunkLineCount: number,
  archiveTimeoutMs: number,
): Promise<ReadSource> {
  const file = await inspectPath({ path: filePath }, { archiveTimeoutMs });
  if (!file.ok) return { reason: file.error };
  // Before the read, so that a change during it makes the stamp old.
  const stats = await stat(filePath);
  // This stamp carries no content hash, as the bytes are not read here.
  if (file.kind !== "directory" && file.indexPolicy)
    return { chunks: chunksForMetadata(file), stamp: stampOf(stats) };
  if (file.kind !== "text") return { reason: `unsupported kind ${file.kind}` };
  const bytes = stats.size > DEFAULT_MAX_FILE_BYTES ? null : await readFile(filePath);
  if (!bytes || isBinary(bytes)) return { reason: "too large or binary for Phase 2 text index" };
  return {
    chunks: chunksForText(filePath, decodeText(bytes), chunkLineCount),
    stamp: stampOf(stats, contentHash(bytes)),
  };
}
