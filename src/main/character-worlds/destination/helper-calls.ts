import { withinTime } from "../../../shared/time-limit/index.ts";
import { cancelled, exportError } from "./errors.ts";
import type { HelperProcess, SentRequest } from "./helper-process.ts";
import type { CallOptions, HelperRequestType } from "./protocol.ts";

/** Requests to one helper process, each under a time limit and its caller's signal. */
export class HelperCalls {
  readonly helper: HelperProcess;
  readonly #timeoutMs: number;

  constructor(helper: HelperProcess, timeoutMs: number) {
    this.helper = helper;
    this.#timeoutMs = timeoutMs;
  }

  /** Throws when the call may not start; else answers how long it may take. */
  admit({ signal, deadline = Number.POSITIVE_INFINITY }: CallOptions): number {
    if (signal?.aborted) throw cancelled();
    const timeLeft = Math.min(this.#timeoutMs, Math.trunc(deadline) - Date.now());
    if (timeLeft <= 0) throw exportError("EXPORT_BROKER_TIMEOUT");
    return timeLeft;
  }

  /** A helper that does not answer in time is ended, and every other request in flight with it. */
  async request(type: HelperRequestType, payload: object, options: CallOptions = {}): SentRequest["answer"] {
    const timeLeft = this.admit(options);
    const sent = this.helper.send(type, payload);
    // The helper is ended after the race: its end fails this request too, and would hide the cause.
    const answer = withinTime(sent.answer, timeLeft, () => null).then((result) => {
      if (result) return result;
      this.helper.terminate();
      throw exportError("EXPORT_BROKER_TIMEOUT");
    });
    const { signal } = options;
    return await new Promise((resolve, reject) => {
      const giveUp = () => {
        if (type === "reserve") this.#undoReserve(sent).catch(() => this.helper.terminate());
        reject(cancelled());
      };
      signal?.addEventListener("abort", giveUp, { once: true });
      answer.finally(() => signal?.removeEventListener("abort", giveUp)).then(resolve, reject);
    });
  }

  /** The file of a reservation that nobody waits for any more must go again. */
  async #undoReserve({ id, answer }: SentRequest): Promise<void> {
    if ((await this.request("cancelRequest", { requestId: id })).cancelled === true) return;
    const late = await answer.catch(() => null);
    if (late) await this.request("release", { reservationId: late.reservationId });
  }
}
