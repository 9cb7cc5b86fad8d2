import {
  codedError,
  DEFAULT_WORLD_BOOK_ACTIVATION_LIMITS,
  tightenLimits,
  type WorldBookActivationLimits,
} from "../limits/index.ts";

export function resolveActivationLimits(
  overrides?: Partial<WorldBookActivationLimits>,
): WorldBookActivationLimits {
  return tightenLimits(DEFAULT_WORLD_BOOK_ACTIVATION_LIMITS, overrides, 1);
}

export function budgetError(
  budget: "operation" | "index" | "frontier candidate" | "group",
  details: { limit: keyof WorldBookActivationLimits; maximum: number; actual?: number },
): Error {
  return codedError(
    "WORLD_BOOK_ACTIVATION_BUDGET_EXCEEDED",
    `World book activation ${budget} budget was exhausted`,
    details,
  );
}

/** Bounds an activation by counted work and not by time, so that a slow machine cannot change a result. */
export class WorkBudget {
  readonly #maxOperations: number;
  #operations = 0;
  #sideWork = 0;

  constructor(maxOperations: number) {
    this.#maxOperations = maxOperations;
  }

  get operations(): number {
    return this.#operations;
  }

  charge(amount = 1): void {
    this.#operations += amount;
    if (this.#operations > this.#maxOperations) throw exhausted(this.#maxOperations);
  }

  /**
   * Work that is no operation, but that a book can multiply until the main process stands still: matches inside a
   * word, hashes for draws, groups, entries that match anew in every frontier. It has the hard allowance to itself.
   */
  chargeSideWork(amount = 1): void {
    const maximum = DEFAULT_WORLD_BOOK_ACTIVATION_LIMITS.maxOperations;
    this.#sideWork += amount;
    if (this.#sideWork > maximum) throw exhausted(maximum);
  }
}

const exhausted = (maximum: number) => budgetError("operation", { limit: "maxOperations", maximum });
