/*
 * Readers for data that somebody else wrote, be it an earlier version or the engine: a missing or odd value reads as
 * nothing.
 */

/** An object as JSON knows it: neither null nor a list. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

export function recordOf(value: unknown): Record<string, unknown> | null {
  return isPlainRecord(value) ? value : null;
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
  return values.map(textOf).find(Boolean) ?? "";
}
