/** Delayed steps of background work. Closing drops them all; none keeps the process alive. */
export class PendingTimers {
  readonly #timers = new Set<NodeJS.Timeout>();
  #closed = false;

  after(milliseconds: number, step: () => void): void {
    if (this.#closed) return;
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      step();
    }, milliseconds).unref();
    this.#timers.add(timer);
  }

  close(): void {
    this.#closed = true;
    for (const timer of this.#timers) clearTimeout(timer);
    this.#timers.clear();
  }
}
