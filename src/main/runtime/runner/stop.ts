import { setTimeout as pause } from "node:timers/promises";
import { failWhenLate, withinTime } from "../../../shared/time-limit/index.ts";
import type { EngineSessionView, SessionStatus } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import type { RunnerTiming } from "./timing.ts";
import type { Turn } from "./turn.ts";

/** A post is bounded by the engine client; this only keeps a stop from waiting for ever. */
const PROMPT_POST_LIMIT_MS = 40_000;
/** How long after its post a prompt may take to show up as a message in a freshly started engine. */
const LATE_PROMPT_LIMIT_MS = 5000;

/**
 * Makes the engine stop what it does for a turn. The runner counts as busy until that is over, so that no new
 * prompt joins a run that is being ended.
 */
export class EngineStop {
  readonly #timing: RunnerTiming;
  readonly #running = new Map<EngineSessionView, Promise<void>>();

  constructor(timing: RunnerTiming) {
    this.#timing = timing;
  }

  get isRunning(): boolean {
    return this.#running.size > 0;
  }

  /** Never fails. A second call for the same view joins the first. */
  end(view: EngineSessionView, turn: Turn | null): Promise<void> {
    const running = this.#running.get(view);
    if (running) return running;
    const stop = this.#stop(view, turn)
      .catch((error: unknown) => log.warn("opencode abort failed: %s", failureText(error)))
      .finally(() => this.#running.delete(view));
    this.#running.set(view, stop);
    return stop;
  }

  /** Leaves the engine, but not before a stop that goes through this view has ended. */
  release(view: EngineSessionView): void {
    const terminate = () => {
      try {
        view.terminate();
      } catch (error) {
        log.warn("opencode view could not be released: %s", failureText(error));
      }
    };
    const running = this.#running.get(view);
    if (running) void running.then(terminate);
    else terminate();
  }

  async #stop(view: EngineSessionView, turn: Turn | null): Promise<void> {
    let stopped = await this.#abort(view);
    const hangs = !stopped && (await this.#status(view)) === "unknown";
    if (!hangs) {
      if (turn && (await this.#hadPromptOnItsWay(turn))) stopped = await this.#abort(view);
      if (stopped || (await this.#status(view)) === "idle") return;
    }
    if (hasExited(view)) return;
    log.warn("the engine did not stop its work; its process is replaced");
    view.endSharedServer("the engine did not stop its work");
  }

  /**
   * An abort ends only what has begun. A prompt whose post is still under way, or that the engine has taken but
   * not yet filed, starts its run after the abort.
   */
  async #hadPromptOnItsWay(turn: Turn): Promise<boolean> {
    if (turn.promptPosts.size === 0 && (turn.promptsPosted === 0 || turn.messageIds.size > 0)) return false;
    await withinTime(Promise.all(turn.promptPosts), PROMPT_POST_LIMIT_MS, () => null);
    const giveUpAt = Date.now() + LATE_PROMPT_LIMIT_MS;
    while (turn.promptsPosted > 0 && turn.messageIds.size === 0 && Date.now() < giveUpAt) {
      await pause(25, undefined, { ref: false });
    }
    return turn.promptsPosted > 0;
  }

  /** One that doesn't answer is not asked again: it hangs. */
  async #abort(view: EngineSessionView): Promise<boolean> {
    const limit = this.#timing.INTERRUPT_ABORT_TIMEOUT_MS;
    try {
      const abort = () => failWhenLate(view.abort(), limit, "abort timed out");
      return (await abort()) || (await abort());
    } catch (error) {
      log.warn("opencode abort failed: %s", failureText(error));
      return false;
    }
  }

  async #status(view: EngineSessionView): Promise<SessionStatus> {
    const limit = this.#timing.INTERRUPT_ABORT_TIMEOUT_MS;
    return failWhenLate(view.getSessionStatus(), limit, "TIMEOUT").catch(() => "unknown");
  }
}

function hasExited({ process }: EngineSessionView): boolean {
  return !process || process.exitCode !== null || process.signalCode !== null;
}
