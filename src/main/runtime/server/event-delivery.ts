import { errorMessage, getLogger, isPlainRecord, redactSecrets } from "../../base/index.ts";
import { EventLog } from "./event-log.ts";
import { EventQueue } from "./event-queue.ts";
import type { EngineEvent, EngineEventHandler, SharedServerDiagnostics } from "./types.ts";

const log = getLogger("opencode-shared-server");
const BATCH_MS = 16;

/** Hands the engine's events to all views in batches, so that a fast stream never crowds the main loop. */
export class EventDelivery {
  readonly #queue = new EventQueue();
  readonly #log = new EventLog();
  readonly #handlers = new Set<EngineEventHandler>();
  #timer: NodeJS.Timeout | undefined;
  #lastFlushAt = 0;

  onEvent(handler: EngineEventHandler): () => void {
    // A handler of its own for each call: one function may be registered twice and removed once.
    const own: EngineEventHandler = (directory, event) => handler(directory, event);
    this.#handlers.add(own);
    return () => void this.#handlers.delete(own);
  }

  /** Takes a frame of the engine's global stream; frames that are no event are left out. */
  receive(frame: unknown): void {
    if (!isPlainRecord(frame)) return;
    const payload = isPlainRecord(frame.payload) ? frame.payload : frame;
    const { type, properties } = payload;
    // "sync" events repeat what other events said.
    if (typeof type !== "string" || !type || type === "sync") return;
    const event: EngineEvent = { ...payload, type, properties: isPlainRecord(properties) ? properties : {} };
    const directory = typeof frame.directory === "string" ? frame.directory : "";

    this.#log.received(directory, event);
    if (this.#queue.add(directory, event)) this.#log.coalesced();
    this.#timer ??= setTimeout(
      () => this.flush(),
      Math.max(0, BATCH_MS - (performance.now() - this.#lastFlushAt)),
    ).unref();
  }

  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#queue.length === 0) return;
    const { events, staleDeltas } = this.#queue.take();
    this.#lastFlushAt = performance.now();
    this.#log.droppedStaleDeltas(staleDeltas);
    for (const { directory, event } of events) {
      this.#log.delivered(directory, event);
      for (const handler of this.#handlers) {
        try {
          handler(directory, event);
        } catch (error) {
          log.warn("event handler threw: %s", redactSecrets(errorMessage(error)));
        }
      }
    }
  }

  /** Delivers what waits and lets everyone go. */
  close(): void {
    this.flush();
    this.#handlers.clear();
  }

  statistics(): Pick<SharedServerDiagnostics, "queuedEvents" | "eventStats" | "recentEvents"> {
    return { queuedEvents: this.#queue.length, ...this.#log.statistics() };
  }
}
