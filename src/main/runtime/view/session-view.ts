import { EventEmitter } from "node:events";
import { setTimeout as pause } from "node:timers/promises";
import { withinTime } from "../../../shared/time-limit/index.ts";
import { errorMessage, getLogger, isPlainRecord, realPathOf, redactSecrets } from "../../base/index.ts";
import { markPromptParts } from "../events/index.ts";
import { characterApplicationOf } from "../prompt/index.ts";
import {
  createOpencodeSdkSession,
  createOpencodeSessionWork,
  type EngineEvent,
  type EngineProcess,
  isEngineNotFound,
  type OpencodeSdkSession,
  type OpencodeSessionWork,
  type PageResult,
  type PermissionReply,
  type SharedServer,
  type SummaryBody,
  summarizeParams,
  type TrackedView,
  unwrapSdkResult,
  withCallTimeout,
} from "../server/index.ts";
import { EventRouting } from "./event-routing.ts";
import { findMissedEvents } from "./missed-events.ts";
import { buildPromptBody, reportCharacter } from "./prompt-body.ts";
import type {
  EngineSessionView,
  EngineSessionViewOptions,
  EngineSessionViewServices,
  MessagesRequest,
  PromptModel,
  SessionStatus,
  ViewEvents,
  ViewPrompt,
} from "./types.ts";

const log = getLogger("opencode-server");
const SUMMARY_TIMEOUT_MS = 30_000;
const CATCH_UP_RETRY_MS = 1000;
const REMOVAL_EVENT_LIMIT_MS = 2000;
const NOT_READY = "opencode SDK session is not ready";
/** For a session without one the engine would ask the model, and send it all that the first message brings along. */
const SESSION_TITLE = "tovix-session";

export class OpencodeServerManager implements EngineSessionView, TrackedView {
  readonly cwd: string;
  readonly dataDir: string;
  readonly childSessions = new Set<string>();
  sessionID: string | null = null;
  wasResumed = false;
  terminated = false;
  host = "127.0.0.1";
  port = 0;
  process: EngineProcess | null = null;
  lastPromptText = "";

  readonly #options: EngineSessionViewOptions;
  readonly #services: EngineSessionViewServices;
  readonly #emitter = new EventEmitter<ViewEvents>();
  readonly #work: OpencodeSessionWork;
  readonly #routing: EventRouting;
  /** A request can come twice: as its event, and from the look after a gap. */
  readonly #requestIds = new Set<unknown>();
  /** Only the look after the latest gap goes on trying. */
  #reconnections = 0;
  #server: SharedServer | null = null;
  #releaseLease: (() => void) | null = null;
  #unsubscribe: (() => void) | null = null;
  #sdk: OpencodeSdkSession | null = null;
  #turnModel: PromptModel | null = null;
  /** The engine keeps one revert point, and the latest `revert` replaced this one. */
  #earlierRevertPoint: string | null = null;

  constructor(options: EngineSessionViewOptions, services: EngineSessionViewServices) {
    this.#options = options;
    this.#services = services;
    this.cwd = options.cwd;
    this.dataDir = options.dataDir;
    this.#work = createOpencodeSessionWork({
      view: this,
      ownerSessionId: options.ownerSessionId || null,
      usage: services.usage,
      isChatActive: options.isChatActive,
    });
    this.#routing = new EventRouting(this.#work);
  }

  get sharedServer(): SharedServer | null {
    return this.#server;
  }

  get baseUrl(): string {
    return this.#server?.baseUrl || `http://${this.host}:${this.port}`;
  }

  async start(options: { readonly timeoutMs?: number } = {}): Promise<{ host: string; port: number }> {
    const server = this.#services.getSharedServer(this.#options);
    this.#attach(server);
    try {
      await server.ensureStarted(options);
      // The engine can take seconds to start, and the view can be given up meanwhile.
      if (this.terminated) throw new Error(NOT_READY);
      this.host = server.host;
      this.port = server.port;
      this.process = server.process;
      this.#sdk = createOpencodeSdkSession(server.clientFor(this.cwd), this.cwd, {
        endIfHung: () => this.#endIfHung(server),
      });
    } catch (error) {
      this.#detach();
      throw error;
    }
    log.info("session bound to shared serve %s (dir %s)", this.baseUrl, this.cwd);
    return { host: this.host, port: this.port };
  }

  async createSession(): Promise<string> {
    const sdk = this.#readySdk();
    const resumed = await this.#resumableSession(sdk);
    const id = resumed ?? recordId(await sdk.create({ title: SESSION_TITLE }));
    if (!id) throw new Error("session create returned no id");
    if (this.#sdk !== sdk) throw new Error(NOT_READY);
    this.sessionID = id;
    this.wasResumed = resumed !== null;
    this.#work.bind();
    return id;
  }

  subscribe(): void {
    if (this.#unsubscribe || !this.#server) return;
    // The engine names a folder by its real path, also one that was opened through a link.
    const realFolder = realPathOf(this.cwd);
    this.#unsubscribe = this.#server.onEvent((folder, event) => {
      const directory = folder === realFolder ? this.cwd : folder;
      if (this.terminated && !this.#work.hasWork()) return;
      // The engine greets every new connection.
      if (event.type === "server.connected") void this.#catchUp(++this.#reconnections);
      this.#pass(directory, event);
    });
  }

  #pass(directory: string, event: EngineEvent): void {
    const own = this.#routing.route(this, directory, event);
    if (!own || this.terminated) return;
    if (own.type === "permission.asked" || own.type === "question.asked") {
      if (this.#requestIds.has(own.properties.id)) return;
      this.#requestIds.add(own.properties.id);
    }
    this.#emitter.emit("event", own);
  }

  /** A request that nobody hears of holds its turn up for ever, so this tries for as long as the turn runs. */
  async #catchUp(reconnection: number): Promise<void> {
    while (reconnection === this.#reconnections && !this.terminated && this.#options.isChatActive()) {
      try {
        const { sdk, sessionID } = this.#session();
        const missed = await findMissedEvents(sdk, {
          sessionID,
          childSessions: this.childSessions,
          allowChildSession: (id) => this.allowChildSession(id),
        });
        for (const event of missed) this.#pass(this.cwd, event);
        return;
      } catch (error) {
        log.warn("waiting requests not read after a gap: %s", redactSecrets(errorMessage(error)));
        await pause(CATCH_UP_RETRY_MS, undefined, { ref: false });
      }
    }
  }

  /** Probes twice: ending the engine ends the turns of all conversations. */
  async #endIfHung(server: SharedServer): Promise<boolean> {
    if (server.terminated) return true;
    if (server.isWarming) return false;
    if (!this.#sdk || (await this.checkHealth()) || (await this.checkHealth())) return false;
    // A view that was given up meanwhile could not ask.
    if (this.#sdk) server.replaceHung("a call timed out, and so did the probes after it");
    return server.terminated;
  }

  allowChildSession(sessionID: string): boolean {
    const id = sessionID.trim();
    if (!id || id === this.sessionID) return false;
    this.#work.rememberChild(id);
    this.childSessions.add(id);
    return true;
  }

  async sendPrompt(prompt: ViewPrompt): Promise<void> {
    const { sdk, sessionID } = this.#session();
    if (prompt.model !== undefined) this.#turnModel = prompt.model;
    const body = await buildPromptBody(prompt, this.#turnModel, this.#options, this.#services);
    if (prompt.isWanted && !prompt.isWanted()) throw new Error("prompt withdrawn");
    if (this.#sdk !== sdk) throw new Error(NOT_READY);
    this.lastPromptText = textOf(body.parts);
    try {
      const parts = markPromptParts(body.parts, prompt.turnId, prompt.addedId);
      await sdk.promptAsync(sessionID, { ...body, parts });
    } finally {
      // Only then, since it is stored and shown.
      reportCharacter(prompt, characterApplicationOf(body));
    }
  }

  async respondPermission(
    requestId: string,
    decision: PermissionReply,
    options: {
      readonly sessionID?: string;
      readonly sessionId?: string;
      readonly conversation?: string;
    } = {},
  ): Promise<unknown> {
    const sessionID = options.sessionID || options.sessionId || this.sessionID;
    if (!sessionID) throw new Error("no session");
    const { conversation } = options;
    const terms = conversation ? { ...decision, sessionId: conversation } : decision;
    return this.#readySdk().respondPermission(sessionID, requestId, terms);
  }

  async respondQuestion(requestId: string, answers: readonly (readonly string[])[]): Promise<unknown> {
    return this.#readySdk().respondQuestion(requestId, answers);
  }

  async revert(messageId: string): Promise<unknown> {
    const { sdk, sessionID } = this.#session(messageId ? "" : "revert needs a messageID");
    this.#earlierRevertPoint = await this.revertPoint();
    return sdk.revert(sessionID, messageId);
  }

  async unrevert(): Promise<unknown> {
    const { sdk, sessionID } = this.#session();
    const earlier = this.#earlierRevertPoint;
    return earlier ? sdk.revert(sessionID, earlier) : sdk.unrevert(sessionID);
  }

  async revertPoint(): Promise<string | null> {
    const { sdk, sessionID } = this.#session();
    return (await sdk.get(sessionID))?.revert?.messageID ?? null;
  }

  async fork(messageId: string): Promise<unknown> {
    const { sdk, sessionID } = this.#session(messageId ? "" : "fork needs a messageID");
    return sdk.fork(sessionID, messageId);
  }

  async removeMessage(messageId: string): Promise<void> {
    const { sdk, sessionID } = this.#session();
    let tell: () => void = () => undefined;
    const told = new Promise<void>((resolve) => {
      tell = resolve;
    });
    const unsubscribe = this.#server?.onEvent((_folder, { type, properties }) => {
      if (type === "message.removed" && properties.messageID === messageId) tell();
    });
    try {
      await sdk.removeMessage(sessionID, messageId);
      // The event can get lost.
      await withinTime(told, REMOVAL_EVENT_LIMIT_MS, () => undefined);
    } finally {
      unsubscribe?.();
    }
  }

  async messages({ withReverted, subagent, ...range }: MessagesRequest = {}): Promise<PageResult> {
    const { sdk, sessionID } = this.#session();
    if (subagent) return sdk.messages(subagent, range);
    if (withReverted) return sdk.messages(sessionID, range);
    const [page, from] = await Promise.all([sdk.messages(sessionID, range), this.revertPoint()]);
    return { ...page, data: withoutReverted(page.data, from) };
  }

  async summarize(body: SummaryBody, options: { readonly timeoutMs?: number } = {}): Promise<unknown> {
    const { sessionID } = this.#session();
    const session = this.#server?.clientFor(this.cwd).session;
    const summarize = session?.summarize?.bind(session);
    if (!summarize) throw new Error("Tovix runtime client has no session.summarize resource");
    // The work request outlives the wait for it: the server must not retire under a summary.
    const summary = this.#work.request(() => summarize(summarizeParams(this.cwd, sessionID, body)));
    const answer = await withCallTimeout(summary, options.timeoutMs ?? SUMMARY_TIMEOUT_MS, "summarize");
    return unwrapSdkResult(answer, "session.summarize");
  }

  async checkHealth(): Promise<boolean> {
    try {
      const health = await this.#sdk?.health();
      return isPlainRecord(health) && health.healthy === true;
    } catch {
      return false;
    }
  }

  async getSessionStatus(): Promise<SessionStatus> {
    if (!this.sessionID || !this.#sdk) return "unknown";
    try {
      const sessions = await this.#sdk.status();
      if (!isPlainRecord(sessions)) return "unknown";
      // The engine lists only the sessions that are at work.
      const own = sessions[this.sessionID];
      return !own || (isPlainRecord(own) && own.type === "idle") ? "idle" : "busy";
    } catch (error) {
      log.warn("session status check failed (%s); status unknown", redactSecrets(errorMessage(error)));
      return "unknown";
    }
  }

  async isSessionIdle(): Promise<boolean> {
    return (await this.getSessionStatus()) === "idle";
  }

  async abort(): Promise<boolean> {
    if (!this.sessionID || !this.#sdk) return false;
    try {
      if ((await this.#sdk.abort(this.sessionID)) === false) throw new Error("refused by the engine");
    } catch (error) {
      log.warn("graceful abort failed (%s); caller should terminate", redactSecrets(errorMessage(error)));
      return false;
    }
    this.#work.cancelSession();
    return true;
  }

  terminate(): void {
    this.terminated = true;
    this.#releaseLease?.();
    this.#releaseLease = null;
    // With work left the view stays subscribed in silence: tokens still count, and the server must stay up.
    if (!this.#work.hasWork()) this.finishTermination();
  }

  finishTermination(): void {
    this.#work.flush();
    this.#detach();
    this.#routing.forgetMessages();
    this.process = null;
  }

  endSharedServer(reason: string): void {
    this.#server?.replaceHung(reason);
  }

  diagnostics(): Readonly<Record<string, unknown>> {
    return {
      sessionID: this.sessionID ?? "",
      cwd: this.cwd,
      baseUrl: this.baseUrl,
      routing: this.#routing.statistics(),
      childSessionIDs: [...this.childSessions],
      work: this.#work.diagnostics(),
      shared: this.#server?.diagnostics() ?? null,
    };
  }

  on<Name extends keyof ViewEvents>(event: Name, listener: (...args: ViewEvents[Name]) => void): this {
    this.#emitter.on(event, listener as never);
    return this;
  }

  removeAllListeners(event?: keyof ViewEvents): this {
    if (event) this.#emitter.removeAllListeners(event);
    else this.#emitter.removeAllListeners();
    return this;
  }

  readonly #onServerExit = ({ code }: { readonly code: number | null }) => {
    const wasTerminated = this.terminated;
    this.#work.engineEnded();
    this.terminate();
    if (!wasTerminated) this.#emitter.emit("exit", { code });
  };

  readonly #onServerError = (error: Error) => {
    if (this.terminated) return;
    // An emitter throws an "error" that nobody listens for, and that would end the application.
    if (this.#emitter.listenerCount("error") > 0) this.#emitter.emit("error", error);
    else log.warn("engine error while nobody listens: %s", redactSecrets(error.message));
  };

  #attach(server: SharedServer): void {
    this.#server = server;
    this.#releaseLease = server.retainView();
    server.on("exit", this.#onServerExit);
    server.on("error", this.#onServerError);
  }

  #detach(): void {
    this.#unsubscribe?.();
    this.#unsubscribe = null;
    this.#server?.off("exit", this.#onServerExit);
    this.#server?.off("error", this.#onServerError);
    this.#releaseLease?.();
    this.#releaseLease = null;
    this.#server = null;
    this.#sdk = null;
  }

  /** The id to resume when the engine still has that session, null when there is none or it is gone. */
  async #resumableSession(sdk: OpencodeSdkSession): Promise<string | null> {
    const id = this.#options.resumeSessionID;
    // The engine answers an id that can't be its own with a server error, for ever.
    if (!id?.startsWith("ses")) return null;
    try {
      const found = recordId(await sdk.get(id));
      if (!found) throw new Error("session.get failed: no id in the answer");
      return found;
    } catch (error) {
      // A look-up that timed out or broke off says nothing about the session, and a new one would lose the
      // conversation's context.
      if (isEngineNotFound(error)) return null;
      throw error;
    }
  }

  #readySdk(): OpencodeSdkSession {
    if (!this.#sdk) throw new Error(NOT_READY);
    return this.#sdk;
  }

  /** `problem` is what else is wrong with the call; a missing session is named before it. */
  #session(problem = ""): { readonly sdk: OpencodeSdkSession; readonly sessionID: string } {
    if (!this.sessionID) throw new Error("no session");
    if (problem) throw new Error(problem);
    return { sdk: this.#readySdk(), sessionID: this.sessionID };
  }
}

function recordId(answer: unknown): string | null {
  return isPlainRecord(answer) && typeof answer.id === "string" && answer.id ? answer.id : null;
}

function textOf(parts: readonly unknown[]): string {
  const part = parts.find((candidate) => isPlainRecord(candidate) && candidate.type === "text");
  return isPlainRecord(part) && typeof part.text === "string" ? part.text : "";
}

/** The engine lists what was taken back until the next prompt. Its ids rise with time. */
function withoutReverted(messages: readonly unknown[], from: string | null): readonly unknown[] {
  if (from === null) return messages;
  return messages.filter(
    (message) => !isPlainRecord(message) || !isPlainRecord(message.info) || String(message.info.id) < from,
  );
}
