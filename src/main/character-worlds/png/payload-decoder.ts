/*
 * Decodes text chunks of a PNG into payload bytes in two stages: first the chunk's text, inflated
 * where needed, then its base64. An instance carries the remaining allowances from one call to the
 * next, so one must be shared by all chunks of a file, and the order of the calls decides which
 * chunk meets the limit. Errors about the limit carry their own code, which lets callers tell them
 * from a chunk that is merely malformed.
 */
import { inflateSync } from "node:zlib";
import { cardError, isCodedError } from "../limits/index.ts";
import { decodeStrictUtf8 } from "../plain-data/index.ts";
import type { PngCardChunk } from "./png-structure.ts";

export const PAYLOAD_LIMIT_CODE = "PNG_PAYLOAD_LIMIT_EXCEEDED";

/**
 * Length with padding: 3 bytes take 4 characters, and 4 bytes take 8.
 */
const base64Length = (bytes: number) => Math.ceil(bytes / 3) * 4;

/**
 * Turns the card chunks of one file into the bytes of their JSON. All chunks draw on one allowance of text and one
 * of payload, so that neither repetition nor compression multiplies the work.
 */
export class PayloadDecoder {
  readonly #maximum: number;
  #payloadLeft: number;
  #textLeft: number;

  constructor(maxPayloadBytes: number) {
    this.#maximum = maxPayloadBytes;
    this.#payloadLeft = maxPayloadBytes;
    this.#textLeft = base64Length(maxPayloadBytes);
  }

  decode(chunk: PngCardChunk): Buffer {
    const payload = this.#decodeBase64(this.#decodeText(chunk));
    // Charged only on success, whereas the text of a chunk whose base64 fails stays charged.
    this.#payloadLeft -= payload.length;
    return payload;
  }

  #decodeText({ type, data }: PngCardChunk): string {
    // The part before the first zero byte is the keyword, which is not needed here.
    const [, body] = splitAtSeparator(data);
    if (type === "tEXt") return this.#charge(body).toString("latin1");
    if (type === "iTXt") return this.#decodeInternational(body);
    if (body.length === 0) throw invalidText("PNG compressed text is invalid");
    // Method 0, deflate, is the only one that PNG defines.
    if (body[0] !== 0) throw unsupportedCompression();
    return this.#charge(this.#inflate(body.subarray(1))).toString("latin1");
  }

  #decodeInternational(body: Buffer): string {
    if (body.length < 2) throw invalidText("PNG international text is invalid");
    // The first byte is the compression flag and the second the method. The method is looked at
    // only when the flag is set.
    const compressed = body[0] !== 0;
    if (compressed && (body[0] !== 1 || body[1] !== 0)) throw unsupportedCompression();
    const [language, afterLanguage] = splitAtSeparator(body.subarray(2));
    if (language.some((byte) => byte > 0x7f)) throw invalidText("PNG language tag is invalid");
    const [translatedKeyword, text] = splitAtSeparator(afterLanguage);
    requireUtf8(translatedKeyword);
    return requireUtf8(this.#charge(compressed ? this.#inflate(text) : text));
  }

  #charge(text: Buffer): Buffer {
    if (text.length > this.#textLeft) throw this.#overLimit();
    this.#textLeft -= text.length;
    return text;
  }

  /** Bytes after the end of the stream are ignored. */
  #inflate(stream: Buffer): Buffer {
    // zlib refuses a maximum output length of 0 as an invalid option, and the catch below would
    // then report bad compression instead of a spent allowance.
    if (this.#textLeft === 0) throw this.#overLimit();
    try {
      // The cap stops inflation as soon as the output outgrows the allowance, so a small stream
      // cannot expand without bound.
      return inflateSync(stream, { maxOutputLength: this.#textLeft });
    } catch (error) {
      if (isCodedError(error) && error.code === "ERR_BUFFER_TOO_LARGE") throw this.#overLimit();
      throw cardError("PNG_DECOMPRESSION_INVALID", "PNG text compression is invalid");
    }
  }

  #decodeBase64(text: string): Buffer {
    const digits = text.slice(0, text.endsWith("==") ? -2 : text.endsWith("=") ? -1 : undefined);
    // The empty text needs its own test, since its length is also a multiple of four.
    if (!text || text.length % 4 !== 0 || /[^A-Za-z0-9+/]/.test(digits))
      throw cardError("PNG_BASE64_INVALID", "PNG card payload is not canonical base64");
    // A cheap bound before anything is decoded, but rounded up to whole groups. With 4 bytes left,
    // 8 characters pass although they can hold 6 bytes, so the exact size is checked again after
    // decoding.
    if (text.length > base64Length(this.#payloadLeft)) throw this.#overLimit();
    const payload = Buffer.from(text, "base64");
    if (payload.length > this.#payloadLeft) throw this.#overLimit("PNG card payload is invalid");
    // The unused bits of the last group must be zero.
    if (payload.toString("base64") !== text)
      throw cardError("PNG_BASE64_INVALID", "PNG card payload is invalid", { maximum: this.#maximum });
    return payload;
  }

  #overLimit(message = "PNG card payload exceeds its limit"): Error {
    return cardError(PAYLOAD_LIMIT_CODE, message, { maximum: this.#maximum });
  }
}

function splitAtSeparator(bytes: Buffer): [before: Buffer, after: Buffer] {
  const separator = bytes.indexOf(0);
  if (separator < 0) throw invalidText("PNG text separators are invalid");
  return [bytes.subarray(0, separator), bytes.subarray(separator + 1)];
}

function requireUtf8(bytes: Buffer): string {
  const text = decodeStrictUtf8(bytes);
  if (text === null) throw cardError("PNG_UTF8_INVALID", "PNG international text is not valid UTF-8");
  return text;
}

function invalidText(message: string): Error {
  return cardError("PNG_TEXT_INVALID", message);
}

function unsupportedCompression(): Error {
  return cardError("PNG_COMPRESSION_UNSUPPORTED", "PNG text compression is unsupported");
}
