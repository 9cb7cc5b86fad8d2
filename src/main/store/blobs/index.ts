
export {
  collectBlobRefs,
  collectRefs,
  isBlobHash,
  isBlobRef,
} from "./blob-reference.ts";
export { BlobStore } from "./blob-store.ts";
export { externalize } from "./externalize.ts";
