import { getLogger } from "../base/index.ts";
import type { Application } from "./application.ts";

const log = getLogger("quit");

/**
 * Ends everything that the ready sequence has built. Each step is guarded on its own: a full disk in one must
 * not keep the engine and its tools alive.
 */
export function runQuitSequence(app: Application): void {
  for (const step of app.quitSteps.splice(0)) {
    try {
      const pending = step.run();
      if (pending instanceof Promise) pending.catch((error) => log.warn("%s: %s", step.name, error));
    } catch (error) {
      log.warn("%s: %s", step.name, error instanceof Error ? error.message : error);
    }
  }
}
