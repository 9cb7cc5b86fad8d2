/*
 * Hands a whole raw value to the shared check for bounded plain data, along with the limits and
 * error makers of world books, so that a refusal carries their codes.
 */
import {
  MAX_WORLD_BOOK_DATA_ARRAY_LENGTH,
  MAX_WORLD_BOOK_DATA_DEPTH,
  MAX_WORLD_BOOK_DATA_NODES,
  MAX_WORLD_BOOK_STRING_CHARS,
} from "../limits/index.ts";
import { assertBoundedData } from "../plain-data/index.ts";
import { assertAtMost, invalidData } from "./errors.ts";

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
