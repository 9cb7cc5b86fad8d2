import { readdirSync, rmSync } from "node:fs";
import path from "node:path";
import { errorMessage, getLogger, isPlainRecord, JsonDocument } from "../base/index.ts";

/** The index as it stands in its file: not yet checked record by record. */
export interface StoredIndex {
  activeSessionId: string | null;
  sessions: unknown;
}

const log = getLogger("sessions");

/** The backup lags one write behind, so that a bad write never reaches both files. */
export function createIndexFile(file: () => string): JsonDocument<StoredIndex> {
  return new JsonDocument({
    file,
    // Every version has written the map, also an empty one: a record without it is what damage has left.
    parse: (content) =>
      isPlainRecord(content) && isPlainRecord(content.sessions) ? indexIn(content) : undefined,
    backup: "former",
    isEmpty: (index) => persistedSessions(index).length === 0,
  });
}

export function indexIn({ activeSessionId, sessions }: Record<string, unknown>): StoredIndex {
  return { activeSessionId: typeof activeSessionId === "string" ? activeSessionId : null, sessions };
}

/** The records of an index, of all workspaces, archived and hidden ones included. */
export function persistedSessions(index: { readonly sessions?: unknown }): Record<string, unknown>[] {
  if (!isPlainRecord(index.sessions)) return [];
  return Object.values(index.sessions).flatMap((list) =>
    Array.isArray(list) ? list.filter(isPlainRecord) : [],
  );
}

/** A process that was killed between writing and renaming leaves its temporary file behind. */
export function discardAbandonedWrites(file: string): void {
  const folder = path.dirname(file);
  const prefix = `${path.basename(file)}.`;
  try {
    for (const name of readdirSync(folder)) {
      if (name.startsWith(prefix) && name.endsWith(".tmp")) rmSync(path.join(folder, name), { force: true });
    }
  } catch (error) {
    log.debug("[sessions] no abandoned writes removed: %s", errorMessage(error));
  }
}
