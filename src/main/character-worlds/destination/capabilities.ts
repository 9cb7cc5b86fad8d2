import { newToken } from "../file-access/index.ts";
import { exportError } from "./errors.ts";
import type { DestinationReservation } from "./protocol.ts";
import type { DestinationCapability, ExportWriteResult } from "./writer-results.ts";

type EntryState =
  | "ready"
  | "claimed"
  | "committing"
  | "committed"
  | "outcome_unknown"
  | "retryable_safe"
  | "releasing"
  | "released"
  | "release_failed";

export interface CapabilityEntry {
  readonly capability: DestinationCapability;
  readonly reservation: DestinationReservation;
  readonly expiresAt: number;
  readonly timer: NodeJS.Timeout;
  state: EntryState;
  releasing: Promise<boolean> | null;
  result: ExportWriteResult | null;
  commitErrorCode: string | null;
}

/** Nothing was published, and nobody is writing. */
export const isReleaseSafe = ({ state }: CapabilityEntry) =>
  state === "ready" || state === "retryable_safe" || state === "release_failed";

/** The file may be the user's finished export by now. */
export const isUndecided = ({ state }: CapabilityEntry) =>
  state === "committing" || state === "outcome_unknown";

export interface CapabilitySettings {
  readonly ttlMs: number;
  readonly most: number;
  readonly releaseTimeoutMs: number;
  now(): number;
}

/** Keeps every reservation from its approval until it is released. */
export class Capabilities {
  readonly #settings: CapabilitySettings;
  /** The oldest comes first. */
  readonly #entries = new Map<DestinationCapability, CapabilityEntry>();
  /** No capability leads to these any more; `releaseAll` tries them again. */
  readonly #maintenance = new Set<CapabilityEntry>();

  constructor(settings: CapabilitySettings) {
    this.#settings = settings;
  }

  add(reservation: DestinationReservation): CapabilityEntry {
    const { ttlMs, now } = this.#settings;
    const entry: CapabilityEntry = {
      capability: newToken(),
      reservation,
      expiresAt: now() + ttlMs,
      timer: setTimeout(() => isReleaseSafe(entry) && this.tryRelease(entry), ttlMs).unref(),
      state: "ready",
      releasing: null,
      result: null,
      commitErrorCode: null,
    };
    this.#entries.set(entry.capability, entry);
    return entry;
  }

  find(capability: DestinationCapability): CapabilityEntry | undefined {
    return this.#entries.get(capability);
  }

  isExpired(entry: CapabilityEntry): boolean {
    return this.#settings.now() >= entry.expiresAt;
  }

  undecided(): DestinationCapability[] {
    return [...this.#entries.values()].filter(isUndecided).map(({ capability }) => capability);
  }

  /** One reservation that cannot be released never stands in the way of other exports. */
  async makeRoom(): Promise<void> {
    for (const entry of [...this.#entries.values()])
      if (isReleaseSafe(entry) && this.isExpired(entry)) await this.withdraw(entry);
    while (this.#entries.size >= this.#settings.most) {
      const oldest = [...this.#entries.values()].find(isReleaseSafe);
      if (!oldest) throw exportError("EXPORT_DESTINATION_BUSY", "Export destination capacity is busy");
      await this.withdraw(oldest);
    }
  }

  /** Ends the capability at once and releases its reservation. False when that is left for later. */
  withdraw(entry: CapabilityEntry): Promise<boolean> {
    this.#entries.delete(entry.capability);
    this.#maintenance.add(entry);
    return this.tryRelease(entry);
  }

  /** The one way in which a reservation is released. Callers at the same time share one call of the broker. */
  release(entry: CapabilityEntry): Promise<boolean> {
    if (entry.state === "released" || entry.state === "claimed" || isUndecided(entry))
      return Promise.resolve(false);
    entry.releasing ??= this.#releaseReservation(entry).finally(() => {
      entry.releasing = null;
    });
    return entry.releasing;
  }

  /** For callers that have an error of their own to tell. An entry that failed stays, to be tried again. */
  tryRelease(entry: CapabilityEntry): Promise<boolean> {
    return this.release(entry).catch(() => false);
  }

  /** Answers the failures. */
  async releaseAll(): Promise<unknown[]> {
    const entries = [...this.#entries.values(), ...this.#maintenance];
    const ends = await Promise.allSettled(entries.map((entry) => this.release(entry)));
    return ends.flatMap((end) => (end.status === "rejected" ? [end.reason] : []));
  }

  forget(entry: CapabilityEntry): void {
    entry.state = "released";
    this.#entries.delete(entry.capability);
    this.#maintenance.delete(entry);
  }

  async #releaseReservation(entry: CapabilityEntry): Promise<boolean> {
    clearTimeout(entry.timer);
    entry.state = "releasing";
    try {
      await entry.reservation.release({ deadline: Date.now() + this.#settings.releaseTimeoutMs });
    } catch {
      entry.state = "release_failed";
      throw exportError("EXPORT_RELEASE_FAILED");
    }
    this.forget(entry);
    return true;
  }
}
