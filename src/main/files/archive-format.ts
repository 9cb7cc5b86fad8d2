import { archiveFormatOf } from "../../shared/archive-formats/index.ts";
import { extensionOf } from "./file-kinds.ts";
import { readFirstBytes } from "./first-bytes.ts";

/** The first that fits names the format, so the longer ones come first. */
export const ARCHIVE_SUFFIXES = [
  ...[".tar.gz", ".tar.bz2", ".tar.xz", ".zip", ".7z", ".rar", ".tar", ".tgz", ".tbz", ".tbz2", ".txz"],
  ...[".gz", ".bz2", ".xz", ".jar", ".war", ".ear", ".apk", ".ipa", ".epub", ".cbz", ".xpi", ".cab"],
  ...[".iso", ".deb", ".rpm"],
];

const SEMANTIC_ZIP_EXTENSIONS = [".docx", ".xlsx", ".xlsm", ".pptx", ".odt", ".ods", ".odp"];

/** The format by the file's name, else by its first bytes; empty for what is no archive. */
export function detectArchiveFormat(filePath: string): string {
  const name = filePath.toLowerCase();
  const suffix = ARCHIVE_SUFFIXES.find((ending) => name.endsWith(ending));
  if (suffix) return suffix.slice(1);
  return archiveFormatOf(readFirstBytes(filePath, 512).toString("latin1"));
}

/** Office documents are zip files too, but nobody wants to unpack them. */
export function isSemanticZipContainerPath(filePath: string): boolean {
  return SEMANTIC_ZIP_EXTENSIONS.includes(extensionOf(filePath));
}

export function isArchiveFilePath(filePath: string): boolean {
  return !isSemanticZipContainerPath(filePath) && detectArchiveFormat(filePath) !== "";
}
