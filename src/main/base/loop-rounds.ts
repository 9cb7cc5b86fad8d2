/**
 * Spreads pieces of heavy work over the rounds of the event loop, one a round and in the order of asking, so that
 * the page's requests and the engine's events are served in between.
 */
export class LoopRounds {
  readonly #waiting: (() => void)[] = [];
  #isTaken = false;

  /** Runs the work at once when this round is still free. */
  run<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#isTaken) return new Promise<void>((resolve) => this.#waiting.push(resolve)).then(work);
    this.#take();
    return work();
  }

  #take(): void {
    this.#isTaken = true;
    setImmediate(() => {
      const next = this.#waiting.shift();
      this.#isTaken = false;
      if (!next) return;
      this.#take();
      next();
    });
  }
}
