import { existsSync } from "node:fs";
import { historyFlagKey } from "../store/index.ts";
import type { SessionRecord } from "./session-record.ts";
import type { SessionStores } from "./session-stores.ts";

/** Nothing old was left of them. One that has lost its messages to damage is looked at again all the same. */
const settled = new WeakSet<SessionRecord>();

/**
 * Moves what earlier versions kept of a conversation, in a file of its own or in its record, into the message
 * database. Cheap once that is done: it runs before every touch of the conversation's rows, many times in a turn.
 */
export function importHistory(
  { messages, legacyTranscripts }: Pick<SessionStores, "messages" | "legacyTranscripts">,
  session: SessionRecord,
): void {
  if (settled.has(session) && !session.messages) {
    session.messageCount = messages.count(session.id);
    if (session.messageCount > 0) return;
  }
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
  if (!existsSync(legacyTranscripts.legacyFilePath(session.id))) settled.add(session);
}
