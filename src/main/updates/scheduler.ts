import type { UpdateState } from "../../shared/channels/index.ts";
import { errorMessage, getLogger } from "../base/index.ts";
import type { SkillManager } from "../skills/index.ts";

const START_DELAY_MS = 8_000;
const INTERVAL_MS = 6 * 60 * 60_000;
const MIN_GAP_MS = 30 * 60_000;

export interface ScheduledWork extends Pick<SkillManager, "syncServiceSkillPackages"> {
  checkForUpdatesState(): Promise<UpdateState>;
  isAnyTurnRunning(): boolean;
  /** An engine reads its skills when it starts. */
  terminateIdleRunners(): unknown;
}

/** Work of which one run goes on at a time; whoever asks meanwhile shares it. */
class Job<Result> {
  readonly #work: () => Promise<Result>;
  #startedAt = Number.NEGATIVE_INFINITY;
  #running: Promise<Result> | null = null;

  constructor(work: () => Promise<Result>) {
    this.#work = work;
  }

  run(): Promise<Result> {
    if (this.#running) return this.#running;
    this.#startedAt = Date.now();
    this.#running = this.#work().finally(() => {
      this.#running = null;
    });
    return this.#running;
  }

  runIfDue(logName: string): void {
    if (Date.now() - this.#startedAt < MIN_GAP_MS) return;
    this.run().catch((error) => getLogger(logName).warn("%s", errorMessage(error)));
  }
}

/** Looks for a new release and for the service's skills: shortly after the start, and then every six hours. */
export class UpdateScheduler {
  readonly #work: ScheduledWork;
  readonly #check = new Job(() => this.#work.checkForUpdatesState());
  readonly #skillSync = new Job(() => this.#runSkillPackageSync());
  #timers: NodeJS.Timeout[] = [];

  constructor(work: ScheduledWork) {
    this.#work = work;
  }

  startBackgroundUpdateChecks(): void {
    if (this.#timers.length > 0) return;
    const tick = () => {
      this.#check.runIfDue("updates:scheduler");
      if (!this.#work.isAnyTurnRunning()) this.#skillSync.runIfDue("skills:scheduler");
    };
    this.#timers = [setTimeout(tick, START_DELAY_MS), setInterval(tick, INTERVAL_MS)];
  }

  /** Checks however recent the last check was. */
  kickUpdateCheck(): Promise<UpdateState> {
    return this.#check.run();
  }

  stop(): void {
    for (const timer of this.#timers) clearTimeout(timer);
  }

  async #runSkillPackageSync(): Promise<void> {
    const synced = await this.#work.syncServiceSkillPackages();
    if (synced.skipped) return;
    for (const { id, error } of synced.failed) getLogger("skills:scheduler").warn("%s: %s", id, error);
    if (synced.ok && synced.installed.length + synced.updated.length > 0) this.#work.terminateIdleRunners();
  }
}
