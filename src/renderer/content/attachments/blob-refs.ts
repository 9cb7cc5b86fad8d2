import { recordOf } from "../../../shared/values/index.ts";

const HASH = /^[\da-f]{64}$/;

/**
 * A copy of a stored message in which every large value that was moved into the blob store is the address of its
 * blob. A reference that names no blob is left as it is: parts of a message are written by models and strangers.
 */
export function hydrateBlobRefs<Value>(value: Value): Value {
  return hydrate(value) as Value;
}

function hydrate(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(hydrate);
  const record = recordOf(value);
  if (!record) return value;
  const { __blobRef: hash, mime } = record;
  if (typeof hash === "string" && HASH.test(hash))
    return `app-blob://${hash}${typeof mime === "string" && mime ? `?t=${encodeURIComponent(mime)}` : ""}`;
  return Object.fromEntries(Object.entries(record).map(([name, item]) => [name, hydrate(item)]));
}
