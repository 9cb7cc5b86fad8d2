import { readdirSync, rmSync } from "node:fs";
import path from "node:path";
import {
  errorMessage,
  getLogger,
  isPlainRecord,
  type JsonFile,
  readJsonFile,
  reportStartupProblem,
} from "../base/index.ts";
import { keepCopy } from "./kept-copies.ts";

/** The index as it stands in its file: not yet checked record by record. */
export interface StoredIndex {
  activeSessionId: string | null;
  sessions: unknown;
}

export type StoredIndexFile =
  { state: "missing" } | { state: "damaged"; reason: string } | { state: "ok"; index: StoredIndex };

/** `failed`: there is an index, but nobody can tell what stands in it. */
export type LoadedIndex = { state: "missing" | "failed" } | { state: "ok"; index: StoredIndex };

const log = getLogger("sessions");

export const backupOf = (file: string) => `${file}.bak`;

export function readIndexFile(file: string): StoredIndexFile {
  const read: JsonFile = readJsonFile(file);
  if (read.state !== "ok") return read;
  if (!isPlainRecord(read.value)) return { state: "damaged", reason: "This is no session index." };
  return { state: "ok", index: indexIn(read.value) };
}

export function indexIn({ activeSessionId, sessions }: Record<string, unknown>): StoredIndex {
  return { activeSessionId: typeof activeSessionId === "string" ? activeSessionId : null, sessions };
}

/** The records of an index, of all workspaces, archived and hidden ones included. */
export function recordsIn(index: StoredIndex): Record<string, unknown>[] {
  if (!isPlainRecord(index.sessions)) return [];
  return Object.values(index.sessions).flatMap((list) =>
    Array.isArray(list) ? list.filter(isPlainRecord) : [],
  );
}

/** Reads the index, or its backup when the index is damaged or gone. */
export function loadIndexFile(file: string): LoadedIndex {
  discardAbandonedWrites(file);
  const read = readIndexFile(file);
  if (read.state === "ok") return read;
  if (read.state === "damaged") {
    reportStartupProblem({ file, reason: read.reason });
    if (keepCopy(file, "corrupt")) {
      log.error("[sessions] %s is unreadable/corrupt — quarantined a copy; attempting backup recovery", file);
    }
  }
  const backup = readIndexFile(backupOf(file));
  if (backup.state === "ok" && recordsIn(backup.index).length > 0) {
    log.error("[sessions] recovered session index from .bak");
    return backup;
  }
  return { state: read.state === "damaged" ? "failed" : "missing" };
}

/** A process that was killed between writing and renaming leaves its temporary file behind. */
function discardAbandonedWrites(file: string): void {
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
