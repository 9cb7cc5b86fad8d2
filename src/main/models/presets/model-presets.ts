/*
 * Decides which address, key and model hold when a turn names none, and lets the page see and
 * change that choice. The store's state is turned into layers of environment variables, which are
 * merged into one; the connection status is judged from the merged result first and from the state
 * only if that falls short. The user's own endpoint is either the active custom preset or the
 * custom gateway, and changes keep the two from competing. Methods that change the choice write to
 * the store first and then list it anew for the page.
 */
import type { IpcResult, ModelOverview, RestoredDefaultModel } from "../../../shared/channels/index.ts";
import { listOf, textOf, withPlainDigits } from "../../../shared/values/index.ts";
import { agentSettingsFile, loadSettingsEnv, type ProductEnvironment } from "../../config/index.ts";
import type { OpenedSecrets } from "../../secrets/index.ts";
import {
  connectionOf,
  type EnvironmentLayers,
  mergeEnvironment,
  readBaseLayers,
  seesPicturesBy,
} from "../product-environment.ts";
import { protocolOf } from "../protocols.ts";
import type { RemoteModelConfig } from "../remote.ts";
import type { ModelConnectionStatus } from "../types.ts";
import {
  type ModelPreset,
  presetHasOwnModelConnection,
  publicPreset,
  usesManagedServicePreset,
} from "./preset.ts";
import type { PresetState, PresetStore } from "./preset-store.ts";
import { mergedProviderCatalog } from "./provider-catalog.ts";
import { DEFAULT_GATEWAY, type OwnConnection } from "./user-choice.ts";
import {
  isLoopbackBaseUrl,
  maskApiKey,
  refused,
  validateApiKey,
  validateBaseUrl,
  wouldMoveKey,
} from "./validation.ts";

export interface ApiGatewayInput {
  readonly mode: string;
  readonly baseUrl?: string;
  /** Empty keeps the stored one, as long as the host stays the same. */
  readonly apiKey?: string;
  readonly protocol?: string;
  readonly tlsSkipVerify?: boolean;
}

/** The service's default, else its first preset. */
export function defaultPresetId({ catalog }: PresetState): string | null {
  // With presets a and b and a default of b this gives b; a default that is not in the list gives
  // a; an empty catalog gives null.
  return (catalog.presets.find(({ id }) => id === catalog.activePresetId) ?? catalog.presets[0])?.id ?? null;
}

/** The endpoint of the user's own that model calls go to now, if any. */
function ownConnection({ active, choice }: PresetState): OwnConnection | null {
  // A custom preset wins over the gateway. The gateway applies only while the active preset has no
  // connection of its own, or no preset is active.
  if (active?.custom) return active.entry;
  return choice.apiGateway.mode === "custom" && !presetHasOwnModelConnection(active)
    ? choice.apiGateway
    : null;
}

/** Which model connection holds when a turn brings none, and what the page shows and changes of it. */
export class ModelPresets {
  readonly #store: PresetStore;
  readonly #remote: RemoteModelConfig;
  readonly #keys: OpenedSecrets;

  constructor(store: PresetStore, remote: RemoteModelConfig, keys: OpenedSecrets) {
    this.#store = store;
    this.#remote = remote;
    this.#keys = keys;
  }

  getActivePreset(): ModelPreset | null {
    return this.#store.read().active;
  }

  getActivePresetId(): string {
    return this.getActivePreset()?.id ?? "";
  }

  /** The model configuration that holds now. */
  resolveTovixEnv(): ProductEnvironment {
    return mergeEnvironment(this.environmentLayers(this.#store.read()));
  }

  environmentLayers(state: PresetState): EnvironmentLayers {
    // Takes the state as an argument, so that a caller can build all layers from one reading of
    // the store.
    return {
      ...readBaseLayers(this.#remote.getRemoteRuntimeEnvSync()),
      preset: state.active?.env ?? {},
      own: this.#getUserApiEnv(state),
    };
  }

  /** Whether a turn could reach a model, from what is set up alone. */
  getActiveModelConnectionStatus(env: ProductEnvironment = this.resolveTovixEnv()): ModelConnectionStatus {
    const { apiKey, baseUrl, model } = connectionOf(env);
    // A key and a model are enough, wherever they come from. The cases below only explain what is
    // lacking, so their order decides which reason the user sees.
    if (apiKey && model) return { ok: true, source: "api-key", managed: false };
    const state = this.#store.read();
    const { active, choice, catalogStatus } = state;
    const ownSource = active?.custom ? "custom-preset" : "custom-gateway";
    // Asked before the missing key, because a locked key looks the same in the environment, yet
    // the user has to unlock it and not type it again.
    if (this.#keys.isClosed(ownConnection(state)?.key))
      return { ok: false, source: ownSource, managed: false, error: "API_KEY_LOCKED" };
    // A model on this machine may do without a key.
    if (model && isLoopbackBaseUrl(baseUrl)) return { ok: true, source: "loopback", managed: false };
    if (active?.custom || choice.apiGateway.mode === "custom")
      return { ok: false, source: ownSource, managed: false, error: "NO_API_KEY" };
    // Here no endpoint of the user's own is in play. What remains for the last return is a preset
    // with its own connection that the service does not manage, while the catalog is not ready.
    if (usesManagedServicePreset(active) || catalogStatus === "ready" || !presetHasOwnModelConnection(active))
      return {
        ok: false,
        source: "service-managed",
        managed: true,
        error: "SERVICE_MODEL_CONFIG_UNAVAILABLE",
      };
    return { ok: false, source: "preset", managed: false, error: "NO_API_KEY" };
  }

  activePresetSupportsVision(): boolean {
    const active = this.getActivePreset();
    // A preset answers for itself; without one, the merged environment has to tell.
    return active ? active.vision : seesPicturesBy(this.resolveTovixEnv());
  }

  /** The kinds of file, beside images, that the active model takes as they are. */
  activePresetFilePartMimes(): string[] {
    const active = this.getActivePreset();
    // Only presets published by the service name such types, so a custom one yields an empty list.
    // " Application/PDF " becomes "application/pdf", and blanks are dropped.
    return listOf(active?.custom === false && active.published.capabilities.filePartMimes)
      .map((type) => textOf(type).trim().toLowerCase())
      .filter(Boolean);
  }

  listPresetsPublic(): ModelOverview {
    const { active, choice, catalogStatus, presets } = this.#store.read();
    const settings = loadSettingsEnv();
    // The key is taken out here so that the spread below cannot carry it to the page, which gets
    // only a masked hint and whether a key is set or locked.
    const { key, ...gateway } = choice.apiGateway;
    return {
      activePresetId: active?.id ?? "",
      settingsFile: { path: agentSettingsFile(), model: connectionOf(settings).model },
      apiGateway: {
        ...gateway,
        apiKeySet: Boolean(this.#keys.read(key)),
        apiKeyLocked: this.#keys.isClosed(key),
        apiKeyHint: maskApiKey(this.#keys.read(key)),
        defaultBaseUrl: settings.TOVIX_API_BASE_URL ?? "",
        defaultApiKeySet: Boolean(settings.TOVIX_API_KEY),
      },
      managedByService: catalogStatus === "ready",
      catalog: mergedProviderCatalog(this.#remote.getRemoteProviderCatalogSync()),
      presets: presets.map((preset) => publicPreset(preset, this.#keys, settings.TOVIX_MODEL)),
    };
  }

  setActivePreset(presetId: string): IpcResult<{ activePresetId: string; label: string }, "NOT_FOUND"> {
    const preset = this.#store.read().presets.find(({ id }) => id === presetId);
    if (!preset) return refused("NOT_FOUND");
    // A preset with its own connection would leave a custom gateway without effect, so the gateway
    // goes back to the default. For other presets it stays, since their calls go through it.
    this.#store.change(() => ({
      activePresetId: presetId,
      ...(presetHasOwnModelConnection(preset) && { apiGateway: DEFAULT_GATEWAY }),
    }));
    return { ok: true, activePresetId: presetId, label: preset.label };
  }

  /** Rejects, and changes nothing, when the key store does not take a new key. */
  async setApiGateway(
    input: ApiGatewayInput,
  ): Promise<IpcResult<ModelOverview, "INVALID_BASE_URL" | "INVALID_API_KEY" | "API_KEY_OF_OTHER_HOST">> {
    // Any mode other than "custom" replaces the whole stored gateway, its address and key
    // included.
    if (input.mode !== "custom") {
      this.#store.change(() => ({ apiGateway: DEFAULT_GATEWAY }));
      return { ok: true, ...this.listPresetsPublic() };
    }
    const baseUrl = validateBaseUrl(input.baseUrl);
    if (!baseUrl) return refused("INVALID_BASE_URL");
    const apiKey = withPlainDigits(input.apiKey ?? "");
    const stored = this.#store.read().choice.apiGateway;
    // An empty key can pass when one is stored, which is why the host is compared next: the stored
    // key may stay only where it was meant for.
    if (!validateApiKey(apiKey, baseUrl, stored.key !== null)) return refused("INVALID_API_KEY");
    if (wouldMoveKey(stored, baseUrl, apiKey)) return refused("API_KEY_OF_OTHER_HOST");
    // Awaited before the change, so a rejection leaves the old gateway in place. When there is no
    // new protected key, the stored one is kept.
    const key = (await this.#keys.protect(apiKey)) ?? stored.key;
    const protocol = protocolOf(input.protocol, baseUrl);
    const tlsSkipVerify = Boolean(input.tlsSkipVerify);
    this.#store.change(() => ({ apiGateway: { mode: "custom", baseUrl, protocol, tlsSkipVerify, key } }));
    return { ok: true, ...this.listPresetsPublic() };
  }

  /** Back to the service's default model and the built-in gateway. Custom presets stay. */
  diagnoseAndRestoreDefaultModel(): { ok: true } & Omit<RestoredDefaultModel, `modelConfig${string}`> {
    // This count and the state are taken before the change, because the diagnostics describe what
    // is being left behind.
    const repairedCustomPresetCount = this.#store.countRepairableIds();
    const before = this.#store.read();
    const { active, choice } = before;
    // Null when the service has no presets; the restore still goes through, and
    // managedPresetAvailable is then false.
    const activePresetId = defaultPresetId(before);
    this.#store.change(() => ({ activePresetId, apiGateway: DEFAULT_GATEWAY }));
    const diagnostics = {
      wasCustomPreset: active?.custom ?? false,
      hadCustomApiGateway: choice.apiGateway.mode === "custom",
      managedPresetAvailable: activePresetId !== null,
      previousPresetId: active?.id ?? choice.activePresetId ?? "",
      customPresetCount: choice.customPresets.length,
      repairedCustomPresetCount,
    };
    return { ok: true, diagnostics, ...this.listPresetsPublic() };
  }

  #getUserApiEnv(state: PresetState): ProductEnvironment {
    const own = ownConnection(state);
    // An empty layer, so the service's or the preset's own values stand.
    if (!own) return {};
    const apiKey = this.#keys.read(own.key);
    // An empty address or key is left out rather than set to empty text, and the TLS variable
    // exists only when checking is to be skipped. The protocol is set in each case.
    return {
      ...(own.baseUrl && { TOVIX_API_BASE_URL: own.baseUrl }),
      ...(apiKey && { TOVIX_API_KEY: apiKey }),
      TOVIX_OPENCODE_PROTOCOL: own.protocol,
      ...(own.tlsSkipVerify && { TOVIX_TLS_SKIP_VERIFY: "1" }),
    };
  }
}
