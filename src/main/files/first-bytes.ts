import { closeSync, openSync, readSync, statSync } from "node:fs";

/** The beginning of a regular file; empty for anything that is none or cannot be read. */
export function readFirstBytes(filePath: string, length: number): Buffer {
  try {
    // Opening a pipe would wait for its writer.
    if (!statSync(filePath).isFile()) return Buffer.alloc(0);
    const descriptor = openSync(filePath, "r");
    try {
      const bytes = Buffer.alloc(length);
      return bytes.subarray(0, readSync(descriptor, bytes, 0, length, 0));
    } finally {
      closeSync(descriptor);
    }
  } catch {
    return Buffer.alloc(0);
  }
}

/** Tells a picture by its content: pasted and downloaded ones often have no name that would. */
export function imageExtensionFromBuffer(bytes: Uint8Array): string {
  const text = Buffer.from(bytes.subarray(0, 16)).toString("latin1");
  if (text.startsWith("\x89PNG\r\n\x1a\n")) return ".png";
  if (text.startsWith("\xff\xd8")) return ".jpg";
  if (text.startsWith("GIF87a") || text.startsWith("GIF89a")) return ".gif";
  if (text.startsWith("RIFF") && text.startsWith("WEBP", 8)) return ".webp";
  // Two letters alone would make a picture of a note that begins with "BMW".
  if (/^BM.{4}\0{4}/s.test(text)) return ".bmp";
  return "";
}

export function imageExtensionFromFile(filePath: string): string {
  return imageExtensionFromBuffer(readFirstBytes(filePath, 16));
}
