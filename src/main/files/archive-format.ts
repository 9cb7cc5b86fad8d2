import { extensionOf } from "./file-kinds.ts";
import { readFirstBytes } from "./first-bytes.ts";

/** The first that fits names the format, so the longer ones come first. */
export const ARCHIVE_SUFFIXES = [
  ...[".tar.gz", ".tar.bz2", ".tar.xz", ".zip", ".7z", ".rar", ".tar", ".tgz", ".tbz", ".tbz2", ".txz"],
  ...[".gz", ".bz2", ".xz", ".jar", ".war", ".ear", ".apk", ".ipa", ".epub", ".cbz", ".xpi", ".cab"],
  ...[".iso", ".deb", ".rpm"],
];

const SEMANTIC_ZIP_EXTENSIONS = [".docx", ".xlsx", ".xlsm", ".pptx", ".odt", ".ods", ".odp"];

const SIGNATURES: readonly [format: string, offset: number, bytes: string][] = [
  // With a file in it, empty, and in several volumes. "PK" alone may well begin a text.
  ["zip", 0, "PK\x03\x04"],
  ["zip", 0, "PK\x05\x06"],
  ["zip", 0, "PK\x07\x08"],
  ["7z", 0, "7z\xbc\xaf\x27\x1c"],
  ["rar", 0, "Rar!\x1a\x07\x00"],
  ["rar5", 0, "Rar!\x1a\x07\x01\x00"],
  ["gzip", 0, "\x1f\x8b"],
  ["bzip2", 0, "BZh"],
  ["xz", 0, "\xfd7zXZ\x00"],
  ["tar", 257, "ustar"],
];

/** The format by the file's name, else by its first bytes; empty for what is no archive. */
export function detectArchiveFormat(filePath: string): string {
  const name = filePath.toLowerCase();
  const suffix = ARCHIVE_SUFFIXES.find((ending) => name.endsWith(ending));
  if (suffix) return suffix.slice(1);
  const start = readFirstBytes(filePath, 512).toString("latin1");
  return SIGNATURES.find(([, offset, bytes]) => start.startsWith(bytes, offset))?.[0] ?? "";
}

/** Office documents are zip files too, but nobody wants to unpack them. */
export function isSemanticZipContainerPath(filePath: string): boolean {
  return SEMANTIC_ZIP_EXTENSIONS.includes(extensionOf(filePath));
}

export function isArchiveFilePath(filePath: string): boolean {
  return !isSemanticZipContainerPath(filePath) && detectArchiveFormat(filePath) !== "";
}
