import { clamp } from "../../../shared/values/index.ts";

export type JsonObject = Readonly<Record<string, unknown>>;

const isObject = (value: unknown): value is JsonObject => typeof value === "object" && value !== null;

/** The column text of an object or a list; null when it cannot be written or is longer than the limit. */
export function objectToJson(value: unknown, maxBytes: number): string | null {
  if (!isObject(value)) return null;
  try {
    const text: string | undefined = JSON.stringify(value);
    return text !== undefined && Buffer.byteLength(text) <= maxBytes ? text : null;
  } catch {
    return null;
  }
}

/** Facts beside a row's identity never stop it from being written or read: unusable ones count as none. */
export function factsToJson(value: unknown, maxBytes: number): string {
  return objectToJson(value, maxBytes) ?? "{}";
}

export function factsFromJson(text: string | null): JsonObject {
  try {
    const value: unknown = JSON.parse(text || "{}");
    return isObject(value) ? value : {};
  } catch {
    return {};
  }
}

export function timeOrNow(now: number | undefined): number {
  return typeof now === "number" && Number.isFinite(now) ? now : Date.now();
}

/** How many rows a list gives: the asked number, or the usual one when none (or 0) was asked for. */
export function rowLimit(asked: number | undefined, usual: number, most: number): number {
  const wanted = Math.trunc(Number(asked) || usual);
  return clamp(wanted, 1, most);
}
