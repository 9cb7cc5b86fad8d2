import type { BlobRef } from "../../../shared/records/index.ts";

const REF_KEY = "__blobRef";

export function isBlobHash(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f]{64}$/.test(value);
}

/**
 * Models and strangers write parts of a message, and a reference ends as a file that may be removed: whatever
 * isn't exactly what `externalize` makes is plain data.
 */
export function isBlobRef(value: unknown): value is BlobRef {
  if (typeof value !== "object" || value === null || Array.isArray(value)) return false;
  const { [REF_KEY]: hash, mime, bytes } = value as Record<string, unknown>;
  return (
    isBlobHash(hash) &&
    Number.isSafeInteger(bytes) &&
    Number(bytes) >= 0 &&
    (mime === null || typeof mime === "string")
  );
}

/** Every reference in a value, by hash; of several with one hash the first counts. */
export function collectBlobRefs(value: unknown): Map<string, BlobRef> {
  const found = new Map<string, BlobRef>();
  const visit = (item: unknown): void => {
    if (typeof item !== "object" || item === null) return;
    if (isBlobRef(item)) {
      if (!found.has(item.__blobRef)) found.set(item.__blobRef, item);
      return;
    }
    for (const child of Object.values(item)) visit(child);
  };
  visit(value);
  return found;
}

export function collectRefs(value: unknown): Set<string> {
  return new Set(collectBlobRefs(value).keys());
}
