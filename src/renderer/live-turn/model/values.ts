import type { LooseRecord } from "../../../shared/runtime-events/index.ts";

/* Readers for what was stored by any earlier version: a missing or odd value reads as nothing. */

export const recordOf = (value: unknown): LooseRecord | null =>
  typeof value === "object" && value !== null && !Array.isArray(value) ? (value as LooseRecord) : null;

export const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const recordsOf = (value: unknown): LooseRecord[] =>
  listOf(value)
    .map(recordOf)
    .filter((item) => item !== null);

export const textOf = (value: unknown): string => (typeof value === "string" ? value : "");

export const numberOf = (value: unknown): number | null =>
  typeof value === "number" && Number.isFinite(value) ? value : null;

/** Adds to a list that keeps its newest items only. */
export function keepLast<Item>(list: Item[], item: Item, limit: number): void {
  list.push(item);
  if (list.length > limit) list.splice(0, list.length - limit);
}
