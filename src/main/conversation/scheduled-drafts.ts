import type { LooseRecord } from "../../shared/runtime-events/index.ts";

type DraftHolder = { readonly meta?: LooseRecord | null; readonly record?: LooseRecord | null };
type DraftSignature = Record<"originalText" | "title" | "scheduleText" | "rrule", string>;

/** Whether two messages carry the card of the same proposed schedule. */
export function scheduledDraftsMatch(one: DraftHolder, other: DraftHolder): boolean {
  const a = signatureOf(one);
  const b = signatureOf(other);
  if (!a || !b || !a.title || a.title !== b.title) return false;
  const facts = ["originalText", "scheduleText", "rrule"] as const;
  const differ = facts.some((fact) => a[fact] && b[fact] && a[fact] !== b[fact]);
  // A title alone may stand on two different schedules.
  return !differ && facts.some((fact) => a[fact] || b[fact]);
}

function signatureOf(item: DraftHolder): DraftSignature | null {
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

function recordOf(value: unknown): LooseRecord | null {
  return typeof value === "object" && value !== null && !Array.isArray(value) ? (value as LooseRecord) : null;
}

function firstText(...values: unknown[]): string {
  const text = values.find((value) => typeof value === "string" && value.trim());
  return typeof text === "string" ? text.replace(/\s+/g, " ").trim() : "";
}
