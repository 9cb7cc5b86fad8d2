export type { BlobReplacement } from "./atomic-replace.ts";
export {
  type BlobRef,
  collectBlobRefs,
  collectRefs,
  isBlobHash,
  isBlobRef,
  REF_KEY,
} from "./blob-reference.ts";
export { BlobStore } from "./blob-store.ts";
export { externalize, INLINE_THRESHOLD, type StoredBlob } from "./externalize.ts";
