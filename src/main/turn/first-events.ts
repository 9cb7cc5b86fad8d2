import { randomUUID } from "node:crypto";
import type { RuntimeEventBatch, RuntimeEventRecord } from "../../shared/channels/index.ts";

export interface EventStore {
  getLastRuntimeEventSeq(sessionId: string): number;
  appendRuntimeEvents(sessionId: string, events: readonly RuntimeEventRecord[]): unknown;
}

/** One frame of the page: text that arrives within it is stored and shown together. */
const FLUSH_MS = 16;

/** Numbers the events of conversations, stores them, and only then shows them to the page. */
export class FirstEvents {
  readonly #store: EventStore;
  readonly #push: (batch: RuntimeEventBatch) => void;
  readonly #waiting = new Map<string, RuntimeEventRecord[]>();
  readonly #numbers = new Map<string, { seq: number; batchSeq: number }>();
  #timer: NodeJS.Timeout | undefined;

  constructor(store: EventStore, push: (batch: RuntimeEventBatch) => void) {
    this.#store = store;
    this.#push = push;
  }

  add(sessionId: string, turnId: string, type: string, payload: Record<string, unknown>): void {
    const numbers = this.#numbersOf(sessionId);
    numbers.seq += 1;
    const event: RuntimeEventRecord = {
      id: `evt_${randomUUID()}`,
      type,
      sessionId,
      turnId,
      seq: numbers.seq,
      ts: Date.now(),
      payload,
    };
    const waiting = this.#waiting.get(sessionId);
    if (waiting) waiting.push(event);
    else this.#waiting.set(sessionId, [event]);
    this.#timer ??= setTimeout(() => this.flush(), FLUSH_MS);
  }

  /** Stores and shows everything that waits, now. */
  flush(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const batches = [...this.#waiting];
    this.#waiting.clear();
    for (const [sessionId, events] of batches) {
      this.#store.appendRuntimeEvents(sessionId, joinDeltas(events));
      const numbers = this.#numbersOf(sessionId);
      numbers.batchSeq += 1;
      this.#push({ sessionId, batchSeq: numbers.batchSeq, events });
    }
  }

  #numbersOf(sessionId: string): { seq: number; batchSeq: number } {
    let numbers = this.#numbers.get(sessionId);
    if (!numbers) {
      numbers = { seq: this.#store.getLastRuntimeEventSeq(sessionId), batchSeq: 0 };
      this.#numbers.set(sessionId, numbers);
    }
    return numbers;
  }
}

/** Text of one turn that arrived in one frame is one row. The row carries the last number, so none is given twice. */
function joinDeltas(events: readonly RuntimeEventRecord[]): RuntimeEventRecord[] {
  const joined: RuntimeEventRecord[] = [];
  for (const event of events) {
    const last = joined.at(-1);
    if (event.type === "assistant.delta" && last?.type === event.type && last.turnId === event.turnId) {
      const text = `${String(last.payload.text)}${String(event.payload.text)}`;
      joined[joined.length - 1] = { ...event, payload: { text } };
    } else joined.push(event);
  }
  return joined;
}
