import { historyFlagKey } from "../store/index.ts";
import type { SessionRecord } from "./session-record.ts";
import type { SessionStores } from "./session-stores.ts";

/**
 * Moves what earlier versions kept of a conversation, in a file of its own or in its record, into the message
 * database. Cheap once that is done, so it may run before every touch of the conversation's rows.
 */
export function importHistory({ messages, legacyTranscripts }: SessionStores, session: SessionRecord): void {
  legacyTranscripts.importSession(session.id);
  if (session.messages) {
    const flagKey = historyFlagKey(session.id);
    const flag = messages.meta(flagKey);
    // What the user has cleared or deleted since must not come back from an old file.
    if (session.messages.length > 0 && flag !== "cleared" && flag !== "deleted") {
      const inserted = messages.bulkInsertMissing(session.id, session.messages);
      messages.setMeta(flagKey, `inline:${inserted}/${session.messages.length}`);
    }
    delete session.messages;
  }
  session.messageCount = messages.count(session.id);
}
