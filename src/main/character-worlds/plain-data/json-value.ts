export type JsonValue = null | boolean | number | string | JsonArray | JsonObject;
export type JsonArray = readonly JsonValue[];
export type JsonObject = { readonly [key: string]: JsonValue };

/** Keys by which an assignment or a merge reaches a prototype. */
export const DANGEROUS_KEYS: ReadonlySet<string> = new Set(["__proto__", "prototype", "constructor"]);

/** A record that is not an instance of some type: no list, date, buffer or class. */
export function isBareRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}

export function isJsonArray(value: JsonValue | undefined): value is JsonArray {
  return Array.isArray(value);
}

export function isJsonObject(value: JsonValue | undefined): value is JsonObject {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** In the order of their keys' code units. */
export function sortedMembers(object: JsonObject): [string, JsonValue][] {
  return Object.entries(object).sort(([left], [right]) => (left < right ? -1 : 1));
}

/** The member's value, read without running a getter; null when it is missing, computed or hidden. */
export function storedMember(holder: object, key: PropertyKey): { readonly value: unknown } | null {
  const descriptor = Object.getOwnPropertyDescriptor(holder, key);
  return descriptor?.enumerable && "value" in descriptor ? { value: descriptor.value } : null;
}

/** Freezes lists and records at every depth. The value must hold no cycle and no byte buffer. */
export function deepFreeze<Value>(value: Value): Value {
  if (typeof value !== "object" || value === null) return value;
  for (const member of Object.values(value)) deepFreeze(member);
  return Object.freeze(value);
}
