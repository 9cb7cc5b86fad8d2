import { isPlainRecord } from "../../base/index.ts";

/** The engine's records are read field by field: any of them may be missing or of another kind. */
export function recordOf(value: unknown): Record<string, unknown> {
  return isPlainRecord(value) ? value : {};
}

export function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}

export function firstText(...values: readonly unknown[]): string {
  for (const value of values) if (typeof value === "string" && value) return value;
  return "";
}

export function numberOf(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? value : 0;
}
