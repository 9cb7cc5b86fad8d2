import { recordRichness } from "../../../../shared/conversation/index.ts";
import type { ConversationMessage, StoredTurnRecord } from "../../../../shared/records/index.ts";
import { isRecovery } from "./message.ts";

const richerRecord = (
  existing: ConversationMessage,
  incoming: ConversationMessage,
): StoredTurnRecord | null => {
  const [one, other] = [existing.record ?? null, incoming.record ?? null];
  if (!one || !other) return one ?? other;
  return recordRichness(other) >= recordRichness(one) ? other : one;
};

const quality = ({ id, turnId, record, meta, files }: ConversationMessage): number =>
  (id ? 1 : 0) + (turnId ? 2 : 0) + (record ? 4 : 0) + (meta ? 2 : 0) + (files?.length ? 1 : 0);

/** One message of two copies. A turn's real end takes the place of what stood there while nobody knew it. */
export function mergeCommittedMessage(
  existing: ConversationMessage,
  incoming: ConversationMessage,
): ConversationMessage {
  const isPreferred = quality(incoming) >= quality(existing);
  const endsRecovery = isRecovery(existing) && !isRecovery(incoming);
  return {
    ...(isPreferred ? { ...existing, ...incoming } : { ...incoming, ...existing }),
    ...withFallbacks(existing, incoming),
    id: incoming.id || existing.id,
    content: incoming.content || existing.content || "",
    ...(endsRecovery && {
      record: incoming.record ?? null,
      failed: incoming.failed,
      meta: incoming.meta,
    }),
  };
}

/** The same for the pages of a stored conversation, where the page read last is right. */
export const mergeConversationMessage = (
  existing: ConversationMessage,
  incoming: ConversationMessage,
): ConversationMessage => ({
  ...existing,
  ...incoming,
  ...withFallbacks(existing, incoming),
});

function withFallbacks(existing: ConversationMessage, incoming: ConversationMessage): ConversationMessage {
  return {
    files: incoming.files?.length ? incoming.files : existing.files,
    turnId: incoming.turnId || existing.turnId,
    record: richerRecord(existing, incoming),
    failed: Boolean(existing.failed || incoming.failed),
    meta: existing.meta || incoming.meta ? { ...existing.meta, ...incoming.meta } : undefined,
  };
}
