import type { ModelOverview } from "../../../shared/channels/index.ts";
import { client, hasOpenLayer, pageElement, store } from "../../base/index.ts";
import { refreshStateLight } from "../../conversation/index.ts";
import { runtimeStore } from "../../live-turn/index.ts";
import { initSettings } from "../../settings/index.ts";
import type { Page } from "../page.ts";

/** The first conversation and the first keys that are typed come before it. */
const PRELOAD_AFTER_MS = 1000;
const OFFER_AFTER_MS = 400;

/** A first start has no model, and the first report needs the skills all the same. */
let offerAwaitsModel = false;

export function wireSettings(page: Page): void {
  page.settings = initSettings({
    anySessionRunning: runtimeStore.anySessionRunning,
    alerts: page.tasks?.alerts,
    onModelsChanged() {
      page.composer?.refreshModels();
      // The state says whether a message can be answered now.
      void refreshStateLight();
    },
    onSkillsChanged: () => page.composer?.refreshSkills(),
    showWorkspace: async (projectId) => page.tree?.showWorkspace(projectId),
    onPermissionChanged: () => void refreshStateLight(),
    onSheetClosed: () => offerAwaitsModel && offerSkills(page),
  });
  client.onModelsChanged((models) => {
    page.composer?.refreshModels();
    // This comes at every start and with every answer of the service, and the state is large.
    if (store.get("setupHint") || !hasUsableModel(models)) void refreshStateLight();
  });
}

export function preloadSettings(page: Page): void {
  setTimeout(() => requestIdleCallback(() => page.settings?.preload()), PRELOAD_AFTER_MS);
}

/** Never over words that are being typed or an answer that runs, and not before there is a model to use them with. */
export function offerSkills(page: Page): void {
  const input = pageElement("promptInput", HTMLTextAreaElement);
  offerAwaitsModel = Boolean(store.get("setupHint"));
  const isWelcome = () =>
    !store.get("setupHint") && !hasOpenLayer() && input.value === "" && !runtimeStore.anySessionRunning();
  setTimeout(() => {
    page.settings
      ?.maybeShowSkillPresetGuide(isWelcome)
      .catch((error: unknown) => console.warn("[settings] the starter skills were not offered:", error));
  }, OFFER_AFTER_MS);
}

function hasUsableModel({ presets, activePresetId, settingsFile }: ModelOverview): boolean {
  const active = presets.find(({ id }) => id === activePresetId);
  return active ? !active.apiKeyLocked : settingsFile.model !== "";
}
