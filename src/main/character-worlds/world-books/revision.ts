import { MAX_WORLD_BOOK_CANONICAL_BYTES, MAX_WORLD_BOOK_SOURCE_BYTES } from "../limits/index.ts";
import {
  type AssetDescriptor,
  type PreparedRevision,
  prepareRevision,
  type RevisionBounds,
} from "../plain-data/index.ts";
import { assertWorldBookData } from "./guard.ts";
import { normalizeWorldBookCanonical } from "./model.ts";

const REVISION_BOUNDS: RevisionBounds = {
  maxCanonicalBytes: MAX_WORLD_BOOK_CANONICAL_BYTES,
  maxSourceBytes: MAX_WORLD_BOOK_SOURCE_BYTES,
  tooLargeCode: "WORLD_BOOK_DATA_TOO_LARGE",
  originalPurpose: "world-book-original",
};

/**
 * The columns and hashes of a book's new revision. Normalizing writes out every default of every entry, so a book that
 * was within the limits as its author wrote it can be beyond them in its stored shape.
 */
export function prepareWorldBookRevision(
  canonical: unknown,
  source: unknown,
  defaultKind: string,
  assets: readonly AssetDescriptor[],
): PreparedRevision {
  const book = normalizeWorldBookCanonical(canonical);
  if (typeof source === "object") assertWorldBookData(source);
  return prepareRevision(book, source, defaultKind, assets, REVISION_BOUNDS);
}
