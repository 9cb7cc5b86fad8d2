/*
 * Judges a file by its extension alone, without looking at its bytes: the type it is served under,
 * and from that type whether it is a picture, a video or sound.
 */
import path from "node:path";
import { mediaTypeOf, UNKNOWN_MEDIA_TYPE } from "../../shared/media-types/index.ts";

export type MediaKind = "image" | "video" | "audio";

/** Only these reach the page under their own type. */
const SHOWN_EXTENSIONS: ReadonlySet<string> = new Set([
  ...[".png", ".jpg", ".jpeg", ".webp", ".gif", ".svg", ".bmp", ".avif"],
  ...[".mp4", ".m4v", ".webm", ".mov", ".mkv"],
  ...[".mp3", ".wav", ".m4a", ".aac", ".ogg", ".flac"],
  ".pdf",
]);

export function servedTypeOf(filePath: string): string {
  // Lowercased first, so `A.PNG` is looked up as `.png`.
  return SHOWN_EXTENSIONS.has(path.extname(filePath).toLowerCase())
    ? mediaTypeOf(filePath)
    : UNKNOWN_MEDIA_TYPE;
}

export function mediaKindOf(filePath: string): MediaKind | null {
  const [kind] = servedTypeOf(filePath).split("/");
  return kind === "image" || kind === "video" || kind === "audio" ? kind : null;
}
