export type { BlobReplacement } from "./atomic-replace.ts";
export {
  collectBlobRefs,
  collectRefs,
  isBlobHash,
  isBlobRef,
} from "./blob-reference.ts";
export { BlobStore } from "./blob-store.ts";
export { cataloguedBytes, holdBlob } from "./catalogue.ts";
export { externalize } from "./externalize.ts";
