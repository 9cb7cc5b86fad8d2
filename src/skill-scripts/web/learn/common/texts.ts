import { createHash } from "node:crypto";
import { compareCodeUnits, isPlainRecord } from "../../../../shared/values/index.ts";

export const compactText = (text: string, maxLength = 160) =>
  text.replace(/\s+/g, " ").trim().slice(0, maxLength);

function sortedJson(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(sortedJson).join(", ")}]`;
  if (!isPlainRecord(value)) return JSON.stringify(value ?? null);
  const names = Object.keys(value).sort(compareCodeUnits);
  return `{${names.map((name) => `${JSON.stringify(name)}: ${sortedJson(value[name])}`).join(", ")}}`;
}

/** The same for equal values, whatever the order of their members. */
export const stableHash = (value: unknown, length = 16) =>
  createHash("sha256").update(sortedJson(value)).digest("hex").slice(0, length);

export const recordId = (...parts: unknown[]) => stableHash(parts, 12);

/** Of the items with one key, the first. */
export function firstOfEach<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  const first = new Map<string, Item>();
  for (const item of items) if (!first.has(keyOf(item))) first.set(keyOf(item), item);
  return [...first.values()];
}
