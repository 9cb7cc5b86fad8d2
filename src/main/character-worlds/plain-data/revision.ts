import { types } from "node:util";
import type { CharacterCard } from "../../../shared/channels/index.ts";
import { fieldsOf } from "../../../shared/values/index.ts";
import {
  codedError,
  MAX_CHARACTER_CANONICAL_BYTES,
  MAX_CHARACTER_SOURCE_BYTES,
  MAX_CHARACTER_TEXT_FIELD_BYTES,
} from "../limits/index.ts";
import { hashOfJson, packJson, requiredString, stableJson } from "./codec.ts";
import { DANGEROUS_KEYS, isBareRecord, storedMember } from "./json-value.ts";

/** The purpose under which the imported file is linked to its revision. */
export const ORIGINAL_CARD_PURPOSE = "character-card-original";

/** A character as it is stored, whatever card it came from. `name` is trimmed and never empty. */
export type CharacterCanonical = CharacterCard;

export interface AssetDescriptor {
  readonly hash: string;
  readonly bytes: number;
  readonly mime: string | null;
  readonly purpose: string;
}

/**
 * Where a revision came from. Further members are kept as the writer gave them: an import adds `original`,
 * `originalCanonicalHash`, `preserved`, `compatibility` and `provenance`.
 */
export interface RevisionSource {
  readonly kind: string;
  readonly format: string;
  readonly container: string;
  readonly [member: string]: unknown;
}

/** Holds no text of the revision: a worker hands it over for large cards. */
export interface PreparedRevision {
  readonly displayName: string;
  /** This and the next are gzip, for the columns. */
  readonly canonicalJson: Uint8Array;
  readonly sourceJson: Uint8Array;
  readonly source: Pick<RevisionSource, "kind" | "format" | "container">;
  /** Null unless the file that the source names as its original is among the assets. */
  readonly originalHash: string | null;
  /** Covers the canonical record alone. */
  readonly canonicalHash: string;
  /** Covers the canonical record, the source and the assets. */
  readonly revisionHash: string;
}

/** What differs between the revisions of characters, personas and world books. */
export interface RevisionBounds {
  readonly maxCanonicalBytes: number;
  readonly maxSourceBytes: number;
  readonly tooLargeCode: string;
  readonly originalPurpose: string;
}

export const CHARACTER_REVISION_BOUNDS: RevisionBounds = {
  maxCanonicalBytes: MAX_CHARACTER_CANONICAL_BYTES,
  maxSourceBytes: MAX_CHARACTER_SOURCE_BYTES,
  tooLargeCode: "CHARACTER_DATA_TOO_LARGE",
  originalPurpose: ORIGINAL_CARD_PURPOSE,
};

/** The columns and hashes of a new revision. `assets` are hashed in the order given. Nothing is written. */
export function prepareRevision(
  canonical: unknown,
  source: unknown,
  defaultKind: string,
  assets: readonly AssetDescriptor[],
  bounds = CHARACTER_REVISION_BOUNDS,
): PreparedRevision {
  const packedCanonical = packJson(canonical, bounds.maxCanonicalBytes, "canonical", bounds.tooLargeCode);
  assertPlainStructure(source);
  const wholeSource = normalizeSource(source, defaultKind);
  const packedSource = packJson(wholeSource, bounds.maxSourceBytes, "source", bounds.tooLargeCode);
  const descriptors = assets.map(({ hash, bytes, mime, purpose }) => ({ hash, bytes, mime, purpose }));
  const { kind, format, container } = wholeSource;
  return {
    displayName: displayNameOf(canonical),
    canonicalJson: packedCanonical.packed,
    sourceJson: packedSource.packed,
    source: { kind, format, container },
    originalHash: originalAssetOf(wholeSource, descriptors, bounds.originalPurpose)?.hash ?? null,
    canonicalHash: hashOfJson(packedCanonical.json),
    // Equal to the stable JSON of the record of all three, without writing the two large ones again.
    revisionHash: hashOfJson(
      ...[`{"assets":${stableJson(descriptors)},"canonical":`, packedCanonical.json],
      ...[',"source":', packedSource.json, "}"],
    ),
  };
}

/** The asset that holds the file which the source names as its original. */
export function originalAssetOf(
  source: RevisionSource,
  assets: readonly AssetDescriptor[],
  purpose = ORIGINAL_CARD_PURPOSE,
): AssetDescriptor | null {
  const { hash, bytes } = fieldsOf(source.original);
  if (typeof hash !== "string" || !/^[0-9a-f]{64}$/.test(hash)) return null;
  return (
    assets.find((asset) => asset.hash === hash && asset.bytes === bytes && asset.purpose === purpose) ?? null
  );
}

export function displayNameOf(canonical: unknown): string {
  const { displayName, name, profile } = fieldsOf(canonical);
  const text = requiredString(displayName || name || fieldsOf(profile).name, "canonical display name");
  const actual = Buffer.byteLength(text);
  const limit = MAX_CHARACTER_TEXT_FIELD_BYTES;
  if (actual > limit)
    throw codedError("CHARACTER_DATA_TOO_LARGE", "display name is too large", { limit, actual });
  return text;
}

export function normalizeSource(source: unknown, defaultKind = "edited"): RevisionSource {
  const given = fieldsOf(source);
  return {
    ...given,
    kind: requiredString(given.kind || defaultKind, "source.kind"),
    format: requiredString(given.format || "tovix", "source.format"),
    container: requiredString(given.container || "json", "source.container"),
  };
}

/** Looks only at how members are declared, so that no getter or proxy of the value runs. Sizes are not checked. */
export function assertPlainStructure(value: unknown): void {
  checkStructure(value, new Set());
}

function checkStructure(value: unknown, ancestors: Set<object>): void {
  if (typeof value !== "object" || value === null) return;
  if (types.isProxy(value)) throw invalidSource("Source data must not contain Proxy objects");
  if (ancestors.has(value)) throw invalidSource("Source data must not contain cycles");
  ancestors.add(value);
  for (const member of Array.isArray(value) ? elementsOf(value) : membersOf(value))
    checkStructure(member, ancestors);
  ancestors.delete(value);
}

function* elementsOf(array: unknown[]): Generator<unknown> {
  for (let index = 0; index < array.length; index++) {
    const element = storedMember(array, index);
    if (!element) throw invalidSource("Source arrays must contain plain values");
    yield element.value;
  }
}

function* membersOf(record: object): Generator<unknown> {
  if (!isBareRecord(record)) throw invalidSource("Source data must contain only plain objects");
  for (const key of Reflect.ownKeys(record)) {
    if (typeof key !== "string") throw invalidSource("Source data contains a symbol key");
    if (DANGEROUS_KEYS.has(key)) throw invalidSource("Source data contains a dangerous key");
    const member = storedMember(record, key);
    if (!member) throw invalidSource("Source properties must be enumerable data values");
    yield member.value;
  }
}

function invalidSource(message: string): Error {
  return codedError("CHARACTER_DATA_INVALID", message);
}
