/*
 * Readers for data that somebody else wrote, be it an earlier version or the engine: a missing or odd value reads as
 * nothing.
 */

export { type CodedMessage, type MessageParams, paramsOf, type TurnNote } from "./coded-message.ts";
export { numberAsCode } from "./number-codes.ts";
export { type TextOrder, textOrder } from "./text-order.ts";
export * from "./texts.ts";
export * from "./wildcards.ts";

/** A record from outside, or of an area that has not named its fields: they are read one by one. */
export type LooseRecord = Record<string, unknown>;

/** One of our records as any version may have stored it: the names are known, the values are not. */
export type Stored<Fields> = { readonly [Name in keyof Fields]?: unknown };

/** An object as JSON knows it: neither null nor a list. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function recordOf(value: unknown): Record<string, unknown> | null {
  return isPlainRecord(value) ? value : null;
}

/** The fields of a record, to be read at once; none of anything else. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return recordOf(value) ?? {};
}

export function numberOf(value: unknown): number | null {
  return typeof value === "number" && Number.isFinite(value) ? value : null;
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}

export function recordsOf(value: unknown): Record<string, unknown>[] {
  return listOf(value).filter(isPlainRecord);
}

/** The first of the values that is a text with anything in it. */
export function firstText(...values: unknown[]): string {
  for (const value of values) if (typeof value === "string" && value) return value;
  return "";
}

/** Undefined for anything but a JSON text. */
export function parseJson(text: unknown): unknown {
  try {
    return JSON.parse(textOf(text));
  } catch {
    return undefined;
  }
}

/** The record in a model's answer, which may have words or a code fence around it. */
export function parseJsonObject(answer: string): LooseRecord | null {
  return recordOf(parseJson(answer.slice(answer.indexOf("{"), answer.lastIndexOf("}") + 1)));
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

export function clamp(value: number, lowest: number, highest: number): number {
  return Math.min(Math.max(value, lowest), highest);
}

export function distinct<Item>(items: Iterable<Item>): Item[] {
  return [...new Set(items)];
}

/** Adds to a list that keeps its newest items only. */
export function keepLast<Item>(list: Item[], item: Item, limit: number): void {
  list.push(item);
  if (list.length > limit) list.splice(0, list.length - limit);
}

/** An order of texts that is the same in every locale. */
export function compareCodeUnits(left: string, right: string): number {
  return left < right ? -1 : left > right ? 1 : 0;
}

/** The members of a list as trimmed texts, without empty ones and repeats. */
export function uniqueStrings(values: unknown): string[] {
  const texts = Array.isArray(values) ? values.map((value) => plainText(value).trim()) : [];
  return [...new Set(texts.filter(Boolean))];
}

/** A scalar of a document from outside as text. Empty for 0, false, null, records and lists. */
export function plainText(value: unknown): string {
  return value && typeof value !== "object" ? String(value) : "";
}
