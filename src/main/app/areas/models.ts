import { assistantMembers } from "../../../shared/channels/index.ts";
import {
  type ModelChannelContext,
  publish,
  registerEngineSettingsChannels,
  registerModelChannels,
} from "../../channels/index.ts";
import { createModels, type Models } from "../../models/index.ts";
import type { Application } from "../application.ts";
import type { SecretsArea } from "./secrets.ts";
import type { ServiceArea } from "./service.ts";

export interface ModelsArea {
  readonly models: Models;
}

export function wireModels({
  shell,
  lifeCycle,
  secrets,
  service,
}: Application & SecretsArea & ServiceArea): ModelsArea {
  const models = createModels({ secrets, remote: service });
  const tellPage = () =>
    publish(shell.channels, assistantMembers.onModelsChanged, models.presets.listPresetsPublic());
  service.onRemoteConfigRefreshed(tellPage);
  // Begun before the page asks, and not waited for: the key store may be silent.
  lifeCycle.when("wired", "model keys", () => void models.openKeys().then(tellPage));
  return { models };
}

/** Comes after the engine, which the models themselves come before. */
export function wireModelSettings(app: ModelChannelContext): void {
  registerModelChannels(app);
  registerEngineSettingsChannels(app);
}
