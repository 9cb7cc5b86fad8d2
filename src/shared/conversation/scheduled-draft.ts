import type { TurnMeta } from "../records/index.ts";
import type { Stored } from "../values/index.ts";
import { recordOf } from "../values/index.ts";

type DraftMeta = Stored<Pick<TurnMeta, "scheduledDraft">> | null;
export type DraftHolder = {
  readonly meta?: DraftMeta;
  readonly record?: { readonly meta?: DraftMeta } | null;
};
export type DraftSignature = Record<
  "originalText" | "title" | "scheduleText" | "rrule" | "createdAt",
  string
>;

/** What a card with a proposed schedule proposes; null for every other message. */
export function scheduledDraftSignature(item: DraftHolder): DraftSignature | null {
  // Cards of earlier versions name these things differently.
  const card = recordOf(item.meta?.scheduledDraft ?? item.record?.meta?.scheduledDraft);
  if (!card) return null;
  const draft = recordOf(card.draft) ?? card;
  return {
    originalText: firstText(card.originalText, draft.originalText),
    title: firstText(card.prompt, card.title, draft.prompt, draft.title),
    scheduleText: firstText(card.scheduleText, card.summary, draft.scheduleText, draft.summary),
    rrule: firstText(card.rrule, draft.rrule),
    // The same wish may be offered again.
    createdAt: firstText(card.createdAt),
  };
}

function firstText(...values: unknown[]): string {
  const text = values.find((value) => typeof value === "string" && value.trim());
  return typeof text === "string" ? text.replace(/\s+/g, " ").trim() : "";
}
