import { fieldsOf } from "../../../shared/values/index.ts";
import { FIELD_DEFINITIONS } from "../cards/index.ts";
import {
  type AssetDescriptor,
  type CharacterCanonical,
  isJsonObject,
  type JsonObject,
  type JsonValue,
  type RevisionSource,
} from "../plain-data/index.ts";

/** What an export reads of a stored character revision. */
export interface ExportedRevision {
  readonly contentHash: string;
  readonly canonical: Partial<CharacterCanonical>;
  readonly cardAssets: readonly AssetDescriptor[];
  readonly source: RevisionSource;
}

/** The card keys that stand for canonical fields. An export writes these from the character, never from the card. */
const KNOWN_FIELDS: ReadonlySet<string> = new Set(FIELD_DEFINITIONS.flatMap(({ keys }) => keys));
const ENVELOPE_KEYS: ReadonlySet<string> = new Set(["spec", "spec_version", "data"]);

/** The document that a source keeps of its import. All of it is empty for a revision made in the application. */
export interface ImportedCard {
  readonly root: JsonObject;
  /** The object with the character's fields, and its pointer. */
  readonly fields: JsonObject;
  readonly fieldsPointer: "" | "/data";
  /** Its members that are no canonical field: the lorebook, extensions, whatever else. */
  readonly otherFields: JsonObject;
  /** What stood beside `spec`, `spec_version` and `data`. */
  readonly otherRootMembers: JsonObject;
}

export function importedCardOf(source: RevisionSource): ImportedCard {
  // A source is stored as JSON, so whatever it holds is a JSON value.
  const root = objectOf(fieldsOf(source.preserved).data as JsonValue | undefined);
  const isV1 = source.format === "v1_json";
  const fields = isV1 ? root : objectOf(root.data);
  return {
    root,
    fields,
    fieldsPointer: isV1 ? "" : "/data",
    otherFields: without(fields, KNOWN_FIELDS),
    otherRootMembers: isV1 ? {} : without(root, ENVELOPE_KEYS),
  };
}

function objectOf(value: JsonValue | undefined): JsonObject {
  return isJsonObject(value) ? value : {};
}

function without(object: JsonObject, keys: ReadonlySet<string>): JsonObject {
  return Object.fromEntries(Object.entries(object).filter(([key]) => !keys.has(key)));
}
