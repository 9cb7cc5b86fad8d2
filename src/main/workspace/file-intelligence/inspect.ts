/*
 * Finds out what a path holds and which way of reading suits it, opening as little as possible. A
 * path is first resolved, then a folder gets a bounded list of its entries, while a file is
 * classified by its name and, where that does not settle it, by its first bytes. The kind found
 * and the size then select the reading route. The same classification serves the entries of a
 * folder, where an error costs one entry its exact kind and not the whole answer.
 */
import { stat } from "node:fs/promises";
import path from "node:path";
import { decodeText, looksLikeText } from "../../base/index.ts";
import { documentFormatOf } from "../../documents/index.ts";
import { extensionOf } from "../../files/index.ts";
import type { ArchiveManifest } from "./archive-manifest.ts";
import { readManifest } from "./archives.ts";
import { readDirectoryEntriesBounded, readPrefix, splitTextLines } from "./bounded-reads.ts";
import { type FileIntelligenceFailure, type FoundPath, factsOf, failure, statPath } from "./failure.ts";
import { IMAGE_HEADER_BYTES, type ImageMetadata, inspectImageMetadata } from "./image-header.ts";
import { type FileKind, kindOfFile, type ReadingRoute, routeOf } from "./kinds.ts";

const DEFAULT_LARGE_THRESHOLD_BYTES = 20 * 1024 * 1024;
/**
 * Also the size up to which the line count below is exact for files with a text extension.
 */
export const DEFAULT_MAX_TEXT_BYTES = 256 * 1024;
/** So much of a file with an unknown extension must be text. */
const PROBE_BYTES = 8192;
/** Of a folder and of an archive. */
const DEFAULT_MAX_DIRECTORY_ENTRIES = 80;

interface Content {
  readonly kind: FileKind;
  readonly image?: ImageMetadata;
  readonly archive?: ArchiveManifest;
  readonly archiveListError?: string;
  readonly archiveListMessage?: unknown;
  readonly lineCount?: number;
  readonly estimated?: boolean;
}

/**
 * A file's facts, what was found in it, and its route in one flat object. The coverage is
 * "metadata" because no content is handed out.
 */
export interface FileInspection extends ReturnType<typeof factsOf>, Content, ReadingRoute {
  readonly sourceType: FileKind;
  readonly extension: string;
  readonly large: boolean;
  readonly coverage: "metadata";
}

export interface FolderInspection extends ReturnType<typeof factsOf>, ReadingRoute {
  readonly kind: "directory";
  readonly sourceType: "directory";
  readonly coverage: "full" | "sampled";
  readonly entryCount: number;
  readonly entryCountIsLowerBound: boolean;
  readonly entries: readonly { readonly name: string; readonly kind: string; readonly byteSize?: number }[];
  readonly truncated: boolean;
}

export interface InspectOptions {
  readonly largeThresholdBytes?: number;
  readonly archiveTimeoutMs?: number;
}

/** What a file or a folder is and how to read it, never its content. Rejects for a file that cannot be opened. */
export async function inspectPath(
  input: { readonly path: string },
  { largeThresholdBytes = DEFAULT_LARGE_THRESHOLD_BYTES, archiveTimeoutMs }: InspectOptions = {},
): Promise<FileInspection | FolderInspection | FileIntelligenceFailure> {
  const found = await statPath(input.path);
  if (!found.ok) return found;
  const { sourcePath, stats } = found;
  if (stats.isDirectory()) return inspectDirectory(found);
  // Sockets, pipes and devices end here, before anything opens them.
  if (!stats.isFile()) return failure("UNSUPPORTED_PATH", { sourcePath, kind: "unknown" });
  const content = await inspectContent(found, archiveTimeoutMs);
  const large = stats.size > largeThresholdBytes;
  return {
    ...factsOf(found),
    sourceType: content.kind,
    extension: extensionOf(sourcePath),
    large,
    coverage: "metadata",
    ...content,
    ...routeOf(content.kind, large),
  };
}

async function inspectContent({ sourcePath, stats }: FoundPath, timeoutMs?: number): Promise<Content> {
  const kind = kindOfFile(sourcePath);
  if (kind === "image")
    return { kind, image: inspectImageMetadata(await readPrefix(sourcePath, IMAGE_HEADER_BYTES)) };
  if (kind === "archive") {
    // A failed listing does not fail the inspection: the file stays an archive, and the error goes
    // along in fields of its own.
    const listed = await readManifest(sourcePath, { maxEntries: DEFAULT_MAX_DIRECTORY_ENTRIES, timeoutMs });
    if (listed.ok) return { kind, archive: listed.manifest };
    return { kind, archiveListError: listed.error, archiveListMessage: listed.message };
  }
  // The remaining kinds are settled by name, so such a file is not opened.
  if (kind !== "text" && kind !== "binary") return { kind };
  const limit = kind === "text" ? DEFAULT_MAX_TEXT_BYTES : PROBE_BYTES;
  const prefix = await readPrefix(sourcePath, limit);
  const text = decodeText(prefix);
  // A text extension is believed unless a zero character turns up, so an empty .txt is text. An
  // unknown extension has to prove itself: an empty or blank file counts as binary.
  const isText = kind === "text" ? !text.includes("\0") : text.trim() !== "" && looksLikeText(text);
  if (!isText) return { kind: "binary" };
  // Mails and rich texts are encoded: a search in their bytes would miss what everybody reads there.
  if (documentFormatOf(sourcePath)) return { kind: "document" };
  return { kind: "text", ...countLinesFromPrefix(prefix, stats.size) };
}

/** Compares bytes with bytes: by characters a Chinese text would seem to have three times its lines. */
function countLinesFromPrefix(prefix: Buffer, byteSize: number) {
  // An empty text would split into one empty line, but an empty file shall have none.
  const lines = prefix.length > 0 ? splitTextLines(decodeText(prefix)).length : 0;
  // A file that fits into the prefix is counted exactly. Leaving at zero lines also keeps an empty
  // prefix out of the division below.
  if (byteSize <= prefix.length || lines === 0) return { lineCount: lines, estimated: false };
  // With 5000 lines in the first 256 KiB, a file of 1 MiB is estimated at 20000.
  return { lineCount: Math.ceil((byteSize * lines) / prefix.length), estimated: true };
}

async function inspectDirectory(found: FoundPath): Promise<FolderInspection | FileIntelligenceFailure> {
  const { sourcePath } = found;
  // Reads one entry beyond the limit to learn that there are more: a folder of 500 reports 81 as a
  // lower bound and lists 80.
  const read = await readDirectoryEntriesBounded(sourcePath, DEFAULT_MAX_DIRECTORY_ENTRIES);
  if (!read.readable) return failure("PATH_UNAVAILABLE", { sourcePath, message: read.message });
  return {
    ...factsOf(found),
    kind: "directory",
    sourceType: "directory",
    coverage: read.truncated ? "sampled" : "full",
    entryCount: read.scannedCount,
    entryCountIsLowerBound: read.truncated,
    entries: await Promise.all(read.entries.map(({ name }) => describeEntry(sourcePath, name))),
    truncated: read.truncated,
    recommendedActions: ["sample", "index"],
  };
}

async function describeEntry(folder: string, name: string) {
  const entryPath = path.join(folder, name);
  // Follows links. A broken one, or an entry that vanished meanwhile, becomes "unknown" instead of
  // failing the whole folder.
  const stats = await stat(entryPath).catch(() => null);
  if (!stats) return { name, kind: "unknown" };
  const named = stats.isDirectory() ? "directory" : kindOfFile(entryPath);
  // Opening a pipe would wait for its writer.
  const isUnknown = named === "binary" && stats.isFile();
  // Looks inside just those files whose name says nothing. One that cannot be read keeps "binary"
  // from its name.
  const content = isUnknown
    ? await inspectContent({ ok: true, sourcePath: entryPath, stats }).catch(() => null)
    : null;
  return { name, kind: content?.kind ?? named, byteSize: stats.size };
}
