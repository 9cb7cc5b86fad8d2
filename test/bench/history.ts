import path from "node:path";
import { BlobStore } from "../../src/main/store/blobs/index.ts";
import { MessageStore } from "../../src/main/store/messages/index.ts";
import { openMessageDatabase } from "../../src/main/store/schema/index.ts";
import type { ApplicationFolders } from "./application.ts";

/**
 * Writes turns into a conversation of an application that is stopped, as they would stand there after months: one a
 * minute, the first at `start`.
 */
export function storeTurns(
  folders: ApplicationFolders,
  sessionId: string,
  turns: readonly { ask: string; answer: string }[],
  start = Date.now() - turns.length * 60_000,
): void {
  const db = openMessageDatabase(path.join(folders.userData, "messages.db"));
  const messages = new MessageStore(db, new BlobStore(path.join(folders.userData, "blobs")));
  try {
    messages.bulkInsert(
      sessionId,
      turns.flatMap(({ ask, answer }, index) => {
        const turnId = `turn_stored_${index}`;
        const timestamp = (seconds: number) =>
          new Date(start + index * 60_000 + seconds * 1000).toISOString();
        return [
          { role: "user" as const, content: ask, turnId, timestamp: timestamp(0) },
          { role: "assistant" as const, content: answer, turnId, timestamp: timestamp(30) },
        ];
      }),
    );
  } finally {
    messages.close();
    db.close();
  }
}
