import { readFile, stat } from "node:fs/promises";
import { pagesOfScan, sizeWithin } from "../../shared/scan-pages/index.ts";
import { isArchiveFilePath } from "./archive-format.ts";
import { extensionOf, imageMimeType, isImageExtension } from "./file-kinds.ts";
import { COPY_INTO_STAGING_MAX_BYTES } from "./limits.ts";

const BITMAP_HEADER_BYTES = 26;
/** It is shown in the size of a sign, and goes wherever its message goes: a few whole photos would hold up each of them. */
const THUMBNAIL_PIXELS = 96;
const LARGEST_THUMBNAIL_BYTES = 32 * 1024;

/** In either direction. The engine makes a larger one smaller. */
const MOST_PICTURE_PIXELS = 2000;
/** Letters of a usual size can't be read in one that was made so much smaller. A phone's photo is made half as large. */
const TOLD_REDUCTION = 2.5;
/** In Base64. */
export const MOST_PICTURE_BYTES = 2 * 1024 * 1024;

interface Picture {
  readonly type: string;
  readonly bytes: Buffer;
}

interface PictureForModel extends Picture {
  /** For the model, where it can't see all that the file shows. */
  readonly note?: string;
}

/** A small copy as a data URL; null for what is no picture, is too large or cannot be read. */
export async function getThumbnail(filePath: string): Promise<string | null> {
  const bytes = await readImage(filePath);
  if (!bytes) return null;
  // The library doesn't know this format.
  if (bytes.length <= LARGEST_THUMBNAIL_BYTES || bitmapSize(bytes))
    return dataUrl({ type: imageMimeType(filePath), bytes });
  try {
    const { default: sharp } = await import("sharp");
    const small = sharp(bytes).autoOrient().resize(THUMBNAIL_PIXELS, THUMBNAIL_PIXELS, { fit: "inside" });
    return dataUrl({ type: "image/webp", bytes: await small.webp().toBuffer() });
  } catch {
    return null;
  }
}

export const dataUrl = ({ type, bytes }: Picture) => `data:${type};base64,${bytes.toString("base64")}`;

/** The model is sent one picture, and models take no such files. */
const noteOnPages = (pages: number) =>
  pages > 1
    ? `[Tovix: This file has ${pages} pages, and you see the first one. To look at all of them, draw them with Tovix's render_document.cjs; to read them, use \`node "$TOVIX_EXTRACT_SCRIPT" --text FILE\`.]`
    : "";

/**
 * Upright, and no larger than the engine sends it; null for a picture that is so already, or that cannot be read. The engine
 * makes a photo smaller in seconds, in which no other conversation goes on, and forgets that it was stored on its side.
 */
export async function pictureForModel(image: Buffer): Promise<PictureForModel | null> {
  try {
    const { default: sharp } = await import("sharp");
    const pages = pagesOfScan(image);
    const [first] = pages;
    const { autoOrient, orientation = 1, format } = await sharp(image).metadata();
    const fits = (bytes: Buffer) => (bytes.length * 4) / 3 <= MOST_PICTURE_BYTES;
    const isSmall = Math.max(autoOrient.width, autoOrient.height) <= MOST_PICTURE_PIXELS && fits(image);
    if (isSmall && orientation === 1 && !first) return null;
    const upright = sharp(image, { page: first?.page ?? 0 }).autoOrient();
    const fitting = upright.resize(sizeWithin(first, MOST_PICTURE_PIXELS));
    // A page of text stays sharp, and a photo does not take many times its size to send.
    const png = format === "jpeg" ? null : await fitting.clone().png().toBuffer();
    const told = [noteOnReduction(first ?? autoOrient), noteOnPages(pages.length)].filter(Boolean);
    const note = told.length > 0 && { note: told.join("\n") };
    if (png && fits(png)) return { type: "image/png", bytes: png, ...note };
    // In a long conversation each request carries all photos.
    const jpeg = fitting.flatten({ background: "#ffffff" }).jpeg({ quality: isSmall ? 92 : 80 });
    return { type: "image/jpeg", bytes: await jpeg.toBuffer(), ...note };
  } catch {
    return null;
  }
}

function noteOnReduction({ width, height }: Readonly<Record<"width" | "height", number>>): string {
  const reduction = Math.max(width, height) / MOST_PICTURE_PIXELS;
  if (reduction < TOLD_REDUCTION) return "";
  const [shownWidth, shownHeight] = [width, height].map((side) => Math.round(side / reduction));
  return (
    `[Tovix: This picture is ${width} × ${height} pixels large, and you see it at ${shownWidth} × ${shownHeight}. Small letters and what is cut off at an edge can't be judged like that. ` +
    'To look at a part in full size, cut it out in a `.cjs` script with `require("sharp")(FILE).autoOrient().extract({ left, top, width, height }).toFile(PART)`, and `read` that.]'
  );
}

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
