import path from "node:path";
import { mediaTypeOf, UNKNOWN_MEDIA_TYPE } from "../../shared/media-types/index.ts";
import { PLAIN_TEXT_EXTENSIONS, SOURCE_CODE_EXTENSIONS } from "../../shared/text-files/index.ts";
import type { FileFilter } from "../../shell/index.ts";

export const IMAGE_EXTENSIONS = [".png", ".jpg", ".jpeg", ".gif", ".webp", ".svg", ".bmp"];

const DOCUMENT_EXTENSIONS = [
  ...[".pdf", ".doc", ".docx", ".xls", ".xlsx", ".ppt", ".pptx", ".rtf", ".odt", ".ods", ".odp"],
  ...[".wps", ".et", ".dps", ".eml", ".msg", ".tif", ".tiff"],
  ...PLAIN_TEXT_EXTENSIONS,
];

/** What is copied when it is attached, and what the model may get as content. */
export const ALL_SUPPORTED: ReadonlySet<string> = new Set([
  ...IMAGE_EXTENSIONS,
  ...DOCUMENT_EXTENSIONS,
  ...SOURCE_CODE_EXTENSIONS,
]);

/** In lower case, with its dot; empty for names like ".gitignore". */
export function extensionOf(filePath: string): string {
  return path.extname(filePath).toLowerCase();
}

export function isImageExtension(extension: string): boolean {
  return IMAGE_EXTENSIONS.includes(extension);
}

export function imageMimeType(filePath: string): string {
  return isImageExtension(extensionOf(filePath)) ? mediaTypeOf(filePath) : UNKNOWN_MEDIA_TYPE;
}

/** What the dialog for attachments offers to choose from. */
export function getFileFilters(): FileFilter[] {
  // As phones store photos. They are attached as JPEGs.
  const pictures = [...IMAGE_EXTENSIONS, ".heic", ".heif"];
  const plain = (extensions: Iterable<string>) => Array.from(extensions, (extension) => extension.slice(1));
  return [
    {
      name: "Supported Documents",
      kind: "supported",
      extensions: plain(new Set([...ALL_SUPPORTED, ...pictures])),
    },
    { name: "Images", kind: "images", extensions: plain(pictures) },
    { name: "Documents", kind: "documents", extensions: plain(DOCUMENT_EXTENSIONS) },
    { name: "Code", kind: "code", extensions: plain(SOURCE_CODE_EXTENSIONS) },
    { name: "All Files", kind: "all", extensions: ["*"] },
  ];
}
