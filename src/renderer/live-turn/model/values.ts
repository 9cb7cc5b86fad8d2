import { listOf, recordOf, recordsOf, textOf } from "../../../shared/values/index.ts";

export { listOf, recordOf, recordsOf, textOf };

export const numberOf = (value: unknown): number | null =>
  typeof value === "number" && Number.isFinite(value) ? value : null;

/** Adds to a list that keeps its newest items only. */
export function keepLast<Item>(list: Item[], item: Item, limit: number): void {
  list.push(item);
  if (list.length > limit) list.splice(0, list.length - limit);
}
