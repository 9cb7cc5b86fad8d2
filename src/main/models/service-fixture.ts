/*
 * Stands in for the service in tests, supplying presets and a remote configuration that is held in
 * plain fields. A test assigns those fields or calls publish, and the getters return whatever they
 * hold at that moment.
 */
import type { LooseRecord } from "../../shared/values/index.ts";
import type { ModelIdentityAliases, ServiceModelCatalogState, ServiceModelPreset } from "../service/index.ts";
import { legacyAliases } from "./identity.ts";
import type { RemoteModelConfig } from "./remote.ts";

/** A preset at the service's gateway, whose model is named like it. */
export function servicePreset(name: string, more: Partial<ServiceModelPreset> = {}): ServiceModelPreset {
  // The environment is merged after the other overrides, so a test that adds one variable keeps
  // the default model, address and key. Spreading the overrides alone would replace the whole
  // environment.
  return {
    id: `tovix-managed:${name}:gateway`,
    label: name,
    description: "",
    capabilities: { vision: false },
    routing: null,
    enabled: true,
    ...more,
    env: {
      TOVIX_MODEL: name,
      TOVIX_API_BASE_URL: "https://service.example/llm/v1",
      TOVIX_API_KEY: "tovixgw.payload.signature",
      ...more.env,
    },
  };
}

/** The service's configuration as a test sets it. It begins without one. */
export class ServiceFixture implements RemoteModelConfig {
  state: ServiceModelCatalogState = { status: "unavailable", catalog: null };
  aliases: ModelIdentityAliases = {};
  env: Record<string, string> = {};
  config: LooseRecord | null = null;
  readonly #listeners: (() => void)[] = [];

  /** The first is the default. */
  publish(...presets: ServiceModelPreset[]): void {
    // State and aliases are both set before the listeners run, because a listener may read them at
    // once. Publishing nothing gives a ready catalogue that is empty, which differs from the
    // unavailable one at the start.
    this.state = { status: "ready", catalog: { activePresetId: presets[0]?.id ?? "", presets } };
    // The earlier aliases go in again, so what previous catalogues said about an id is carried
    // into the next.
    this.aliases = legacyAliases(presets, this.aliases);
    for (const listener of this.#listeners) listener();
  }

  getRemoteModelCatalogStateSync = () => this.state;
  getRemoteModelIdentityAliasesSync = () => this.aliases;
  getRemoteProviderCatalogSync: RemoteModelConfig["getRemoteProviderCatalogSync"] = () => [];
  getRemoteRuntimeEnvSync = () => this.env;
  getRemoteEffectiveConfigSync = () => this.config;
  whenCacheRead = async () => undefined;
  accountStatus = () => ({ ok: true, loggedIn: false, user: null, hasEnded: false }) as const;
  onRemoteConfigRefreshed(listener: () => void) {
    this.#listeners.push(listener);
    return () => undefined;
  }
}
