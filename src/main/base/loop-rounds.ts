/** Some steps of a plain turn's start. A further round costs next to nothing when nobody else waits for one. */
const LONG_ROUND_MS = 8;
/** Under a load that never lets up, work must come to its turn too. */
const MOST_PUT_OFF = 3;

/**
 * Spreads pieces of heavy work over the rounds of the event loop, one a round and in the order of asking. Each comes
 * after what its round has to read, so that a request of the page waits for one piece at most. Where reading has taken
 * long, the piece is put off: the request would wait for both.
 */
export class LoopRounds {
  readonly #waiting: (() => void)[] = [];
  #isTaken = false;
  #takenAt = 0;
  #readsSince = 0;
  #putOff = 0;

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
    if (!this.#isTaken) this.#readsSince = performance.now();
    this.#isTaken = true;
    setImmediate(() => this.#takeRound());
    // Comes after the work of the same round, before the loop reads again.
    setImmediate(() => {
      this.#readsSince = performance.now();
    });
  }

  #takeRound(): void {
    const now = performance.now();
    if (this.#waiting.length > 0 && now - this.#readsSince > LONG_ROUND_MS && this.#putOff < MOST_PUT_OFF) {
      this.#putOff += 1;
      this.#passOn();
      return;
    }
    this.#putOff = 0;
    const next = this.#waiting.shift();
    this.#isTaken = next !== undefined;
    if (!next) return;
    this.#takenAt = now;
    this.#passOn();
    next();
  }
}

/** A process has one event loop, so all its heavy work shares these. */
export const loopRounds = new LoopRounds();
