import { DISPATCH_OUTCOME_EVENT_TYPES } from "../../../shared/records/index.ts";
import type { EventContext, EventDraft, RecentEvents } from "../../../shared/runtime-events/index.ts";
import {
  isTextPiece,
  type RuntimeEvent,
  type RuntimeEventBatch,
  type RuntimeEventType,
} from "../../../shared/runtime-events/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { EventBus } from "../model/index.ts";
import { isTerminalType, POST_TERMINAL_ALLOWED } from "./event-types.ts";
import { EventWriter, type EventWriterOptions } from "./event-writer.ts";
import { createRuntimeEvent } from "./runtime-event-schema.ts";

export interface RuntimeEventBusOptions extends EventWriterOptions {
  /** Without a window, batches are dropped: the page asks for the recent events when it loads. */
  hasWindow(): boolean;
  push(batch: RuntimeEventBatch): void;
  /** The highest number that is stored of a conversation. */
  loadLastSeq?(sessionId: string): number;
  /** What it answers wins over what the emitter says. */
  getEventContext?(sessionId: string, event: EventHead): EventContext | null | undefined;
}

type EventHead = Pick<EventDraft, "type" | "turnId">;

export type EventObserver = (sessionId: string, events: readonly RuntimeEvent[]) => void;

/** What the bus remembers of one conversation. */
interface Stream {
  seq: number;
  /** Whether `seq` continues the stored numbers. */
  seeded: boolean;
  batchSeq: number;
  readonly recent: RuntimeEvent[];
  /** Turns whose dispatch ended in doubt: only their end may follow. */
  readonly closedTurns: Set<string>;
  readonly endedTurns: Set<string>;
}

const RECENT_EVENTS = 200;
/**
 * Text alone leaves no sooner than this after the batch before. It is less than the 50 ms between the engine's
 * batches of text, so that what has waited there does not wait again.
 */
const TEXT_GAP_MS = 40;
const DISPATCH_OUTCOME_TYPES: ReadonlySet<RuntimeEventType> = new Set(DISPATCH_OUTCOME_EVENT_TYPES);

/**
 * Numbers every event of every conversation, keeps those out that come after their turn's end, stores the rest
 * and brings them to the page in batches. Text alone may wait a moment; anything else leaves, with all that waits,
 * as soon as the current work is done. Nobody sees an event before it was handed to the store.
 */
export class RuntimeEventBus implements EventBus {
  readonly #options: RuntimeEventBusOptions;
  readonly #log = getLogger("runtime-event-bus");
  readonly #streams = new Map<string, Stream>();
  readonly #pending = new Map<string, RuntimeEvent[]>();
  readonly #observers = new Set<EventObserver>();
  #timer: NodeJS.Timeout | undefined;
  #flushQueued = false;
  #lastFlushAt = Number.NEGATIVE_INFINITY;
  readonly #writer: EventWriter;

  constructor(options: RuntimeEventBusOptions) {
    this.#options = options;
    this.#writer = new EventWriter(options, (sessionId, events) => this.#tellObservers(sessionId, events));
  }

  emit<Type extends RuntimeEventType>(sessionId: string, event: EventDraft<Type>): RuntimeEvent[] {
    return this.emitBatch(sessionId, [event]);
  }

  /** Answers the events that were let through. Throws for one that breaks the contract. */
  emitBatch<Type extends RuntimeEventType>(
    sessionId: string,
    drafts: readonly EventDraft<Type>[],
  ): RuntimeEvent[] {
    if (!sessionId) return [];
    const stream = this.#stream(sessionId);
    const events: RuntimeEvent[] = [];
    for (const draft of drafts) {
      if (this.#comesTooLate(sessionId, stream, draft, events)) continue;
      const event = createRuntimeEvent({
        ...draft,
        ...this.#contextOf(sessionId, draft),
        sessionId,
        seq: this.#nextSeq(sessionId, stream),
      });
      noteTurnEnd(stream, event);
      events.push(event);
    }
    if (events.length > 0) this.#accept(sessionId, stream, events);
    return events;
  }

  snapshot(sessionId: string): RecentEvents {
    this.#writer.write();
    const stream = this.#streams.get(sessionId);
    return {
      sessionId,
      seq: stream?.seq ?? 0,
      batchSeq: stream?.batchSeq ?? 0,
      recent: [...(stream?.recent ?? [])],
    };
  }

  forgetRecent(sessionId: string): void {
    this.#streams.get(sessionId)?.recent.splice(0);
  }

  /** Tells the observer of every group of events once it is stored. Answers how to stop that. */
  addObserver(observer: EventObserver): () => void {
    this.#observers.add(observer);
    return () => void this.#observers.delete(observer);
  }

  /** Sends what waits now. */
  flush(): void {
    this.#writer.write();
    this.#lastFlushAt = performance.now();
    this.#flushQueued = false;
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const batches = [...this.#pending];
    this.#pending.clear();
    if (!this.#options.hasWindow()) return;
    for (const [sessionId, events] of batches) {
      const stream = this.#stream(sessionId);
      stream.batchSeq += 1;
      try {
        this.#options.push({ sessionId, batchSeq: stream.batchSeq, events });
      } catch (error) {
        this.#log.warn("[runtime-event-bus] push failed: %s", errorMessage(error));
      }
    }
  }

  #stream(sessionId: string): Stream {
    let stream = this.#streams.get(sessionId);
    if (!stream) {
      stream = {
        seq: 0,
        seeded: false,
        batchSeq: 0,
        recent: [],
        closedTurns: new Set(),
        endedTurns: new Set(),
      };
      this.#streams.set(sessionId, stream);
    }
    return stream;
  }

  #comesTooLate(
    sessionId: string,
    { endedTurns, closedTurns }: Stream,
    { type, turnId }: EventHead,
    accepted: readonly RuntimeEvent[],
  ): boolean {
    if (!turnId) return false;
    if (endedTurns.has(turnId) && !POST_TERMINAL_ALLOWED.has(type)) return true;
    // An answer in doubt can be replaced by that of another turn, or added to, as one that has ended.
    const isOfAnswer = type === "assistant.supersedes" || type === "assistant.checked";
    if (!closedTurns.has(turnId) || isTerminalType(type) || isOfAnswer) return false;
    // The sentence that stands in place of the answer leaves together with the outcome that it explains.
    const unsent = [...(this.#pending.get(sessionId) ?? []), ...accepted];
    const isItsOutcome = (event: RuntimeEvent) =>
      event.turnId === turnId && DISPATCH_OUTCOME_TYPES.has(event.type);
    return type !== "assistant.final" || !unsent.some(isItsOutcome);
  }

  /** As long as the stored numbers can't be read, each event tries again: a number used twice is not stored. */
  #nextSeq(sessionId: string, stream: Stream): number {
    if (!stream.seeded) {
      try {
        const stored = Number(this.#options.loadLastSeq?.(sessionId) ?? 0);
        stream.seq = Math.max(stream.seq, Number.isFinite(stored) ? stored : 0);
        stream.seeded = true;
      } catch (error) {
        this.#log.warn("[runtime-event-bus] last number not readable: %s", errorMessage(error));
      }
    }
    stream.seq += 1;
    return stream.seq;
  }

  #contextOf(sessionId: string, draft: EventHead): EventContext {
    try {
      return this.#options.getEventContext?.(sessionId, draft) ?? {};
    } catch {
      // An event stands without it, and one line of log for each piece of an answer helps nobody.
      return {};
    }
  }

  #accept(sessionId: string, stream: Stream, events: readonly RuntimeEvent[]): void {
    const pending = this.#pending.get(sessionId);
    if (pending) pending.push(...events);
    else this.#pending.set(sessionId, [...events]);
    stream.recent.push(...events);
    stream.recent.splice(0, stream.recent.length - RECENT_EVENTS);
    this.#writer.add(sessionId, events);
    this.#scheduleFlush(events);
  }

  #tellObservers(sessionId: string, events: readonly RuntimeEvent[]): void {
    for (const observer of this.#observers) {
      try {
        observer(sessionId, events);
      } catch (error) {
        this.#log.warn("[runtime-event-bus] observer failed: %s", errorMessage(error));
      }
    }
  }

  #scheduleFlush(events: readonly RuntimeEvent[]): void {
    if (this.#flushQueued) return;
    const hold = this.#lastFlushAt + TEXT_GAP_MS - performance.now();
    if (hold > 0 && events.every(({ type }) => isTextPiece(type))) {
      this.#timer ??= setTimeout(() => this.flush(), hold);
      return;
    }
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#flushQueued = true;
    queueMicrotask(() => this.flush());
  }
}

function noteTurnEnd({ closedTurns, endedTurns }: Stream, { type, turnId }: RuntimeEvent): void {
  if (!turnId) return;
  if (DISPATCH_OUTCOME_TYPES.has(type)) closedTurns.add(turnId);
  if (!isTerminalType(type)) return;
  closedTurns.delete(turnId);
  endedTurns.add(turnId);
}
