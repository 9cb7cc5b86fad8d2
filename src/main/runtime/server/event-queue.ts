import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import type { EngineEvent } from "./types.ts";

export interface QueuedEvent {
  readonly directory: string;
  readonly event: EngineEvent;
}

export interface EventIds {
  readonly sessionID: string;
  readonly messageID: string;
  readonly partID: string;
}

/**
 * Events that wait for the next batch. A busy engine repeats itself: pieces of one text are joined, and a newer
 * state takes the place of an older one. Nothing is joined across two batches.
 */
export class EventQueue {
  #entries: (QueuedEvent | null)[] = [];
  /** Positions of events that a newer state of the same thing replaces. */
  readonly #states = new Map<string, number>();
  /** Positions of deltas that a further delta may join, since nothing else came in between. */
  readonly #openDeltas = new Map<string, number>();
  /** Positions of all deltas of a part: its next snapshot holds their text. */
  readonly #partDeltas = new Map<string, number[]>();
  #staleDeltas = 0;

  get length(): number {
    return this.#entries.length;
  }

  /** True when the event joined or replaced one that was waiting. */
  add(directory: string, event: EngineEvent): boolean {
    const ids = eventIds(event);
    const part = `${directory || "global"}:${ids.messageID}:${ids.partID}`;
    if (event.type === "message.part.delta") return this.#addDelta(part, { directory, event });

    this.#openDeltas.clear();
    const key = stateKey(directory, event, ids);
    const earlier = key && this.#states.get(key);
    if (typeof earlier === "number") {
      this.#entries[earlier] = { directory, event };
      if (event.type === "message.part.updated") this.#dropDeltas(part);
      return true;
    }
    if (key) this.#states.set(key, this.#entries.length);
    this.#entries.push({ directory, event });
    return false;
  }

  /** Empties the queue. `staleDeltas` counts the deltas that a newer snapshot made needless. */
  take(): { readonly events: readonly QueuedEvent[]; readonly staleDeltas: number } {
    const taken = {
      events: this.#entries.filter((entry) => entry !== null),
      staleDeltas: this.#staleDeltas,
    };
    this.#entries = [];
    this.#staleDeltas = 0;
    for (const index of [this.#states, this.#openDeltas, this.#partDeltas]) index.clear();
    return taken;
  }

  #addDelta(part: string, added: QueuedEvent): boolean {
    const { field, delta } = added.event.properties;
    const key = `${part}:${field ?? ""}`;
    const position = this.#openDeltas.get(key);
    const open = position === undefined ? null : this.#entries[position];
    if (position !== undefined && open) {
      const properties = {
        ...open.event.properties,
        delta: textOf(open.event.properties.delta) + textOf(delta),
      };
      this.#entries[position] = { ...open, event: { ...open.event, properties } };
      return true;
    }
    const next = this.#entries.length;
    this.#openDeltas.set(key, next);
    const siblings = this.#partDeltas.get(part);
    if (siblings) siblings.push(next);
    else this.#partDeltas.set(part, [next]);
    this.#entries.push(added);
    return false;
  }

  #dropDeltas(part: string): void {
    const positions = this.#partDeltas.get(part) ?? [];
    for (const position of positions) this.#entries[position] = null;
    this.#staleDeltas += positions.length;
    this.#partDeltas.delete(part);
  }
}

/** The ids that an event names, wherever its type keeps them; empty texts for those that it doesn't. */
export function eventIds({ properties }: EngineEvent): EventIds {
  const part = fieldsOf(properties.part);
  const info = fieldsOf(properties.info);
  return {
    sessionID: textOf(properties.sessionID || part.sessionID || info.sessionID),
    messageID: textOf(properties.messageID || part.messageID || info.id),
    partID: textOf(properties.partID || part.id),
  };
}

function stateKey(directory: string, { type }: EngineEvent, ids: EventIds): string | null {
  const place = `${type}:${directory || "global"}`;
  if (type === "session.status") return `${place}:${ids.sessionID}`;
  if (type === "lsp.updated") return place;
  if (type === "message.part.updated") return `${place}:${ids.messageID}:${ids.partID}`;
  return null;
}
