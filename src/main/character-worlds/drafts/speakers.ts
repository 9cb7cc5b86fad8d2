import { type Db, RevisionRows, type SessionAuthority, speakerOfLatestAnswer } from "../../store/index.ts";

/** A character that the user made or imported: it is talked with, where an official one works in its trade. */
export function isOwnCharacter(db: Db, ownerScope: string, revisionId: string): boolean {
  const head = new RevisionRows(db, "character").head(ownerScope, revisionId);
  return head !== undefined && head.source_kind !== "official";
}

/** The name of the user's own character of this revision, when its card reads otherwise in the library by now. */
export function changedCardOf(db: Db, ownerScope: string, revisionId: string): string | undefined {
  const rows = new RevisionRows(db, "character");
  const head = rows.head(ownerScope, revisionId);
  const entity = head && rows.entity(ownerScope, head.entity_id);
  const current = entity && rows.head(ownerScope, entity.current_revision_id);
  const isChanged = current?.source_kind !== "official" && current?.canonical_hash !== head?.canonical_hash;
  return isChanged ? current?.display_name : undefined;
}

/**
 * The names of whoever gave the latest answer and of whoever gives the next one; null for the assistant itself. Or the
 * character that goes on, with another text on its card.
 */
export type SpeakerChange =
  { readonly from: string | null; readonly to: string | null } | { readonly revised: string };

/** Null where the same speaker goes on as it was. */
export function speakerChange(
  db: Db,
  { sessionId, ownerScope }: SessionAuthority,
  nextRevisionId: string | null,
): SpeakerChange | null {
  const latest = speakerOfLatestAnswer(db, sessionId);
  if (latest === undefined || latest === nextRevisionId) return null;
  const headOf = (id: string | null) =>
    id ? new RevisionRows(db, "character").head(ownerScope, id) : undefined;
  const [before, next] = [headOf(latest), headOf(nextRevisionId)];
  if (before?.entity_id !== next?.entity_id)
    return { from: before?.display_name ?? null, to: next?.display_name ?? null };
  return next && before?.canonical_hash !== next.canonical_hash ? { revised: next.display_name } : null;
}
