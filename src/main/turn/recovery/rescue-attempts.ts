/** Attempts that follow each other closer than this belong to one episode. */
const EPISODE_MS = 10 * 60_000;

/** One failure is often reported twice, milliseconds apart. */
const DEBOUNCE_MS = 5000;

interface Attempts {
  readonly at: number;
  readonly count: number;
}

/** Bounds how often a conversation is rescued from one kind of failure. Times are of a clock that never jumps. */
export class RescueAttempts {
  readonly #attempts = new Map<string, Map<string, Attempts>>();

  shouldAttemptRescue(
    sessionId: string,
    code: string,
    now = performance.now(),
    budget = 1,
    debounceMs = DEBOUNCE_MS,
  ): boolean {
    const last = this.#attempts.get(sessionId)?.get(code);
    if (!last) return true;
    const age = now - last.at;
    return age >= debounceMs && (age >= EPISODE_MS || last.count < budget);
  }

  markRescueAttempt(sessionId: string, code: string, now = performance.now()): void {
    const ofSession = this.#attempts.get(sessionId) ?? new Map<string, Attempts>();
    const last = ofSession.get(code);
    const count = last && now - last.at < EPISODE_MS ? last.count + 1 : 1;
    this.#attempts.set(sessionId, ofSession.set(code, { at: now, count }));
  }

  /** Of the present episodes, over all codes. */
  rescueAttemptCount(sessionId: string, now = performance.now()): number {
    const attempts = [...(this.#attempts.get(sessionId)?.values() ?? [])];
    return attempts.reduce((sum, { at, count }) => (now - at < EPISODE_MS ? sum + count : sum), 0);
  }
}
