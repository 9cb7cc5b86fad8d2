/*
 * Turns the bytes of a JSON card into one frozen result: the canonical character, an embedded book
 * where there is one, the JSON as decoded and a compatibility report. One CardMapping goes through
 * every step and carries the limits, the work budget, the current pointer and the report. The
 * format decides which object the fields are read from; the mappers consume the keys that they
 * know, and what they leave over is classified in one pass afterwards. A field of the wrong type
 * does not end the parse by itself: it becomes empty and is reported as ignoredInvalid.
 */
import {
  CHARACTER_SCHEMA_VERSION,
  cardError,
  type ImportLimitOverrides,
  type ImportLimits,
  resolveImportLimits,
} from "../limits/index.ts";
import {
  type CharacterCanonical,
  decodeJsonDocument,
  deepFreeze,
  isJsonArray,
  isJsonObject,
  type JsonObject,
  type JsonValue,
  normalizeString,
  normalizeStringArray,
  stableJson,
} from "../plain-data/index.ts";
import { mapEmbeddedCharacterBook } from "./book/embedded-book.ts";
import { detectFormat, nameKeyOf } from "./card-format.ts";
import { CardMapping } from "./card-mapping.ts";
import { FIELD_DEFINITIONS } from "./character-fields.ts";
import type { ParsedCharacterCard, ReportSection } from "./types.ts";

export interface CardParseOptions {
  readonly limits?: ImportLimitOverrides | undefined;
}

/**
 * Parses a card whole or throws a coded error. Every position of the card ends in one section of the report, and
 * executable keys stay in `preserved` alone. The order of the steps decides what a full report still lists.
 */
export function parseJsonCharacterCard(
  bytes: Uint8Array,
  options: CardParseOptions = {},
): ParsedCharacterCard {
  // Resolved once and before any byte is decoded, so that decoding, mapping and the report all
  // measure by the same limits.
  const mapping = new CardMapping(resolveImportLimits(options.limits));
  const preserved = decodeJsonDocument(bytes, mapping.limits, mapping.budget);
  const root = preserved.data;
  if (!isJsonObject(root)) throw cardError("CARD_ROOT_INVALID", "Character card JSON root must be an object");
  const { format, fields } = detectFormat(root, preserved.numberLexemes);

  // Paths of a v1 card start at the root, as in `/name`; those of the other formats start below
  // `data`, as in `/data/name`. A v1 card is not searched for a book.
  const { canonical, characterBook } =
    format === "v1_json"
      ? { canonical: mapCharacter(fields, mapping), characterBook: null }
      : mapDeclaredCard(root, fields, mapping);
  // Has to follow the mappers, which mark their keys as consumed. A key classified here first and
  // by a mapper later could land in two sections, which the report answers with an error.
  mapping.classifyRest(root);
  requireCanonicalSize(canonical, mapping.limits);
  mapping.budget.check(true);
  return deepFreeze({
    ok: true,
    format,
    canonical,
    characterBook,
    preserved,
    compatibility: mapping.report.finalize(),
  });
}

function mapDeclaredCard(root: JsonObject, data: JsonObject, mapping: CardMapping) {
  for (const marker of ["spec", "spec_version"]) {
    if (!Object.hasOwn(root, marker)) continue;
    mapping.consumeKey(root, marker);
    mapping.classify("supported", marker);
  }
  // The character comes before the book, because the book is mapped with the character's final,
  // trimmed name.
  return mapping.pointer.at("data", () => {
    const canonical = mapCharacter(data, mapping);
    return { canonical, characterBook: mapEmbeddedCharacterBook(data, canonical.name, mapping) };
  });
}

function mapCharacter(source: JsonObject, mapping: CardMapping): CharacterCanonical {
  const values = FIELD_DEFINITIONS.map(({ field, kind, keys, olderKeys }) => {
    mapping.budget.consume();
    // Presence decides, not the value. With both `name` and `char_name`, `name` is read and
    // `char_name` stays unconsumed for classifyRest; with `char_name` alone, that key is read and
    // reported as migrated.
    const key = keys.find((candidate) => Object.hasOwn(source, candidate));
    // An absent field gets its empty value and leaves no trace in the report.
    if (key === undefined) return [field, kind === "list" ? [] : ""];
    mapping.consumeKey(source, key);
    const section = olderKeys.includes(key) ? "migrated" : "supported";
    const map = kind === "list" ? mapList : mapText;
    return [field, mapping.pointer.at(key, () => map(source[key], section, mapping))];
  });
  // The compiler does not check what the spread brings in, so the record is complete only while
  // FIELD_DEFINITIONS has a row for each field.
  const canonical: CharacterCanonical = {
    schemaVersion: CHARACTER_SCHEMA_VERSION,
    ...Object.fromEntries(values),
  };

  // A missing, blank or wrongly typed name has become empty by now, so this one test covers all
  // three.
  const name = canonical.name.trim();
  if (name) return { ...canonical, name };
  const path = `${mapping.pointer}/${nameKeyOf(source)}`;
  throw cardError("CARD_ROOT_INVALID", "Character card name must be a non-empty string", { path });
}

function mapText(value: JsonValue | undefined, section: ReportSection, mapping: CardMapping): string {
  const text = normalizeString(value, mapping.limits.maxCanonicalFieldChars, mapping.pointer.toString());
  // Compared with null, so an empty string in the card still counts as a valid value.
  mapping.classify(text === null ? "ignoredInvalid" : section);
  return text ?? "";
}

function mapList(value: JsonValue | undefined, section: ReportSection, mapping: CardMapping): string[] {
  mapping.classify(isJsonArray(value) ? section : "ignoredInvalid");
  if (!isJsonArray(value)) return [];
  // The list and its items are classified apart: `tags` can be supported while `/tags/2`, a
  // number, is listed as invalid.
  for (const [index, item] of value.entries())
    if (typeof item !== "string") mapping.classify("ignoredInvalid", index);
  // Items of a list are held to the cap of a canonical field instead of the general cap for
  // strings.
  const limits = { ...mapping.limits, maxStringChars: mapping.limits.maxCanonicalFieldChars };
  return normalizeStringArray(value, limits, mapping.pointer.toString());
}

function requireCanonicalSize(
  canonical: CharacterCanonical,
  { maxCanonicalBytes: maximum }: ImportLimits,
): void {
  // Measured in UTF-8 bytes, not characters: "é" counts as two. A size equal to the maximum
  // passes.
  const actual = Buffer.byteLength(stableJson(canonical));
  if (actual <= maximum) return;
  const details = { limit: "maxCanonicalBytes", maximum, actual };
  throw cardError("CARD_LIMIT_EXCEEDED", "Canonical character data is too large", details);
}
