import { textOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger, isPlainRecord, redactSecrets } from "../../base/index.ts";
import { EventLog } from "./event-log.ts";
import { EventQueue, type QueuedEvent } from "./event-queue.ts";
import type { EngineEvent, EngineEventHandler, SharedServerDiagnostics } from "./types.ts";

const log = getLogger("opencode-shared-server");
const BATCH_MS = 16;
/** Each batch costs a commit and a message to the page, and text is read no faster for coming oftener. */
const TEXT_BATCH_MS = 50;
/** With many conversations a batch takes longer than the page may wait, which is served in between. */
const SLICE_MS = 8;

/** Hands the engine's events to all views in batches, so that a fast stream never crowds the main loop. */
export class EventDelivery {
  readonly #queue = new EventQueue();
  readonly #log = new EventLog();
  readonly #handlers = new Set<EngineEventHandler>();
  /** What is left of the batch that is being delivered. */
  #batch: QueuedEvent[] = [];
  #nextSlice: NodeJS.Immediate | undefined;
  #timer: NodeJS.Timeout | undefined;
  #onlyTextWaits = true;
  #lastFlushAt = Number.NEGATIVE_INFINITY;
  #wakeReader: (() => void) | undefined;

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
    const directory = textOf(frame.directory);

    this.#log.received(directory, event);
    if (this.#queue.add(directory, event)) this.#log.coalesced();
    this.#scheduleFlush(type === "message.part.delta");
  }

  /** Times count from the batch before, so the first event after a pause leaves at once. */
  #scheduleFlush(isText: boolean): void {
    if (this.#timer && (isText || !this.#onlyTextWaits)) return;
    clearTimeout(this.#timer);
    this.#onlyTextWaits = isText;
    const due = this.#lastFlushAt + (isText ? TEXT_BATCH_MS : BATCH_MS);
    this.#timer = setTimeout(() => this.#flushWhenRead(), Math.max(0, due - performance.now())).unref();
  }

  /**
   * While only text waits, the reader of the stream rests until the batch is due: being woken for each piece costs
   * more than all that is done with it.
   */
  mayRead(): Promise<void> | undefined {
    if (!this.#timer || !this.#onlyTextWaits) return undefined;
    return new Promise((resolve) => {
      this.#wakeReader = resolve;
    });
  }

  /** A reader that rested gets one round of the event loop, so that what it finds leaves with this batch. */
  #flushWhenRead(): void {
    if (!this.#endRest()) {
      this.#flushInSlices();
      return;
    }
    this.#onlyTextWaits = false;
    setImmediate(() => this.#flushInSlices());
  }

  #endRest(): boolean {
    const wake = this.#wakeReader;
    this.#wakeReader = undefined;
    wake?.();
    return wake !== undefined;
  }

  flush(): void {
    this.#takeBatch();
    this.#deliver(Number.POSITIVE_INFINITY);
  }

  /** While a batch is delivered, what comes is joined in the queue: else a slow computer would fall ever further behind. */
  #flushInSlices(): void {
    if (this.#batch.length > 0) {
      clearTimeout(this.#timer);
      this.#timer = setTimeout(() => this.#flushWhenRead(), SLICE_MS).unref();
      return;
    }
    this.#takeBatch();
    this.#deliverSlice();
  }

  #deliverSlice(): void {
    clearImmediate(this.#nextSlice);
    this.#deliver(performance.now() + SLICE_MS);
    if (this.#batch.length > 0) this.#nextSlice = setImmediate(() => this.#deliverSlice());
  }

  #takeBatch(): void {
    this.#endRest();
    clearTimeout(this.#timer);
    this.#timer = undefined;
    if (this.#queue.length === 0) return;
    const { events, staleDeltas } = this.#queue.take();
    this.#lastFlushAt = performance.now();
    this.#log.droppedStaleDeltas(staleDeltas);
    this.#batch = this.#batch.concat(events);
  }

  #deliver(until: number): void {
    // A handler may flush, which then delivers the events after its own.
    for (let next = this.#batch.shift(); next; next = this.#batch.shift()) {
      const { directory, event } = next;
      this.#log.delivered(directory, event);
      for (const handler of this.#handlers) {
        try {
          handler(directory, event);
        } catch (error) {
          log.warn("event handler threw: %s", redactSecrets(errorMessage(error)));
        }
      }
      if (performance.now() > until) return;
    }
  }

  /** Delivers what waits and lets everyone go. */
  close(): void {
    this.flush();
    this.#handlers.clear();
  }

  statistics(): Pick<SharedServerDiagnostics, "queuedEvents" | "eventStats" | "recentEvents"> {
    return { queuedEvents: this.#batch.length + this.#queue.length, ...this.#log.statistics() };
  }
}
