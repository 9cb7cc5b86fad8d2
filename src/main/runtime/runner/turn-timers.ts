/** The waits that a turn can have running; each name stands for one timer at most. */
export type TurnTimerName =
  | "idleSettle"
  | "idleProbe"
  | "promptAcceptance"
  | "promptDispatchPending"
  | "dispatchFailure"
  | "transientFailure";

/** The timers of one turn. None of them keeps the process alive, and none outlives the turn. */
export class TurnTimers {
  readonly #running = new Map<TurnTimerName, NodeJS.Timeout>();

  /** Starts the wait anew, whether or not it was running. */
  arm(name: TurnTimerName, delayMs: number, action: () => void): void {
    this.clear(name);
    const timer = setTimeout(() => {
      this.#running.delete(name);
      action();
    }, delayMs);
    timer.unref();
    this.#running.set(name, timer);
  }

  clear(...names: TurnTimerName[]): void {
    for (const name of names) {
      clearTimeout(this.#running.get(name));
      this.#running.delete(name);
    }
  }

  clearAll(): void {
    this.clear(...this.#running.keys());
  }

  isArmed(name: TurnTimerName): boolean {
    return this.#running.has(name);
  }
}
