import path from "node:path";

export type MediaKind = "image" | "video" | "audio";

const MIME: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".webp": "image/webp",
  ".gif": "image/gif",
  ".svg": "image/svg+xml",
  ".bmp": "image/bmp",
  ".avif": "image/avif",
  ".mp4": "video/mp4",
  ".m4v": "video/mp4",
  ".webm": "video/webm",
  ".mov": "video/quicktime",
  ".mkv": "video/x-matroska",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".m4a": "audio/mp4",
  ".aac": "audio/aac",
  ".ogg": "audio/ogg",
  ".flac": "audio/flac",
  ".pdf": "application/pdf",
};
const OTHER = "application/octet-stream";

export const mediaTypeOf = (filePath: string): string => MIME[path.extname(filePath).toLowerCase()] ?? OTHER;

export function mediaKindOf(filePath: string): MediaKind | null {
  const [kind] = mediaTypeOf(filePath).split("/");
  return kind === "image" || kind === "video" || kind === "audio" ? kind : null;
}
