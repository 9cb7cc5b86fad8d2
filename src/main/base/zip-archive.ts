import { isUtf8 } from "node:buffer";
import { createWriteStream } from "node:fs";
import { mkdir } from "node:fs/promises";
import path from "node:path";
import { buffer } from "node:stream/consumers";
import { pipeline } from "node:stream/promises";
import { crc32 } from "node:zlib";
import type { Entry, ZipFile } from "yauzl";
import { decoderOf } from "../../shared/charsets/index.ts";
import { errorCode, errorMessage } from "./records.ts";

const FILE_TYPE = 0o170000;
const SYMBOLIC_LINK = 0o120000;
/** As Windows in Chinese writes it. The letters of DOS, in which all others write, come before these. */
const CHINESE_NAME = /[\xb0-\xf7][\xa1-\xfe]/;
/** As Windows in Arabic writes it, from 98 on. No decoder knows that charset. Nearly each name has one of the first eight. */
const ARABIC_LETTERS = "ءآأؤ£إئابةتثجحخدذرزسشص";
const MORE_ARABIC_LETTERS = "ضطظعغفµقكلمنهوىي";
const ARABIC_NAME = /^(?=.*[\x98-\x9f])(?=.*[\x98-\xad\xe0-\xef]{2})[\0-\x7f\x98-\xad\xe0-\xef]+$/;

export class ArchiveError extends Error {
  readonly code: "UNSAFE_PATH" | "ARCHIVE_DAMAGED" | "ARCHIVE_TOO_MANY_ENTRIES";

  constructor(code: ArchiveError["code"], message: string = code) {
    super(message);
    this.code = code;
  }
}

/** A file of an archive. Reading fails at the first byte beyond `declaredBytes`, so a limit on that binds the content. */
export interface ZipEntry {
  /** As the archive has it: it may lead anywhere. */
  readonly name: string;
  readonly declaredBytes: number;
  readonly isLink: boolean;
  readonly isExecutable: boolean;
  pieces(): AsyncIterable<Buffer>;
  read(): Promise<Buffer>;
}

/** The files by name, in the archive's order. Of two with one name the later counts, for every reader alike. */
export type ZipArchive = ReadonlyMap<string, ZipEntry>;

/** Keeps a zip file, or what one holds, open while `work` reads it. `maxEntries` counts folders too, and bounds the memory of the list. */
export async function withZipArchive<Result>(
  file: string | Buffer,
  maxEntries: number,
  work: (archive: ZipArchive, folders: readonly string[]) => Promise<Result>,
): Promise<Result> {
  const { default: yauzl } = await import("yauzl");
  const options = { autoClose: false, decodeStrings: false };
  const opening =
    typeof file === "string" ? yauzl.openPromise(file, options) : yauzl.fromBufferPromise(file, options);
  const zip = await opening.catch(asDamage);
  const nameOf = ({ fileNameRaw, generalPurposeBitFlag, extraFields }: Entry) => {
    // Many programs write UTF-8 without saying so.
    if (isUtf8(fileNameRaw)) return fileNameRaw.toString().replaceAll("\\", "/");
    const latin = fileNameRaw.toString("latin1");
    if (ARABIC_NAME.test(latin)) return inArabic(latin).replaceAll("\\", "/");
    if (CHINESE_NAME.test(latin)) return decoderOf("gb18030")(fileNameRaw).replaceAll("\\", "/");
    return yauzl.getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, false);
  };
  try {
    if (zip.entryCount > maxEntries) throw new ArchiveError("ARCHIVE_TOO_MANY_ENTRIES");
    const { files, folders } = await listEntries(zip, nameOf).catch(asDamage);
    return await work(files, folders);
  } finally {
    zip.close();
  }
}

const inArabic = (latin: string): string =>
  latin
    .replace(/[\x98-\xad]/g, (sign) => ARABIC_LETTERS.charAt(sign.charCodeAt(0) - 0x98))
    .replace(/[\xe0-\xef]/g, (sign) => MORE_ARABIC_LETTERS.charAt(sign.charCodeAt(0) - 0xe0));

export const unsafePath = (name: string) => new ArchiveError("UNSAFE_PATH", `UNSAFE_PATH: ${name}`);

/** Throws for a link, and for a path that would not lie below the folder that it is unpacked into. */
export function assertSafeEntry(entry: ZipEntry, relativePath: string): void {
  const leaves = /^\/|^[a-z]:|\0/i.test(relativePath) || relativePath.split("/").includes("..");
  if (leaves || entry.isLink) throw unsafePath(entry.name);
}

/**
 * Into a folder that holds no links: a new one, filled by nothing but this function. Never writes over a file: a disk
 * that ignores case or Unicode form would keep one of two entries without a word.
 */
export async function unpackEntry(
  entry: ZipEntry,
  folder: string,
  relativePath: string,
  onBytes: (count: number) => void = () => undefined,
): Promise<void> {
  assertSafeEntry(entry, relativePath);
  const file = path.join(folder, relativePath);
  await mkdir(path.dirname(file), { recursive: true });
  const written = createWriteStream(file, { flags: "wx", mode: entry.isExecutable ? 0o755 : 0o644 });
  const closed = new Promise<void>((resolve) => written.once("close", resolve));
  try {
    await pipeline(counted(entry.pieces(), onBytes), written);
  } finally {
    // Else a quick failure could have the folder removed before the file is made.
    await closed;
  }
}

/** Passes pieces on, and tells the length of each. */
export async function* counted(
  pieces: AsyncIterable<Buffer> | Iterable<Buffer>,
  onBytes: (count: number) => void,
): AsyncIterable<Buffer> {
  for await (const piece of pieces) {
    onBytes(piece.length);
    yield piece;
  }
}

async function listEntries(zip: ZipFile, nameOf: (entry: Entry) => string) {
  const folders: string[] = [];
  const files = new Map<string, ZipEntry>();
  for await (const entry of zip.eachEntry()) {
    const name = nameOf(entry);
    if (name.endsWith("/")) {
      folders.push(name);
      continue;
    }
    const mode = entry.externalFileAttributes >>> 16;
    files.set(name, {
      name,
      declaredBytes: entry.uncompressedSize,
      isLink: (mode & FILE_TYPE) === SYMBOLIC_LINK,
      isExecutable: (mode & 0o100) !== 0,
      pieces: () => piecesOf(zip, entry, name),
      read: () => buffer(piecesOf(zip, entry, name)),
    });
  }
  return { files, folders };
}

async function* piecesOf(zip: ZipFile, entry: Entry, name: string): AsyncIterable<Buffer> {
  let checksum = 0;
  for await (const piece of inflated(zip, entry)) {
    checksum = crc32(piece, checksum);
    yield piece;
  }
  if (checksum !== entry.crc32) throw new ArchiveError("ARCHIVE_DAMAGED", `wrong checksum: ${name}`);
}

async function* inflated(zip: ZipFile, entry: Entry): AsyncIterable<Buffer> {
  try {
    for await (const piece of await zip.openReadStreamPromise(entry)) yield piece;
  } catch (error) {
    asDamage(error);
  }
}

/** What the system says of the file itself stays what it is. */
function asDamage(error: unknown): never {
  throw /^E[A-Z]+$/.test(errorCode(error)) ? error : new ArchiveError("ARCHIVE_DAMAGED", errorMessage(error));
}
