import { mediaTypeOf, UNKNOWN_MEDIA_TYPE } from "../../../shared/media-types/index.ts";
import { PLAIN_TEXT_EXTENSIONS } from "../../../shared/text-files/index.ts";
import type { AttachmentRecord } from "./types.ts";

/** The languages of code fences. */
const FENCE_LANGUAGES: ReadonlyMap<string, string> = new Map([
  [".svg", "xml"],
  [".xml", "xml"],
  [".xhtml", "xml"],
  [".html", "html"],
  [".htm", "html"],
  [".json", "json"],
  [".geojson", "json"],
  [".ndjson", "json"],
  [".jsonl", "json"],
  [".yaml", "yaml"],
  [".yml", "yaml"],
  [".toml", "toml"],
  [".ini", "ini"],
  [".csv", "csv"],
  [".md", "markdown"],
  [".markdown", "markdown"],
]);

export const RASTER_IMAGE_EXTENSIONS: ReadonlySet<string> = new Set([
  ".png",
  ".jpg",
  ".jpeg",
  ".gif",
  ".webp",
  ".bmp",
]);

/** Documents are extracted on this machine or read from their path, never uploaded. */
const PATH_ONLY_DOCUMENT_EXTENSIONS: ReadonlySet<string> = new Set([
  ".pdf",
  ".doc",
  ".docx",
  ".xls",
  ".xlsx",
  ".ppt",
  ".pptx",
  ".odt",
  ".ods",
  ".odp",
  ".rtf",
]);

const DOCUMENT_MIME =
  /^(?:application\/pdf|application\/rtf|text\/rtf)$|officedocument|msword|vnd\.ms-|wordprocessingml|spreadsheetml|presentationml|opendocument/;

/**
 * What the engine can pass on to a model. It takes a part of any other type too, but then fails at this and
 * every later prompt of the conversation.
 */
const TYPES_OF_THE_ENGINE = /^(?:(?:image|audio|video)\/.|text\/plain$)/;

/** Whether files of this type travel as text inside the prompt. */
export function isInlineTextExtension(extension: string): boolean {
  return PLAIN_TEXT_EXTENSIONS.has(extension) || extension === ".svg";
}

export function fenceLanguage(extension: string): string {
  return FENCE_LANGUAGES.get(extension) ?? "";
}

/** Only raster images can end up as a raw file part by their name: texts and documents never do. */
export function mimeOfExtension(extension: string): string {
  return RASTER_IMAGE_EXTENSIONS.has(extension) ? mediaTypeOf(extension) : UNKNOWN_MEDIA_TYPE;
}

function statedMime(attachment: AttachmentRecord): string {
  const { mime, type, mimeType, mediaType } = attachment;
  return (mime || type || mimeType || mediaType || "").toLowerCase();
}

export function isRasterImage(attachment: AttachmentRecord, extension: string, mime: string): boolean {
  const type = mime.toLowerCase() || statedMime(attachment);
  return RASTER_IMAGE_EXTENSIONS.has(extension) || (type.startsWith("image/") && type !== "image/svg+xml");
}

export function isPathOnlyDocument(attachment: AttachmentRecord, extension: string): boolean {
  return PATH_ONLY_DOCUMENT_EXTENSIONS.has(extension) || DOCUMENT_MIME.test(statedMime(attachment));
}

/** Whether the model takes a file of this type as it is. Images were judged before; the rest must be listed. */
export function filePartMimeAllowed(
  mime: string,
  accepted: {
    readonly allowImageFileParts?: boolean;
    readonly allowedFilePartMimes?: readonly string[] | null;
  },
): boolean {
  const type = mime.toLowerCase();
  if (!TYPES_OF_THE_ENGINE.test(type)) return false;
  if (type.startsWith("image/") && accepted.allowImageFileParts === true) return true;
  return (accepted.allowedFilePartMimes ?? []).some((allowed) => allowed.toLowerCase() === type);
}

/**
 * What kind of image the bytes hold, whatever the file is called: model services refuse an image under a wrong
 * type. Null for anything that the engine can't decode, since it refuses a whole prompt for one such image.
 */
export function imageTypeOf(bytes: Buffer): string | null {
  const head = bytes.toString("latin1", 0, 12);
  if (head.startsWith("\x89PNG\r\n\x1a\n")) return "image/png";
  if (head.startsWith("\xff\xd8\xff")) return "image/jpeg";
  if (/^GIF8[79]a/.test(head)) return "image/gif";
  if (/^RIFF[\s\S]{4}WEBP/.test(head)) return "image/webp";
  return head.startsWith("BM") ? "image/bmp" : null;
}
