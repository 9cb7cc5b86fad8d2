import { clamp, fieldsOf, type LooseRecord, parseJson } from "../../../shared/values/index.ts";

/** Stored JSON as a record; text that is damaged or holds something else reads as an empty one. */
export function parseRecord(text: string | null | undefined): LooseRecord {
  return fieldsOf(parseJson(text));
}

/** A caller's limit as a whole number from 1 to `highest`; none, 0 and nonsense give the usual one. */
export function clampLimit(limit: unknown, usual: number, highest: number): number {
  const wanted = Math.trunc(Number(limit)) || usual;
  return clamp(wanted, 1, highest);
}
