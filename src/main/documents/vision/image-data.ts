/*
 * Turns a picture file into a data URL, as a smaller JPEG where it exceeds the limits and with its
 * original bytes otherwise. A failure while shrinking is logged and falls back to the original,
 * but a file that cannot be read rejects.
 */
import { readFile } from "node:fs/promises";
import path from "node:path";
import { mediaTypeOf } from "../../../shared/media-types/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { VisionImageLimits } from "./settings.ts";

const log = getLogger("vision-translator");

/** A picture beyond the limits is made smaller. One that the decoder cannot read is sent as it is. */
export async function imageToDataUrl(filePath: string, limits: VisionImageLimits): Promise<string> {
  const original = await readFile(filePath);
  const name = path.basename(filePath);
  const jpeg = await shrink(original, limits).catch((error) => {
    log.warn("image optimize skipped for %s: %s", name, errorMessage(error));
    return null;
  });
  if (jpeg) log.info("optimized %s %dB -> %dB", name, original.length, jpeg.length);
  // The media type has to follow the bytes chosen: after shrinking, a PNG is a JPEG whatever its
  // name says.
  return `data:${jpeg ? "image/jpeg" : mediaTypeOf(filePath)};base64,${(jpeg ?? original).toString("base64")}`;
}

async function shrink(original: Buffer, { maxEdge, maxBytes, jpegQuality }: VisionImageLimits) {
  const { default: sharp } = await import("sharp");
  // Without an angle, rotate applies the orientation noted in the picture, which the new JPEG
  // would otherwise lose.
  const open = (bytes: Buffer) => sharp(bytes, { failOn: "none" }).rotate();
  // JPEG has no transparency, so clear areas are laid on white.
  const encode = (bytes: Buffer, edge: number, quality: number) =>
    open(bytes)
      .resize(edge, edge, { fit: "inside", withoutEnlargement: true })
      .flatten({ background: "#ffffff" })
      .jpeg({ quality, mozjpeg: true })
      .toBuffer();
  const { width, height } = await open(original).metadata();
  if (Math.max(width, height) <= maxEdge && original.length <= maxBytes) return null;
  const first = await encode(original, maxEdge, jpegQuality);
  if (first.length <= maxBytes) return first;
  // A last attempt, made from the first result: an edge of 2000 and quality 80 become 1600 and 72.
  return await encode(first, Math.floor(0.8 * maxEdge), Math.max(72, jpegQuality - 10));
}
