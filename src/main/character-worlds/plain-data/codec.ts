import { createHash } from "node:crypto";
import { constants, gunzipSync, gzipSync } from "node:zlib";
import { codedError } from "../limits/index.ts";
import { isBareRecord } from "./json-value.ts";

/** Characters that a reader cannot see, or that turn the direction of the text around them. */
export const FORMAT_CHARACTERS = /[\u200b-\u200f\u2028-\u202e\u2060-\u2069\ufeff]/g;

/**
 * The one text in which the feature hashes, compares, bounds and stores a record: no white space, keys in the order
 * of their code units, format characters escaped. What JSON cannot express is a `TypeError`, a member whose value
 * is `undefined` included. Stored hashes depend on every detail, so `stableStringify` of `base/` cannot stand in.
 */
export function stableJson(value: unknown): string {
  const pieces: string[] = [];
  write(value, new Set(), pieces);
  return pieces.join("").replace(FORMAT_CHARACTERS, (found) => `\\u${found.charCodeAt(0).toString(16)}`);
}

/** Only small containers are joined at once: a megabyte of text would else be copied at each level above it. */
const JOINED_AT_ONCE = 64 * 1024;

function write(value: unknown, ancestors: Set<object>, pieces: string[]): void {
  if (typeof value === "number" && !Number.isFinite(value)) throw new TypeError("JSON values must be finite");
  if (
    value === null ||
    typeof value === "string" ||
    typeof value === "number" ||
    typeof value === "boolean"
  ) {
    pieces.push(JSON.stringify(value));
    return;
  }
  if (typeof value !== "object") throw new TypeError("Value must be JSON-serializable");
  if (ancestors.has(value)) throw new TypeError("JSON values must not be cyclic");
  ancestors.add(value);
  const start = pieces.length;
  if (Array.isArray(value)) writeList(value, ancestors, pieces);
  else writeRecord(value, ancestors, pieces);
  ancestors.delete(value);
  let length = 0;
  for (let index = start; index < pieces.length && length <= JOINED_AT_ONCE; index++)
    length += pieces[index]?.length ?? 0;
  if (length <= JOINED_AT_ONCE) pieces.push(pieces.splice(start).join(""));
}

function writeList(list: unknown[], ancestors: Set<object>, pieces: string[]): void {
  pieces.push("[");
  // By index, since a hole must fail like any other missing value.
  for (let index = 0; index < list.length; index++) {
    if (index > 0) pieces.push(",");
    write(list[index], ancestors, pieces);
  }
  pieces.push("]");
}

function writeRecord(record: object, ancestors: Set<object>, pieces: string[]): void {
  if (!isBareRecord(record)) throw new TypeError("JSON objects must be plain objects");
  pieces.push("{");
  for (const [index, key] of Object.keys(record).sort().entries()) {
    pieces.push(`${index > 0 ? "," : ""}${JSON.stringify(key)}:`);
    write(record[key], ancestors, pieces);
  }
  pieces.push("}");
}

/** In lower-case hex: the name of a blob, and the hash of an original file. */
export function sha256Hex(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

/** The form of content hashes and revision hashes, over a text of `stableJson`. Its parts are not joined: they are large. */
export function hashOfJson(...parts: string[]): string {
  const digest = createHash("sha256");
  for (const part of parts) digest.update(part);
  return `sha256:${digest.digest("hex")}`;
}

export interface PackedJson {
  readonly json: string;
  /** Gzip, for a column. Hashes are taken over `json`. */
  readonly packed: Buffer;
}

export function packJson(
  value: unknown,
  maxBytes: number,
  label: string,
  code = "CHARACTER_DATA_TOO_LARGE",
): PackedJson {
  const json = stableJson(value);
  const actual = Buffer.byteLength(json);
  if (actual > maxBytes)
    throw codedError(code, `${label} exceeds ${maxBytes} bytes`, { limit: maxBytes, actual });
  // Half the time of the usual level, for a few hundredths more bytes.
  return { json, packed: gzipSync(json, { level: constants.Z_BEST_SPEED }) };
}

/** Throws when the column is damaged. */
export function unpackJson(packed: Uint8Array): unknown {
  return JSON.parse(gunzipSync(packed).toString("utf8"));
}

export function isoTime(epochMs: number): string;
export function isoTime(epochMs: number | null | undefined): string | null;
export function isoTime(epochMs: number | null | undefined): string | null {
  return epochMs === null || epochMs === undefined ? null : new Date(epochMs).toISOString();
}

/** The text, trimmed. Anything else, or a blank text, is a `TypeError`. */
export function requiredString(value: unknown, label: string): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (!text) throw new TypeError(`${label} must be a non-empty string`);
  return text;
}
