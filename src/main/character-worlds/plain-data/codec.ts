import { createHash } from "node:crypto";
import { gunzipSync, gzipSync } from "node:zlib";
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
  return write(value, new Set()).replace(
    FORMAT_CHARACTERS,
    (found) => `\\u${found.charCodeAt(0).toString(16)}`,
  );
}

function write(value: unknown, ancestors: Set<object>): string {
  if (typeof value === "number" && !Number.isFinite(value)) throw new TypeError("JSON values must be finite");
  if (value === null || typeof value === "string" || typeof value === "number" || typeof value === "boolean")
    return JSON.stringify(value);
  if (typeof value !== "object") throw new TypeError("Value must be JSON-serializable");
  if (ancestors.has(value)) throw new TypeError("JSON values must not be cyclic");
  ancestors.add(value);
  const text = Array.isArray(value)
    ? `[${Array.from(value, (item) => write(item, ancestors)).join(",")}]`
    : writeRecord(value, ancestors);
  ancestors.delete(value);
  return text;
}

function writeRecord(record: object, ancestors: Set<object>): string {
  if (!isBareRecord(record)) throw new TypeError("JSON objects must be plain objects");
  const keys = Object.keys(record).sort();
  return `{${keys.map((key) => `${JSON.stringify(key)}:${write(record[key], ancestors)}`).join(",")}}`;
}

/** In lower-case hex: the name of a blob, and the hash of an original file. */
export function sha256Hex(content: string | Uint8Array): string {
  return createHash("sha256").update(content).digest("hex");
}

/** The form of content hashes and revision hashes. `json` is a text of `stableJson`. */
export function hashOfJson(json: string): string {
  return `sha256:${sha256Hex(json)}`;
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
  return { json, packed: gzipSync(json) };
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
