import { open, readFile, stat } from "node:fs/promises";
import type { PDFDocumentProxy } from "pdfjs-dist/legacy/build/pdf.mjs";
import { isFilm, type PhotoNotes, readFilmNotes, readPhotoNotes } from "../../../shared/file-makers/index.ts";
import { distinct } from "../../../shared/values/index.ts";

/** As web pages and saved mails hold their photos, and as older texts do (RTF). Each JPEG begins with the same signs. */
const PHOTOS_IN_LETTERS = [
  ["base64", /(?<![\w+/])\/9j\/[\w+/\s]+/g],
  ["hex", /(?<![\da-f])ffd8ff[\da-f\s]+/gi],
] as const;
/** No mail brings more, and whoever attaches a film does not wait until it is read. */
const MAX_BYTES_IN_LETTERS = 64 * 1024 * 1024;
/** Of a film's description, which also lists where each of its pictures begins. */
const MAX_FILM_HEAD = 64 * 1024 * 1024;
const NO_NOTES: PhotoNotes = { hasPlace: false, makers: [] };

/** What phones, cameras and programs that work on photos have noted in one. Throws for what is none. */
export async function notesInPhoto(photo: string | Uint8Array): Promise<PhotoNotes> {
  const { default: sharp } = await import("sharp");
  return readPhotoNotes(await sharp(photo).metadata());
}

/** The same where anything may stand. */
export const notesIfPhoto = (photo: Uint8Array): Promise<PhotoNotes> =>
  notesInPhoto(photo).catch(() => NO_NOTES);

export const joinNotes = (all: readonly PhotoNotes[]): PhotoNotes => ({
  hasPlace: all.some(({ hasPlace }) => hasPlace),
  makers: distinct(all.flatMap(({ makers }) => makers)),
});

/** Of the photos in a PDF, which is open as `document`. */
export async function notesInPdf(filePath: string, document: PDFDocumentProxy): Promise<PhotoNotes> {
  const content = await readFile(filePath);
  // Stands there for each, also in a locked file.
  if (!content.includes("/DCTDecode")) return NO_NOTES;
  const { PDFDocument } = await import("pdf-lib");
  const { copyWithoutLock, photosIn } = await import("../../../shared/pdf-objects/index.ts");
  const copy = content.includes("/Encrypt") ? await copyWithoutLock(document) : null;
  const all: PhotoNotes[] = [];
  for (const { jpeg, notes } of photosIn(await PDFDocument.load(copy ?? content, { updateMetadata: false })))
    all.push(readPhotoNotes({ xmp: notes }), await notesIfPhoto(jpeg));
  return joinNotes(all);
}

/** Of the photos that a text holds in letters. */
export async function notesInLetters(filePath: string): Promise<PhotoNotes> {
  if ((await stat(filePath)).size > MAX_BYTES_IN_LETTERS) return NO_NOTES;
  const text = await readFile(filePath, "latin1");
  const all: PhotoNotes[] = [];
  for (const [encoding, photos] of PHOTOS_IN_LETTERS)
    for (const [letters] of text.matchAll(photos))
      all.push(await notesIfPhoto(Buffer.from(letters.replace(/\s/g, ""), encoding)));
  return joinNotes(all);
}

type ReadPiece = (start: number, length: number) => Promise<Buffer> | Buffer;

/** The same of a film (MP4, MOV). Null for what is none. */
export async function notesInFilm(film: string | Buffer): Promise<PhotoNotes | null> {
  if (typeof film !== "string")
    return await lookAtFilm((start, length) => film.subarray(start, start + length));
  const file = await open(film);
  try {
    return await lookAtFilm(async (start, length) => {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, start);
      return buffer.subarray(0, bytesRead);
    });
  } finally {
    await file.close();
  }
}

/** A film is a row of boxes, each with its length and its name before it. The one that describes it may come last. */
async function lookAtFilm(read: ReadPiece): Promise<PhotoNotes | null> {
  if (!isFilm(await read(0, 12))) return null;
  const found: PhotoNotes[] = [];
  for (let place = 0, head = await read(0, 16); head.length >= 8; head = await read(place, 16)) {
    const short = head.readUInt32BE(0);
    const size = short === 1 && head.length === 16 ? Number(head.readBigUInt64BE(8)) : short;
    if (["moov", "uuid"].includes(head.toString("latin1", 4, 8)))
      found.push(readFilmNotes(await read(place, Math.min(size || MAX_FILM_HEAD, MAX_FILM_HEAD))));
    // The last box may go on to the end.
    if (size < 8) break;
    place += size;
  }
  return joinNotes(found);
}
