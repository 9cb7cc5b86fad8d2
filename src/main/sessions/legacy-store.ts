import { existsSync, renameSync, rmSync } from "node:fs";
import { errorMessage, getLogger, isPlainRecord, readJsonFile, reportStartupProblem } from "../base/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import { indexIn, type StoredIndex } from "./index-file.ts";

const log = getLogger("sessions");

/**
 * The single file of earlier versions, which held the conversations together with their messages. It is read
 * once, and moved aside only when everything in it stands elsewhere.
 */
export class LegacySessionStore {
  readonly #file: () => string;
  readonly #backup: () => string;
  #wasRead = false;

  constructor(file: () => string, backup: () => string) {
    this.#file = file;
    this.#backup = backup;
  }

  /** Null when there is none, or when it cannot be read: then it stays where it is. */
  read(): StoredIndex | null {
    const file = this.#file();
    const read = readJsonFile(file);
    if (read.state === "damaged")
      reportStartupProblem({ code: "FILE_NOT_MIGRATED", file, reason: read.reason });
    if (read.state !== "ok" || !isPlainRecord(read.value)) return null;
    this.#wasRead = true;
    return indexIn(read.value);
  }

  /** To be called when the catalogue is safely stored. */
  retire(catalogue: SessionCatalogue): void {
    if (!this.#wasRead || catalogue.all().some(({ messages }) => messages)) return;
    const [file, backup] = [this.#file(), this.#backup()];
    try {
      if (existsSync(backup)) {
        rmSync(file, { force: true });
      } else if (existsSync(file)) {
        renameSync(file, backup);
        log.info("[sessions] migrated %s -> %s", file, backup);
      }
      this.#wasRead = false;
    } catch (error) {
      log.warn("[sessions] failed to remove legacy sessions.json: %s", errorMessage(error));
    }
  }
}
