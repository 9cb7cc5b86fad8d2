/*
 * Checks untrusted values and hands back plain data or texts within the import limits. For whole
 * documents a copier walks the value recursively, with one meter for the running totals and one
 * set of the containers now open, so an instance serves a single document. Members are looked up
 * through their stored declaration before their values are used, which keeps getters from running.
 * The two normalizers handle single text fields and lists of texts: a value of the wrong type
 * gives an empty answer, while one that is too large throws.
 */
import { types } from "node:util";
import {
  type ImportLimitOverrides,
  limitError,
  MAX_CHARACTER_TEXT_FIELD_BYTES,
  resolveImportLimits,
} from "../limits/index.ts";
import { DocumentMeter } from "./document-meter.ts";
import { pointerForField, pointerTokens } from "./json-pointer.ts";
import { DANGEROUS_KEYS, isBareRecord, type JsonValue, storedMember } from "./json-value.ts";
import { codePointLength } from "./text.ts";

/**
 * A fresh copy of a value that holds only what JSON can express, within the limits of an imported card. No getter
 * of the value runs. The copy's records have no prototype.
 */
export function assertPlainData(value: unknown, overrides?: ImportLimitOverrides): JsonValue {
  return new PlainDataCopier(new DocumentMeter(resolveImportLimits(overrides))).copy(value);
}

class PlainDataCopier {
  readonly #meter: DocumentMeter;
  /**
   * Holds the containers on the path from the root to the current value. It serves both as the
   * cycle check and, by its size, as the nesting depth.
   */
  readonly #ancestors = new Set<object>();

  constructor(meter: DocumentMeter) {
    this.#meter = meter;
  }

  copy(value: unknown): JsonValue {
    if (value === null || typeof value === "boolean") return value;
    if (typeof value === "string") return this.#countString(value);
    if (typeof value === "number") {
      if (!Number.isFinite(value)) throw this.#invalid("Plain data contains a non-finite number");
      return value;
    }
    // Undefined, functions, symbols and bigints end here. The proxy test must precede every other
    // look at the object, since even listing its keys could run a trap.
    if (typeof value !== "object" || types.isProxy(value))
      throw this.#invalid("Value is not plain JSON data");

    // The outermost container has depth 1, because the set is still empty when it arrives.
    // Checking before the descent also bounds the recursion.
    this.#meter.requireDepth(this.#ancestors.size + 1, "Plain data is too deeply nested");
    if (this.#ancestors.has(value)) throw this.#invalid("Plain data must not contain cycles");
    this.#ancestors.add(value);
    const copy = Array.isArray(value) ? this.#copyArray(value) : this.#copyObject(value);
    // Without this removal an object that two siblings share would count as a cycle. As it is,
    // such an object is copied once for each place.
    this.#ancestors.delete(value);
    return copy;
  }

  #countString(text: string): string {
    const size = this.#meter.measure("string", text);
    this.#meter.count("maxStrings");
    this.#meter.countSize("string", size);
    return text;
  }

  #copyArray(array: unknown[]): JsonValue {
    this.#meter.count("maxArrays");
    // The length is bounded before the keys are listed and the new array is allocated, as a sparse
    // array can claim a huge length at no cost.
    this.#meter.require("maxArrayLength", array.length);
    // Once this has passed, no element is an accessor, so reading `array[index]` below runs no
    // code of the value.
    if (!holdsOnlyElements(array)) throw this.#invalid("Array contains a non-JSON property");
    return Array.from({ length: array.length }, (_, index) =>
      this.#meter.pointer.at(index, () => {
        if (!Object.hasOwn(array, index)) throw this.#invalid("Plain arrays must not contain holes");
        return this.copy(array[index]);
      }),
    );
  }

  #copyObject(object: object): JsonValue {
    if (!isBareRecord(object)) throw this.#invalid("Value is not a plain object");
    this.#meter.count("maxObjects");
    // Without a prototype, assigning a key cannot reach an inherited setter.
    const copy: Record<string, JsonValue> = Object.create(null);
    for (const key of Reflect.ownKeys(object)) {
      if (typeof key !== "string") throw this.#invalid("Plain data contains a symbol key");
      copy[key] = this.#meter.pointer.at(key, () => this.#copyMember(object, key));
    }
    return copy;
  }

  #copyMember(object: object, key: string): JsonValue {
    const meter = this.#meter;
    if (DANGEROUS_KEYS.has(key))
      throw meter.error("CARD_DANGEROUS_KEY", "Plain data contains a dangerous key");
    const member = storedMember(object, key);
    if (!member) throw this.#invalid("Plain properties must be enumerable values");
    const size = meter.measure("key", key);
    meter.count("maxKeys");
    meter.count("maxMembers");
    meter.countSize("key", size);
    return this.copy(member.value);
  }

  #invalid(message: string): Error {
    return this.#meter.error("CARD_JSON_INVALID", message);
  }
}

/** No named member and no computed or hidden element. Holes pass. */
export function holdsOnlyElements(array: readonly unknown[]): boolean {
  // Accepts the canonical spelling of an index: "0" and "12" pass, while "01", "-1" and "1.5"
  // count as named members.
  const isIndex = (key: PropertyKey) =>
    typeof key === "string" && /^(0|[1-9]\d*)$/.test(key) && Number(key) < array.length;
  return Reflect.ownKeys(array).every(
    (key) => key === "length" || (isIndex(key) && storedMember(array, key)),
  );
}

/** The text unchanged, or null when the value is none. `field` is a pointer or a name, for the error's depth. */
export function normalizeString(value: unknown, maxChars: number, field = ""): string | null {
  if (typeof value !== "string") return null;
  // Two separate bounds apply: bytes of UTF-8 and code points. An emoji outside the basic plane
  // takes four bytes but counts as one character against `maxChars`.
  const bytes = Buffer.byteLength(value);
  if (bytes > MAX_CHARACTER_TEXT_FIELD_BYTES)
    throw limitError("maxStringBytes", MAX_CHARACTER_TEXT_FIELD_BYTES, bytes, pointerForField(field));
  const chars = codePointLength(value);
  if (chars > maxChars) throw limitError("maxChars", maxChars, chars, pointerForField(field));
  return value;
}

/** The texts of a list, unchanged; other items are skipped. The totals that are bounded are this list's own. */
export function normalizeStringArray(value: unknown, overrides?: ImportLimitOverrides, field = ""): string[] {
  if (!Array.isArray(value)) return [];
  const meter = new DocumentMeter(resolveImportLimits(overrides));
  // The tokens of the field go onto the pointer first, so that items are measured as lying below
  // that field and not at the root.
  for (const token of pointerTokens(pointerForField(field))) meter.pointer.push(token);
  meter.require("maxArrayLength", value.length);
  const texts: string[] = [];
  // Skipped items keep their index: from ["a", 5, "b"] the result is ["a", "b"], and "b" is
  // measured under index 2.
  for (const [index, item] of value.entries()) {
    if (typeof item !== "string") continue;
    const size = meter.pointer.at(index, () => meter.measure("string", item));
    meter.countSize("string", size);
    texts.push(item);
  }
  return texts;
}
