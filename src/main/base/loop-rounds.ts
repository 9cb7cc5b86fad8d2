/** Some steps of a plain turn's start. A further round costs next to nothing when nobody else waits for one. */
const LONG_ROUND_MS = 8;

/**
 * Spreads pieces of heavy work over the rounds of the event loop, one a round and in the order of asking. Each comes
 * after what its round has to read, so that a request of the page waits for one piece at most.
 */
export class LoopRounds {
  readonly #waiting: (() => void)[] = [];
  #isTaken = false;
  #takenAt = 0;

  run<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = new Promise<void>((resolve) => this.#waiting.push(resolve));
    if (!this.#isTaken) this.#passOn();
    return turn.then(work);
  }

  /**
   * Others wait for a round, or this one has lasted long. Work that goes on after it waited for something, as an answer
   * of the engine, has no place in the round that it comes back in.
   */
  get isFull(): boolean {
    return !this.#isTaken || this.#waiting.length > 0 || performance.now() - this.#takenAt > LONG_ROUND_MS;
  }

  /** For long work: when the round is full, its next step gets one of its own, ahead of those that wait. */
  giveWay(): Promise<void> {
    if (!this.isFull) return Promise.resolve();
    const turn = new Promise<void>((resolve) => this.#waiting.unshift(resolve));
    if (!this.#isTaken) this.#passOn();
    return turn;
  }

  /** An immediate that is asked for by another one belongs to the next round. */
  #passOn(): void {
    this.#isTaken = true;
    setImmediate(() => {
      const next = this.#waiting.shift();
      this.#isTaken = next !== undefined;
      if (!next) return;
      this.#takenAt = performance.now();
      this.#passOn();
      next();
    });
  }
}

/** A process has one event loop, so all its heavy work shares these. */
export const loopRounds = new LoopRounds();
