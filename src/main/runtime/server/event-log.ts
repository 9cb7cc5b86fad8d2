/*
 * Keeps running totals and a short history of the events that pass through a delivery. Events are
 * noted once when they come in and once when they go out, while joined and dropped ones are only
 * counted. With nothing waiting, `received` equals `delivered` + `coalesced` +
 * `droppedStaleDelta`.
 */
import { eventIds } from "./event-queue.ts";
import type { EngineEvent, RecentEvent, SharedServerDiagnostics } from "./types.ts";

const RECENT_EVENTS = 80;

/** What went through a server's event stream, for whoever has to find out why a turn stands still. */
export class EventLog {
  readonly #byType = new Map<string, number>();
  /**
   * Holds up to 159 entries between calls: the 160th cuts it back to the newest 80.
   */
  #recent: RecentEvent[] = [];
  #received = 0;
  #delivered = 0;
  #coalesced = 0;
  #droppedStaleDelta = 0;
  /**
   * Stays 0 until a first event has come.
   */
  #lastReceivedAt = 0;
  #lastDeliveredAt = 0;

  received(directory: string, event: EngineEvent): void {
    this.#received += 1;
    this.#lastReceivedAt = Date.now();
    // Counts what came in, so pieces that are later joined or dropped are included.
    this.#byType.set(event.type, (this.#byType.get(event.type) ?? 0) + 1);
    this.#remember("received", this.#lastReceivedAt, directory, event);
  }

  delivered(directory: string, event: EngineEvent): void {
    this.#delivered += 1;
    this.#lastDeliveredAt = Date.now();
    this.#remember("delivered", this.#lastDeliveredAt, directory, event);
  }

  coalesced(): void {
    this.#coalesced += 1;
  }

  droppedStaleDeltas(count: number): void {
    this.#droppedStaleDelta += count;
  }

  statistics(): Pick<SharedServerDiagnostics, "eventStats" | "recentEvents"> {
    return {
      eventStats: {
        received: this.#received,
        delivered: this.#delivered,
        coalesced: this.#coalesced,
        droppedStaleDelta: this.#droppedStaleDelta,
        lastReceivedAt: this.#lastReceivedAt,
        lastDeliveredAt: this.#lastDeliveredAt,
        byType: Object.fromEntries(this.#byType),
      },
      recentEvents: this.#recent.slice(-RECENT_EVENTS),
    };
  }

  #remember(direction: RecentEvent["direction"], ts: number, directory: string, event: EngineEvent): void {
    // Only the type and the ids are kept, not the properties, so no message text stays in the
    // history.
    this.#recent.push({ direction, ts, directory, type: event.type, ...eventIds(event) });
    // Cut in batches: this runs twice for every event of every conversation.
    if (this.#recent.length >= 2 * RECENT_EVENTS) this.#recent = this.#recent.slice(-RECENT_EVENTS);
  }
}
