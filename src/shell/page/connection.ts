import { ConnectionLostError, Exchange } from "../connection/exchange.ts";
import { SOCKET_PATH } from "../connection/frame.ts";
import { LINE_FORGOTTEN, Line, readConfirmation } from "../connection/line.ts";
import type { PageLink } from "../internal.ts";

type Listener = (payload: unknown) => void;

const RETRY_MS = 100;
const GIVE_UP_AFTER_MS = 5_000;

/** All that ends together when the main process is lost. */
interface Talk {
  id: string;
  line: Line;
  exchange: Exchange;
  /** Whether the main process knows of this talk. */
  hasMet: boolean;
  brokenSince: number | null;
}

/**
 * The page's end of the connection. When a socket breaks, a new one goes on where it stopped, and nobody
 * notices. Only when the main process cannot be reached for long, or no longer knows this page, what was
 * under way fails as lost; it is never sent again by itself.
 */
export class MainConnection {
  readonly #calls = new Map<string, (...args: unknown[]) => unknown>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #watchers = new Set<(connected: boolean) => void>();
  /** Pushes for channels that no module of the page listens to yet. Null once the page has loaded. */
  #early: Map<string, unknown[]> | null = new Map();
  #isLost = false;
  #talk = this.#beginTalk();

  constructor() {
    this.#connect();
    whenLoaded(() => {
      this.#early = null;
      this.notify("window:page-ready");
    });
  }

  readonly link: PageLink = {
    call: (name, ...args) => this.#talk.exchange.request("shell", name, args),
    handle: (name, handler) => {
      if (this.#calls.has(name)) throw new Error(`${name} is served twice.`);
      this.#calls.set(name, handler);
    },
  };

  async invoke(channel: string, args: unknown[]): Promise<unknown> {
    try {
      return await this.#talk.exchange.request("app", channel, args);
    } catch (error) {
      return {
        ok: false,
        error: error instanceof ConnectionLostError ? "CONNECTION_LOST" : "INTERNAL_ERROR",
      };
    }
  }

  send(channel: string, args: unknown[]): void {
    this.#talk.exchange.notify("app", channel, args);
  }

  /** A one-way call of the shell's own. */
  notify(name: string, ...args: unknown[]): void {
    this.#talk.exchange.notify("shell", name, args);
  }

  on(channel: string, listener: Listener): () => void {
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(listener));
    const early = this.#early?.get(channel) ?? [];
    this.#early?.delete(channel);
    for (const payload of early) queueMicrotask(() => this.#deliver(channel, payload));
    return () => listeners.delete(listener);
  }

  onConnection(watcher: (connected: boolean) => void): () => void {
    this.#watchers.add(watcher);
    return () => this.#watchers.delete(watcher);
  }

  #beginTalk(): Talk {
    const line: Line = new Line((frame) => exchange.receive(frame));
    const exchange = new Exchange({
      send: (frame) => line.send(frame),
      serve: (_scope, name, args) => this.#serve(name, args),
      notice: (_scope, channel, [payload]) => this.#deliver(channel, payload),
    });
    return { id: crypto.randomUUID(), line, exchange, hasMet: false, brokenSince: null };
  }

  #connect(): void {
    const talk = this.#talk;
    const greeting = new URLSearchParams({ page: talk.id });
    if (talk.hasMet) greeting.set("received", String(talk.line.received));
    const socket = new WebSocket(`ws://${location.host}${SOCKET_PATH}?${greeting}`);
    socket.binaryType = "arraybuffer";
    let isAttached = false;
    socket.onmessage = ({ data }) => {
      if (isAttached) {
        talk.line.receive(typeof data === "string" ? data : new Uint8Array(data));
        return;
      }
      isAttached = true;
      this.#attach(talk, socket, readConfirmation(data) ?? 0);
    };
    socket.onclose = ({ code }) => {
      talk.line.detach();
      const isFirstTry = talk.brokenSince === null;
      talk.brokenSince ??= performance.now();
      const isLost = code === LINE_FORGOTTEN || performance.now() - talk.brokenSince > GIVE_UP_AFTER_MS;
      if (isLost) this.#giveUp(talk);
      setTimeout(() => this.#connect(), isFirstTry ? 0 : RETRY_MS);
    };
  }

  #attach(talk: Talk, socket: WebSocket, othersReceived: number): void {
    talk.hasMet = true;
    talk.brokenSince = null;
    talk.line.attach((frame) => socket.send(frame), othersReceived);
    if (this.#isLost) this.#announce(true);
    this.#isLost = false;
  }

  #giveUp(talk: Talk): void {
    this.#talk = this.#beginTalk();
    talk.exchange.end();
    if (!this.#isLost) this.#announce(false);
    this.#isLost = true;
  }

  #announce(connected: boolean): void {
    for (const watcher of this.#watchers) watcher(connected);
  }

  #serve(name: string, args: unknown[]): unknown {
    const handler = this.#calls.get(name);
    if (!handler) throw new Error(`The page has no call ${name}.`);
    return handler(...args);
  }

  #deliver(channel: string, payload: unknown): void {
    const listeners = this.#listeners.get(channel);
    if (!listeners?.size) {
      if (this.#early) this.#early.set(channel, [...(this.#early.get(channel) ?? []), payload]);
      return;
    }
    for (const listener of listeners) {
      try {
        listener(payload);
      } catch (error) {
        // One view that fails must not keep the others from the news.
        reportError(error);
      }
    }
  }
}

function whenLoaded(run: () => void): void {
  if (document.readyState === "complete") run();
  else addEventListener("load", run, { once: true });
}
