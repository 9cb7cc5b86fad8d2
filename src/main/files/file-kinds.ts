import path from "node:path";
import { mediaTypeOf, UNKNOWN_MEDIA_TYPE } from "../../shared/media-types/index.ts";
import type { FileFilter } from "../../shell/index.ts";

export const IMAGE_EXTENSIONS = [".png", ".jpg", ".jpeg", ".gif", ".webp", ".svg", ".bmp"];

export const DOCUMENT_EXTENSIONS = [
  ...[".pdf", ".doc", ".docx", ".xls", ".xlsx", ".ppt", ".pptx"],
  ...[".csv", ".txt", ".md", ".rtf"],
];

export const CODE_EXTENSIONS = [
  ...[".js", ".ts", ".jsx", ".tsx", ".py", ".java", ".go", ".rs", ".c", ".cpp", ".h", ".hpp", ".rb", ".php"],
  ...[".sh", ".bash", ".json", ".yaml", ".yml", ".toml", ".xml", ".html", ".htm", ".css", ".scss", ".less"],
  ...[".sql", ".swift", ".kt", ".scala", ".lua", ".r", ".m", ".vue", ".svelte"],
];

/** What is copied when it is attached, and what the model may get as content. */
export const ALL_SUPPORTED: ReadonlySet<string> = new Set([
  ...IMAGE_EXTENSIONS,
  ...DOCUMENT_EXTENSIONS,
  ...CODE_EXTENSIONS,
]);

/** Files whose changes can be shown line by line. */
const TEXT_EXTS: ReadonlySet<string> = new Set([
  ...[".md", ".txt", ".json", ".js", ".ts", ".py", ".html", ".htm", ".css", ".csv", ".xml", ".yaml", ".yml"],
  ...[".toml", ".ini", ".cfg", ".env", ".sh", ".bat", ".ps1", ".rb", ".java", ".go", ".rs", ".c", ".cpp"],
  ...[".h", ".hpp", ".swift", ".kt"],
]);

/** In lower case, with its dot; empty for names like ".gitignore". */
export function extensionOf(filePath: string): string {
  return path.extname(filePath).toLowerCase();
}

export function isTextFile(filePath: string): boolean {
  return TEXT_EXTS.has(extensionOf(filePath));
}

export function isImageExtension(extension: string): boolean {
  return IMAGE_EXTENSIONS.includes(extension);
}

export function imageMimeType(filePath: string): string {
  return isImageExtension(extensionOf(filePath)) ? mediaTypeOf(filePath) : UNKNOWN_MEDIA_TYPE;
}

/** What the dialog for attachments offers to choose from. */
export function getFileFilters(): FileFilter[] {
  const plain = (extensions: Iterable<string>) => Array.from(extensions, (extension) => extension.slice(1));
  return [
    { name: "Supported Documents", kind: "supported", extensions: plain(ALL_SUPPORTED) },
    { name: "Images", kind: "images", extensions: plain(IMAGE_EXTENSIONS) },
    { name: "Documents", kind: "documents", extensions: plain(DOCUMENT_EXTENSIONS) },
    { name: "Code", kind: "code", extensions: plain(CODE_EXTENSIONS) },
    { name: "All Files", kind: "all", extensions: ["*"] },
  ];
}
