import { fieldsOf } from "../../../shared/values/index.ts";

/** Whose job it is. The turn is recorded and never matched: every turn of a conversation sees all its jobs. */
export interface ProcessJobScope {
  readonly ownerScope: string;
  readonly sessionId: string;
  readonly projectId: string;
  readonly turnId: string;
}

export const REQUIRED_SCOPE_KEYS = ["ownerScope", "sessionId", "projectId", "turnId"] as const;
export const MAX_ID_BYTES = 160;

/** The value as a trimmed text. Throws a `TypeError` with `complaint` when that is empty or too long. */
export function checkedText(value: unknown, maxBytes: number, complaint: string): string {
  const text = String(value ?? "").trim();
  if (!text || Buffer.byteLength(text) > maxBytes) throw new TypeError(complaint);
  return text;
}

export function normalizeScope(scope: unknown): ProcessJobScope {
  const read = (key: keyof ProcessJobScope) =>
    checkedText(fieldsOf(scope)[key], MAX_ID_BYTES, `invalid scope ${key}`);
  return Object.freeze({
    ownerScope: read("ownerScope"),
    sessionId: read("sessionId"),
    projectId: read("projectId"),
    turnId: read("turnId"),
  });
}
