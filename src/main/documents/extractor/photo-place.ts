import { readFile, stat } from "node:fs/promises";
import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { withZipArchive } from "../../base/zip-archive.ts";
import { MAX_INFLATED_BYTES, MAX_PARTS } from "./office-package.ts";

const PHOTOS = /\.(?:jpe?g|hei[cf]|png|webp)$/i;
/** As web pages and saved mails hold their photos, and as older texts do (RTF). Each JPEG begins with the same signs. */
const PHOTOS_IN_LETTERS = [
  ["base64", /(?<![\w+/])\/9j\/[\w+/\s]+/g],
  ["hex", /(?<![\da-f])ffd8ff[\da-f\s]+/gi],
] as const;
/** No mail brings more, and whoever attaches a film does not wait until it is read. */
const MAX_BYTES_IN_LETTERS = 64 * 1024 * 1024;
const GPS_DIRECTORY = 0x8825;
const LATITUDE = 2;
const LATITUDE_IN_XMP = "GPSLatitude";

/** Whether a photo names the place where it was taken, as phones write it, or programs that work on photos. */
export async function hasPlace(photo: string | Uint8Array): Promise<boolean> {
  const { default: sharp } = await import("sharp");
  const { exif, xmp } = await sharp(photo).metadata();
  return (exif !== undefined && hasLatitude(exif)) || xmp?.includes(LATITUDE_IN_XMP) === true;
}

/** Of the photos in a zip, which may be a Word file or the like. False for a file of another kind. */
export async function hasPhotoWithPlace(filePath: string): Promise<boolean> {
  const look = withZipArchive(filePath, MAX_PARTS, async (archive) => {
    let bytes = 0;
    for (const entry of archive.values()) {
      if (!PHOTOS.test(entry.name)) continue;
      bytes += entry.declaredBytes;
      if (bytes > MAX_INFLATED_BYTES) return false;
      if (await hasPlace(await entry.read()).catch(() => false)) return true;
    }
    return false;
  });
  return look.catch(() => false);
}

/** Of the photos in a PDF, which is open as `document`. */
export async function hasPdfPhotoWithPlace(filePath: string, document: PDFDocumentProxy): Promise<boolean> {
  const content = await readFile(filePath);
  // Stands there for each, also in a locked file.
  if (!content.includes("/DCTDecode")) return false;
  const { PDFDocument } = await import("pdf-lib");
  const { copyWithoutLock, photosIn } = await import("../../../shared/pdf-objects/index.ts");
  const copy = content.includes("/Encrypt") ? await copyWithoutLock(document) : null;
  for (const { jpeg, notes } of photosIn(await PDFDocument.load(copy ?? content, { updateMetadata: false })))
    if (Buffer.from(notes).includes(LATITUDE_IN_XMP) || (await hasPlace(jpeg).catch(() => false)))
      return true;
  return false;
}

/** Of the photos that a text holds in letters. */
export async function hasPhotoWithPlaceInLetters(filePath: string): Promise<boolean> {
  if ((await stat(filePath)).size > MAX_BYTES_IN_LETTERS) return false;
  const text = await readFile(filePath, "latin1");
  for (const [encoding, photos] of PHOTOS_IN_LETTERS)
    for (const [letters] of text.matchAll(photos)) {
      const photo = Buffer.from(letters.replace(/\s/g, ""), encoding);
      if (await hasPlace(photo).catch(() => false)) return true;
    }
  return false;
}

/** `exif` is a small TIFF file, mostly behind a mark: directories of entries with 12 bytes each, in either order of bytes. */
function hasLatitude(exif: Buffer): boolean {
  const tiff = exif.subarray(exif.toString("latin1", 0, 6) === "Exif\0\0" ? 6 : 0);
  const view = new DataView(tiff.buffer, tiff.byteOffset, tiff.byteLength);
  const isLittleEndian = tiff.toString("latin1", 0, 2) === "II";
  const numberAt = (place: number) => view.getUint32(place, isLittleEndian);
  const findValue = (directory: number, wanted: number): number | null => {
    const count = view.getUint16(directory, isLittleEndian);
    for (let entry = directory + 2; entry < directory + 2 + count * 12; entry += 12)
      if (view.getUint16(entry, isLittleEndian) === wanted) return numberAt(entry + 8);
    return null;
  };
  const directory = findValue(numberAt(4), GPS_DIRECTORY);
  const latitude = directory ? findValue(directory, LATITUDE) : null;
  // Degrees, minutes and seconds, each with its divisor. A phone that did not know the place may write zeros.
  return latitude !== null && [0, 8, 16].some((part) => numberAt(latitude + part) > 0);
}
