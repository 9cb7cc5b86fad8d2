/*
 * Walks the older lists workspace by workspace: a record with an unknown id is appended whole, a
 * known one is merged in place. Nothing is written back, so the list from the catalogue must be
 * its live array.
 */
import { getLogger } from "../base/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import { mergeSessionMessages } from "./merge-messages.ts";
import type { SessionLists, SessionRecord } from "./session-record.ts";

const log = getLogger("sessions");

/** Brings the conversations of the older single-file store, with their inline messages, into the catalogue. */
export function mergeLegacySessions(
  catalogue: SessionCatalogue,
  legacy: SessionLists,
  defaultTitle: string,
): void {
  let appended = 0;
  let repaired = 0;
  for (const [projectId, sessions] of legacy) {
    const list = catalogue.listOf(projectId);
    for (const older of sessions) {
      const known = list.find(({ id }) => id === older.id);
      if (!known) {
        list.push(older);
        appended += 1;
      } else if (mergeSession(known, older, defaultTitle)) {
        repaired += 1;
      }
    }
  }
  if (appended > 0) log.info("[sessions] merged %d legacy session(s) into split store", appended);
  if (repaired > 0)
    log.info("[sessions] repaired %d legacy session(s) with missing inline messages", repaired);
}

/** Whether the known record gained messages. */
function mergeSession(known: SessionRecord, older: SessionRecord, defaultTitle: string): boolean {
  const own = known.messages ?? [];
  const merged = mergeSessionMessages(own, older.messages ?? []);
  // An empty result leaves the field as it was, so a record without inline messages doesn't gain
  // an empty list.
  if (merged.length > 0) known.messages = merged;
  if (known.title === "" || known.title === defaultTitle) known.title = older.title || known.title;
  // An unreadable date parses to NaN, the comparison fails and the known time stays.
  if (Date.parse(older.updatedAt) > Date.parse(known.updatedAt)) known.updatedAt = older.updatedAt;
  // Inline messages may be fewer than the recorded count: 5 known, 3 merged and 4 older give 5.
  known.messageCount = Math.max(known.messageCount, merged.length, older.messageCount);
  return merged.length > own.length;
}
