const WINDOW_MS = 500;
const RETRY_MS = 5000;

/**
 * Turns a burst of requests into one write at once and one when the window of 500 ms ends. A write that
 * fails is tried again by itself: whoever asked for it has stored something else and must not fail with it.
 */
export class WriteThrottle {
  readonly #write: () => void;
  readonly #onFailure: (error: unknown) => void;
  #window: NodeJS.Timeout | null = null;
  #pending = false;

  constructor(write: () => void, onFailure: (error: unknown) => void) {
    this.#write = write;
    this.#onFailure = onFailure;
  }

  request(): void {
    if (this.#window) this.#pending = true;
    else if (this.#attempt()) this.#open(WINDOW_MS);
  }

  /** Writes at once, in place of what was still to come. Throws when that fails. */
  now(): void {
    this.close();
    try {
      this.#write();
    } catch (error) {
      this.#retryLater();
      throw error;
    }
  }

  /** Drops what was still to come. */
  close(): void {
    if (this.#window) clearTimeout(this.#window);
    this.#window = null;
    this.#pending = false;
  }

  #open(milliseconds: number): void {
    this.#window = setTimeout(() => {
      const pending = this.#pending;
      this.close();
      if (pending) this.#attempt();
    }, milliseconds).unref();
  }

  #attempt(): boolean {
    try {
      this.#write();
      return true;
    } catch (error) {
      this.#onFailure(error);
      this.#retryLater();
      return false;
    }
  }

  #retryLater(): void {
    this.#open(RETRY_MS);
    this.#pending = true;
  }
}
