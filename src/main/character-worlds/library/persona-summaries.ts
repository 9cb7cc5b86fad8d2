/*
 * Shapes a stored persona into the records that the page receives. The detail is the summary with
 * the metadata of the current revision added, and both still answer when that revision is null.
 */
import { textOf } from "../../../shared/values/index.ts";
import { codePointLength } from "../plain-data/index.ts";
import type { LibraryEntity, PersonaRevision } from "./records.ts";

// All that the page is told of a persona: its texts stay in the main process.

const cut = (text: string, length = 128) => text.slice(0, length);

/** `current` is null when it is missing or unreadable. */
export function summarizePersonaEntity(entity: LibraryEntity, current: PersonaRevision | null) {
  // An empty description is reported as null, not 0. Three spaces count as 3 characters, yet leave
  // the persona "incomplete".
  const description = textOf(current?.canonical.description);
  return {
    id: entity.id,
    name: cut(entity.displayName, 256),
    currentRevisionId: entity.currentRevisionId,
    archivedAt: entity.archivedAt,
    descriptionChars: codePointLength(description) || null,
    completion: entity.displayName.trim() && description.trim() ? "ready" : "incomplete",
    sourceKind: cut(current?.source.kind ?? "", 64),
  };
}

export function summarizePersonaDetail(entity: LibraryEntity, current: PersonaRevision | null) {
  return { ...summarizePersonaEntity(entity, current), revision: current && summarizeMetadata(current) };
}

/**
 * Fields are picked by name, so one added to `PersonaRevision` does not reach the page unless it
 * is also listed here.
 */
function summarizeMetadata(revision: PersonaRevision) {
  const { id, personaId, revisionNumber, contentHash, revisionHash, avatarAssetId, createdAt } = revision;
  const { kind, format, container } = revision.source;
  const source = { kind: cut(kind), format: cut(format), container: cut(container) };
  return { id, personaId, revisionNumber, contentHash, revisionHash, avatarAssetId, source, createdAt };
}
