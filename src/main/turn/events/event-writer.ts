import {
  isTextPiece,
  type RuntimeEvent,
  type RuntimeEventType,
} from "../../../shared/runtime-events/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";

export interface EventWriterOptions {
  /** All or nothing. Events that are stored already change nothing. */
  persistEvents?(sessionId: string, events: readonly RuntimeEvent[]): unknown;
  /** Makes one commit of the calls of `persistEvents` inside it. */
  inOneTransaction?(write: () => void): void;
}

type EventsBySession = ReadonlyMap<string, readonly RuntimeEvent[]>;

/** Besides pieces of text, what an engine reports many times in a turn. No emitter reads these back at once. */
const ENGINE_REPORTS: ReadonlySet<RuntimeEventType> = new Set<RuntimeEventType>([
  "assistant.message_stop",
  "process.event",
  "subagent.event",
  "task.evidence.added",
  "task.liveness.updated",
  "task.step.progress",
  "todo.updated",
  "tool.done",
  "tool.input.delta",
  "tool.started",
  "turn.accepted",
  "usage.updated",
]);

/**
 * Brings events to the store in their order. The reports of one engine batch, for all conversations, are one
 * commit as soon as the current work is done. Any other event is stored, with all before it, when `add` returns.
 */
export class EventWriter {
  readonly #options: EventWriterOptions;
  readonly #onWritten: (sessionId: string, events: readonly RuntimeEvent[]) => void;
  readonly #log = getLogger("runtime-event-bus");
  #waiting = new Map<string, RuntimeEvent[]>();

  /** `onWritten` is also called for events that the store refused. */
  constructor(
    options: EventWriterOptions,
    onWritten: (sessionId: string, events: readonly RuntimeEvent[]) => void,
  ) {
    this.#options = options;
    this.#onWritten = onWritten;
  }

  add(sessionId: string, events: readonly RuntimeEvent[]): void {
    const isFirst = this.#waiting.size === 0;
    const waiting = this.#waiting.get(sessionId);
    if (waiting) waiting.push(...events);
    else this.#waiting.set(sessionId, [...events]);
    const mayWait = events.every(({ type }) => isTextPiece(type) || ENGINE_REPORTS.has(type));
    if (!mayWait || !this.#options.persistEvents) this.write();
    else if (isFirst) queueMicrotask(() => this.write());
  }

  /** Stores what waits now. */
  write(): void {
    const waiting = this.#waiting;
    if (waiting.size === 0) return;
    this.#waiting = new Map();
    if (!this.#storeTogether(waiting)) for (const group of waiting) this.#storeAlone(...group);
    for (const group of waiting) this.#onWritten(...group);
  }

  /** False when nothing was stored. */
  #storeTogether(waiting: EventsBySession): boolean {
    if (waiting.size === 1 || !this.#options.inOneTransaction) return false;
    try {
      this.#options.inOneTransaction(() => {
        for (const group of waiting) this.#options.persistEvents?.(...group);
      });
      return true;
    } catch {
      // Each conversation is tried alone next: that logs the reason, and one's failure spares the others.
      return false;
    }
  }

  #storeAlone(sessionId: string, events: readonly RuntimeEvent[]): void {
    try {
      this.#options.persistEvents?.(sessionId, events);
    } catch (error) {
      this.#log.warn("[runtime-event-bus] persist failed: %s", errorMessage(error));
    }
  }
}
