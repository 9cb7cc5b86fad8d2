import { fieldsOf, textOf } from "../../shared/values/index.ts";

export const PACK_ID = "legal-cn-enterprise";
/** The official character whose turns need the pack. */
export const LEGAL_CHARACTER_ID = "tovix-cn-legal-counsel";
export const MAX_ARCHIVE_BYTES = 2 * 1024 ** 3;
export const MANIFEST_FILE = "manifest.json";
export const ARTICLES_FILE = "articles.jsonl";

const LEGAL_KB_SCHEMA_VERSION = 1;
const PACK_ID_PATTERN = /^[a-z][a-z0-9-]{2,79}$/;
/** A version is also the name of a folder. */
const VERSION_PATTERN = /^[A-Za-z0-9][A-Za-z0-9._+-]{0,63}$/;

export type LegalPackProgress = {
  readonly phase: "downloading" | "installing" | "indexing";
  readonly writtenBytes?: number;
  readonly totalBytes?: number;
};

export type ReportProgress = (progress: LegalPackProgress) => void;

export const isVersion = (text: string): boolean => VERSION_PATTERN.test(text);

export type LegalPackManifest = { readonly contentVersion: string };

/** Names everything that is wrong, not only the first thing. */
export function validateLegalPackManifest(
  content: unknown,
): { ok: true; manifest: LegalPackManifest } | { ok: false; errors: string[] } {
  const fields = fieldsOf(content);
  const contentVersion = textOf(fields.contentVersion).trim();
  const isCount = (value: unknown) => Number.isSafeInteger(Number(value)) && Number(value) >= 1;
  const holds = {
    PACK_ID_INVALID: PACK_ID_PATTERN.test(textOf(fields.packId).trim()),
    CONTENT_VERSION_INVALID: isVersion(contentVersion),
    SOURCE_VERSION_INVALID: isVersion(textOf(fields.sourceVersion).trim() || contentVersion),
    SCHEMA_VERSION_UNSUPPORTED: Number(fields.schemaVersion ?? 1) === LEGAL_KB_SCHEMA_VERSION,
    ARTICLE_COUNT_INVALID: isCount(fields.articleCount),
    DOCUMENT_COUNT_INVALID: isCount(fields.documentCount),
  };
  const errors = Object.entries(holds).flatMap(([code, isSound]) => (isSound ? [] : [code]));
  return errors.length > 0 ? { ok: false, errors } : { ok: true, manifest: { contentVersion } };
}
