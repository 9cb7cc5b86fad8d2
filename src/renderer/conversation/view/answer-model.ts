import type { ShownMessage } from "../../../shared/channels/index.ts";
import { recordOf, textOf } from "../../../shared/values/index.ts";

/* What can be done with an answer, and what the card of a proposed schedule says. */

export const copyActionText = ({ content }: ShownMessage): string => textOf(content).trim();

/** A turn whose outcome nobody knows is never offered again: it may have done its work. */
export function shouldShowRetryAction({ meta, record, failed }: ShownMessage): boolean {
  if (meta?.outcomeUnknown || recordOf(record?.meta)?.outcomeUnknown) return false;
  return Boolean(failed) || record?.terminal === "turn.stalled";
}

/** A retry repeats the latest message, so only the latest answer may offer it. */
export function isCurrentRetryTarget(
  messages: readonly ShownMessage[] | null | undefined,
  message: ShownMessage,
): boolean {
  const last = messages?.at(-1);
  if (!last) return false;
  return last === message || (Boolean(last.turnId) && last.turnId === message.turnId);
}

export interface RewindTarget {
  turnId: string;
  engineMessageId: string;
}

/** Null for a turn that the engine cannot find again. */
export function rewindActionTarget({ turnId, record }: ShownMessage): RewindTarget | null {
  const id = turnId || textOf(record?.turnId);
  const engineMessageId = textOf(record?.engineMessageId);
  return id && engineMessageId ? { turnId: id, engineMessageId } : null;
}

/** "" for a value that is no date. */
export function formatScheduledDraftDateTime(value: unknown): string {
  const date = new Date(typeof value === "number" ? value : textOf(value));
  if (!value || Number.isNaN(date.getTime())) return "";
  const twoDigits = "2-digit" as const;
  return date.toLocaleString(undefined, {
    month: twoDigits,
    day: twoDigits,
    hour: twoDigits,
    minute: twoDigits,
  });
}

export interface ScheduledDraftPreview {
  messageId: string;
  created: boolean;
  rejected?: true;
  rejecting?: true;
  title: string;
  scheduleText: string;
  nextRunAt: string;
}

export function scheduledDraftPreviewModel({ id, meta }: ShownMessage): ScheduledDraftPreview {
  const card = recordOf(meta?.scheduledDraft) ?? {};
  const draft = recordOf(card.draft);
  return {
    messageId: id || "",
    created: card.status === "created",
    ...(card.status === "rejected" && { rejected: true }),
    ...(card.status === "rejecting" && { rejecting: true }),
    title: textOf(draft?.title),
    scheduleText: textOf(draft?.scheduleText),
    nextRunAt: textOf(draft?.nextRunAt) || textOf(recordOf(card.task)?.nextRunAt),
  };
}
