import { validFileName } from "../destination/index.ts";
import { buildCanonicalV3, buildExportLossReport, readExactOriginal } from "../export/index.ts";
import type { CharacterRevision, CharacterWorldsRepository } from "../library/index.ts";

const MAX_FILE_STEM_LENGTH = 80;
const UNNAMED_STEM = "character-card";

/** The imported file itself where that is still true to the revision, else a V3 card; and what that loses. */
export function exportedCardOf(repository: CharacterWorldsRepository, revision: CharacterRevision) {
  const original = readExactOriginal(repository.blobs, revision);
  const output = original
    ? ({ mode: "original", bytes: original } as const)
    : ({ mode: "canonical_v3", ...buildCanonicalV3(revision) } as const);
  const lossReport = buildExportLossReport(revision, output, {
    importedSource: repository.importedSourceBefore(revision),
    pinsWorldBook: revision.characterBookRevisionId !== null,
  });
  return { mode: output.mode, bytes: output.bytes, lossReport };
}

/** The ending follows what would be written: without its stored file, an imported picture goes out as JSON. */
export function exportFileNameOf(repository: CharacterWorldsRepository, revision: CharacterRevision) {
  const { container } = revision.source;
  const isPicture = container !== "json" && readExactOriginal(repository.blobs, revision) !== null;
  const extension = isPicture ? (container === "apng" ? "apng" : "png") : "json";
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
