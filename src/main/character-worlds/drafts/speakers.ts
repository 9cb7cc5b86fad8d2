import { type Db, RevisionRows, type SessionAuthority, speakerOfLatestAnswer } from "../../store/index.ts";

/** A character that the user made or imported: it is talked with, where an official one works in its trade. */
export function isOwnCharacter(db: Db, ownerScope: string, revisionId: string): boolean {
  const head = new RevisionRows(db, "character").head(ownerScope, revisionId);
  return head !== undefined && head.source_kind !== "official";
}

/** The names of whoever gave the latest answer and of whoever gives the next one; null for the assistant itself. */
export interface SpeakerChange {
  readonly from: string | null;
  readonly to: string | null;
}

/** Null where the same speaker goes on, also as a newer revision of the same character. */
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
  if (before?.entity_id === next?.entity_id) return null;
  return { from: before?.display_name ?? null, to: next?.display_name ?? null };
}
