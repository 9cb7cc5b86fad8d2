import { compareCodeUnits, fieldsOf, listOf, recordsOf } from "../../../shared/values/index.ts";
import { FIELD_DEFINITIONS } from "../cards/index.ts";
import {
  escapePointerToken,
  executableKey,
  isJsonArray,
  isJsonObject,
  type JsonObject,
  type JsonValue,
  type NumberLexeme,
  originalAssetOf,
  pointerTokens,
  type RevisionSource,
  serializePreservedJson,
  sha256Hex,
  stripExecutableKeys,
} from "../plain-data/index.ts";
import { type ExportedRevision, importedCardOf } from "./imported-card.ts";

export interface ExportBody {
  readonly bytes: Buffer;
  /** Sorted pointers into the imported card. */
  readonly omittedExecutable: readonly string[];
}

interface StoredFiles {
  read(hash: string): Buffer | null;
}

/** The imported file, when the character is still the imported one and the stored copy proves intact; else null. */
export const readExactOriginal = (blobs: StoredFiles, revision: ExportedRevision): Buffer | null =>
  revision.source.originalCanonicalHash === revision.contentHash ? readImportedFile(blobs, revision) : null;

/** Null when the stored copy is gone or was altered. */
export function readImportedFile(
  blobs: StoredFiles,
  { source, cardAssets }: Pick<ExportedRevision, "source" | "cardAssets">,
): Buffer | null {
  const original = originalAssetOf(source, cardAssets);
  if (!original) return null;
  const bytes = blobs.read(original.hash);
  return bytes?.length === original.bytes && sha256Hex(bytes) === original.hash ? bytes : null;
}

/**
 * A V3 card of the character, with everything else that the imported card held except its executable keys. The same
 * revision always gives the same bytes. A card that outgrows the import limits by this fails with their codes.
 */
export function buildCanonicalV3({ canonical, source }: ExportedRevision): ExportBody {
  const imported = importedCardOf(source);
  const data = stripExecutableKeys({
    ...imported.otherRootMembers,
    spec: "chara_card_v3",
    spec_version: "3.0",
    // The V3 format requires the first two.
    data: {
      extensions: {},
      group_only_greetings: [],
      ...imported.otherFields,
      ...canonicalFields(canonical),
    },
  });
  const json = serializePreservedJson({ schemaVersion: 1, data, numberLexemes: remapLexemes(source, data) });
  return { bytes: Buffer.from(`${json}\n`), omittedExecutable: executablePointers(imported.root, "").sort() };
}

function canonicalFields(canonical: ExportedRevision["canonical"]): JsonObject {
  const members = FIELD_DEFINITIONS.map(({ field, kind, exportKey }) => {
    const value = canonical[field];
    return [exportKey, kind === "text" ? value || "" : listOf(value)];
  });
  return Object.fromEntries(members);
}

function executablePointers(value: JsonValue, pointer: string): string[] {
  if (typeof value !== "object" || value === null) return [];
  return Object.entries(value).flatMap(([key, member]) => {
    const memberPointer = `${pointer}/${escapePointerToken(key)}`;
    return executableKey(key) ? [memberPointer] : executablePointers(member, memberPointer);
  });
}

/** The spellings of those numbers that made it into the output, under their pointers there. */
function remapLexemes(source: RevisionSource, output: JsonValue): NumberLexeme[] {
  const prefix = source.format === "v1_json" ? "/data" : "";
  const kept = new Map<string, NumberLexeme>();
  for (const { pointer: imported, lexeme } of recordsOf(fieldsOf(source.preserved).numberLexemes)) {
    if (typeof imported !== "string" || typeof lexeme !== "string") continue;
    const pointer = prefix + imported;
    const value = pointerTokens(pointer).reduce<JsonValue | undefined>(childOf, output);
    if ((value === null || typeof value === "number") && !kept.has(pointer))
      kept.set(pointer, { pointer, lexeme });
  }
  return [...kept.values()].sort((left, right) => compareCodeUnits(left.pointer, right.pointer));
}

/** A list has only its items: `length` is not a member of it. */
function childOf(parent: JsonValue | undefined, token: string): JsonValue | undefined {
  if (isJsonArray(parent)) return parent[Number(token)];
  return isJsonObject(parent) && Object.hasOwn(parent, token) ? parent[token] : undefined;
}
