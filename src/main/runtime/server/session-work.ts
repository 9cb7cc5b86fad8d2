/*
 * Keeps a shared engine server held while one conversation's sessions or requests still run on it,
 * and records the usage that their messages report. Engine events come in through `discover` and
 * `observe`: they make child sessions known, take or give back holds by session, and pass growth
 * in usage on to the owner. A request holds the server by a symbol of its own until its result is
 * in. What belongs to the view is decided in one place, `#usageOf`, which also claims the session
 * for the owner. Once `engineEnded` has run, no new hold, request or claim succeeds.
 */
import { errorMessage, getLogger, isPlainRecord, redactSecrets } from "../../base/index.ts";
import type {
  EngineEvent,
  OpencodeSessionWork,
  SessionWorkDiagnostics,
  SessionWorkOptions,
} from "./types.ts";
import {
  claimSessionUsage,
  type EngineUsageState,
  type MessageUsage,
  noteUsage,
  reportGrowth,
} from "./usage-ledger.ts";

const log = getLogger("opencode-session-work");

export function createOpencodeSessionWork(options: SessionWorkOptions): OpencodeSessionWork {
  return new SessionWork(options);
}

class SessionWork implements OpencodeSessionWork {
  readonly #options: SessionWorkOptions;
  /** Holds on the shared server, by engine session or by request. */
  readonly #leases = new Map<string | symbol, () => void>();
  /**
   * How to fail each request that still runs: one that an ended engine no longer answers would
   * otherwise wait for ever.
   */
  readonly #requests = new Map<symbol, (failure: Error) => void>();
  readonly #messageSessions = new Map<string, string>();
  /**
   * True from the asking until the microtask begins, so a flush asked for while one is being
   * written queues another.
   */
  #flushQueued = false;
  #ended = false;

  constructor(options: SessionWorkOptions) {
    this.#options = options;
  }

  discover(directory: string, event: EngineEvent): void {
    const { view } = this.#options;
    if (event.type !== "session.created" || (directory && directory !== view.cwd)) return;
    const { info } = event.properties;
    if (!isPlainRecord(info) || typeof info.id !== "string" || typeof info.parentID !== "string") return;
    // `#usageOf` accepts known children as well as the view's own session, so a child of a child
    // is found by its parent in the same way.
    if (info.id && this.#usageOf(info.parentID)) this.rememberChild(info.id);
  }

  observe(event: EngineEvent, sessionID: string | null, messageID?: string | null): void {
    const usage = this.#usageOf(sessionID);
    if (!usage || !sessionID) return;
    if (messageID) this.#messageSessions.set(messageID, sessionID);
    this.#followChild(event);
    this.#followSession(event, sessionID);
    if (!messageID || (event.type !== "message.updated" && event.type !== "message.part.updated")) return;
    const message = noteUsage(usage, messageID, event.properties);
    if (message) this.#report(message);
  }

  /**
   * The child goes into the set before it is claimed, because `#usageOf` returns null for a
   * session that is not in there. If the claim fails, it is taken out again.
   */
  rememberChild(sessionID: string): boolean {
    const { view } = this.#options;
    if (!sessionID || !this.#usageOf(view.sessionID)) return false;
    const isNew = !view.childSessions.has(sessionID);
    view.childSessions.add(sessionID);
    if (!this.#usageOf(sessionID)) {
      view.childSessions.delete(sessionID);
      return false;
    }
    // At first sight only: a child that has gone idle since is not held again just because it is
    // named once more.
    if (isNew) this.#hold(sessionID);
    return true;
  }

  async request<Result>(operation: () => Promise<Result>): Promise<Result> {
    if (this.#ended) throw engineEnded();
    const token = Symbol("request");
    // The executor runs at once, so the rejecter is registered before the operation starts.
    const failure = new Promise<never>((_, reject) => this.#requests.set(token, reject));
    this.#hold(token);
    try {
      return await Promise.race([operation(), failure]);
    } finally {
      this.#requests.delete(token);
      if (!this.#ended) {
        // What the engine said before its answer has to arrive before it as well.
        this.#options.view.sharedServer?._flushEvents();
        this.flush();
      }
      // Last, since this may be the hold that keeps the server: the events above are delivered
      // while it still stands.
      this.#release(token);
    }
  }

  flush(): void {
    const { ownerSessionId, isChatActive } = this.#options;
    // While the chat is active the wish is dropped, not kept, so a later call has to bring it
    // again.
    if (!ownerSessionId || this.#flushQueued || isChatActive?.()) return;
    this.#flushQueued = true;
    // One flush for all that a burst of events has added.
    queueMicrotask(() => void this.#flushUsage(ownerSessionId));
  }

  cancelSession(): void {
    const { view } = this.#options;
    view.sharedServer?._flushEvents();
    for (const key of [...this.#leases.keys()]) {
      // Holds of requests and of the view's own session go. Those of child sessions stay until
      // their own events or the engine's end release them.
      if (typeof key === "symbol" || key === view.sessionID) this.#release(key);
    }
  }

  engineEnded(): void {
    if (this.#ended) return;
    // Set before the requests fail: their `finally` then skips the event flush, and no hold can be
    // taken while the holds are given back.
    this.#ended = true;
    for (const fail of this.#requests.values()) fail(engineEnded());
    this.#requests.clear();
    for (const key of [...this.#leases.keys()]) this.#release(key);
    this.#messageSessions.clear();
    this.flush();
  }

  diagnostics(): SessionWorkDiagnostics {
    const { sessionID, childSessions } = this.#options.view;
    // `#usageOf` returns null after the end, so the usage counts are then 0.
    const messages = [sessionID, ...childSessions].flatMap((id) => [
      ...(this.#usageOf(id)?.messages.values() ?? []),
    ]);
    const parts = messages.flatMap((message) => [...message.parts.values()]);
    return {
      ended: this.#ended,
      leases: this.#leases.size,
      requests: this.#requests.size,
      usageMessages: messages.length,
      usageParts: parts.length,
      pendingTokenParts: parts.filter((part) => part.pending).length,
    };
  }

  hasWork(): boolean {
    return this.#leases.size > 0;
  }

  bind(): boolean {
    return this.#usageOf(this.#options.view.sessionID) !== null;
  }

  messageSession(messageID: string): string | undefined {
    return this.#messageSessions.get(messageID);
  }

  /** Null for a session that is not this view's or that another conversation has claimed. */
  #usageOf(sessionID: string | null): EngineUsageState | null {
    const { view, ownerSessionId } = this.#options;
    if (this.#ended || !sessionID || !view.sessionID || !ownerSessionId) return null;
    if (sessionID !== view.sessionID && !view.childSessions.has(sessionID)) return null;
    return claimSessionUsage(view.dataDir, sessionID, ownerSessionId);
  }

  /** The tool call that runs a sub-agent tells about its session before that session says anything itself. */
  #followChild({ type, properties: { part } }: EngineEvent): void {
    if (type !== "message.part.updated" || !isPlainRecord(part)) return;
    if (part.type !== "tool" || part.tool !== "task" || !isPlainRecord(part.state)) return;
    const { status, metadata } = part.state;
    const child = isPlainRecord(metadata) ? metadata.sessionID || metadata.sessionId : "";
    if (typeof child !== "string" || !child) return;
    const isKnown = this.rememberChild(child);
    if (isKnown && (status === "pending" || status === "running")) this.#hold(child);
    // A child first heard of when its call has completed was held by `rememberChild` just now;
    // this gives the hold back.
    if (status === "completed" || status === "error") this.#release(child);
  }

  #followSession({ type, properties: { status } }: EngineEvent, sessionID: string): void {
    if (type === "session.idle" || type === "session.error" || type === "session.deleted") {
      this.#release(sessionID);
    }
    if (type !== "session.status" || !isPlainRecord(status)) return;
    // Every status but idle counts as work. A repeated one changes nothing, as `#hold` keeps one
    // lease for a key.
    if (status.type === "idle") this.#release(sessionID);
    else this.#hold(sessionID);
  }

  async #flushUsage(ownerSessionId: string): Promise<void> {
    this.#flushQueued = false;
    // Asked a second time, because a chat may have begun between the queueing and this microtask.
    if (this.#options.isChatActive?.()) return;
    try {
      await this.#options.usage.flush(ownerSessionId);
    } catch (error) {
      log.warn("usage flush failed: %s", redactSecrets(errorMessage(error)));
    }
  }

  #report(message: MessageUsage): void {
    const { ownerSessionId, usage } = this.#options;
    if (!ownerSessionId) return;
    try {
      // A failure to record is caught here, so it does not interrupt the handling of engine
      // events.
      const grown = reportGrowth(message, (growth, model) =>
        usage.recordModelUsage(ownerSessionId, growth, model),
      );
      if (grown) this.flush();
    } catch (error) {
      log.warn("usage record failed: %s", redactSecrets(errorMessage(error)));
    }
  }

  #hold(key: string | symbol): void {
    const server = this.#options.view.sharedServer;
    if (this.#ended || this.#leases.has(key) || !server) return;
    this.#leases.set(key, server.retainWork());
  }

  #release(key: string | symbol): void {
    const release = this.#leases.get(key);
    if (!release) return;
    // Out of the map before anything is called, so a call that leads back here finds nothing to
    // release twice.
    this.#leases.delete(key);
    // The view leaves first: a server that retires with this lease must not take it by surprise.
    if (this.#options.view.terminated && this.#leases.size === 0) this.#options.view.finishTermination();
    release();
  }
}

function engineEnded(): Error {
  return new Error("OPENCODE_ENGINE_ENDED");
}
