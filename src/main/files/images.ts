import { readFile, stat } from "node:fs/promises";
import { isArchiveFilePath } from "./archive-format.ts";
import { extensionOf, imageMimeType, isImageExtension } from "./file-kinds.ts";
import { COPY_INTO_STAGING_MAX_BYTES } from "./limits.ts";

const BITMAP_HEADER_BYTES = 26;
/** It is shown in the size of a sign, and goes wherever its message goes: a few whole photos would hold up each of them. */
const THUMBNAIL_PIXELS = 96;
const LARGEST_THUMBNAIL_BYTES = 32 * 1024;

/** A small copy as a data URL; null for what is no picture, is too large or cannot be read. */
export async function getThumbnail(filePath: string): Promise<string | null> {
  const bytes = await readImage(filePath);
  if (!bytes) return null;
  // The library doesn't know this format.
  if (bytes.length <= LARGEST_THUMBNAIL_BYTES || bitmapSize(bytes))
    return dataUrl(imageMimeType(filePath), bytes);
  try {
    const { default: sharp } = await import("sharp");
    const small = sharp(bytes).autoOrient().resize(THUMBNAIL_PIXELS, THUMBNAIL_PIXELS, { fit: "inside" });
    return dataUrl("image/webp", await small.webp().toBuffer());
  } catch {
    return null;
  }
}

const dataUrl = (type: string, bytes: Buffer) => `data:${type};base64,${bytes.toString("base64")}`;

export async function getDimensions(filePath: string): Promise<{ width: number; height: number } | null> {
  const bytes = await readImage(filePath);
  if (!bytes) return null;
  try {
    const { width, height } = bitmapSize(bytes) ?? (await decodedSize(bytes));
    return width > 0 && height > 0 ? { width, height } : null;
  } catch {
    return null;
  }
}

async function readImage(filePath: string): Promise<Buffer | null> {
  try {
    if (!isImageExtension(extensionOf(filePath)) || isArchiveFilePath(filePath)) return null;
    const stats = await stat(filePath);
    return stats.isFile() && stats.size <= COPY_INTO_STAGING_MAX_BYTES ? await readFile(filePath) : null;
  } catch {
    return null;
  }
}

/** As the picture is shown: a photo taken upright counts as upright, however its pixels are stored. */
async function decodedSize(bytes: Buffer): Promise<{ width: number; height: number }> {
  // Loads a native library, which a start without pictures does not need.
  const { default: sharp } = await import("sharp");
  const { autoOrient } = await sharp(bytes).metadata();
  return autoOrient;
}

/** The decoder does not know this format. A negative height means that the rows are stored from the top. */
function bitmapSize(bytes: Buffer): { width: number; height: number } | null {
  if (bytes.length < BITMAP_HEADER_BYTES || bytes.toString("latin1", 0, 2) !== "BM") return null;
  const isOldHeader = bytes.readUInt32LE(14) === 12;
  return isOldHeader
    ? { width: bytes.readUInt16LE(18), height: bytes.readUInt16LE(20) }
    : { width: bytes.readInt32LE(18), height: Math.abs(bytes.readInt32LE(22)) };
}
