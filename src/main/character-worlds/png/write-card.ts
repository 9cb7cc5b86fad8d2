import { DEFAULT_IMPORT_LIMITS } from "../limits/index.ts";
import { PNG_SIGNATURE, readChunks } from "./chunks.ts";
import { crc32 } from "./crc32.ts";
import { CARD_KEYWORDS, isCardChunk } from "./png-structure.ts";

/**
 * The picture with this card in the place of the one that it carries. Null for a card too large to be read back. It
 * stands under both keywords, since older programs look for the older one alone.
 */
export function replaceCardInPng(file: Buffer, json: Buffer): Buffer | null {
  if (json.length * CARD_KEYWORDS.length > DEFAULT_IMPORT_LIMITS.maxPngDecodedPayloadBytes) return null;
  const text = json.toString("base64");
  const parts: Buffer[] = [Buffer.from(PNG_SIGNATURE)];
  for (const { type, data } of readChunks(file, DEFAULT_IMPORT_LIMITS)) {
    if (isCardChunk({ type, data })) continue;
    if (type === "IEND")
      for (const keyword of CARD_KEYWORDS)
        parts.push(framed("tEXt", Buffer.from(`${keyword}\0${text}`, "latin1")));
    parts.push(framed(type, data));
  }
  return Buffer.concat(parts);
}

function framed(type: string, data: Buffer): Buffer {
  const typeAndData = Buffer.concat([Buffer.from(type, "latin1"), data]);
  const [length, checksum] = [Buffer.alloc(4), Buffer.alloc(4)];
  length.writeUInt32BE(data.length);
  checksum.writeUInt32BE(crc32(typeAndData));
  return Buffer.concat([length, typeAndData, checksum]);
}
