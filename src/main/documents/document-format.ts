/* What a file is by what it holds. Its ending may be missing or wrong, and many programs export tables of text as ".xls". */

import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { archiveFormatOf } from "../../shared/archive-formats/index.ts";

/** "compound": the container of Office files before 2007, of Outlook messages and of encrypted files. */
export type DocumentFormat =
  "pdf" | "office" | "openDocument" | "compound" | "richText" | "mail" | "fax" | "picture";

const HEAD_BYTES = 8192;
/** The names of a zip's files stand at its end, in a list. */
const TAIL_BYTES = 64 * 1024;
const PICTURES = /^(?:\x89PNG\r\n|\xff\xd8\xff|GIF8[79]a|RIFF.{4}WEBP|BM.{4}\0{4})/s;
/** As phones store photos (HEIC). */
const PHONE_PHOTO = /^.{4}ftyp(?:hei[cmsx]|hev[cmsx]|mif1|msf1)(?!.{0,40}avif)/s;

/** Null for a plain text, for anything else, and for what cannot be read. */
export function documentFormatOf(filePath: string): DocumentFormat | null {
  const [head, tail] = edgesOf(filePath);
  if (head.startsWith("%PDF-")) return "pdf";
  if (head.startsWith("PK\x03\x04")) {
    // Of one that is cut off, any name that is left tells what it was.
    const names = namesInZip(head, tail) ?? head + tail;
    if (names.includes("[Content_Types].xml")) return "office";
    const isOpenDocument = ["mimetype", "content.xml", "META-INF/manifest.xml"].every((name) =>
      names.includes(name),
    );
    return isOpenDocument ? "openDocument" : null;
  }
  if (head.startsWith("\xd0\xcf\x11\xe0\xa1\xb1\x1a\xe1")) return "compound";
  if (head.startsWith("{\\rtf")) return "richText";
  if (/^(?:II[*+]\0|MM\0[*+])/.test(head)) return "fax";
  if (PICTURES.test(head) || PHONE_PHOTO.test(head)) return "picture";
  // One that doesn't compress its files shows their marks.
  if (archiveFormatOf(head)) return null;
  // Some writers put a line before the mark, and a text may speak of it.
  if (head.slice(0, 1024).includes("%PDF-") && tail.includes("startxref")) return "pdf";
  return startsAsMail(head) ? "mail" : null;
}

/**
 * Of the first file and of the last ones. Between them stand those within documents that were packed: they don't make the
 * zip a document. Null without the list at its end.
 */
function namesInZip(head: string, tail: string): string[] | null {
  const bytes = Buffer.from(tail, "latin1");
  const names = [head.slice(30, 30 + (head.charCodeAt(26) | (head.charCodeAt(27) << 8)))];
  const end = tail.lastIndexOf("PK\x05\x06");
  if (end < 0 || end + 16 > bytes.length) return null;
  const list = Math.max(0, end - bytes.readUInt32LE(end + 12));
  let entry = tail.indexOf("PK\x01\x02", list);
  while (entry >= 0 && entry + 46 <= end && tail.startsWith("PK\x01\x02", entry)) {
    const [name = 0, extra = 0, comment = 0] = [28, 30, 32].map((place) => bytes.readUInt16LE(entry + place));
    names.push(tail.slice(entry + 46, entry + 46 + name));
    entry += 46 + name + extra + comment;
  }
  return names;
}

/** Whether its reader unpacks it. Office files are packed as well. */
export const isArchive = (filePath: string): boolean =>
  archiveFormatOf(edgesOf(filePath)[0]) !== "" && documentFormatOf(filePath) === null;

export const isPicture = (filePath: string): boolean =>
  ["picture", "fax"].includes(documentFormatOf(filePath) ?? "");

export const isPhonePhoto = (filePath: string): boolean => PHONE_PHOTO.test(edgesOf(filePath)[0]);

function edgesOf(filePath: string): [head: string, tail: string] {
  let file: number | undefined;
  try {
    file = openSync(filePath, "r");
    const { size } = fstatSync(file);
    const read = (length: number, position: number) => {
      const bytes = Buffer.alloc(Math.min(length, size));
      return bytes.toString("latin1", 0, readSync(file ?? 0, bytes, 0, bytes.length, position));
    };
    return [read(HEAD_BYTES, 0), read(TAIL_BYTES, Math.max(0, size - TAIL_BYTES))];
  } catch {
    return ["", ""];
  } finally {
    if (file !== undefined) closeSync(file);
  }
}

function startsAsMail(head: string): boolean {
  const [header = ""] = head.replace(/^From .*\r?\n/, "").split(/\r?\n\r?\n/);
  const lines = header.split(/\r?\n/);
  // The last line may be cut.
  const areFields = lines.slice(0, -1).every((line) => /^(?:[!-9;-~]+:|[ \t])/.test(line));
  if (!areFields) return false;
  // A draft names no sender yet.
  if (/^(?:MIME-Version|Message-ID):/im.test(header)) return true;
  return /^From:/im.test(header) && /^Received:/im.test(header);
}
