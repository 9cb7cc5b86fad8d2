import type { LooseRecord } from "../runtime-events/index.ts";
import { recordOf } from "../values/index.ts";

export type DraftHolder = { readonly meta?: LooseRecord | null; readonly record?: LooseRecord | null };
export type DraftSignature = Record<"originalText" | "title" | "scheduleText" | "rrule", string>;

/** What a card with a proposed schedule proposes; null for every other message. */
export function scheduledDraftSignature(item: DraftHolder): DraftSignature | null {
  const card = recordOf(item.meta?.scheduledDraft) ?? recordOf(recordOf(item.record?.meta)?.scheduledDraft);
  if (!card) return null;
  const draft = recordOf(card.draft) ?? card;
  return {
    originalText: firstText(card.originalText, draft.originalText),
    title: firstText(card.prompt, card.title, draft.prompt, draft.title),
    scheduleText: firstText(card.scheduleText, card.summary, draft.scheduleText, draft.summary),
    rrule: firstText(card.rrule, draft.rrule),
  };
}

function firstText(...values: unknown[]): string {
  const text = values.find((value) => typeof value === "string" && value.trim());
  return typeof text === "string" ? text.replace(/\s+/g, " ").trim() : "";
}
