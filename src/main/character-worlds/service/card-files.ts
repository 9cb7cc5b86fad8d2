import { validFileName } from "../destination/index.ts";
import {
  buildCanonicalV3,
  buildExportLossReport,
  readExactOriginal,
  readImportedFile,
} from "../export/index.ts";
import type { CharacterRevision, CharacterWorldsRepository } from "../library/index.ts";
import { replaceCardInPng } from "../png/index.ts";

const MAX_FILE_STEM_LENGTH = 80;
const UNNAMED_STEM = "character-card";

/**
 * The imported file itself where that is still true to the revision, else a V3 card of the revision's texts with all
 * else that the imported card held, in its picture where it came in one; and what is lost by that.
 */
export function exportedCardOf(repository: CharacterWorldsRepository, revision: CharacterRevision) {
  const { blobs } = repository;
  const imported = repository.importedRevisionOf(revision);
  const { source, cardAssets } = imported ?? revision;
  const exported = { ...revision, source, cardAssets };
  const original = readExactOriginal(blobs, exported);
  if (original) {
    const lossReport = buildExportLossReport(exported, { mode: "original" });
    return { mode: "original" as const, bytes: original, container: source.container, lossReport };
  }
  const mode = "canonical_v3" as const;
  const card = buildCanonicalV3(exported);
  const file = source.container === "json" ? null : readImportedFile(blobs, exported);
  const picture = file && replaceCardInPng(file, card.bytes);
  const container = picture ? source.container : "json";
  const pinsWorldBook = revision.characterBookRevisionId !== null;
  const lossReport = buildExportLossReport(exported, { ...card, mode, container, pinsWorldBook });
  return { mode, bytes: picture ?? card.bytes, container, lossReport };
}

/** The ending follows what would be written: without its stored file, an imported picture goes out as JSON. */
export function exportFileNameOf(repository: CharacterWorldsRepository, revision: CharacterRevision) {
  const { container: extension } = exportedCardOf(repository, revision);
  const fileName = `${safeFileStem(revision.displayName)}.${extension}`;
  // Some names are those of devices: no file can be called "con.json" everywhere.
  return { fileName: validFileName(fileName) ? fileName : `${UNNAMED_STEM}.${extension}`, extension };
}

/** Without leading dots, since the export refuses a hidden name. */
function safeFileStem(name: string): string {
  const allowed = [...name].filter((character) => character >= " " && !'\x7f/\\:*?"<>|'.includes(character));
  const stem = allowed
    .join("")
    .trim()
    .replace(/^[.\s]+/, "")
    .slice(0, MAX_FILE_STEM_LENGTH);
  return stem.replace(/[\ud800-\udbff]$/, "") || UNNAMED_STEM;
}
