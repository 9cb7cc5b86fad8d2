import { errorMessage, getLogger } from "../base/index.ts";

/** Called in the order in which they came. One that fails keeps neither the others nor the caller from going on. */
export class Listeners {
  readonly #listeners = new Set<() => void>();

  readonly add = (listener: () => void): (() => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  readonly call = (): void => {
    for (const listener of [...this.#listeners]) {
      try {
        listener();
      } catch (error) {
        getLogger("service").warn("a listener failed: %s", errorMessage(error));
      }
    }
  };
}
