import type { WebSocket } from "ws";
import type { PageLink } from "../internal.ts";
import { channelScript } from "../services/test-script.ts";
import type { ShellChannels } from "../types.ts";
import { ConnectionLostError, Exchange } from "./exchange.ts";
import type { Scope } from "./frame.ts";

export type ChannelErrorListener = (channel: string, error: unknown) => void;

type Handler = (...args: unknown[]) => unknown;

/** The main process's end of whatever connection the page has at the moment. */
export class PageConnection implements ShellChannels {
  readonly #onError: ChannelErrorListener;
  readonly #requests = new Map<string, Handler>();
  readonly #notices = new Map<string, Handler>();
  readonly #shellCalls = new Map<string, Handler>();
  #exchange: Exchange | null = null;
  /** What came before `open()`, in its order. Null from then on. */
  #held: (() => void)[] | null = [];

  constructor(onError: ChannelErrorListener) {
    this.#onError = onError;
  }

  // The page's current connection

  /** Takes over a new socket of the page; what the earlier one still carried is lost. */
  accept(socket: WebSocket): void {
    const exchange = new Exchange({
      send: (frame) => socket.send(frame),
      serve: (scope, name, args) => this.#serve(scope, name, args),
      notice: (scope, name, args) => this.#notice(scope, name, args),
      unanswered: (name, error) => this.#onError(name, error),
    });
    this.#exchange?.end();
    this.#exchange = exchange;
    socket.on("message", (data: Buffer, isBinary) => {
      try {
        exchange.receive(isBinary ? data : data.toString());
      } catch (error) {
        this.#onError("page connection", error);
        socket.terminate();
      }
    });
    socket.on("error", (error) => this.#onError("page connection", error));
    socket.on("close", () => {
      exchange.end();
      if (this.#exchange === exchange) this.#exchange = null;
    });
  }

  #serve(scope: Scope, name: string, args: unknown[]): unknown {
    if (scope === "shell") return this.#serveShell(name, args);
    return new Promise((resolve) => this.#whenOpen(() => resolve(this.#serveChannel(name, args))));
  }

  #notice(scope: Scope, name: string, args: unknown[]): void {
    if (scope === "shell") {
      void this.#guard(name, () => this.#serveShell(name, args));
      return;
    }
    this.#whenOpen(() => {
      const listener = this.#notices.get(name);
      void this.#guard(name, () => {
        if (!listener) throw new Error(`Nothing receives the channel ${name}.`);
        return listener(...args);
      });
    });
  }

  // The application's channels

  handle(channel: string, handler: Handler): void {
    register(this.#requests, channel, handler);
  }

  receive(channel: string, listener: Handler): void {
    register(this.#notices, channel, listener);
  }

  push(channel: string, payload: unknown): void {
    this.#exchange?.notify("app", channel, [payload]);
  }

  open(): void {
    const held = this.#held ?? [];
    this.#held = null;
    for (const run of held) run();
  }

  // The shell's own calls

  readonly link: PageLink = {
    call: (name, ...args) =>
      this.#exchange?.request("shell", name, args) ?? Promise.reject(new ConnectionLostError()),
    handle: (name, handler) => register(this.#shellCalls, name, handler),
  };

  #whenOpen(run: () => void): void {
    if (this.#held) this.#held.push(run);
    else run();
  }

  async #serveChannel(channel: string, args: unknown[]): Promise<unknown> {
    const script = channelScript(channel);
    if (script?.delayMs) await new Promise((resolve) => setTimeout(resolve, script.delayMs));
    if (script?.refuse) return { ok: false, error: script.refuse };
    const handler = this.#requests.get(channel);
    if (!handler) return { ok: false, error: "UNKNOWN_CHANNEL" };
    try {
      return await handler(...args);
    } catch (error) {
      this.#onError(channel, error);
      return { ok: false, error: "INTERNAL_ERROR" };
    }
  }

  #serveShell(name: string, args: unknown[]): unknown {
    const handler = this.#shellCalls.get(name);
    if (!handler) throw new Error(`The shell has no call ${name}.`);
    return handler(...args);
  }

  async #guard(name: string, run: () => unknown): Promise<void> {
    try {
      await run();
    } catch (error) {
      this.#onError(name, error);
    }
  }
}

function register(handlers: Map<string, Handler>, name: string, handler: Handler): void {
  if (handlers.has(name)) throw new Error(`${name} is served twice.`);
  handlers.set(name, handler);
}
