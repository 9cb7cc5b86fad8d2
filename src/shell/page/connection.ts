import { ConnectionLostError, Exchange } from "../connection/exchange.ts";
import { SOCKET_PATH } from "../connection/frame.ts";
import type { PageLink } from "../internal.ts";

type Listener = (payload: unknown) => void;

const RETRY_MS = 200;

/**
 * The page's end of the connection. It opens a new socket when one breaks. What had been sent by then fails
 * as lost and is never sent again by itself; what was not sent yet waits for the new socket.
 */
export class MainConnection {
  readonly #calls = new Map<string, (...args: unknown[]) => unknown>();
  readonly #listeners = new Map<string, Set<Listener>>();
  readonly #watchers = new Set<(connected: boolean) => void>();
  /** Pushes for channels that no module of the page listens to yet. Null once the page has loaded. */
  #early: Map<string, unknown[]> | null = new Map();
  #exchange: Exchange | null = null;
  #unsent: ((exchange: Exchange) => void)[] = [];

  constructor() {
    this.#connect();
    whenLoaded(() => {
      this.#early = null;
      this.notify("window:page-ready");
    });
  }

  readonly link: PageLink = {
    call: (name, ...args) => this.#request("shell", name, args),
    handle: (name, handler) => {
      if (this.#calls.has(name)) throw new Error(`${name} is served twice.`);
      this.#calls.set(name, handler);
    },
  };

  async invoke(channel: string, args: unknown[]): Promise<unknown> {
    try {
      return await this.#request("app", channel, args);
    } catch (error) {
      return {
        ok: false,
        error: error instanceof ConnectionLostError ? "CONNECTION_LOST" : "INTERNAL_ERROR",
      };
    }
  }

  send(channel: string, args: unknown[]): void {
    this.#whenConnected((exchange) => exchange.notify("app", channel, args));
  }

  /** A one-way call of the shell's own. */
  notify(name: string, ...args: unknown[]): void {
    this.#whenConnected((exchange) => exchange.notify("shell", name, args));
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

  #request(scope: "app" | "shell", name: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      this.#whenConnected((exchange) => exchange.request(scope, name, args).then(resolve, reject));
    });
  }

  #whenConnected(run: (exchange: Exchange) => void): void {
    if (this.#exchange) run(this.#exchange);
    else this.#unsent.push(run);
  }

  #connect(isAgain = false): void {
    const socket = new WebSocket(`ws://${location.host}${SOCKET_PATH}`);
    socket.binaryType = "arraybuffer";
    const exchange = new Exchange({
      send: (frame) => socket.send(frame),
      serve: (_scope, name, args) => this.#serve(name, args),
      notice: (_scope, channel, [payload]) => this.#deliver(channel, payload),
    });
    socket.onmessage = ({ data }) => exchange.receive(typeof data === "string" ? data : new Uint8Array(data));
    socket.onopen = () => {
      this.#exchange = exchange;
      const unsent = this.#unsent;
      this.#unsent = [];
      for (const run of unsent) run(exchange);
      if (isAgain) this.#announce(true);
    };
    socket.onclose = () => {
      const wasOpen = this.#exchange === exchange;
      if (wasOpen) this.#exchange = null;
      exchange.end();
      if (wasOpen) this.#announce(false);
      setTimeout(() => this.#connect(isAgain || wasOpen), RETRY_MS);
    };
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
