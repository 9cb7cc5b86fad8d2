import { ensureConnectorBridgeStarted } from "../../pending/connectors.ts";
import { registerMobilePairing } from "../../pending/phone.ts";
import { startBackgroundUpdateChecks } from "../../pending/updates.ts";
import { registerVoiceDictation } from "../../pending/voice.ts";
import type { Application } from "../application.ts";

/** Starts and stops of the areas that are not built yet. Each moves into the wiring file of its area. */
export function wirePendingAreas({ lifeCycle }: Application): void {
  lifeCycle.when("wired", "connector bridge", async () => {
    lifeCycle.onStop("connector bridge", (await ensureConnectorBridgeStarted()).stop);
  });
  lifeCycle.when("wired", "phone", registerMobilePairing);
  registerVoiceDictation();
  lifeCycle.when("windowOpen", "updates", startBackgroundUpdateChecks);
}
