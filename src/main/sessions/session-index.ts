import {
  errorMessage,
  getLogger,
  type JsonDocument,
  reportStartupProblem,
  resolveStartupProblem,
} from "../base/index.ts";
import type { SessionCatalogue } from "./catalogue.ts";
import { createIndexFile, discardAbandonedWrites, type StoredIndex } from "./index-file.ts";
import { maySave } from "./save-guard.ts";
import { type SessionRecord, storedSessions } from "./session-record.ts";
import { WriteThrottle } from "./write-throttle.ts";

/** Counts and times change with every message, and a load finds them again in the message database. */
const COUNTS_DELAY_MS = 30_000;

const log = getLogger("sessions");

/** Keeps the catalogue in `sessions-index.json`, written whole each time. */
export class SessionIndex {
  readonly #file: () => string;
  readonly #document: JsonDocument<StoredIndex>;
  readonly #catalogue: SessionCatalogue;
  readonly #afterWrite: () => void;
  readonly #throttle: WriteThrottle;
  #countsTimer: NodeJS.Timeout | undefined;
  /** The catalogue holds a change that stands, and that only the index can keep. */
  #hasUnsavedChange = false;

  /** `afterWrite` runs whenever a new index is in place. */
  constructor(file: () => string, catalogue: SessionCatalogue, afterWrite: () => void) {
    this.#file = file;
    this.#document = createIndexFile(file);
    this.#catalogue = catalogue;
    this.#afterWrite = afterWrite;
    this.#throttle = new WriteThrottle(
      () => this.#write(),
      (error) => log.warn("[sessions] index not saved, trying again soon: %s", errorMessage(error)),
    );
  }

  /** The index, or its backup when the index is damaged or gone. */
  read(): ReturnType<JsonDocument<StoredIndex>["read"]> {
    discardAbandonedWrites(this.#file());
    return this.#document.read();
  }

  /**
   * Makes a change that the user asked for, and stores it. When it cannot be stored, the catalogue and the record
   * `changed` are as they were, and the failure is thrown.
   */
  commit(change: () => void, changed?: SessionRecord): void {
    const undo = this.#catalogue.remember(changed);
    try {
      change();
      this.#throttle.now();
    } catch (error) {
      undo();
      throw error;
    }
  }

  /** For a change that stands in any case. Soon, and never throws: it is tried again, and the user is told. */
  save(): void {
    this.#hasUnsavedChange = true;
    this.#throttle.request();
  }

  /** Like `save`, but now. Throws when the index cannot be written, on a full disk for example. */
  saveImmediate(): void {
    this.#hasUnsavedChange = true;
    this.#throttle.now();
  }

  /** For a change of message counts and times only: it leaves with the next write, at the latest in half a minute. */
  saveCounts(): void {
    // After a failed load the first message is what lets the catalogue pass the guard.
    if (!this.#document.isAsWritten()) this.#throttle.request();
    else this.#countsTimer ??= setTimeout(() => this.#throttle.request(), COUNTS_DELAY_MS).unref();
  }

  close(): void {
    clearTimeout(this.#countsTimer);
    this.#throttle.close();
  }

  #write(): void {
    clearTimeout(this.#countsTimer);
    this.#countsTimer = undefined;
    const file = this.#file();
    const document = this.#document;
    if (!document.isAsWritten() && !maySave(file, document.inspect(), this.#catalogue)) return;
    const { activeSessionId, lists, withoutWorkspace } = this.#catalogue;
    try {
      document.write({ activeSessionId, sessions: storedSessions(new Map([...lists, ...withoutWorkspace])) });
    } catch (error) {
      if (this.#hasUnsavedChange)
        reportStartupProblem({ code: "NOT_SAVED_YET", file, reason: errorMessage(error) });
      throw error;
    }
    this.#hasUnsavedChange = false;
    resolveStartupProblem({ code: "NOT_SAVED_YET", file });
    this.#catalogue.removedIds.clear();
    this.#afterWrite();
  }
}
