/*
 * Splits the bytes of a PNG into chunks, lazily and in file order. The generator trusts the caller
 * to have tested the signature, and simply starts after it. Each chunk passes its bounds, type,
 * size and CRC checks before it is yielded, so a consumer may already have handled earlier chunks
 * when a later one throws.
 */
import { cardError, type ImportLimits } from "../limits/index.ts";
import { crc32 } from "./crc32.ts";

export const PNG_SIGNATURE: readonly number[] = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];

/** Length, type and CRC, four bytes each. */
const FRAMING_BYTES = 12;

export function isPngSignature(bytes: unknown): boolean {
  return bytes instanceof Uint8Array && PNG_SIGNATURE.every((byte, index) => bytes[index] === byte);
}

export interface Chunk {
  readonly type: string;
  /** A view into the file. */
  readonly data: Buffer;
  readonly endsFile: boolean;
}

/** The chunks after the signature, each within its limits and with a true CRC. */
export function* readChunks(file: Buffer, limits: ImportLimits): Generator<Chunk> {
  let count = 0;
  for (let position = PNG_SIGNATURE.length; position < file.length; ) {
    // Even an empty chunk needs its 12 framing bytes. With 20 bytes left there is room for 8 bytes
    // of data, so a declared length of 9 is truncated.
    const roomForData = file.length - position - FRAMING_BYTES;
    if (roomForData < 0) throw truncated();
    const length = file.readUInt32BE(position);
    const type = file.toString("latin1", position + 4, position + 8);
    // The third letter must be upper case, as PNG reserves the other case.
    if (!/^[A-Za-z]{2}[A-Z][A-Za-z]$/.test(type))
      throw cardError("PNG_CHUNK_TYPE_INVALID", "PNG chunk type is invalid");
    if (length > roomForData) throw truncated();
    // Both limits come before the CRC, so no checksum is computed over an oversized chunk.
    requireAtMost(length, limits.maxPngChunkBytes, "PNG_CHUNK_LIMIT_EXCEEDED", "PNG chunk exceeds its limit");
    requireAtMost(++count, limits.maxPngChunks, "PNG_CHUNK_COUNT_EXCEEDED", "PNG has too many chunks");

    // The CRC covers the type and the data but not the length field.
    const typeAndData = file.subarray(position + 4, position + 8 + length);
    if (crc32(typeAndData) !== file.readUInt32BE(position + 8 + length))
      throw cardError("PNG_CRC_INVALID", "PNG chunk CRC is invalid", { chunkType: type });
    // Must move before the yield, because `endsFile` compares the new position with the end of the
    // file.
    position += FRAMING_BYTES + length;
    yield { type, data: typeAndData.subarray(4), endsFile: position === file.length };
  }
}

export function requireAtMost(actual: number, maximum: number, code: string, message: string): void {
  if (actual > maximum) throw cardError(code, message, { maximum });
}

function truncated(): Error {
  return cardError("PNG_TRUNCATED", "PNG chunk is truncated");
}
