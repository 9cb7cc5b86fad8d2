import { getLogger } from "../../base/index.ts";
import { ensureConnectorBridgeStarted } from "../../pending/connectors.ts";
import { startLongTasks } from "../../pending/long-tasks.ts";
import { registerMobilePairing } from "../../pending/phone.ts";
import { getRuntimeSummary, scheduleRuntimePackAutoRepair } from "../../pending/runtime-packs.ts";
import { startSchedules } from "../../pending/schedules.ts";
import { startBackgroundUpdateChecks } from "../../pending/updates.ts";
import { registerVoiceDictation } from "../../pending/voice.ts";
import type { Application } from "../application.ts";

/** Starts and stops of the areas that are not built yet. Each moves into the wiring file of its area. */
export function wirePendingAreas({ lifeCycle }: Application): void {
  const { available, dir } = getRuntimeSummary();
  if (available) getLogger("runtime").info("available at", dir);
  lifeCycle.onStop("schedules", startSchedules().close);
  lifeCycle.onStop("runtime pack repair", scheduleRuntimePackAutoRepair().cancel);
  lifeCycle.when("wired", "connector bridge", async () => {
    lifeCycle.onStop("connector bridge", (await ensureConnectorBridgeStarted()).stop);
  });
  lifeCycle.when("wired", "long tasks", () => lifeCycle.onStop("long tasks", startLongTasks().close));
  lifeCycle.when("wired", "phone", registerMobilePairing);
  registerVoiceDictation();
  lifeCycle.when("windowOpen", "updates", startBackgroundUpdateChecks);
}
