/*
 * Fetches the bytes of a revision's asset by hash, all of them or none.
 */
import type { BlobStore } from "../../store/index.ts";
import { codedError } from "../limits/index.ts";
import type { AssetDescriptor } from "../plain-data/index.ts";

/** Throws when the stored file is missing or damaged. */
export function readAsset(blobs: BlobStore, { hash, bytes, purpose }: AssetDescriptor): Buffer {
  const data = blobs.verify(hash, bytes) ? blobs.read(hash) : null;
  // Compared again because the read comes after the check; null fails here too.
  if (data?.length === bytes) return data;
  throw codedError("CHARACTER_ASSET_UNAVAILABLE", "Revision asset bytes are unavailable", { hash, purpose });
}
