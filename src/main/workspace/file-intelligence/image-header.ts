/**
 * Recognises PNG and JPEG by their first bytes and takes the dimensions from the header, without
 * decoding the picture.
 */
export interface ImageMetadata {
  readonly format: "png" | "jpeg";
  readonly width?: number;
  readonly height?: number;
}

export const IMAGE_HEADER_BYTES = 4096;

/** Read by hand: the image library would take more memory than all the rest of a tool server. */
export function inspectImageMetadata(header: Buffer): ImageMetadata | undefined {
  const start = header.toString("latin1", 0, 24);
  if (start.length === 24 && start.startsWith("\x89PNG\r\n\x1a\n") && start.startsWith("IHDR", 12))
    return { format: "png", width: header.readUInt32BE(16), height: header.readUInt32BE(20) };
  if (start.length >= 4 && start.startsWith("\xff\xd8")) return { format: "jpeg", ...jpegSize(header) };
  return undefined;
}

function jpegSize(header: Buffer): { width: number; height: number } | undefined {
  // Starts behind the two-byte start mark.
  let cursor = 2;
  while (cursor + 9 < header.length && header[cursor] === 0xff) {
    const marker = header.readUInt8(cursor + 1);
    const length = header.readUInt16BE(cursor + 2);
    if (length < 2) break;
    const isFrameHeader = marker >= 0xc0 && marker <= 0xc3;
    if (isFrameHeader)
      return { width: header.readUInt16BE(cursor + 7), height: header.readUInt16BE(cursor + 5) };
    // The length counts its own two bytes but not the marker's: 16 at position 2 leads to 20.
    cursor += 2 + length;
  }
  // The size stays unknown when the frame header lies beyond the bytes given.
  return undefined;
}
