import { errorMessage, getLogger, isPlainRecord, JsonDocument, redactSecrets } from "../../base/index.ts";
import { opencodeDbPath, userDataPath } from "../../config/index.ts";
import { isEngineNotFound, unwrapSdkResult, withCallTimeout } from "./client-adapter.ts";
import { noteDeletionIn, packAfterDeletions } from "./engine-database.ts";
import { listeningServer, onServerListening } from "./registry.ts";
import type { SharedServer } from "./types.ts";

const log = getLogger("opencode-shared-server");
const DELETE_TIMEOUT_MS = 30_000;

/** Engine session id → the conversation that it went with. */
type Waiting = Record<string, string>;

export interface Conversations {
  exists(conversationId: string): boolean;
  /** Whether any conversation goes on with that engine session. */
  isBound(engineSessionId: string): boolean;
}

/**
 * Deletes the engine sessions of deleted conversations, with those of their sub-agents. Only a running engine can,
 * so they wait in a file until one has: also over a restart.
 */
export class DiscardedEngineSessions {
  readonly #conversations: Conversations;
  readonly #document = new JsonDocument<Waiting>({
    file: () => userDataPath("discarded-engine-sessions.json"),
    parse: (content) =>
      isPlainRecord(content) && Object.values(content).every((id) => typeof id === "string")
        ? (content as Waiting)
        : undefined,
  });
  readonly #waiting = new Map(Object.entries(this.#document.readOr({})));
  #sweeps: Promise<void> = Promise.resolve();
  readonly #stopListening = onServerListening(() => this.#sweepSoon());

  constructor(conversations: Conversations) {
    this.#conversations = conversations;
  }

  /** The sweep comes later: by then the conversations are gone, and the engine sessions of one that stayed are kept. */
  add(conversations: readonly { id: string; engineSessionIds: readonly string[] }[]): void {
    const before = this.#waiting.size;
    for (const { id, engineSessionIds } of conversations) {
      for (const engineSessionId of engineSessionIds) this.#waiting.set(engineSessionId, id);
    }
    if (this.#waiting.size > before) this.#save();
    this.#sweepSoon();
  }

  /** For the time after the engines. `packProgram` is the built `pack-database.ts`. */
  async end(packProgram: string): Promise<void> {
    this.#stopListening();
    await packAfterDeletions(opencodeDbPath(), packProgram);
  }

  #sweepSoon(): void {
    this.#sweeps = this.#sweeps.then(() => this.#sweep());
  }

  async #sweep(): Promise<void> {
    const { exists, isBound } = this.#conversations;
    let changed = false;
    for (const [engineSessionId, conversationId] of [...this.#waiting]) {
      // The engine answers an id that can't be its own with a server error, for ever.
      const stays = exists(conversationId) || isBound(engineSessionId) || !engineSessionId.startsWith("ses");
      if (stays || (await deleteEngineSession(listeningServer(), engineSessionId))) {
        changed = this.#waiting.delete(engineSessionId);
      }
    }
    if (changed) this.#save();
  }

  /** A full disk must not forbid the deletion that makes room; the list in memory is still worked off. */
  #save(): void {
    try {
      this.#document.write(Object.fromEntries(this.#waiting));
    } catch (error) {
      log.warn("discarded engine sessions not written down: %s", errorMessage(error));
    }
  }
}

/** False when the session is still there; the next engine's start tries again. */
async function deleteEngineSession(server: SharedServer | null, sessionID: string): Promise<boolean> {
  if (!server) return false;
  const release = server.retainWork();
  try {
    const call = server.clientFor("").session?.delete?.({ sessionID });
    if (call) unwrapSdkResult(await withCallTimeout(call, DELETE_TIMEOUT_MS, "delete"), "session.delete");
    if (call) noteDeletionIn(opencodeDbPath());
    return call !== undefined;
  } catch (error) {
    if (isEngineNotFound(error)) return true;
    log.warn("engine session %s not deleted: %s", sessionID, redactSecrets(errorMessage(error)));
    return false;
  } finally {
    release();
  }
}
