import type { ShownMessage } from "../../../../shared/channels/index.ts";
import { recordOf, textOf } from "../../model/index.ts";
import { normalizedText } from "./message.ts";

type Signature = Record<"originalText" | "title" | "scheduleText" | "rrule", string>;

/** What a card with a proposed schedule proposes; null for every other message. */
export function scheduledDraftSignature({ meta, record }: ShownMessage): Signature | null {
  const holder = recordOf(meta?.scheduledDraft) ?? recordOf(recordOf(record?.meta)?.scheduledDraft);
  if (!holder) return null;
  const draft = recordOf(holder.draft) ?? holder;
  const first = (...values: unknown[]): string => normalizedText(values.map(textOf).find(Boolean) ?? "");
  return {
    originalText: first(holder.originalText, draft.originalText),
    title: first(holder.prompt, holder.title, draft.prompt, draft.title),
    scheduleText: first(holder.scheduleText, holder.summary, draft.scheduleText, draft.summary),
    rrule: first(holder.rrule, draft.rrule),
  };
}

/** Whether both are the card of one proposal, whichever turns they came with. */
export function scheduledDraftsMatch(one: ShownMessage, other: ShownMessage): boolean {
  const a = scheduledDraftSignature(one);
  const b = scheduledDraftSignature(other);
  if (!a || !b || a.title !== b.title) return false;
  const facts = ["originalText", "scheduleText", "rrule"] as const;
  const isSame = facts.every((fact) => a[fact] === b[fact]);
  // Without a title nothing but full agreement will do, and a title alone may stand on two schedules.
  const mayBeSame = a.title !== "" && facts.every((fact) => !a[fact] || !b[fact] || a[fact] === b[fact]);
  return (isSame || mayBeSame) && facts.some((fact) => a[fact] || b[fact]);
}
