import type { ConversationMessage } from "../../../shared/records/index.ts";
import { textOf } from "../../../shared/values/index.ts";

/* What can be done with an answer, and what the card of a proposed schedule says. */

export const copyActionText = ({ content }: ConversationMessage): string => textOf(content).trim();

/** A turn whose outcome nobody knows is never offered again: it may have done its work. */
export function shouldShowRetryAction({ meta, record, failed }: ConversationMessage): boolean {
  if (meta?.outcomeUnknown || record?.meta?.outcomeUnknown) return false;
  const wasClosed = record?.meta?.notes?.some(({ code }) => code === "APPLICATION_CLOSED");
  return Boolean(failed || wasClosed) || record?.terminal === "turn.stalled";
}

/** A retry repeats the latest message, so only the latest answer may offer it. */
export function isCurrentRetryTarget(
  messages: readonly ConversationMessage[] | null | undefined,
  message: ConversationMessage,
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
export function rewindActionTarget({ turnId, record }: ConversationMessage): RewindTarget | null {
  const id = turnId || record?.turnId;
  const engineMessageId = record?.engineMessageId;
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

export function scheduledDraftPreviewModel({ id, meta }: ConversationMessage): ScheduledDraftPreview {
  const { status, draft, task } = meta?.scheduledDraft ?? {};
  return {
    messageId: id || "",
    created: status === "created",
    ...(status === "rejected" && { rejected: true }),
    ...(status === "rejecting" && { rejecting: true }),
    title: draft?.title ?? "",
    scheduleText: draft?.scheduleText ?? "",
    nextRunAt: draft?.nextRunAt || task?.nextRunAt || "",
  };
}
