import { errorMessage } from "../../shared/values/index.ts";
import { decodeFrame, encodeFrame, FRAME_LIMIT, type Scope } from "./frame.ts";

export class ConnectionLostError extends Error {
  constructor() {
    super("The connection between page and main process broke before the answer came.");
  }
}

export interface ExchangeOptions {
  /** Hands a frame to the socket. The other side waits for an answer, and for nothing else. */
  send(frame: string | Uint8Array<ArrayBuffer>, isAnswer: boolean): void;
  /** Answers a request of the other side; what it throws reaches the other side as a reason. */
  serve(scope: Scope, name: string, args: unknown[]): unknown;
  notice(scope: Scope, name: string, args: unknown[]): void;
  /** An answer of the application that cannot be sent, such as a record that refers to itself. */
  unanswered?(name: string, error: unknown): void;
}

/**
 * One connection's requests, answers and notices, the same on both ends. It lives as long as its socket: what
 * is under way when that breaks fails once, and a late answer finds nobody.
 */
export class Exchange {
  readonly #options: ExchangeOptions;
  readonly #waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  #lastId = 0;
  #ended = false;

  constructor(options: ExchangeOptions) {
    this.#options = options;
  }

  request(scope: Scope, name: string, args: unknown[]): Promise<unknown> {
    if (this.#ended) return Promise.reject(new ConnectionLostError());
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      const frame = boundedFrame({ kind: "request", id, scope, name, args });
      this.#waiting.set(id, { resolve, reject });
      this.#options.send(frame, false);
    });
  }

  notify(scope: Scope, name: string, args: unknown[]): void {
    if (!this.#ended) this.#options.send(boundedFrame({ kind: "notice", scope, name, args }), false);
  }

  receive(frame: string | Uint8Array): void {
    const message = decodeFrame(frame);
    switch (message.kind) {
      case "request":
        void this.#answer(message.id, message.scope, message.name, message.args);
        return;
      case "notice":
        this.#options.notice(message.scope, message.name, message.args);
        return;
      case "answer":
        this.#settle(message.id)?.resolve(message.value);
        return;
      case "failure":
        this.#settle(message.id)?.reject(new Error(message.reason));
    }
  }

  end(): void {
    this.#ended = true;
    for (const { reject } of this.#waiting.values()) reject(new ConnectionLostError());
    this.#waiting.clear();
  }

  #settle(id: number) {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    return waiting;
  }

  async #answer(id: number, scope: Scope, name: string, args: unknown[]): Promise<void> {
    let frame: string | Uint8Array<ArrayBuffer>;
    try {
      const value = await this.#options.serve(scope, name, args);
      frame = boundedFrame({ kind: "answer", id, value });
    } catch (error) {
      if (scope === "app") this.#options.unanswered?.(name, error);
      frame = encodeFrame({
        kind: "failure",
        id,
        reason: errorMessage(error),
      });
    }
    if (!this.#ended) this.#options.send(frame, true);
  }
}

function boundedFrame(message: Parameters<typeof encodeFrame>[0]): string | Uint8Array<ArrayBuffer> {
  const frame = encodeFrame(message);
  if (frame.length > FRAME_LIMIT) throw new Error("The message is too large for the connection.");
  return frame;
}
