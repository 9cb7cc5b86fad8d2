/*
 * Runs one engine process that several views share, from its start to its end. `ensureStarted`
 * leads all callers to one start: leftovers are ended, the host's servers come up, the process is
 * launched with a new password, and its listening address yields a connection with an event stream
 * and clients by folder. Frames from the stream and from the host's servers meet in one delivery,
 * which hands them to the handlers. Views and work hold the server by counted leases; once it is
 * to retire, the last release ends it. Every end goes through `#end`, and `exit` is told once.
 */
import { randomBytes } from "node:crypto";
import { EventEmitter } from "node:events";
import { mkdirSync } from "node:fs";
import path from "node:path";
import {
  discard,
  errorMessage,
  getLogger,
  OWNER_ONLY,
  redactSecrets,
  sha256Hex,
  writeFileAtomic,
} from "../../base/index.ts";
import { dropTokensOfFrame } from "./call-tokens.ts";
import type { EngineClient } from "./client-types.ts";
import type { connectEngine as ConnectEngine } from "./engine-client.ts";
import { setAsideIfDamaged, showsDatabaseDamage } from "./engine-database.ts";
import { engineEvents } from "./engine-events.ts";
import type { EngineLogin } from "./engine-login.ts";
import {
  type EngineChild,
  endEngineProcess,
  listeningAddress,
  startEngineProcess,
} from "./engine-process.ts";
import { EventDelivery } from "./event-delivery.ts";
import { EventStream } from "./event-stream.ts";
import { type HostServers, startHostServers } from "./host-servers.ts";
import { endLeftoverServers } from "./leftovers.ts";
import { modelListEnv } from "./model-list.ts";
import { normalizeProfileEnv, serveSignature } from "./profile.ts";
import type {
  EngineEventHandler,
  ServeProfile,
  SharedServer,
  SharedServerDiagnostics,
  SharedServerEvents,
} from "./types.ts";

const log = getLogger("opencode-shared-server");
/** A start takes seconds, and many times as long on a computer that is itself still starting. */
const START_TIMEOUT_MS = 60_000;
const LONGEST_WARMING_MS = 180_000;

/** What exists from the engine's listening line to its end. */
interface Connection extends EngineLogin {
  readonly connectEngine: typeof ConnectEngine;
  readonly stream: EventStream;
  readonly hostServers: HostServers;
  /**
   * One client for each folder, made on first use and dropped with the connection.
   */
  readonly clients: Map<string, EngineClient>;
}

export class OpencodeSharedServer implements SharedServer {
  host = "127.0.0.1";
  /**
   * Stays 0 until the engine has said where it listens.
   */
  port = 0;
  terminated = false;

  readonly #profile: ServeProfile;
  readonly #emitter = new EventEmitter<SharedServerEvents>();
  readonly #delivery = new EventDelivery();
  readonly #leases = { views: 0, work: 0 };
  #retiring = false;
  /**
   * Kept after it has settled, so one instance starts its engine at most once, and a failed start
   * fails later callers too.
   */
  #starting: Promise<Connection> | undefined;
  #connection: Connection | undefined;
  #child: EngineChild | undefined;
  /**
   * Kept apart from the connection, so that a start that fails half-way can still close them.
   */
  #hostServers: HostServers | undefined;
  #configPath = "";
  #exitTold = false;
  #warmingUntil = Date.now() + LONGEST_WARMING_MS;

  readonly #onListening: () => void;

  constructor(profile: ServeProfile, onListening: () => void = () => undefined) {
    this.#onListening = onListening;
    this.#profile = { ...profile, env: normalizeProfileEnv(profile.env) };
    // An emitter throws an "error" that nobody listens for, and that would end the application.
    this.#emitter.on("error", (error) => log.warn("engine process: %s", redactSecrets(error.message)));
    // 0 lifts Node's limit on listeners, past which it warns of a leak. Many views may listen to
    // one server.
    this.#emitter.setMaxListeners(0);
    // The first session that goes idle shows that the engine has got through some work, which ends
    // the warming before its three minutes are over.
    const stopWatching = this.onEvent((_directory, { type }) => {
      if (type !== "session.idle") return;
      this.#warmingUntil = 0;
      stopWatching();
    });
  }

  get baseUrl(): string {
    return `http://${this.host}:${this.port}`;
  }

  get isListening(): boolean {
    return this.#connection !== undefined;
  }

  get isWarming(): boolean {
    return Date.now() < this.#warmingUntil;
  }

  get process(): EngineChild | null {
    return this.#child ?? null;
  }

  retainView(): () => void {
    return this.#retain("views");
  }

  retainWork(): () => void {
    return this.#retain("work");
  }

  hasActiveViews(): boolean {
    return this.#leases.views > 0;
  }

  /** For a server that is no longer current: it ends with the last view and the last work on it. */
  retireWhenIdle(): void {
    this.#retiring = true;
    this.#endWhenIdle();
  }

  cancelRetirement(): void {
    // Takes back the intention only: a server that has already ended stays ended.
    this.#retiring = false;
  }

  async ensureStarted({ timeoutMs = START_TIMEOUT_MS } = {}): Promise<this> {
    // The time limit of the first caller counts; later ones join its start.
    this.#starting ??= this.#start(timeoutMs);
    const { stream } = await this.#starting;
    await stream.ready().catch((error: unknown) => {
      // It listens and says nothing: every later start would wait for the same process.
      this.replaceHung(errorMessage(error));
      throw error;
    });
    // The engine may have ended while the stream was awaited.
    this.#failWhenEnded();
    return this;
  }

  clientFor(directory: string): EngineClient {
    if (!this.#connection) throw new Error("opencode serve is not running");
    const folder = directory || this.#profile.cwd;
    const { clients, hostServers, connectEngine } = this.#connection;
    // The tool gate wraps each new client, so its own permission requests are listed and answered
    // beside the engine's.
    const client =
      clients.get(folder) ?? hostServers.toolGate.join(connectEngine(this.#connection, folder), folder);
    clients.set(folder, client);
    return client;
  }

  onEvent(handler: EngineEventHandler): () => void {
    return this.#delivery.onEvent(handler);
  }

  _flushEvents(): void {
    this.#delivery.flush();
  }

  diagnostics(): SharedServerDiagnostics {
    return {
      baseUrl: this.#connection ? this.baseUrl : "",
      activeViews: this.#leases.views,
      activeWork: this.#leases.work,
      ...this.#delivery.statistics(),
    };
  }

  terminate(): void {
    this.#end();
  }

  replaceHung(reason: string): void {
    if (this.terminated) return;
    log.warn("ending the engine at %s: %s", this.baseUrl, redactSecrets(reason));
    this.#end({ force: true });
    // Told at once and without a code, not when the process is gone. When its own exit comes,
    // `#tellExit` has nothing left to do.
    this.#tellExit(null);
  }

  on<Name extends keyof SharedServerEvents>(
    event: Name,
    listener: (...args: SharedServerEvents[Name]) => void,
  ): this {
    this.#emitter.on(event, listener as never);
    return this;
  }

  off<Name extends keyof SharedServerEvents>(
    event: Name,
    listener: (...args: SharedServerEvents[Name]) => void,
  ): this {
    this.#emitter.off(event, listener as never);
    return this;
  }

  #retain(kind: "views" | "work"): () => void {
    this.#leases[kind] += 1;
    // A second call of the same release is ignored: counted twice, it would take away another
    // holder's lease.
    let held = true;
    return () => {
      if (!held) return;
      held = false;
      this.#leases[kind] -= 1;
      this.#endWhenIdle();
    };
  }

  #endWhenIdle(): void {
    if (this.#retiring && this.#leases.views === 0 && this.#leases.work === 0) this.terminate();
  }

  async #start(timeoutMs: number): Promise<Connection> {
    const dataFolder = path.dirname(this.#profile.dataDir);
    try {
      // Leftovers go first: a server that still had the database open could write to it while it
      // is examined.
      await endLeftoverServers(dataFolder);
      await setAsideIfDamaged(this.#profile.dataDir);
      const hostServers = await startHostServers((frame) => this.#delivery.receive(frame), this.#profile);
      this.#hostServers = hostServers;
      // If the server was ended during the wait, `#end` knew nothing of these host servers yet.
      // Throwing here leads to the `catch`, which closes them.
      this.#failWhenEnded();
      mkdirSync(dataFolder, { recursive: true });

      // 24 bytes give 32 characters of base64url, new for each start.
      const password = randomBytes(24).toString("base64url");
      const child = startEngineProcess({
        command: this.#profile.serverCommand,
        cwd: this.#profile.cwd,
        env: hostServers.announceIn(this.#childEnvironment(password)),
        recordFolder: dataFolder,
        onErrorLine: (line) => {
          if (showsDatabaseDamage(this.#profile.dataDir, line)) this.replaceHung("its database is damaged");
        },
      });
      this.#child = child;
      child.on("error", (error) => {
        if (!this.terminated) this.#emitter.emit("error", error);
      });
      child.on("exit", (code) => {
        // First the end, then the news: listeners of `exit` find the server terminated and without
        // a connection.
        this.#end();
        this.#tellExit(code);
      });
      // Loaded while the engine starts up, so the two waits overlap.
      const client = import("./engine-client.ts");
      ({ host: this.host, port: this.port } = await listeningAddress(child, timeoutMs));
      const { connectEngine } = await client;
      // An engine that ended after its listening line gets no connection.
      this.#failWhenEnded();
      return this.#connect(password, hostServers, connectEngine);
    } catch (error) {
      this.terminate();
      throw error;
    }
  }

  #failWhenEnded(): void {
    if (this.terminated) throw new Error("opencode serve has ended");
  }

  #childEnvironment(password: string): Record<string, string> {
    const { dataDir, configContent } = this.#profile;
    // The database and the login come after the profile's variables, so those cannot override
    // them.
    const env: Record<string, string> = {
      ...normalizeProfileEnv(this.#profile.env),
      OPENCODE_DB: dataDir,
      OPENCODE_SERVER_USERNAME: "opencode",
      OPENCODE_SERVER_PASSWORD: password,
    };
    if (configContent) {
      // Named by a hash of the profile's signature. The content goes into this file instead of the
      // environment, so its own variable is removed below.
      const name = `opencode-config-${sha256Hex(serveSignature(this.#profile))}.json`;
      this.#configPath = path.join(path.dirname(dataDir), name);
      writeFileAtomic(this.#configPath, configContent, { mode: OWNER_ONLY });
      env.OPENCODE_CONFIG = this.#configPath;
      delete env.OPENCODE_CONFIG_CONTENT;
      Object.assign(env, modelListEnv(configContent, path.dirname(dataDir)));
    }
    return env;
  }

  #connect(password: string, hostServers: HostServers, connectEngine: typeof ConnectEngine): Connection {
    const login = { baseUrl: this.baseUrl, password };
    // Each frame of the engine goes through `dropTokensOfFrame` before a handler can see it.
    const stream = new EventStream(
      () => engineEvents(login, () => this.#delivery.mayRead()),
      (frame) => this.#delivery.receive(dropTokensOfFrame(frame)),
    );
    // Set before `#onListening` runs, so that the callback finds the server listening and can get
    // clients.
    this.#connection = { ...login, connectEngine, stream, hostServers, clients: new Map() };
    log.info("shared opencode serve ready on %s (cwd %s)", this.baseUrl, this.#profile.cwd);
    this.#onListening();
    return this.#connection;
  }

  /** A child that ended by itself may have left tools behind: they end here as well. */
  #end(options: { readonly force?: boolean } = {}): void {
    // Can run more than once, as when `terminate` is followed by the child's own exit. Process,
    // host servers, stream and configuration file are forgotten as they are ended, so a second run
    // finds none of them.
    this.terminated = true;
    this.#connection?.stream.stop();
    this.#connection = undefined;
    this.#delivery.close();
    void this.#hostServers?.close();
    this.#hostServers = undefined;
    const pid = this.#child?.pid;
    this.#child = undefined;
    if (pid) endEngineProcess(pid, options);
    if (this.#configPath) discard(this.#configPath);
    this.#configPath = "";
  }

  #tellExit(code: number | null): void {
    if (this.#exitTold) return;
    this.#exitTold = true;
    this.#emitter.emit("exit", { code });
  }
}
