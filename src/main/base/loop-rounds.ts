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
    this.#isTaken = true;
    // The first immediate still belongs to this round.
    setImmediate(() => this.#passOnNextRound());
    return work();
  }

  #passOnNextRound(): void {
    setImmediate(() => {
      const next = this.#waiting.shift();
      this.#isTaken = next !== undefined;
      if (!next) return;
      this.#passOnNextRound();
      next();
    });
  }
}
