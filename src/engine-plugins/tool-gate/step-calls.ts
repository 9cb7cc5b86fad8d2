import { setTimeout as pause } from "node:timers/promises";
import type { Part } from "@opencode-ai/sdk";

/** Between two calls of one step the model's answer comes without a break. */
const BREAK_MS = 300;
/** A call that was broken off may never end. */
const LONGEST_MS = 10_000;

/** The engine begins each call as soon as the model has written it. Whoever asks the user about several at once waits for the rest. */
export class StepCalls {
  /** The calls that the model still writes, by engine session. */
  readonly #writing = new Map<string, Set<string>>();

  note(part: Part): void {
    if (part.type !== "tool") return;
    const { sessionID, callID, state } = part;
    const calls = this.#writing.get(sessionID) ?? new Set();
    if (state.status === "pending") this.#writing.set(sessionID, calls.add(callID));
    else if (calls.delete(callID) && calls.size === 0) this.#writing.delete(sessionID);
  }

  /** Completes when none has come for a moment, by their count. */
  async untilWritten(sessionID: string, count: () => number): Promise<void> {
    const begunAt = Date.now();
    // One that is written to its end needs a moment too until it is counted.
    for (let known = -1, isWriting = true; isWriting || known !== count(); ) {
      if (Date.now() - begunAt > LONGEST_MS) return;
      known = count();
      isWriting = this.#writing.has(sessionID);
      await pause(BREAK_MS);
    }
  }
}
