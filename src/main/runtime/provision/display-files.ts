import { ATTACHMENT_FIELDS, type Attachment } from "../../../shared/records/index.ts";

/** An empty text says nothing here; the file itself knows better. */
const FILLED_FIELDS = ["path", "sourcePath", "kind", "extension", "type", "dimensions"];
const KEY_FIELDS = ["id", "path", "sourcePath", "name"] as const;

type Files = readonly (Attachment | null | undefined)[];

/** What is worth keeping of attachments, without their content. */
export function fileMetadataFromPayload(files: Files): Attachment[] {
  return present(files).map((file) => ({
    ...Object.fromEntries(
      ATTACHMENT_FIELDS.filter((field) => file[field] !== undefined).map((field) => [field, file[field]]),
    ),
    thumbnail: file.thumbnail ?? null,
  }));
}

/**
 * The files as the page shows them: what `displayFiles` says of one wins over what its file says. Without such a
 * list all files are shown.
 */
export function mergeDisplayFileMetadata(files: Files, displayFiles?: Files | null): Attachment[] {
  const sources = fileMetadataFromPayload(files);
  if (!Array.isArray(displayFiles)) return sources;
  const byKey = new Map(sources.flatMap((source) => keysOf(source).map((key) => [key, source])));
  return present(displayFiles).map((shown) => {
    const key = keysOf(shown).find((candidate) => byKey.has(candidate));
    return overlay((key && byKey.get(key)) || {}, shown);
  });
}

function overlay(source: Attachment, shown: Attachment): Attachment {
  const said = Object.entries(shown).filter(
    ([field, value]) =>
      value !== undefined && value !== null && !(FILLED_FIELDS.includes(field) && value === ""),
  );
  return { ...source, ...Object.fromEntries(said), thumbnail: shown.thumbnail || source.thumbnail || null };
}

const present = (files: Files) => files.filter((file): file is Attachment => Boolean(file));

const keysOf = (file: Attachment) =>
  KEY_FIELDS.map((field) => file[field]).filter((key): key is string => Boolean(key));
