import path from "node:path";
import { readJsonFile, unpackEntry, withZipArchive, type ZipArchive, type ZipEntry } from "../base/index.ts";
import {
  ARTICLES_FILE,
  type LegalPackManifest,
  MANIFEST_FILE,
  validateLegalPackManifest,
} from "./contract.ts";

/** A pack is data: it holds these four files and nothing else. */
const ALLOWED_FILES = [MANIFEST_FILE, "catalog.json", ARTICLES_FILE, "lineage.json"];
const MAX_EXTRACTED_BYTES = 4 * 1024 ** 3;
/** Folder entries are passed over, so there may be more entries than files. */
const MAX_ENTRIES = 1000;
/** The manifest is read whole, in the main process. */
const MAX_MANIFEST_BYTES = 16 * 1024 ** 2;

function normalizeArchivePath(name: string): string {
  if (!name) throw new Error("LEGAL_KB_EMPTY_PATH");
  if (/^(?:[a-z]:)?\//i.test(name)) throw new Error("LEGAL_KB_ABSOLUTE_PATH");
  const segments = name.split("/").filter((segment) => segment !== "" && segment !== ".");
  if (segments.length === 0 || segments.includes("..")) throw new Error("LEGAL_KB_PATH_TRAVERSAL");
  return segments.join("/");
}

/** Judges every entry before one is written. */
function checkedEntries(archive: ZipArchive): Map<string, ZipEntry> {
  const entries = new Map<string, ZipEntry>();
  let bytes = 0;
  for (const entry of archive.values()) {
    const name = normalizeArchivePath(entry.name);
    if (entries.has(name)) throw new Error("LEGAL_KB_DUPLICATE_ENTRY");
    if (!ALLOWED_FILES.includes(name)) throw new Error("LEGAL_KB_UNEXPECTED_ENTRY");
    bytes += entry.declaredBytes;
    if (bytes > MAX_EXTRACTED_BYTES) throw new Error("LEGAL_KB_EXTRACTED_TOO_LARGE");
    entries.set(name, entry);
  }
  const manifest = entries.get(MANIFEST_FILE);
  if (!manifest) throw new Error("LEGAL_KB_MANIFEST_MISSING");
  if (manifest.declaredBytes > MAX_MANIFEST_BYTES) throw new Error("LEGAL_KB_MANIFEST_CORRUPT");
  const missing = ALLOWED_FILES.find((name) => !entries.has(name));
  if (missing) throw new Error(`LEGAL_KB_FILE_MISSING:${missing}`);
  return entries;
}

/** Into a new folder. The message of what it throws is the error's code. */
export async function extractLegalPackArchive(file: string, folder: string): Promise<LegalPackManifest> {
  await withZipArchive(file, MAX_ENTRIES, async (archive) => {
    for (const [name, entry] of checkedEntries(archive)) await unpackEntry(entry, folder, name);
  });
  const read = readJsonFile(path.join(folder, MANIFEST_FILE));
  if (read.state !== "ok") throw new Error("LEGAL_KB_MANIFEST_CORRUPT");
  const checked = validateLegalPackManifest(read.value);
  if (!checked.ok) throw new Error(checked.errors.join(","));
  return checked.manifest;
}
