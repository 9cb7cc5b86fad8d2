import { fieldsOf, textOf } from "../../../shared/values/index.ts";

/** The text code of a thrown value, or the empty text. */
export const codeOf = (error: unknown): string => textOf(fieldsOf(error).code);

/** Throws the signal's reason when that carries a code, else `fallback`. */
export function assertNotAborted(signal: AbortSignal | undefined, fallback: () => Error): void {
  if (signal?.aborted) throw codeOf(signal.reason) ? signal.reason : fallback();
}

/** Calls in flight, which their owner can abort and wait for when it closes. */
export class Operations {
  readonly #running = new Map<AbortController, Promise<unknown>>();

  /** `work` starts at once. Its signal fires with the caller's, and at `abortAll`. */
  run<Result>(
    caller: AbortSignal | undefined,
    work: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const controller = new AbortController();
    const follow = () => controller.abort(caller?.reason);
    if (caller?.aborted) follow();
    caller?.addEventListener("abort", follow, { once: true });
    const result = work(controller.signal).finally(() => {
      caller?.removeEventListener("abort", follow);
      this.#running.delete(controller);
    });
    this.#running.set(controller, result);
    return result;
  }

  abortAll(reason: Error): void {
    for (const controller of this.#running.keys()) controller.abort(reason);
  }

  /** Resolves when those that run now have ended, in whatever way. */
  async settled(): Promise<void> {
    await Promise.allSettled(this.#running.values());
  }
}
