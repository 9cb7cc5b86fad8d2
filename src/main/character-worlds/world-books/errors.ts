/*
 * Makes the two coded errors that refuse a book: malformed data, returned for the caller to throw,
 * and a size above its limit, thrown here.
 */
import { codedError, MAX_WORLD_BOOK_LIMITS_VERSION } from "../limits/index.ts";

export function invalidData(message: string, details: { path: string } | { entryId: string }): Error {
  return codedError("WORLD_BOOK_DATA_INVALID", message, details);
}

export function assertAtMost(limitKind: string, limit: number, actual: number): void {
  if (actual <= limit) return;
  throw codedError("WORLD_BOOK_LIMIT_EXCEEDED", `World book ${limitKind} exceeds ${limit}`, {
    limitsVersion: MAX_WORLD_BOOK_LIMITS_VERSION,
    limitKind,
    limit,
    actual,
  });
}
