/*
 * Checks an untyped list of assets and turns it into hashed copies without repeats. The entries
 * are taken one by one with the byte total so far, so the one that would cross a limit is refused
 * before it is copied or hashed. The first failure throws, and no partial list is returned.
 */
import { compareCodeUnits, isPlainRecord } from "../../../shared/values/index.ts";
import {
  CHARACTER_ASSET_LIMITS_VERSION,
  codedError,
  MAX_CHARACTER_ASSET_BYTES,
  MAX_CHARACTER_ASSET_COUNT,
  MAX_CHARACTER_ASSET_MIME_BYTES,
  MAX_CHARACTER_ASSET_PURPOSE_BYTES,
  MAX_CHARACTER_ASSET_TOTAL_BYTES,
} from "../limits/index.ts";
import { type AssetDescriptor, sha256Hex, stableJson } from "../plain-data/index.ts";

export interface PreparedAsset extends AssetDescriptor {
  /** A copy: the caller's buffer may change, the hashed bytes must not. */
  readonly data: Buffer;
}

const limitsVersion = CHARACTER_ASSET_LIMITS_VERSION;

/** One for each content and purpose, in an order that does not depend on the input's: revision hashes cover it. */
export function prepareAssets(assets: unknown): PreparedAsset[] {
  if (!Array.isArray(assets)) throw invalid("assets must be an array", null, "assets");
  assertWithin("count", MAX_CHARACTER_ASSET_COUNT, assets.length, {});
  const prepared = new Map<string, PreparedAsset>();
  let total = 0;
  for (const [index, given] of assets.entries()) {
    const asset = prepareAsset(given, index, total);
    // Repeats count as well: five references to one 32 MiB file come to 160 MiB, so the fifth is
    // refused under the limit of 128 MiB.
    total += asset.bytes;
    const key = `${asset.hash}:${asset.purpose}`;
    // The first of a key stays, and later ones must agree on the MIME, where null and "image/png"
    // differ. The same bytes under another purpose are an entry of their own.
    const earlier = prepared.get(key) ?? asset;
    if (earlier.mime !== asset.mime)
      throw invalid("duplicate asset references must use the same MIME", index, "mime");
    prepared.set(key, earlier);
  }
  // No two entries share both hash and purpose, so these strings never tie and the input's order
  // cannot show through.
  const orderOf = ({ hash, bytes, mime, purpose }: PreparedAsset) =>
    stableJson({ hash, bytes, mime, purpose });
  return [...prepared.values()].sort((left, right) => compareCodeUnits(orderOf(left), orderOf(right)));
}

function prepareAsset(asset: unknown, index: number, bytesBefore: number): PreparedAsset {
  if (!isPlainRecord(asset)) throw invalid("asset must be an object", index, "asset");
  const { purpose, mime = null } = asset;
  // The first of the three names that is neither null nor undefined counts. Here `bytes` is the
  // content, in the result it is the length.
  const content = asset.data ?? asset.buffer ?? asset.bytes;
  if (!(content instanceof Uint8Array)) throw invalid("asset data must be bytes", index, "data");
  assertWithin("perAssetBytes", MAX_CHARACTER_ASSET_BYTES, content.length, { index });
  assertWithin("aggregateBytes", MAX_CHARACTER_ASSET_TOTAL_BYTES, bytesBefore + content.length, { index });
  if (typeof purpose !== "string" || !purpose) throw invalid("asset purpose is required", index, "purpose");
  // Measured in UTF-8 bytes, not characters: "é" counts as 2.
  assertWithin("purposeBytes", MAX_CHARACTER_ASSET_PURPOSE_BYTES, Buffer.byteLength(purpose), { index });
  if (mime !== null && typeof mime !== "string")
    throw invalid("asset MIME must be a string or null", index, "mime");
  assertWithin("mimeBytes", MAX_CHARACTER_ASSET_MIME_BYTES, Buffer.byteLength(mime ?? ""), { index });
  const data = Buffer.from(content);
  return { hash: sha256Hex(data), bytes: data.length, mime, purpose, data };
}

function invalid(message: string, index: number | null, field: string): Error {
  return codedError("CHARACTER_ASSET_INVALID", message, { limitsVersion, index, field });
}

/**
 * The limit itself is allowed: 1000 assets pass and 1001 throw.
 */
function assertWithin(limitKind: string, limit: number, actual: number, where: { index?: number }): void {
  if (actual <= limit) return;
  const details = { limitsVersion, limitKind, limit, actual, ...where };
  throw codedError(
    "CHARACTER_ASSET_LIMIT_EXCEEDED",
    `Character asset ${limitKind} exceeds ${limit}`,
    details,
  );
}
