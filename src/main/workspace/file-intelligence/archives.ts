/* A look into archives that unpacks nothing to disk. */

import { isUtf8 } from "node:buffer";
import { stat } from "node:fs/promises";
import path from "node:path";
import { decodeText, looksLikeText, withZipArchive } from "../../base/index.ts";
import { isArchiveFilePath } from "../../files/index.ts";
import {
  type ArchiveEntry,
  type ArchiveManifest,
  manifestOf,
  parseSevenZipList,
  unsafeArchiveEntryPath,
} from "./archive-manifest.ts";
import { confidenceIn } from "./bounded-reads.ts";
import { type FileIntelligenceFailure, type FoundPath, factsOf, failure, statPath } from "./failure.ts";
import { isCompressedTar, isSevenZipInstalled, runSevenZip } from "./seven-zip.ts";

/**
 * Limits the entries in an answer, not those that are counted.
 */
const DEFAULT_MAX_ENTRIES = 200;
/**
 * Holds for reading an entry too, since that lists the archive first. A longer listing is a
 * failure, not a shortened list.
 */
const DEFAULT_MAX_LIST_OUTPUT_BYTES = 4 * 1024 * 1024;
const DEFAULT_MAX_ENTRY_BYTES = 1024 * 1024;
const dependency = "7zip";
/** What has letters and digits here, the look for passwords would ask about. */
const OLDER_NAMES =
  "unzip would garble these names, which are in an older charset. Python's zipfile.ZipFile(path, metadata_encoding='gbk').extractall(folder) keeps Chinese ones. Arabic ones are in the DOS charset 720.";

export async function listArchive(input: { readonly path: string; readonly maxEntries?: number }) {
  const found = await archiveStat(input.path);
  if (!found.ok) return found;
  const listed = await readManifest(found.sourcePath, input);
  if (!listed.ok) return listed;
  const coverage = listed.manifest.truncated ? "sampled" : "full";
  const kinds = { sourceType: "archive", kind: "archive" };
  // The manifest comes last, so its fields win over facts of the same name.
  return { ...factsOf(found), ...kinds, coverage, wroteFiles: false, ...listed.manifest };
}

/**
 * Lists through 7-Zip for a listing, an inspection and the search for one entry. A failure comes
 * back as a value with the tool's exit code and message.
 */
export async function readManifest(
  sourcePath: string,
  { maxEntries = DEFAULT_MAX_ENTRIES, timeoutMs }: { maxEntries?: number; timeoutMs?: number },
): Promise<{ ok: true; manifest: ArchiveManifest } | FileIntelligenceFailure> {
  if (!isSevenZipInstalled()) {
    const message = "Bundled 7-Zip executable was not found.";
    return failure("ARCHIVE_TOOL_UNAVAILABLE", { sourcePath, dependency, message });
  }
  const run = await runSevenZip({
    command: ["l", "-slt", "-ba"],
    archive: sourcePath,
    maxOutputBytes: DEFAULT_MAX_LIST_OUTPUT_BYTES,
    timeoutMs,
  });
  if (!run.ok) {
    const { exitCode, message } = run;
    return failure("ARCHIVE_LIST_FAILED", { sourcePath, dependency, exitCode, message });
  }
  // Drops the last extension alone: for zeros.txt.bz2 the parser gets zeros.txt, the name under
  // which the content of an archive without names can be asked for.
  const listed = parseSevenZipList(run.output.toString(), path.parse(sourcePath).name);
  // Bytes that are not UTF-8 were already lost in the string above, so the names have to come from
  // the zip's own directory.
  const entries = isUtf8(run.output) ? listed : await withNamesOfZip(sourcePath, listed);
  // The entries of a compressed tar are packed together, so the size of the whole file stands for
  // what they take up.
  const packedBytes = isCompressedTar(sourcePath) ? (await stat(sourcePath)).size : undefined;
  const manifest = manifestOf(entries, maxEntries, packedBytes);
  // The same array coming back means that no names were replaced. The hint about unpacking goes
  // with replaced names.
  return { ok: true, manifest: entries === listed ? manifest : { ...manifest, toUnpack: OLDER_NAMES } };
}

export interface ArchiveEntryRequest {
  readonly path: string;
  readonly entryPath: string;
  readonly maxEntryBytes?: number;
}

/** One text entry, whole or not at all. */
export async function readArchiveEntry(input: ArchiveEntryRequest) {
  const { entryPath, maxEntryBytes = DEFAULT_MAX_ENTRY_BYTES } = input;
  const found = await archiveStat(input.path);
  if (!found.ok) return found;
  const { sourcePath } = found;
  const refuse = (error: string, details = {}) => failure(error, { sourcePath, entryPath, ...details });
  const tooLarge = (byteSize?: number) => refuse("ARCHIVE_ENTRY_TOO_LARGE", { byteSize, maxEntryBytes });
  const entry = await findEntry(sourcePath, entryPath);
  if ("error" in entry) return entry;
  // The listed size spares unpacking what is too large anyway. An entry of exactly the limit
  // passes.
  if (entry.size > maxEntryBytes) return tooLarge(entry.size);

  // "-so" sends the content to standard output instead of the disk, and "-y" answers questions
  // that nobody could answer here.
  const command = ["x", "-so", "-y"];
  // The limit is needed again because a listed size can be missing, as with bz2: there the output
  // itself has to be stopped.
  const run = await runSevenZip({ command, archive: sourcePath, entryPath, maxOutputBytes: maxEntryBytes });
  // Must come before the general failure, which would otherwise swallow this case. The true size
  // is unknown, so none is given.
  if (!run.ok && run.isOverLimit) return tooLarge();
  if (!run.ok) return refuse("ARCHIVE_ENTRY_READ_FAILED", { exitCode: run.exitCode, message: run.message });
  // Under a name that the listing had to change 7-Zip finds nothing, and succeeds.
  const output = run.output.length < entry.size ? await readFromZip(sourcePath, entryPath) : run.output;
  const byteSize = output.length;
  // A successful exit does not prove a whole entry. For the forged name in the tests 0 of 1 bytes
  // arrive from both sources, and the answer is a refusal instead of an empty text.
  if (byteSize < entry.size) {
    const message = `7-Zip gave ${byteSize} of the entry's ${entry.size} bytes.`;
    return refuse("ARCHIVE_ENTRY_READ_FAILED", { exitCode: 0, message });
  }
  const text = decodeText(output);
  if (text.includes("\0") || !looksLikeText(text)) return refuse("ARCHIVE_ENTRY_BINARY", { byteSize });
  const confidence = confidenceIn(output);
  const labels = { sourceType: "archive-entry", coverage: "full", confidence, wroteFiles: false };
  return { ok: true, sourcePath, entryPath, byteSize, ...labels, text };
}

/** 7-Zip gives names in an older charset byte for byte. Its order is that of the archive. */
async function withNamesOfZip(
  sourcePath: string,
  entries: readonly ArchiveEntry[],
): Promise<readonly ArchiveEntry[]> {
  // Any error in opening the zip gives two empty lists. Their count then differs from that of the
  // listed entries, which keep the names they had.
  const { files, folders } = await withZipArchive(sourcePath, entries.length, async (archive, named) => ({
    files: [...archive.keys()],
    folders: [...named],
  })).catch(() => ({ files: [], folders: [] }));
  // Names are matched by position, so a single missing one would shift all that follow. Garbled
  // names are better than exchanged ones.
  if (files.length + folders.length !== entries.length) return entries;
  // Files and folders are two queues: a listing of file, folder, file takes the first file, the
  // first folder, then the second file.
  return entries.map((entry) => {
    const name = (entry.kind === "file" ? files : folders).shift()?.replace(/\/$/, "") ?? entry.path;
    // The path must be judged anew, since the earlier verdict was about the garbled name.
    return { ...entry, path: name, unsafePath: unsafeArchiveEntryPath(name) };
  });
}

/** Empty when the archive is no zip, or has no such entry. */
const readFromZip = (sourcePath: string, entryPath: string): Promise<Buffer> =>
  withZipArchive(sourcePath, Number.POSITIVE_INFINITY, async (archive) => archive.get(entryPath)?.read())
    .catch(() => undefined)
    .then((content) => content ?? Buffer.alloc(0));

async function archiveStat(given: string): Promise<FoundPath | FileIntelligenceFailure> {
  const found = await statPath(given);
  if (!found.ok) return found;
  const { sourcePath, stats } = found;
  // Asked before the archive check, which may read the first bytes: a folder named x.zip ends
  // here.
  if (!stats.isFile()) return failure("ARCHIVE_NOT_A_FILE", { sourcePath });
  return isArchiveFilePath(sourcePath) ? found : failure("NOT_AN_ARCHIVE", { sourcePath });
}

async function findEntry(
  sourcePath: string,
  entryPath: string,
): Promise<ArchiveEntry | FileIntelligenceFailure> {
  const refuse = (error: string, details = {}) => failure(error, { sourcePath, entryPath, ...details });
  if (!entryPath) return failure("ARCHIVE_ENTRY_REQUIRED", { sourcePath });
  if (unsafeArchiveEntryPath(entryPath)) return refuse("ARCHIVE_ENTRY_UNSAFE_PATH");
  // With the usual limit an entry beyond the 200th would seem not to exist.
  const listed = await readManifest(sourcePath, { maxEntries: Number.POSITIVE_INFINITY });
  if (!listed.ok) return listed;
  // Compares whole paths, so a star is an ordinary character. Taking two matches is enough to
  // notice a duplicate.
  const [entry, namesake] = listed.manifest.entries.filter((candidate) => candidate.path === entryPath);
  if (!entry) return refuse("ARCHIVE_ENTRY_NOT_FOUND");
  if (entry.kind === "directory") return refuse("ARCHIVE_ENTRY_NOT_A_FILE");
  if (entry.encrypted) return refuse("ARCHIVE_ENTRY_ENCRYPTED");
  if (!namesake) return entry;
  // 7-Zip would give them one after the other, as if they were one text.
  return refuse("ARCHIVE_ENTRY_READ_FAILED", { exitCode: null, message: "Several entries have this path." });
}
