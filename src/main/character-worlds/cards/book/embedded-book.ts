import { fieldsOf, listOf } from "../../../../shared/values/index.ts";
import { MAX_WORLD_BOOK_DATA_NODES, WORLD_BOOK_SCHEMA_VERSION } from "../../limits/index.ts";
import { isJsonArray, isJsonObject, type JsonObject, type JsonValue } from "../../plain-data/index.ts";
import { assertAtMost, normalizeWorldBookCanonical } from "../../world-books/index.ts";
import type { CardMapping } from "../card-mapping.ts";
import type { EmbeddedCharacterBook } from "../types.ts";
import { mapEntry } from "./book-entry.ts";
import { BOOK_FIELDS, bookName, RESERVED_BOOK_KEYS } from "./book-fields.ts";
import { SourceReader } from "./source-reader.ts";

/**
 * The lorebook in the `data` of a V2 or V3 card as a world book. Null when the card has none or it is no object.
 * What the world-book model refuses fails the whole card. The card's pointer must stand at `data`.
 */
export function mapEmbeddedCharacterBook(
  data: JsonObject,
  cardName: string,
  mapping: CardMapping,
): EmbeddedCharacterBook | null {
  const book = data.character_book;
  if (book === undefined) return null;
  mapping.consumeKey(data, "character_book");
  if (isJsonObject(book)) return mapping.pointer.at("character_book", () => mapBook(book, cardName, mapping));
  mapping.budget.consume();
  if (book !== null) mapping.classify("ignoredInvalid", "character_book");
  return null;
}

function mapBook(book: JsonObject, cardName: string, mapping: CardMapping): EmbeddedCharacterBook {
  const before = mapping.report.observed;
  const reader = new SourceReader(book, mapping, ["name", "displayName"]);
  const canonical = normalizeWorldBookCanonical({
    schemaVersion: WORLD_BOOK_SCHEMA_VERSION,
    name:
      reader.read("name", bookName) ?? reader.read("displayName", bookName) ?? `${cardName} embedded book`,
    entries: mapEntries(reader.read("entries", asList), mapping) ?? book.entries ?? [],
    scanPolicy: mapScanPolicy(reader),
    ...reader.takeUnmapped(RESERVED_BOOK_KEYS),
  });
  const after = mapping.report.observed;
  const summary = {
    name: canonical.name,
    entryCount: canonical.entries.length,
    supportedFields: after.supported - before.supported,
    inertFields: after.preservedInert - before.preservedInert,
  };
  return { canonical, summary };
}

const asList = (value: JsonValue | undefined) => (isJsonArray(value) ? value : undefined);

/** An item that is no object goes to the model as it is, and so do `entries` that are no list: the model refuses them. */
function mapEntries(entries: readonly JsonValue[] | undefined, mapping: CardMapping): unknown[] | undefined {
  let decoratorLines = 0;
  return mapping.pointer.at("entries", () =>
    entries?.map((entry, index) => {
      mapping.budget.consume();
      if (!isJsonObject(entry)) return entry;
      const input = mapping.pointer.at(index, () => mapEntry(entry, mapping));
      // Each line becomes a record. The model would refuse too many, but only after they had filled the worker's heap.
      decoratorLines += listOf(fieldsOf(input.decorators).directives).length;
      assertAtMost("dataNodes", MAX_WORLD_BOOK_DATA_NODES, decoratorLines);
      return input;
    }),
  );
}

function mapScanPolicy(reader: SourceReader): JsonObject {
  const policy: Record<string, JsonValue> = {};
  for (const [key, target, convert] of BOOK_FIELDS) {
    const value = reader.read(key, convert);
    if (value !== undefined) policy[target] = value;
  }
  return policy;
}
