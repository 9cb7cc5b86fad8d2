import {
  codedError,
  MAX_WORLD_BOOK_CANONICAL_BYTES,
  MAX_WORLD_BOOK_DATA_ARRAY_LENGTH,
  MAX_WORLD_BOOK_DATA_DEPTH,
  MAX_WORLD_BOOK_DATA_NODES,
  MAX_WORLD_BOOK_STRING_CHARS,
} from "../limits/index.ts";
import { assertBoundedData, stableJson } from "../plain-data/index.ts";
import { assertAtMost, invalidData } from "./errors.ts";
import type { WorldBookCanonical } from "./records.ts";

/**
 * Throws what the library would throw for this book. Normalizing writes out every default of every entry, so a book
 * that was within the limits as its author wrote it can be beyond them in its stored shape.
 */
export function assertStorableWorldBook(book: WorldBookCanonical): void {
  assertWorldBookData(book);
  const actual = Buffer.byteLength(stableJson(book));
  const limit = MAX_WORLD_BOOK_CANONICAL_BYTES;
  if (actual > limit)
    throw codedError("WORLD_BOOK_DATA_TOO_LARGE", "World book is too large", { limit, actual });
}

export function assertWorldBookData(root: unknown): void {
  assertBoundedData(root, {
    noun: "World book",
    stringChars: MAX_WORLD_BOOK_STRING_CHARS,
    dataDepth: MAX_WORLD_BOOK_DATA_DEPTH,
    dataNodes: MAX_WORLD_BOOK_DATA_NODES,
    dataArrayLength: MAX_WORLD_BOOK_DATA_ARRAY_LENGTH,
    invalidData,
    assertAtMost,
  });
}
