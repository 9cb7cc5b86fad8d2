import type { ResultBlock } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { formatFileSize, localMediaUrlFromPath } from "../../base/index.ts";

export const fileUrlFromPath = localMediaUrlFromPath;

/** Bytes of a picture as its record holds them: an address, or bare Base64. */
export function mediaDataUrl(data: string, mimeType: string): string {
  if (/^(?:app-blob|app-file|data|https?|file|blob):/i.test(data)) return fileUrlFromPath(data);
  return `data:${mimeType || "image/png"};base64,${data}`;
}

export function dataUrl({ data, mimeType }: ResultBlock): string {
  const bytes = textOf(data);
  return bytes && mediaDataUrl(bytes, textOf(mimeType));
}

/** Where the page gets what a block shows; "" when the block names nothing. */
export function artifactSourceUrl(block: ResultBlock): string {
  const path = textOf(block.path);
  return dataUrl(block) || (path && fileUrlFromPath(path));
}

export const bytesText = (bytes: unknown): string =>
  typeof bytes === "number" && Number.isFinite(bytes) && bytes > 0 ? formatFileSize(bytes) : "";

export function artifactDisplayName(block: ResultBlock, fallback = "Artifact"): string {
  const { title, relativePath, fileName, path, alt } = block;
  return [title, relativePath, fileName, path, alt].map(textOf).find(Boolean) ?? fallback;
}
