import { registerMobilePairing } from "../../pending/phone.ts";
import { startBackgroundUpdateChecks } from "../../pending/updates.ts";
import type { Application } from "../application.ts";

/** Starts and stops of the areas that are not built yet. Each moves into the wiring file of its area. */
export function wirePendingAreas({ lifeCycle }: Application): void {
  lifeCycle.when("wired", "phone", registerMobilePairing);
  lifeCycle.when("windowOpen", "updates", startBackgroundUpdateChecks);
}
