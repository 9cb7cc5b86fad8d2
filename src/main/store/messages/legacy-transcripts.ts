import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from "node:fs";
import path from "node:path";
import { listOf } from "../../../shared/values/index.ts";
import { errorMessage } from "../../base/index.ts";

export interface LegacyTranscriptPaths {
  /** One JSON file for each conversation that is not imported yet. */
  transcriptsDir: string;
  /** Where those files go afterwards. */
  importedDir: string;
  /** The session list of the time when it still held the messages. */
  sessionsBackup: string;
}

export interface UnreadableTranscript {
  file: string;
  reason: string;
}

export type TranscriptAnswer = { ok: true; messages: unknown[] } | { ok: false; reason: string };

/** The files in which earlier versions kept what was said. They are read, moved or removed, never changed. */
export class LegacyTranscripts {
  readonly #paths: LegacyTranscriptPaths;
  readonly #unreadable = new Map<string, { stamp: string; reason: string }>();
  #conversationsInBackup: { stamp: string; ids: Set<string> } | null = null;

  constructor(paths: LegacyTranscriptPaths) {
    this.#paths = paths;
  }

  get sessionsBackup(): string {
    return this.#paths.sessionsBackup;
  }

  legacyFilePath(sessionId: string): string {
    return path.join(this.#paths.transcriptsDir, fileNameOf(sessionId));
  }

  importedFilePath(sessionId: string): string {
    return path.join(this.#paths.importedDir, fileNameOf(sessionId));
  }

  /** From the names alone: parsing these files is what costs. */
  pendingSessionIds(): string[] {
    try {
      return readdirSync(this.#paths.transcriptsDir)
        .filter((name) => name.endsWith(".json") && name !== ".json")
        .map((name) => name.slice(0, -".json".length));
    } catch {
      return [];
    }
  }

  /** The messages of one transcript. `isNews` is false when the same unreadable file was met before. */
  read(file: string): TranscriptAnswer & { isNews: boolean } {
    const known = this.#unreadable.get(file);
    if (known && known.stamp === stampOf(file)) return { ok: false, reason: known.reason, isNews: false };
    try {
      const transcript: unknown = JSON.parse(readFileSync(file, "utf8"));
      // The earliest versions wrote the bare list.
      const messages = Array.isArray(transcript) ? transcript : (messagesOf(transcript) ?? []);
      this.#unreadable.delete(file);
      return { ok: true, messages, isNews: true };
    } catch (error) {
      const reason = errorMessage(error);
      this.#unreadable.set(file, { stamp: stampOf(file), reason });
      return { ok: false, reason, isNews: true };
    }
  }

  /** A conversation's messages in the old session list, or null. The list is large, so who is in it is kept. */
  readFromBackup(sessionId: string): unknown[] | null {
    const file = this.sessionsBackup;
    if (!existsSync(file)) return null;
    const stamp = stampOf(file);
    const known = this.#conversationsInBackup;
    if (known?.stamp === stamp && !known.ids.has(sessionId)) return null;
    const conversations = new Map<string, unknown[]>();
    this.#conversationsInBackup = { stamp, ids: new Set() };
    for (const [id, messages] of conversationsIn(JSON.parse(readFileSync(file, "utf8"))))
      if (!conversations.has(id)) conversations.set(id, messages);
    this.#conversationsInBackup = { stamp, ids: new Set(conversations.keys()) };
    return conversations.get(sessionId) ?? null;
  }

  moveToImported(sessionId: string): void {
    mkdirSync(this.#paths.importedDir, { recursive: true });
    renameSync(this.legacyFilePath(sessionId), this.importedFilePath(sessionId));
  }

  remove(sessionId: string): void {
    rmSync(this.legacyFilePath(sessionId), { force: true });
    rmSync(this.importedFilePath(sessionId), { force: true });
  }
}

function fileNameOf(sessionId: string): string {
  return `${sessionId.replace(/[^A-Za-z0-9._-]/g, "_")}.json`;
}

/** Tells a file that was repaired or replaced from the one that was read before. */
function stampOf(file: string): string {
  const found = statSync(file, { throwIfNoEntry: false });
  return found ? `${found.mtimeMs}:${found.size}` : "";
}

function messagesOf(value: unknown): unknown[] | null {
  const messages = isRecord(value) ? value.messages : null;
  return Array.isArray(messages) ? messages : null;
}

function* conversationsIn(index: unknown): Generator<[string, unknown[]]> {
  const workspaces = isRecord(index) && isRecord(index.sessions) ? Object.values(index.sessions) : [];
  for (const sessions of workspaces) {
    const seen = new Set<string>();
    for (const session of listOf(sessions)) {
      if (!isRecord(session) || typeof session.id !== "string" || seen.has(session.id)) continue;
      seen.add(session.id);
      const messages = messagesOf(session);
      if (messages) yield [session.id, messages];
    }
  }
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === "object" && value !== null;
}
