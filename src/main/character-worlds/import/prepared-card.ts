import type { ParsedCharacterCard } from "../cards/index.ts";
import {
  hashOfJson,
  ORIGINAL_CARD_PURPOSE,
  type PreparedRevision,
  prepareRevision,
  sha256Hex,
  stableJson,
} from "../plain-data/index.ts";
import { isPngSignature } from "../png/index.ts";
import { prepareWorldBookRevision } from "../world-books/index.ts";

export interface PreparedCard {
  readonly character: PreparedRevision;
  readonly book: PreparedRevision | null;
}

export type CardMime = "image/png" | "application/json";

export const mimeOf = (file: Uint8Array): CardMime =>
  isPngSignature(file) ? "image/png" : "application/json";

/**
 * What the library will store of a card and its file. Made while the card is read, since writing out and packing a
 * large one takes a second, and so that no preview offers a card whose commit can only fail.
 */
export function prepareCard(card: ParsedCharacterCard, file: Uint8Array): PreparedCard {
  const { format, container = "json", canonical, preserved, compatibility, characterBook } = card;
  const imported = { kind: "imported", format, container };
  const original = {
    hash: sha256Hex(file),
    bytes: file.length,
    mime: mimeOf(file),
    purpose: ORIGINAL_CARD_PURPOSE,
  };
  const source = {
    ...imported,
    original,
    originalCanonicalHash: hashOfJson(stableJson(canonical)),
    preserved,
    compatibility,
    provenance: {
      schemaVersion: 1,
      importer: "tovix_character_card_worker",
      sourceFormat: format,
      sourceContainer: container,
      canonicalSchemaVersion: canonical.schemaVersion,
    },
  };
  const bookSource = { ...imported, embedding: "character_book" };
  return {
    character: prepareRevision(canonical, source, "created", [original]),
    book: characterBook && prepareWorldBookRevision(characterBook.canonical, bookSource, "created", []),
  };
}
