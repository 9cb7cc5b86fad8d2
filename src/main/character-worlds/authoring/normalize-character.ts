/*
 * Turns an unchecked character object into the canonical form that is stored. Plain-data checks
 * come first, then one reader for each defined field, and last the merge of the fields, the
 * trimmed name and the surviving unknown keys into a new object. The set of known keys also serves
 * the saving of drafts, which reports other keys as unused.
 */
import { types } from "node:util";
import { FIELD_DEFINITIONS } from "../cards/index.ts";
import { CHARACTER_SCHEMA_VERSION, cardError, DEFAULT_IMPORT_LIMITS } from "../limits/index.ts";
import {
  assertPlainData,
  type CharacterCanonical,
  executableKey,
  isJsonObject,
  normalizeString,
  normalizeStringArray,
} from "../plain-data/index.ts";

const KNOWN_KEYS = new Set<string>(["schemaVersion", ...FIELD_DEFINITIONS.map(({ field }) => field)]);

export const isCharacterKey = (key: string): boolean => KNOWN_KEYS.has(key);

/**
 * A card from the editor, the agent or a pack, under the limits and with the codes of a card import. Unknown
 * top-level keys stay, unless they name executable content: those are left out and appended to `dropped`.
 */
export function normalizeCharacterCanonical(input: unknown, dropped: string[] = []): CharacterCanonical {
  // Asked before any property is read, since a proxy's traps run code on access and may answer
  // differently the next time.
  if (types.isProxy(input))
    throw cardError("CARD_JSON_INVALID", "Character canonical data must not be a Proxy");
  const card = assertPlainData(input);
  if (!isJsonObject(card))
    throw cardError("CARD_ROOT_INVALID", "Character canonical data must be a plain object");
  const fields = Object.fromEntries(
    FIELD_DEFINITIONS.map(({ field, kind }) => [field, READERS[kind](card[field], field)]),
  );
  const name = String(fields.name).trim();
  if (!name) throw cardError("CARD_ROOT_INVALID", "Character card name must be a non-empty string");
  const unknown = Object.entries(card).filter(([key]) => !isCharacterKey(key));
  dropped.push(...unknown.map(([key]) => key).filter(executableKey));
  // An incoming schemaVersion counts as known, so it is not carried over with the unknown keys.
  // These come last but can override no field, for the known keys were filtered out.
  return {
    schemaVersion: CHARACTER_SCHEMA_VERSION,
    ...fields,
    name,
    ...Object.fromEntries(unknown.filter(([key]) => !executableKey(key))),
  } as CharacterCanonical;
}

const READERS = {
  text(value: unknown, field: string): string {
    const text = normalizeString(value ?? "", DEFAULT_IMPORT_LIMITS.maxCanonicalFieldChars, field);
    if (text === null) throw wrongKind(field, "a string");
    return text;
  },
  list(value: unknown, field: string): string[] {
    // Null and undefined pass as an absent list, while "a" or {} is refused.
    if (!Array.isArray(value ?? [])) throw wrongKind(field, "an array");
    return normalizeStringArray(value, undefined, field);
  },
};

const wrongKind = (field: string, expected: string) =>
  cardError("CARD_JSON_INVALID", `Character field ${field} must be ${expected}`, { path: `/${field}` });
