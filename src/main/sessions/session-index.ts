import { linkSync, renameSync, rmSync } from "node:fs";
import {
  copyFileAtomic,
  errorCode,
  errorMessage,
  getLogger,
  isPlainRecord,
  TRANSIENT_FS_CODES,
  writeFileAtomic,
} from "../base/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import { backupOf, readIndexFile, recordsIn, type StoredIndexFile } from "./index-file.ts";
import { maySave } from "./save-guard.ts";
import { storedSessions } from "./session-record.ts";
import { WriteThrottle } from "./write-throttle.ts";

const log = getLogger("sessions");

/** Writes the catalogue to `sessions-index.json`, whole each time. */
export class SessionIndex {
  readonly #file: () => string;
  readonly #catalogue: SessionCatalogue;
  readonly #afterWrite: () => void;
  readonly #throttle: WriteThrottle;

  /** `afterWrite` runs whenever a new index is in place. */
  constructor(file: () => string, catalogue: SessionCatalogue, afterWrite: () => void) {
    this.#file = file;
    this.#catalogue = catalogue;
    this.#afterWrite = afterWrite;
    this.#throttle = new WriteThrottle(
      () => this.#write(),
      (error) => log.warn("[sessions] index not saved, trying again soon: %s", errorMessage(error)),
    );
  }

  /** Soon, and never throws: the next write carries what this one could not store. */
  save(): void {
    this.#throttle.request();
  }

  /** Now. Throws when the index cannot be written, on a full disk for example. */
  saveImmediate(): void {
    try {
      this.#throttle.now();
    } catch (error) {
      if (!isHeldByOthers(error)) throw error;
      log.warn("[sessions] index is held by another program, trying again soon: %s", errorMessage(error));
    }
  }

  close(): void {
    this.#throttle.close();
  }

  #write(): void {
    const file = this.#file();
    const onDisk = readIndexFile(file);
    if (!maySave(file, onDisk, this.#catalogue)) return;
    keepBackup(file, onDisk);
    const { activeSessionId, lists } = this.#catalogue;
    writeFileAtomic(file, JSON.stringify({ activeSessionId, sessions: storedSessions(lists) }, null, 2));
    this.#catalogue.removedIds.clear();
    this.#afterWrite();
  }
}

/**
 * The backup lags one write behind, so that a bad write never reaches both files. It is the old file under a
 * second name, since the new index does not overwrite that one but takes its place.
 */
function keepBackup(file: string, onDisk: StoredIndexFile): void {
  if (onDisk.state !== "ok" || recordsIn(onDisk.index).length === 0) return;
  const backup = backupOf(file);
  const temporary = `${backup}.tmp`;
  try {
    rmSync(temporary, { force: true });
    linkSync(file, temporary);
    renameSync(temporary, backup);
  } catch {
    copyBackup(file, backup);
  }
}

/** For file systems without second names, as on most memory sticks. */
function copyBackup(file: string, backup: string): void {
  try {
    copyFileAtomic(file, backup);
  } catch (error) {
    log.debug("[sessions] no backup of the index this time: %s", errorMessage(error));
  }
}

/** A virus scanner or indexer that keeps the index open makes the last rename fail, and lets go by itself. */
function isHeldByOthers(error: unknown): boolean {
  return isPlainRecord(error) && error.syscall === "rename" && TRANSIENT_FS_CODES.has(errorCode(error));
}
