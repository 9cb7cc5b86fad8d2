import { existsSync } from "node:fs";
import { errorMessage, getLogger, storageFailureOf } from "../../base/index.ts";
import { historyFlagKey } from "./flags.ts";
import {
  type LegacyTranscriptPaths,
  LegacyTranscripts,
  type UnreadableTranscript,
} from "./legacy-transcripts.ts";

export type { LegacyTranscriptPaths, UnreadableTranscript };

const log = getLogger("messages");

/** What the import needs of the message store. */
export interface ImportTarget {
  meta(key: string): string | null;
  setMeta(key: string, value: string): void;
  count(sessionId: string): number;
  bulkInsertMissing(sessionId: string, messages: readonly unknown[]): number;
}

type Transform = (message: unknown) => unknown;
type ImportAnswer = { imported: boolean; count: number };

const NOTHING: ImportAnswer = { imported: false, count: 0 };

export interface SweepCallbacks {
  onProgress?(progress: { done: number; total: number }): void;
  onDone?(summary: { sessions: number; total: number }): void;
  transformForSession?(sessionId: string): Transform | undefined;
}

/**
 * Moves the transcripts of earlier versions into the message database, each exactly once: when its
 * conversation is first needed, or in the background. The flag is written before the file moves, and what is
 * stored is never inserted again, so an import that was cut short anywhere is completed by the next one.
 */
export class LegacyTranscriptImporter {
  readonly #store: ImportTarget;
  readonly #transcripts: LegacyTranscripts;
  readonly #onUnreadable: (transcript: UnreadableTranscript) => void;

  /** `onUnreadable` hears once of each damaged file, which stays where it is. */
  constructor(
    store: ImportTarget,
    paths: LegacyTranscriptPaths,
    onUnreadable: (transcript: UnreadableTranscript) => void = () => undefined,
  ) {
    this.#store = store;
    this.#transcripts = new LegacyTranscripts(paths);
    this.#onUnreadable = onUnreadable;
  }

  legacyFilePath(sessionId: string): string {
    return this.#transcripts.legacyFilePath(sessionId);
  }

  importedFilePath(sessionId: string): string {
    return this.#transcripts.importedFilePath(sessionId);
  }

  pendingSessionIds(): string[] {
    return this.#transcripts.pendingSessionIds();
  }

  /** Cheap after the first time, so it may run before every touch of a conversation. */
  importSession(sessionId: string, options: { transform?: Transform } = {}): ImportAnswer {
    if (!sessionId) return NOTHING;
    const flag = this.#store.meta(historyFlagKey(sessionId));
    if (flag === "deleted" || flag === "cleared") return NOTHING;
    if (existsSync(this.legacyFilePath(sessionId))) return this.#importFile(sessionId, options.transform);
    if (flag === "none" || flag === "done:0") return NOTHING;
    if (this.#store.count(sessionId) > 0) {
      if (!flag) this.#noteNothingToImport(sessionId);
      return NOTHING;
    }
    return this.#rescue(sessionId, options.transform);
  }

  /** Removes the transcripts of a conversation that was deleted or cleared, also the imported one. */
  discard(sessionId: string): void {
    this.#transcripts.remove(sessionId);
  }

  /** Imports one conversation a step, and leaves the event loop free between them. Returns a stop function. */
  sweepInBackground(callbacks: SweepCallbacks = {}): () => void {
    const queue = this.pendingSessionIds();
    const total = queue.length;
    let timer: NodeJS.Timeout | undefined;
    let sessions = 0;
    let done = 0;
    const step = () => {
      const sessionId = queue[done];
      if (sessionId === undefined) return callbacks.onDone?.({ sessions, total });
      if (this.#sweepOne(sessionId, callbacks)) sessions += 1;
      done += 1;
      callbacks.onProgress?.({ done, total });
      timer = setTimeout(step, 0);
    };
    if (total === 0) {
      callbacks.onDone?.({ sessions, total });
    } else {
      callbacks.onProgress?.({ done, total });
      timer = setTimeout(step, 0);
    }
    return () => clearTimeout(timer);
  }

  #sweepOne(sessionId: string, callbacks: SweepCallbacks): boolean {
    try {
      const transform = callbacks.transformForSession?.(sessionId);
      return this.importSession(sessionId, { transform }).imported;
    } catch (error) {
      log.warn("[legacy-import] sweep failed for", sessionId, errorMessage(error));
      return false;
    }
  }

  #importFile(sessionId: string, transform?: Transform): ImportAnswer {
    const messages = this.#read(
      this.legacyFilePath(sessionId),
      "[legacy-import] unreadable file, leaving in place:",
    );
    if (!messages) return NOTHING;
    const count = this.#insert(sessionId, messages, transform);
    this.#flag(sessionId, `done:${count}`);
    try {
      this.#transcripts.moveToImported(sessionId);
    } catch (error) {
      log.warn("[legacy-import] could not archive", this.legacyFilePath(sessionId), errorMessage(error));
    }
    if (count > 0) log.info(`[legacy-import] imported ${count} message(s) for ${sessionId}`);
    return { imported: true, count };
  }

  /** A conversation without messages and without a file may still have a copy somewhere. */
  #rescue(sessionId: string, transform?: Transform): ImportAnswer {
    const copy = this.#findCopy(sessionId);
    const count = copy ? this.#insert(sessionId, copy.messages, transform) : 0;
    if (!copy || count === 0) {
      this.#noteNothingToImport(sessionId);
      return NOTHING;
    }
    this.#flag(sessionId, `rescued:${copy.source}:${count}`);
    log.info(`[legacy-import] rescued ${count} archived message(s) for ${sessionId}`);
    return { imported: true, count };
  }

  #findCopy(sessionId: string): { source: string; messages: unknown[] } | null {
    const archived = this.importedFilePath(sessionId);
    const messages = existsSync(archived)
      ? this.#read(archived, "[legacy-import] unreadable imported archive, leaving in place:")
      : null;
    if (messages) return { source: "imported-archive", messages };
    try {
      const kept = this.#transcripts.readFromBackup(sessionId);
      return kept && { source: "legacy-sessions-backup", messages: kept };
    } catch (error) {
      log.warn("[legacy-import] unreadable legacy sessions backup:", errorMessage(error));
      this.#onUnreadable({ file: this.#transcripts.sessionsBackup, reason: errorMessage(error) });
      return null;
    }
  }

  #read(file: string, warning: string): unknown[] | null {
    const answer = this.#transcripts.read(file);
    if (answer.ok) return answer.messages;
    if (answer.isNews) {
      log.warn(warning, file);
      this.#onUnreadable({ file, reason: answer.reason });
    }
    return null;
  }

  #insert(sessionId: string, messages: unknown[], transform?: Transform): number {
    if (messages.length === 0) return 0;
    return this.#store.bulkInsertMissing(
      sessionId,
      transform ? messages.map((message) => transform(message)) : messages,
    );
  }

  /** The flag only saves the next look, and a conversation must be readable on a full disk. */
  #noteNothingToImport(sessionId: string): void {
    try {
      this.#flag(sessionId, "none");
    } catch (error) {
      if (!storageFailureOf(error)) throw error;
    }
  }

  #flag(sessionId: string, value: string): void {
    this.#store.setMeta(historyFlagKey(sessionId), value);
  }
}
