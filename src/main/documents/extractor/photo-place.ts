import { withZipArchive } from "../../base/zip-archive.ts";
import { MAX_INFLATED_BYTES, MAX_PARTS } from "./office-package.ts";

const PHOTOS = /\.(?:jpe?g|hei[cf]|png|webp)$/i;
const GPS_DIRECTORY = 0x8825;
const LATITUDE = 2;

/** Whether a photo names the place where it was taken, as phones write it, or programs that work on photos. */
export async function hasPlace(photo: string | Buffer): Promise<boolean> {
  const { default: sharp } = await import("sharp");
  const { exif, xmp } = await sharp(photo).metadata();
  return (exif !== undefined && hasLatitude(exif)) || xmp?.includes("GPSLatitude") === true;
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
