/** An object as JSON knows it: neither null nor a list. */
export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null && !Array.isArray(value);
}

/** The system's code of an error (`ENOENT`, `EBUSY`), or the empty text. */
export function errorCode(error: unknown): string {
  return isPlainRecord(error) && typeof error.code === "string" ? error.code : "";
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
