import { type DraftHolder, scheduledDraftSignature } from "../../shared/conversation/index.ts";

/** Whether two messages carry the card of the same proposed schedule. */
export function scheduledDraftsMatch(one: DraftHolder, other: DraftHolder): boolean {
  const a = scheduledDraftSignature(one);
  const b = scheduledDraftSignature(other);
  if (!a || !b || !a.title || a.title !== b.title) return false;
  const facts = ["originalText", "scheduleText", "rrule", "createdAt"] as const;
  const differ = facts.some((fact) => a[fact] && b[fact] && a[fact] !== b[fact]);
  // A title alone may stand on two different schedules.
  return !differ && facts.some((fact) => a[fact] || b[fact]);
}
