import { isPlainRecord } from "../../shared/values/index.ts";

export { isPlainRecord };

/** The system's code of an error (`ENOENT`, `EBUSY`), or the empty text. */
export function errorCode(error: unknown): string {
  return isPlainRecord(error) && typeof error.code === "string" ? error.code : "";
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
