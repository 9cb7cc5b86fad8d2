/* Reads whose memory does not grow with the file or the folder. */

import { createReadStream, type Dirent } from "node:fs";
import { opendir } from "node:fs/promises";
import { buffer } from "node:stream/consumers";
import { decodeText, errorMessage, knownEncoding } from "../../base/index.ts";

/** What is read in one piece at most, and what one answer holds. */
export const MAX_READ_BYTES = 1024 * 1024;
const LINE_FEED = 0x0a;
const UTF16_MARKS = new Map([
  ["fffe", "utf-16le"],
  ["feff", "utf-16be"],
]);

export const readPrefix = (filePath: string, limit: number): Promise<Buffer> =>
  buffer(createReadStream(filePath, { end: limit - 1 }));

/** Half the bytes of a text in UTF-16 are zero, so its characters decide. Without a byte order mark it cannot be told. */
export const isBinary = (bytes: Buffer): boolean => decodeText(bytes).includes("\0");

/** Whether the characters are those that were written, or what the bytes most likely mean. */
export const confidenceIn = (text: Buffer) => (knownEncoding(text) ? "exact" : "encoding guessed");

/** A file's bytes, of one in UTF-16 those of the same text in UTF-8: only there is a line feed always one byte. */
async function* blocksOf(filePath: string): AsyncGenerator<Buffer> {
  let decoder: InstanceType<typeof TextDecoder> | null | undefined;
  for await (const block of createReadStream(filePath) as AsyncIterable<Buffer>) {
    if (decoder === undefined) {
      const encoding = UTF16_MARKS.get(block.toString("hex", 0, 2));
      decoder = encoding ? new TextDecoder(encoding) : null;
    }
    yield decoder ? Buffer.from(decoder.decode(block, { stream: true })) : block;
  }
}

/** An empty text is one empty line; a final line break begins no further one. */
export function splitTextLines(text: string): string[] {
  const lines = text.split(/\r?\n/);
  return lines.length > 1 && lines.at(-1) === "" ? lines.slice(0, -1) : lines;
}

export interface LineRange {
  readonly text: string;
  /** The number of the last line that was read: before the range when the file ends there. */
  readonly lastLine: number;
  /** The range holds more than `MAX_READ_BYTES`. The text ends with a whole line, unless its first is too long. */
  readonly truncated: boolean;
}

/** Lines count from 1, and `end` belongs to the range. */
export async function extractLineRange(filePath: string, start: number, end: number): Promise<LineRange> {
  const pieces: Buffer[] = [];
  let size = 0;
  let linesEnded = 0;
  let isLineOpen = true;
  for await (const block of blocksOf(filePath)) {
    let from = linesEnded + 1 >= start ? 0 : block.length;
    let next = 0;
    while (linesEnded < end) {
      const lineEnd = block.indexOf(LINE_FEED, next);
      isLineOpen = next < block.length;
      if (lineEnd < 0) break;
      next = lineEnd + 1;
      linesEnded += 1;
      if (linesEnded + 1 === start) from = next;
    }
    const piece = block.subarray(from, linesEnded < end ? block.length : next);
    // An empty piece would keep its whole block in memory.
    if (piece.length > 0) pieces.push(piece);
    size += piece.length;
    if (size > MAX_READ_BYTES) return cutToLimit(Buffer.concat(pieces), start);
    if (linesEnded >= end) break;
  }
  const text = splitTextLines(decodeText(Buffer.concat(pieces))).join("\n");
  return { text, lastLine: Math.min(end, linesEnded + Number(isLineOpen)), truncated: false };
}

function cutToLimit(bytes: Buffer, start: number): LineRange {
  const kept = bytes.subarray(0, bytes.lastIndexOf(LINE_FEED, MAX_READ_BYTES - 1) + 1 || MAX_READ_BYTES);
  const lines = splitTextLines(decodeText(kept));
  return { text: lines.join("\n"), lastLine: start + lines.length - 1, truncated: true };
}

export async function countLines(filePath: string): Promise<number> {
  const never = Number.POSITIVE_INFINITY;
  return (await extractLineRange(filePath, Number.MAX_SAFE_INTEGER, never)).lastLine;
}

export type FolderEntries =
  | {
      readonly readable: true;
      readonly entries: readonly Dirent[];
      /** One more than the limit when there are further entries. */
      readonly scannedCount: number;
      readonly truncated: boolean;
    }
  | { readonly readable: false; readonly message: string };

export async function readDirectoryEntriesBounded(folder: string, limit: number): Promise<FolderEntries> {
  const seen: Dirent[] = [];
  try {
    for await (const entry of await opendir(folder)) if (seen.push(entry) > limit) break;
  } catch (error) {
    return { readable: false, message: errorMessage(error) };
  }
  const truncated = seen.length > limit;
  return { readable: true, entries: seen.slice(0, limit), scannedCount: seen.length, truncated };
}
