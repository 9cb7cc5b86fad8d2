/*
 * Judges by its bytes whether a file is what its extension says. The quick check compares the
 * first 16 bytes with the starts known for the extension and passes `.svg` files on to the SVG
 * check. The deep check searches office files whole and PDF files near their end. A file that
 * cannot be read brings no finding from either.
 */
import { open, readFile, stat } from "node:fs/promises";
import path from "node:path";
import type { Wording } from "./findings.ts";
import { checkSvgStructure } from "./svg.ts";

/** How files of each kind begin, a character for each byte. */
export const MAGIC = {
  zip: ["PK\x03\x04", "PK\x05\x06"],
  pdf: ["%PDF"],
  png: ["\x89PNG"],
  jpg: ["\xff\xd8\xff"],
  gif: ["GIF8"],
  webp: ["RIFF"],
  mp3: ["ID3", "\xff\xfb", "\xff\xf3"],
  wav: ["RIFF"],
  ogg: ["OggS"],
  webm: ["\x1a\x45\xdf\xa3"],
};

const OOXML_EXTS = [".docx", ".xlsx", ".pptx"];
const EXT_MAGIC: Readonly<Record<string, readonly string[]>> = {
  ...Object.fromEntries([...OOXML_EXTS, ".zip"].map((extension) => [extension, MAGIC.zip])),
  ".pdf": MAGIC.pdf,
  ".png": MAGIC.png,
  ".jpg": MAGIC.jpg,
  ".jpeg": MAGIC.jpg,
  ".gif": MAGIC.gif,
  ".webp": MAGIC.webp,
};
const DEEP_SCAN_MAX = 20 * 1024 * 1024;
const PDF_TRAILER_BYTES = 1024;

export const extensionOf = (file: string) => path.extname(file).toLowerCase();
export const startsWithAny = (head: string, starts: readonly string[]) =>
  starts.some((start) => head.startsWith(start));

async function readBytes(file: string, position: number, length: number): Promise<string> {
  // Opening a pipe would wait for ever.
  if (!(await stat(file)).isFile()) throw new Error(`${file} is no regular file`);
  const handle = await open(file);
  try {
    const { buffer, bytesRead } = await handle.read(Buffer.alloc(length), 0, length, position);
    // In latin1 the byte 0x89 becomes the character `\x89`, so it can be compared with the strings
    // in `MAGIC`; UTF-8 would replace it. Stopping at `bytesRead` keeps the zero padding of the
    // buffer out, so an empty file gives an empty string.
    return buffer.toString("latin1", 0, bytesRead);
  } finally {
    await handle.close();
  }
}

/** Null when the file cannot be read. */
export const readHead = (file: string): Promise<string | null> => readBytes(file, 0, 16).catch(() => null);

export async function checkStructure(file: string, wording: Wording): Promise<string> {
  const extension = extensionOf(file);
  if (extension === ".svg") return checkSvgStructure(file);
  const starts = EXT_MAGIC[extension];
  // Extensions without an entry, such as `.txt`, are not judged at all.
  if (!starts) return "";
  const head = await readHead(file);
  if (head === "") return `Generated file is empty: ${file}`;
  return head === null || startsWithAny(head, starts) ? "" : wording.wrongHeader(file, extension);
}

/** Finds office documents and PDF files that begin well and were cut off. */
export async function checkDeepStructure(file: string): Promise<string> {
  const extension = extensionOf(file);
  try {
    const { size } = await stat(file);
    if (size > DEEP_SCAN_MAX) return "";
    // ZIP archives store entry names uncompressed, so the name can be found in the raw bytes
    // without unpacking.
    if (OOXML_EXTS.includes(extension) && !(await readFile(file)).includes("[Content_Types].xml"))
      return `File ${file} is not a valid ${extension} (missing [Content_Types].xml — the archive is truncated or not real OOXML). Regenerate it.`;
    if (extension !== ".pdf") return "";
    // A PDF of 5000 bytes is read from position 3976, and one of 300 bytes from 0, since the
    // position must not be negative.
    const trailer = await readBytes(file, Math.max(0, size - PDF_TRAILER_BYTES), PDF_TRAILER_BYTES);
    return trailer.includes("%%EOF")
      ? ""
      : `File ${file} is a truncated PDF (no %%EOF trailer). Regenerate it.`;
  } catch {
    return "";
  }
}
