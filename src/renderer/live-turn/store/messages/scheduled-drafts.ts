import { scheduledDraftSignature } from "../../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../../shared/records/index.ts";

/** Whether both are the card of one proposal, whichever turns they came with. */
export function scheduledDraftsMatch(one: ConversationMessage, other: ConversationMessage): boolean {
  const a = scheduledDraftSignature(one);
  const b = scheduledDraftSignature(other);
  if (!a || !b || a.title !== b.title) return false;
  const facts = ["originalText", "scheduleText", "rrule", "createdAt"] as const;
  const isSame = facts.every((fact) => a[fact] === b[fact]);
  // Without a title nothing but full agreement will do, and a title alone may stand on two schedules.
  const mayBeSame = a.title !== "" && facts.every((fact) => !a[fact] || !b[fact] || a[fact] === b[fact]);
  return (isSame || mayBeSame) && facts.some((fact) => a[fact] || b[fact]);
}
