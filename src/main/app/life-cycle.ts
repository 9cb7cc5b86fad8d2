import { withinTime } from "../../shared/time-limit/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";

/** The moments of a start at which an area may have work to do, in their order. */
export type StartPhase =
  /** All areas stand and the page's requests still wait: only what must come before the first of them. */
  | "wired"
  /** Turns may come, from the window or from an outside program that runs without one: what they need. */
  | "working"
  /** The window is open and served: everything that it doesn't need, and all work that starts by itself. */
  | "windowOpen";

interface Step {
  readonly name: string;
  run(): unknown;
}

/** One stop that hangs must leave the others their time. */
const STOP_MS = 2_000;
const ALL_STOPS_MS = 5_000;

const log = getLogger("life-cycle");

/** What the areas do while the application starts and when it ends. A step that fails is logged; the next runs. */
export class LifeCycle {
  readonly #starts: Record<StartPhase, Step[]> = { wired: [], working: [], windowOpen: [] };
  readonly #stops: Step[] = [];
  #stopping: Promise<void> | null = null;

  /** Steps of one phase run one after another; one that nobody should wait for returns nothing. */
  when(phase: StartPhase, name: string, run: () => unknown): void {
    this.#starts[phase].push({ name, run });
  }

  /** Stops run in the reverse order of these calls, so an area ends while all that it stands on is still there. */
  onStop(name: string, run: () => unknown): void {
    this.#stops.push({ name, run });
  }

  get isStopping(): boolean {
    return this.#stopping !== null;
  }

  async reach(phase: StartPhase): Promise<void> {
    for (const step of this.#starts[phase].splice(0)) if (!this.isStopping) await attempt(step);
  }

  /** Every stop is called, also once the time is over; only the waiting ends. Later callers join the first. */
  stop(): Promise<void> {
    this.#stopping ??= this.#runStops();
    return this.#stopping;
  }

  async #runStops(): Promise<void> {
    const deadline = Date.now() + ALL_STOPS_MS;
    for (let step = this.#stops.pop(); step; step = this.#stops.pop()) {
      const waitMs = Math.max(0, Math.min(STOP_MS, deadline - Date.now()));
      await withinTime(attempt(step), waitMs, () => log.warn("%s did not stop in time", step.name));
    }
  }
}

async function attempt({ name, run }: Step): Promise<void> {
  try {
    await run();
  } catch (error) {
    log.warn("%s: %s", name, errorMessage(error));
  }
}
