import { QUEUE_RETRY_DELAY_MS, type QueueItem, type TurnCore } from "../model/index.ts";

/** After a refusal that passes by itself: a second, then twice as long each time. */
const FIRST_REST_MS = 1000;
const LONGEST_REST_MS = 30_000;

/** A place for a scheduled run is looked for when any turn ends; this is for ends that nobody reports. */
const CAPACITY_CHECK_MS = 30_000;

interface Rest {
  readonly item: QueueItem;
  readonly generation: number;
}

type RetryCore = Pick<TurnCore, "dispatchRetryTimers" | "_dispatchNext" | "_state">;

/** When a conversation's first waiting message is tried again. */
export class DispatchRetries {
  readonly #core: RetryCore;
  readonly #resting = new Map<string, Rest>();
  readonly #refusals = new WeakMap<QueueItem, number>();
  readonly #waitForCapacity = new Set<string>();

  constructor(core: RetryCore) {
    this.#core = core;
  }

  schedule(sessionId: string, delayMs = QUEUE_RETRY_DELAY_MS): void {
    const { dispatchRetryTimers } = this.#core;
    if (!sessionId || dispatchRetryTimers.has(sessionId)) return;
    const timer = setTimeout(() => {
      this.clear(sessionId);
      void this.#core._dispatchNext(sessionId);
    }, delayMs);
    dispatchRetryTimers.set(sessionId, timer.unref());
  }

  clear(sessionId: string): void {
    const { dispatchRetryTimers } = this.#core;
    clearTimeout(dispatchRetryTimers.get(sessionId));
    dispatchRetryTimers.delete(sessionId);
    this.#resting.delete(sessionId);
  }

  /** Leaves a refused message alone for a while, whoever asks for the next dispatch. Counts its refusals. */
  rest(sessionId: string, item: QueueItem): number {
    const refusals = (this.#refusals.get(item) ?? 0) + 1;
    this.#refusals.set(item, refusals);
    this.clear(sessionId);
    this.#resting.set(sessionId, { item, generation: this.#core._state(sessionId).turnGeneration });
    this.schedule(sessionId, Math.min(FIRST_REST_MS * 2 ** (refusals - 1), LONGEST_REST_MS));
    return refusals;
  }

  /** Not once another turn has started since: whatever was in the way is gone. */
  isResting(sessionId: string, item: QueueItem): boolean {
    const rest = this.#resting.get(sessionId);
    return rest?.item === item && rest.generation === this.#core._state(sessionId).turnGeneration;
  }

  waitForCapacity(sessionId: string): void {
    this.#waitForCapacity.add(sessionId);
    this.schedule(sessionId, CAPACITY_CHECK_MS);
  }

  /** A turn may have ended and made room for a scheduled run of another conversation. */
  offerCapacity(): void {
    const waiting = [...this.#waitForCapacity];
    this.#waitForCapacity.clear();
    for (const sessionId of waiting) void this.#core._dispatchNext(sessionId);
  }
}
