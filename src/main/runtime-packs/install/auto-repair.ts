/*
 * Polls until the application is idle, then checks the downloaded packs one after another and
 * repairs those that fail.
 */
import { errorMessage, getLogger } from "../../base/index.ts";
import { checkRuntimePackHealth } from "../health/pack-health.ts";
import { effectivePackEntries } from "../installed-packs.ts";

const LOOK_EVERY_MS = 60_000;

interface AutoRepairOptions {
  isIdle(): boolean;
  startRepair(id: string): Promise<unknown>;
}

/** Once after each start, when no turn runs, downloaded packs that no longer work are installed anew. */
export function scheduleRuntimePackAutoRepair({ isIdle, startRepair }: AutoRepairOptions): {
  cancel(): void;
} {
  let isCanceled = false;
  const repairAll = async () => {
    for (const { id } of effectivePackEntries().filter(({ source }) => source === "artifact")) {
      const { ok, status } = await checkRuntimePackHealth(id);
      // Cancelling may happen during the check. A repair that has begun runs on, but no other
      // follows it.
      if (isCanceled) return;
      if (!ok && status !== "unknown") await startRepair(id);
    }
  };
  const timer = setInterval(() => {
    if (!isIdle()) return;
    // Stopped before the work begins, so that a long repair is not started again by the next tick.
    clearInterval(timer);
    repairAll().catch((error) => getLogger("runtime-packs").warn("not repaired: %s", errorMessage(error)));
  }, LOOK_EVERY_MS).unref();
  return {
    cancel() {
      isCanceled = true;
      clearInterval(timer);
    },
  };
}
