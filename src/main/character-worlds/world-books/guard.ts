import { types } from "node:util";
import {
  codedError,
  MAX_WORLD_BOOK_CANONICAL_BYTES,
  MAX_WORLD_BOOK_DATA_ARRAY_LENGTH,
  MAX_WORLD_BOOK_DATA_DEPTH,
  MAX_WORLD_BOOK_DATA_NODES,
  MAX_WORLD_BOOK_STRING_CHARS,
} from "../limits/index.ts";
import { DANGEROUS_KEYS, isBareRecord, stableJson, storedMember } from "../plain-data/index.ts";
import { assertAtMost, invalidData } from "./errors.ts";
import { boundedText } from "./fields.ts";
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

/** Accepts only bounded JSON data, without running any code of the value. What passed can be read freely. */
export function assertWorldBookData(root: unknown): void {
  const ancestors = new Set<object>();
  const path: (string | number)[] = [];
  let nodes = 0;

  const invalid = (message: string) =>
    invalidData(message, { path: path.map((step) => `/${step}`).join("") });

  function walk(value: unknown): void {
    if (value === null || typeof value === "boolean") return;
    if (typeof value === "string") boundedText(value, "stringChars", MAX_WORLD_BOOK_STRING_CHARS);
    else if (typeof value === "object") walkContainer(value);
    else if (typeof value !== "number") throw invalid("World book data is not plain JSON data");
    else if (!Number.isFinite(value)) throw invalid("World book data contains a non-finite number");
  }

  function walkContainer(container: object): void {
    if (types.isProxy(container)) throw invalid("World book data must not contain Proxy objects");
    assertAtMost("dataDepth", MAX_WORLD_BOOK_DATA_DEPTH, path.length + 1);
    nodes += 1;
    assertAtMost("dataNodes", MAX_WORLD_BOOK_DATA_NODES, nodes);
    if (ancestors.has(container)) throw invalid("World book data must not contain cycles");
    ancestors.add(container);
    if (Array.isArray(container)) walkList(container);
    else walkRecord(container);
    ancestors.delete(container);
  }

  function walkList(list: readonly unknown[]): void {
    assertAtMost("dataArrayLength", MAX_WORLD_BOOK_DATA_ARRAY_LENGTH, list.length);
    for (let index = 0; index < list.length; index += 1) {
      path.push(index);
      const element = storedMember(list, index);
      if (!element) throw invalid("World book arrays must contain plain values");
      walk(element.value);
      path.pop();
    }
  }

  function walkRecord(record: object): void {
    if (!isBareRecord(record)) throw invalid("World book data must contain only plain objects");
    for (const key of Reflect.ownKeys(record)) {
      if (typeof key !== "string") throw invalid("World book data contains a symbol key");
      path.push(key);
      if (DANGEROUS_KEYS.has(key)) throw invalid("World book data contains a dangerous key");
      const member = storedMember(record, key);
      if (!member) throw invalid("World book properties must be enumerable data values");
      walk(member.value);
      path.pop();
    }
  }

  walk(root);
}
