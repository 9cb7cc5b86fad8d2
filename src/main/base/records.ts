import { errorMessage, isPlainRecord } from "../../shared/values/index.ts";

export { errorMessage, isPlainRecord };

/** The system's code of an error (`ENOENT`, `EBUSY`), or the empty text. */
export function errorCode(error: unknown): string {
  return isPlainRecord(error) && typeof error.code === "string" ? error.code : "";
}
