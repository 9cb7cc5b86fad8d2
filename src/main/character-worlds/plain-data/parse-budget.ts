import { cardError, type ImportLimits } from "../limits/index.ts";

/** Operations between two readings of the clock. */
export const CLOCK_INTERVAL = 4096;

/** Bounds the work and the time of one card, from its first byte to its finished report. The time runs from now. */
export class ParseBudget {
  readonly #limits: ImportLimits;
  readonly #startedAt = performance.now();
  #operations = 0;
  #nextReading = 0;

  constructor(limits: ImportLimits) {
    this.#limits = limits;
  }

  consume(amount = 1): void {
    this.#operations += amount;
    if (this.#operations > this.#limits.maxParseOperations)
      throw this.#exhausted("operation_budget", "maxParseOperations", this.#operations);
    this.check();
  }

  /** Reads the clock when a reading is due, or always when forced. */
  check(force = false): void {
    if (!force && this.#operations < this.#nextReading) return;
    const elapsed = performance.now() - this.#startedAt;
    if (elapsed >= this.#limits.maxParseElapsedMs)
      throw this.#exhausted("elapsed_budget", "maxParseElapsedMs", Math.ceil(elapsed));
    this.#nextReading = this.#operations + CLOCK_INTERVAL;
  }

  #exhausted(reason: string, limit: "maxParseOperations" | "maxParseElapsedMs", actual: number): Error {
    const details = { reason, limit, maximum: this.#limits[limit], actual };
    return cardError("CARD_PARSE_TIMEOUT", "Character card parsing budget was exhausted", details);
  }
}
