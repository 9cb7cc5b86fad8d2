import type { CodedMessage } from "../../shared/values/index.ts";
import type { ProductEnvironment } from "../config/index.ts";
import { OpenedSecrets, type Secrets } from "../secrets/index.ts";
import { isWindowTooSmall } from "./context-window.ts";
import { MediaProviders } from "./media/media-providers.ts";
import { CustomPresets } from "./presets/custom-presets.ts";
import { ModelPresets } from "./presets/model-presets.ts";
import { PresetStore } from "./presets/preset-store.ts";
import type { RemoteModelConfig } from "./remote.ts";
import { ModelRouter } from "./routing/model-router.ts";
import { createSearchSettings, type WebSearchSettings } from "./search-settings.ts";
import { createSelfHeal } from "./self-heal.ts";
import { modelSetupHint } from "./setup-hint.ts";
import type { EngineModelServices, ModelServices } from "./types.ts";

/** The area as the others use it. What turns and the engine ask stands at the top level. */
export interface Models extends ModelServices, EngineModelServices {
  readonly presets: ModelPresets;
  readonly customPresets: CustomPresets;
  readonly router: ModelRouter;
  readonly media: MediaProviders;
  readonly search: WebSearchSettings;
  /**
   * Waits until the stored keys and the service's stored configuration are opened, or will not open now. Before that,
   * a key counts as locked. Costs nothing once all is open. Never rejects.
   */
  openKeys(): Promise<void>;
  /** The user's own keys for all models and media, for blanking them in what leaves the machine. */
  openedKeys(): string[];
  /** The settings of the model that the conversation's next turn would get. */
  environmentOf(sessionId: string): ProductEnvironment;
  /** What the user has to do before a message can be answered. Null also while the keys are being opened for the first time. */
  getSetupHint(): CodedMessage | null;
}

export function createModels({ secrets, remote }: { secrets: Secrets; remote: RemoteModelConfig }): Models {
  const keys = new OpenedSecrets(secrets);
  const store = new PresetStore(remote, keys);
  const presets = new ModelPresets(store, remote, keys);
  const customPresets = new CustomPresets(store, presets, keys);
  const router = new ModelRouter(store, presets, remote);
  const search = createSearchSettings(() => remote.getRemoteRuntimeEnvSync());
  const media = new MediaProviders(remote, keys);
  remote.onRemoteConfigRefreshed(() => store.reloadPresets());

  const likelyModelExecution = (sessionId: string) =>
    router.resolveTurnModel({ sessionId, requirements: { tools: true } }).execution ?? null;

  let hasTriedKeys = false;
  const openOwnKeys = () => Promise.all([store.openKeys(), media.openKeys()]);
  async function openKeys(): Promise<void> {
    await Promise.all([remote.whenCacheRead(), openOwnKeys()]);
    hasTriedKeys = true;
  }

  return {
    presets,
    customPresets,
    router,
    media,
    search,
    openKeys,
    openedKeys: () => keys.all(),
    getSetupHint() {
      const state = store.read();
      if (!hasTriedKeys && state.choice.activePresetId) return null;
      const status = presets.getActiveModelConnectionStatus();
      if (status.ok && isWindowTooSmall(presets.resolveTovixEnv())) return { code: "MODEL_WINDOW_TOO_SMALL" };
      return modelSetupHint(status, state, remote.accountStatus().hasEnded);
    },

    async resolveTurnModel(request) {
      // A locked key store may ask for its password at each try, so only a turn that needs it tries again.
      const status = presets.getActiveModelConnectionStatus();
      if (!hasTriedKeys || (!status.ok && status.error === "API_KEY_LOCKED")) {
        // The service's stored configuration may decide the model, unless the user chose one of their own.
        const { active, choice } = store.read();
        await (active?.custom && active.id === choice.activePresetId ? openOwnKeys() : openKeys());
      }
      return router.resolveTurnModel(request);
    },
    matchesLegacyModelReceipt: (receipt, model) => router.matchesLegacyModelReceipt(receipt, model),
    activePresetSupportsVision: () => presets.activePresetSupportsVision(),
    attemptModelSelfHeal: createSelfHeal(presets, customPresets),

    resolveTovixEnv: () => presets.resolveTovixEnv(),
    getActiveModelConnectionStatus: (env) => presets.getActiveModelConnectionStatus(env),
    activePresetFilePartMimes: () => presets.activePresetFilePartMimes(),
    listRuntimeModelIds: () => router.listRuntimeModelIds(),
    likelyModelExecution,
    environmentOf: (sessionId) => likelyModelExecution(sessionId)?.env ?? presets.resolveTovixEnv(),
    refreshModelExecution: (execution) => router.refreshModelExecution(execution),
    getSearchSpawnEnv: search.getSearchSpawnEnv,
    getMediaProviderSpawnEnv: () => media.getMediaProviderSpawnEnv(),
  };
}
