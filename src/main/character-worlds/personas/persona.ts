/*
 * Checks a persona's data, brings it into canonical form and prepares it as a revision. The data
 * is first walked as a whole for plain, bounded JSON, and just then are its fields read, because
 * reading assumes that no getter or proxy is left. Faults of form and breaches of limits have
 * separate codes, made by invalidData and assertAtMost; the shared walk gets the same two
 * functions through DATA_RULES, so both stages fail alike.
 */
import { isPlainRecord, type LooseRecord, textOf } from "../../../shared/values/index.ts";
import * as limits from "../limits/index.ts";
import {
  type AssetDescriptor,
  assertBoundedData,
  codePointLength,
  type DataRules,
  type PreparedRevision,
  prepareRevision,
  type RevisionBounds,
  requiredString,
} from "../plain-data/index.ts";

/**
 * These two lists drive the type, the known keys and the normalization, so a field added here is
 * handled in all three.
 */
const TEXT_FIELDS = ["identity", "background", "communicationStyle"] as const;
const LIST_FIELDS = ["expertise", "goals", "preferences", "constraints"] as const;
/**
 * Known keys are held back from the copying of further keys. That copy is spread last, so without
 * this set the raw name would replace the trimmed one and a null identity would come back.
 */
const KNOWN_CANONICAL_KEYS = new Set([
  "schemaVersion",
  "name",
  "description",
  ...TEXT_FIELDS,
  ...LIST_FIELDS,
]);

/** Refused at the top level, in any case of letters, so that no reader takes a persona for a right or a login. */
const AUTH_SHAPED_KEYS = new Set([
  ...["account", "accountid", "userid", "role", "roles", "permission", "permissions", "token", "tokens"],
  ...["auth", "authorization", "credential", "credentials", "password", "apikey", "secret"],
  ...["sessionid", "sessiontoken"],
]);

/** Who the user is in a role-play. Further top-level keys are kept as inert data. */
export type PersonaCanonical = {
  readonly schemaVersion: number;
  readonly name: string;
  readonly description: string;
} & { readonly [Field in (typeof TEXT_FIELDS)[number]]?: string } & {
  readonly [Field in (typeof LIST_FIELDS)[number]]?: readonly string[];
};

/**
 * invalidData and assertAtMost are function declarations further down, which are hoisted and so
 * can be used here.
 */
const DATA_RULES: DataRules = {
  noun: "Persona",
  stringChars: limits.MAX_PERSONA_STRING_CHARS,
  dataDepth: limits.MAX_PERSONA_DATA_DEPTH,
  dataNodes: limits.MAX_PERSONA_DATA_NODES,
  dataArrayLength: limits.MAX_PERSONA_DATA_ARRAY_LENGTH,
  invalidData,
  assertAtMost,
};

const REVISION_BOUNDS: RevisionBounds = {
  maxCanonicalBytes: limits.MAX_PERSONA_CANONICAL_BYTES,
  maxSourceBytes: limits.MAX_PERSONA_SOURCE_BYTES,
  tooLargeCode: "PERSONA_DATA_TOO_LARGE",
  originalPurpose: "persona-original",
};

export function normalizePersonaCanonical(input: unknown): PersonaCanonical {
  // Has to stay first, since the steps below read the input's keys and values directly.
  assertBoundedData(input, DATA_RULES);
  // Strings, numbers, null and lists are valid JSON data and pass the walk, so they are turned
  // away here. The empty path means the root.
  if (!isPlainRecord(input)) throw invalidData("Persona canonical data must be a plain object", { path: "" });
  // Letters are lowered but nothing else is changed: ApiKey is refused as apikey, while api_key
  // does not match.
  const key = Object.keys(input).find((name) => AUTH_SHAPED_KEYS.has(name.toLowerCase()));
  if (key !== undefined)
    throw invalidData(
      "Persona data must not contain authorization-shaped fields: a persona is narrative context only",
      { key },
    );
  // Null and undefined both count as absent, so the field is left out instead of failing the check
  // for a string or a list.
  const isGiven = (field: string) => input[field] !== undefined && input[field] !== null;
  // The input's schemaVersion is ignored in favour of the current one. Name and description are
  // measured after they were cleaned, and no text is cut to fit: too long means refused.
  return {
    schemaVersion: limits.PERSONA_SCHEMA_VERSION,
    name: boundedText(requiredString(input.name, "name"), "name", limits.MAX_PERSONA_NAME_CHARS),
    description: boundedText(textOf(input.description), "description", limits.MAX_PERSONA_DESCRIPTION_CHARS),
    ...Object.fromEntries([
      ...TEXT_FIELDS.filter(isGiven).map((field) => [field, readText(field, input[field])]),
      ...LIST_FIELDS.filter(isGiven).map((field) => [field, readList(field, input[field])]),
      ...Object.entries(input).filter(([name]) => !KNOWN_CANONICAL_KEYS.has(name)),
    ]),
  };
}

/** Normalizes the persona, and packs and hashes it. Nothing is written. */
export function preparePersonaRevision(
  canonical: unknown,
  source: unknown,
  defaultKind: string,
  assets: readonly AssetDescriptor[],
): PreparedRevision {
  // Normalized before it is packed, so the hash covers the canonical form and " Sam " and "Sam"
  // hash as the same persona data.
  const persona = normalizePersonaCanonical(canonical);
  // Null also has the type "object" and passes the walk. A source that is no object goes to
  // prepareRevision as it is.
  if (typeof source === "object") assertBoundedData(source, DATA_RULES);
  return {
    ...prepareRevision(persona, source, defaultKind, assets, REVISION_BOUNDS),
    displayName: persona.name,
  };
}

function readText(key: string, value: unknown): string {
  if (typeof value !== "string") throw invalidData(`Persona ${key} must be a string`, { key });
  return boundedText(value, key, limits.MAX_PERSONA_FIELD_CHARS);
}

function readList(key: string, value: unknown): string[] {
  if (!Array.isArray(value)) throw invalidData(`Persona ${key} must be an array`, { key });
  // The number of items is checked before the items, so an overlong list is refused without
  // reading them. With the key expertise the limit is reported as expertiseItems.
  assertAtMost(`${key}Items`, limits.MAX_PERSONA_LIST_ITEMS, value.length);
  return value.map((item: unknown, index) => {
    if (typeof item !== "string") throw invalidData(`Persona ${key} must contain strings`, { key, index });
    return boundedText(item, `${key}Item`, limits.MAX_PERSONA_LIST_ITEM_CHARS);
  });
}

/**
 * Counts code points, so an emoji outside the basic plane weighs one and not two. The text is
 * returned unchanged to let callers check it in passing.
 */
function boundedText(text: string, what: string, limit: number): string {
  assertAtMost(`${what}Chars`, limit, codePointLength(text));
  return text;
}

function invalidData(message: string, details: LooseRecord): Error {
  return limits.codedError("PERSONA_DATA_INVALID", message, details);
}

/**
 * The limit is inclusive: a name of 1024 passes, and 1025 throws "Persona nameChars exceeds 1024"
 * with both numbers in the details.
 */
function assertAtMost(limitKind: string, limit: number, actual: number): void {
  if (actual <= limit) return;
  const details = { limitsVersion: limits.MAX_PERSONA_LIMITS_VERSION, limitKind, limit, actual };
  throw limits.codedError("PERSONA_LIMIT_EXCEEDED", `Persona ${limitKind} exceeds ${limit}`, details);
}
