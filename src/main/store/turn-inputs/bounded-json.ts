import { recordOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";

export type JsonRecord = Record<string, unknown>;

/** The most that a turn's facts, its recovery envelope or its character binding take up, each as JSON. */
export const MAX_CHARACTER_BINDING_BYTES = 65_536;
export const MAX_TURN_METADATA_DEPTH = 12;
export const MAX_TURN_METADATA_NODES = 2_048;

/** Names that would change an object instead of filling it, or pose as the owner that only the ledger sets. */
const DANGEROUS_KEYS = new Set(["__proto__", "prototype", "constructor", "ownerScope", "owner_scope"]);

/** A record of plain values, as JSON makes them: no list, no instance, no accessor, no symbol. */
export function isPlainData(value: unknown): value is JsonRecord {
  if (!isPlainRecord(value)) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== null) return false;
  return holdsOnlyValues(value);
}

/**
 * A fresh copy of JSON data that anybody may have written, or undefined when it breaks a bound: a part of it
 * would mislead more than none. Members without a value count as absent, as in JSON.
 */
export function cloneBoundedJson(value: unknown): unknown {
  const budget = { nodes: MAX_TURN_METADATA_NODES };
  try {
    const copy = copyValue(value, 1, budget);
    return fitsBytes(JSON.stringify(copy), MAX_CHARACTER_BINDING_BYTES) ? copy : undefined;
  } catch (error) {
    if (error instanceof OutOfBounds) return undefined;
    throw error;
  }
}

export function cloneBoundedRecord(value: unknown): JsonRecord | null {
  const copy = cloneBoundedJson(value);
  return recordOf(copy);
}

export function deepFreeze<Value>(value: Value): Value {
  if (typeof value !== "object" || value === null || Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) deepFreeze(member);
  return Object.freeze(value);
}

/** The length is looked at first, since counting the bytes of a huge text is slow. */
export function fitsBytes(text: string, maxBytes: number): boolean {
  return text.length <= maxBytes && Buffer.byteLength(text) <= maxBytes;
}

export function isBoundedText(value: unknown, maxBytes: number): value is string {
  return typeof value === "string" && value !== "" && fitsBytes(value, maxBytes);
}

/** An id that is safe to show and to log. */
export function isIdentifier(value: unknown, maxBytes: number): value is string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: ids with control characters are what it finds.
  return isBoundedText(value, maxBytes) && !/[\u0000-\u001f\u007f]/.test(value);
}

export function hasExactly(record: JsonRecord, keys: readonly string[]): boolean {
  return Object.keys(record).length === keys.length && keys.every((key) => Object.hasOwn(record, key));
}

class OutOfBounds extends Error {}

/** The depth ends a value that holds itself, too. */
function copyValue(value: unknown, depth: number, budget: { nodes: number }): unknown {
  budget.nodes -= 1;
  if (budget.nodes < 0 || depth > MAX_TURN_METADATA_DEPTH) throw new OutOfBounds();
  if (value === null || typeof value === "boolean") return value;
  if (typeof value === "number" && Number.isFinite(value)) return value;
  if (typeof value === "string" && value.length <= MAX_CHARACTER_BINDING_BYTES) return value;
  if (Array.isArray(value)) return copyList(value, depth, budget);
  if (isPlainData(value)) return copyRecord(value, depth, budget);
  throw new OutOfBounds();
}

function copyList(list: unknown[], depth: number, budget: { nodes: number }): unknown[] {
  // A list with holes has fewer keys than places, one with members of its own has more.
  if (list.length > budget.nodes || Object.keys(list).length !== list.length || !holdsOnlyValues(list)) {
    throw new OutOfBounds();
  }
  return list.map((item) => copyValue(item, depth + 1, budget));
}

function copyRecord(record: JsonRecord, depth: number, budget: { nodes: number }): JsonRecord {
  const copy: JsonRecord = {};
  for (const [key, member] of Object.entries(record)) {
    if (DANGEROUS_KEYS.has(key)) throw new OutOfBounds();
    if (member !== undefined) copy[key] = copyValue(member, depth + 1, budget);
  }
  return copy;
}

function holdsOnlyValues(value: object): boolean {
  return Reflect.ownKeys(value).every(
    (key) => typeof key === "string" && "value" in (Object.getOwnPropertyDescriptor(value, key) ?? {}),
  );
}
