import { setTimeout as pause } from "node:timers/promises";
import { failWhenLate } from "../../../shared/time-limit/index.ts";
import { errorMessage, getLogger, redactSecrets } from "../../base/index.ts";

const log = getLogger("opencode-shared-server");
const RETRY_STEP_MS = 250;
const LONGEST_RETRY_MS = 5000;
/** An engine that misses it is ended, so it leaves room for a slow computer. */
const READY_TIMEOUT_MS = 30_000;

export type OpenEventStream = () => AsyncIterable<unknown>;

/** Keeps one connection to the engine's events open until it is stopped. What a gap swallowed is not repeated. */
export class EventStream {
  readonly #open: OpenEventStream;
  readonly #onFrame: (frame: unknown) => void;
  readonly #connected: Promise<void>;
  #setConnected: () => void = () => undefined;
  #stopped = false;

  constructor(open: OpenEventStream, onFrame: (frame: unknown) => void) {
    this.#open = open;
    this.#onFrame = onFrame;
    this.#connected = new Promise((resolve) => {
      this.#setConnected = resolve;
    });
    void this.#follow();
  }

  /** Completes once events have arrived for the first time; a later gap doesn't make anyone wait. */
  async ready(): Promise<void> {
    const timeoutMs = Number(process.env.TOVIX_OPENCODE_EVENT_READY_TIMEOUT_MS) || READY_TIMEOUT_MS;
    await failWhenLate(this.#connected, timeoutMs, "opencode event stream did not become ready in time");
  }

  /**
   * Whoever still waits for the first event goes on. The connection itself ends with the engine: an aborted one
   * would leave a dead socket behind, which the next engine's first call would run into on the same port.
   */
  stop(): void {
    this.#stopped = true;
    this.#setConnected();
  }

  async #follow(): Promise<void> {
    let failures = 0;
    while (!this.#stopped) {
      try {
        for await (const frame of this.#open()) {
          // The engine greets every connection with an event, so the first frame proves that it stands.
          failures = 0;
          this.#setConnected();
          if (!this.#stopped) this.#onFrame(frame);
        }
      } catch (error) {
        if (!this.#stopped) log.warn("event stream error: %s", redactSecrets(errorMessage(error)));
      }
      failures += 1;
      const delay = Math.min(LONGEST_RETRY_MS, RETRY_STEP_MS * failures);
      await pause(delay, undefined, { ref: false });
    }
  }
}
