/*
 * Sends commands as JSON texts with rising ids and settles each caller's promise when the reply
 * with the same id comes back. What arrives without an id is an event and goes to the listeners
 * kept under its session and method. Sessions are thin views of one pipe: they share its id
 * counter, waiting commands and listeners. Once a stream fails or the output closes, waiting
 * commands are rejected and later ones fail at once.
 */
import type { Readable, Writable } from "node:stream";
import type { BrowserProtocol } from "../internal.ts";

interface Reply {
  id?: number;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

interface Waiting {
  method: string;
  resolve(result: unknown): void;
  reject(error: Error): void;
}

type EventListener = (params: never) => void;

/** The browser's protocol over its pipe: JSON texts, each ended by a zero byte. */
export class ProtocolPipe {
  readonly #input: Writable;
  readonly #waiting = new Map<number, Waiting>();
  /**
   * Keyed by session and method, as in "S1:Page.loadEventFired"; without a session nothing stands
   * before the colon.
   */
  readonly #listeners = new Map<string, Set<EventListener>>();
  readonly #parts: Buffer[] = [];
  #lastId = 0;
  #isClosed = false;

  constructor(input: Writable, output: Readable) {
    this.#input = input;
    input.on("error", () => this.#close());
    output.on("error", () => this.#close());
    output.on("close", () => this.#close());
    output.on("data", (chunk: Buffer) => this.#read(chunk));
  }

  /** The protocol of one target, or of the browser itself without a session. */
  session(sessionId?: string): BrowserProtocol {
    return {
      command: <Result>(method: string, params: object = {}) =>
        // Windows, permissions and the like belong to the browser, whoever asks.
        this.#command(
          method,
          params,
          /^(Browser|Target)\./.test(method) ? undefined : sessionId,
        ) as Promise<Result>,
      onEvent: (method, listener) => this.#listen(`${sessionId ?? ""}:${method}`, listener),
    };
  }

  #command(method: string, params: object, sessionId?: string): Promise<unknown> {
    if (this.#isClosed) return Promise.reject(new Error(`${method}: the browser has ended.`));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { method, resolve, reject });
      this.#input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  #listen(key: string, listener: EventListener): () => void {
    const listeners = this.#listeners.get(key) ?? new Set();
    this.#listeners.set(key, listeners.add(listener));
    return () => listeners.delete(listener);
  }

  #read(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      // A text may span chunks, and a chunk may hold several texts: after '{"id"' comes ':1}', a
      // zero byte and '{"i'; the first is handled as '{"id":1}' and '{"i' waits in the parts.
      // Joining bytes before decoding keeps a character whole that was split between chunks.
      const text = Buffer.concat([...this.#parts.splice(0), chunk.subarray(start, end)]).toString();
      start = end + 1;
      this.#handle(JSON.parse(text) as Reply);
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start));
  }

  #handle({ id, method, params, result, error, sessionId }: Reply): void {
    if (id === undefined) {
      for (const listener of this.#listeners.get(`${sessionId ?? ""}:${method}`) ?? [])
        listener(params as never);
      return;
    }
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    if (error) waiting?.reject(new Error(`${waiting.method}: ${error.message}`));
    else waiting?.resolve(result);
  }

  /**
   * Several stream events may lead here; after the first, the map is empty and nothing is rejected
   * twice.
   */
  #close(): void {
    this.#isClosed = true;
    for (const { method, reject } of this.#waiting.values()) {
      reject(new Error(`${method}: the browser has ended.`));
    }
    this.#waiting.clear();
  }
}
