/*
 * Builds the usage reporter, answers the page's request for the usage settings from it, and closes
 * it when the application stops. The reporter gets the active model through a callback, so it
 * learns the connection in force at the time of asking and not at wiring.
 */
import { registerUsageChannels } from "../../channels/index.ts";
import { directConnectionOf } from "../../models/index.ts";
import { getUsageSettingsPublic, UsageReporter } from "../../usage/index.ts";
import type { Application } from "../application.ts";
import type { ModelsArea } from "./models.ts";
import type { ServiceArea } from "./service.ts";

export type UsageArea = { readonly usage: UsageReporter };

/** Comes before engine and turns, and so stops after them, with their last counts. */
export function wireUsage({
  shell,
  lifeCycle,
  models,
  service,
}: Application & ModelsArea & ServiceArea): UsageArea {
  const usage = new UsageReporter({
    reportUsage: service.reportUsage,
    activeModelId: () => directConnectionOf(models.resolveTovixEnv()).model,
  });
  registerUsageChannels(shell.channels, () => getUsageSettingsPublic(usage, service));
  lifeCycle.onStop("usage", () => usage.close());
  return { usage };
}
