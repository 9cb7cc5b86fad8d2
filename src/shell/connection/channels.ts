import type { WebSocket } from "ws";
import type { PageLink } from "../internal.ts";
import { channelScript } from "../services/test-script.ts";
import type { ShellChannels } from "../types.ts";
import { ConnectionLostError, Exchange } from "./exchange.ts";
import type { Scope } from "./frame.ts";
import { confirmation, type Frame, LINE_FORGOTTEN, Line } from "./line.ts";

export type ChannelErrorListener = (channel: string, error: unknown) => void;

type Handler = (...args: unknown[]) => unknown;

/** Longer than a page tries to come back with what it holds; then nobody is left to answer or to tell. */
const FORGET_PAGE_AFTER_MS = 10_000;

/** What a page says of itself when it opens a socket. */
export interface PageGreeting {
  /** Made anew by each load of the page. */
  page: string;
  /** Null on a page's first socket. */
  received: number | null;
}

interface ConnectedPage {
  id: string;
  line: Line;
  exchange: Exchange;
  socket: WebSocket | null;
  outbox: Outbox | null;
  forgetTimer: NodeJS.Timeout | undefined;
}

/**
 * Writing to a socket takes longer than making the frame, and a turn's start, which makes many, need not wait for it:
 * they go out at the end of the event loop's round.
 */
class Outbox {
  readonly #socket: WebSocket;
  #waiting: Frame[] = [];

  constructor(socket: WebSocket) {
    this.#socket = socket;
  }

  add(frame: Frame): void {
    if (this.#waiting.push(frame) === 1) setImmediate(() => this.empty());
  }

  empty(): void {
    const frames = this.#waiting;
    this.#waiting = [];
    for (const frame of frames) this.#socket.send(frame);
  }
}

/** The main process's end of the connection to the page of the moment. */
export class PageConnection implements ShellChannels {
  readonly #onError: ChannelErrorListener;
  readonly #requests = new Map<string, Handler>();
  readonly #notices = new Map<string, Handler>();
  readonly #shellCalls = new Map<string, Handler>();
  #page: ConnectedPage | null = null;
  /** What came before `open()`, in its order. Null from then on. */
  #held: (() => void)[] | null = [];

  constructor(onError: ChannelErrorListener) {
    this.#onError = onError;
  }

  // The page's current connection

  /** Goes on with a page whose socket broke, or begins with a new one, which takes the earlier one's place. */
  accept(socket: WebSocket, greeting: PageGreeting): void {
    socket.on("error", (error) => this.#onError("page connection", error));
    const isKnown = this.#page?.id === greeting.page;
    if (!isKnown && greeting.received !== null) {
      socket.close(LINE_FORGOTTEN);
      return;
    }
    if (!isKnown) {
      this.forgetPage();
      this.#page = this.#meetPage(greeting.page);
    }
    const page = this.#page;
    if (!page) return;
    clearTimeout(page.forgetTimer);
    page.socket?.terminate();
    page.socket = socket;
    socket.on("message", (data: Buffer, isBinary) => {
      if (page.socket !== socket) return;
      try {
        page.line.receive(isBinary ? data : data.toString());
      } catch (error) {
        this.#onError("page connection", error);
      }
    });
    socket.on("close", () => {
      if (page.socket !== socket) return;
      page.socket = null;
      page.line.detach();
      page.forgetTimer = setTimeout(() => {
        if (this.#page === page) this.forgetPage();
      }, FORGET_PAGE_AFTER_MS).unref();
    });
    socket.send(confirmation(page.line.received));
    const outbox = new Outbox(socket);
    page.outbox = outbox;
    page.line.attach((frame) => outbox.add(frame), greeting.received ?? 0);
  }

  /** For a page that is gone for good: whoever waits for its answer learns it now. */
  forgetPage(): void {
    const page = this.#page;
    this.#page = null;
    if (!page) return;
    clearTimeout(page.forgetTimer);
    page.line.detach();
    page.exchange.end();
    page.socket?.terminate();
  }

  #meetPage(id: string): ConnectedPage {
    const line: Line = new Line((frame) => exchange.receive(frame));
    const exchange = new Exchange({
      send: (frame, isAnswer) => {
        line.send(frame);
        if (isAnswer) page.outbox?.empty();
      },
      serve: (scope, name, args) => this.#serve(scope, name, args),
      notice: (scope, name, args) => this.#notice(scope, name, args),
      unanswered: (name, error) => this.#onError(name, error),
    });
    const page: ConnectedPage = { id, line, exchange, socket: null, outbox: null, forgetTimer: undefined };
    return page;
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
    const page = this.#page;
    // What cannot be sent is the payload's fault and must not end the work that it tells of.
    if (page) void this.#guard(channel, () => page.exchange.notify("app", channel, [payload]));
  }

  serves(channel: string): boolean {
    return this.#requests.has(channel) || this.#notices.has(channel);
  }

  open(): void {
    const held = this.#held ?? [];
    this.#held = null;
    for (const run of held) run();
  }

  // The shell's own calls

  readonly link: PageLink = {
    call: (name, ...args) =>
      this.#page?.exchange.request("shell", name, args) ?? Promise.reject(new ConnectionLostError()),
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
