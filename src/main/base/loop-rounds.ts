/** About as long as a plain turn takes to start. */
const LONG_ROUND_MS = 20;

/**
 * Spreads pieces of heavy work over the rounds of the event loop, one a round and in the order of asking, so that
 * the page's requests and the engine's events are served in between.
 */
export class LoopRounds {
  readonly #waiting: (() => void)[] = [];
  #isTaken = false;
  #takenAt = 0;

  /** Runs the work at once when this round is still free. */
  run<Result>(work: () => Promise<Result>): Promise<Result> {
    if (this.#isTaken) return new Promise<void>((resolve) => this.#waiting.push(resolve)).then(work);
    this.#isTaken = true;
    this.#takenAt = performance.now();
    // The first immediate still belongs to this round.
    setImmediate(() => this.#passOnNextRound());
    return work();
  }

  /** Others wait for a round, or this one has lasted long. */
  get isFull(): boolean {
    return this.#isTaken && (this.#waiting.length > 0 || performance.now() - this.#takenAt > LONG_ROUND_MS);
  }

  /** For long work: when the round is full, its next step gets one of its own, ahead of those that wait. */
  giveWay(): Promise<void> {
    return this.isFull ? new Promise((resolve) => this.#waiting.unshift(resolve)) : Promise.resolve();
  }

  #passOnNextRound(): void {
    setImmediate(() => {
      const next = this.#waiting.shift();
      this.#isTaken = next !== undefined;
      if (!next) return;
      this.#takenAt = performance.now();
      this.#passOnNextRound();
      next();
    });
  }
}

/** A process has one event loop, so all its heavy work shares these. */
export const loopRounds = new LoopRounds();
