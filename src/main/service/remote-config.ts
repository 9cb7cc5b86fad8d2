import { fieldsOf, isPlainRecord, type LooseRecord, listOf, textOf } from "../../shared/values/index.ts";
import { verifyDetached } from "../base/index.ts";
import type { ConfigCache } from "./config-cache.ts";
import { type ConfigView, viewOfConfig } from "./config-view.ts";
import { Listeners } from "./listeners.ts";
import type { GuardedOperations } from "./operations.ts";
import type {
  Account,
  ModelIdentity,
  ModelIdentityAliases,
  RemoteConfig,
  ServiceModelCatalogState,
  ServiceModelPreset,
} from "./types.ts";

/** A configuration is fetched anew this long before its end, or once half of a shorter life is over. */
const RENEWAL_LEAD_MS = 5 * 60_000;
const RENEWAL_PAUSE_MS = 60_000;

export interface RemoteConfigSources {
  readonly account: Account;
  readonly cache: ConfigCache;
  readonly fetchClientConfig: GuardedOperations["fetchClientConfig"];
  /** The key that a configuration must be signed with. */
  loadConfigPublicKey(): string;
  /** Adds what the presets' ids mean to what is known already. */
  legacyAliases(presets: readonly ServiceModelPreset[], existing: ModelIdentityAliases): ModelIdentityAliases;
}

interface HeldConfig extends ConfigView {
  /** Of the refresh that brought it; 0 for the stored one. */
  readonly number: number;
  readonly configVersion: unknown;
  readonly receivedAt: number;
  /** The user whom it was made for; empty for the device's. */
  readonly accountId: string;
}

export function createRemoteConfig(sources: RemoteConfigSources): RemoteConfig {
  const { account, cache } = sources;
  const listeners = new Listeners();
  let held: HeldConfig | null = null;
  let aliases: ModelIdentityAliases = {};
  let refreshes = 0;
  let lastRenewal = 0;

  const signedInId = () => account.accountStatus().user?.id ?? "";
  account.onPrincipalChange(listeners.call);

  function hold(state: LooseRecord, number: number): void {
    const { configVersion, accountId } = state;
    const receivedAt = Date.parse(textOf(state.receivedAt)) || 0;
    held = { ...viewOfConfig(state), number, configVersion, receivedAt, accountId: textOf(accountId) };
    aliases = sources.legacyAliases(held.catalog?.presets ?? [], aliases);
  }

  // Nothing waits for the key store. What opens after a refresh has answered still knows the older meanings of ids.
  const opened = cache.read().then((stored) => {
    if (!stored) return;
    aliases = { ...aliases, ...aliasesOf(stored.modelIdentityAliases) };
    if (!held) hold(stored, 0);
    listeners.call();
  });

  const refreshRemoteConfig: RemoteConfig["refreshRemoteConfig"] = async (payload = {}) => {
    const number = ++refreshes;
    const userId = signedInId();
    // To a token that it has revoked the service hands out the device's settings, as if nobody were signed in.
    const access = await account.accessTokenForService({ renewed: payload.reason !== "account_login" });
    const answer = await sources.fetchClientConfig({
      ...payload,
      ...(access.ok && { accountAccessToken: access.accessToken }),
    });
    // Callers share a refresh that is under way, so the one that a sign-in waits for may have begun before it.
    if (signedInId() !== userId) return refreshRemoteConfig(payload);
    if (!answer.ok) return answer;

    const { schemaVersion, configVersion, expiresAt, effectiveConfig, signature } = answer.json;
    const signed = { schemaVersion, configVersion, expiresAt, effectiveConfig };
    if (!verifyDetached(signed, textOf(signature), sources.loadConfigPublicKey())) {
      return { ok: false, error: "CONFIG_SIGNATURE_INVALID" };
    }
    if (held && held.number > number) return { ok: true, configVersion: held.configVersion };

    const state = {
      ...signed,
      deviceId: textOf(answer.json.deviceId),
      appliedProfileIds: listOf(answer.json.appliedProfileIds),
      receivedAt: new Date().toISOString(),
      accountId: access.ok ? userId : "",
    };
    hold(state, number);
    void opened.then(() => cache.write({ ...state, modelIdentityAliases: aliases }));
    listeners.call();
    return { ok: true, configVersion };
  };

  function renewRemoteConfigWhenDue(): ReturnType<RemoteConfig["refreshRemoteConfig"]> | null {
    if (!held) return null;
    const now = Date.now();
    const lead = Math.min(RENEWAL_LEAD_MS, Math.max(0, (held.expiresAt - held.receivedAt) / 2));
    const isPausing = now < lastRenewal + Math.min(RENEWAL_PAUSE_MS, lead || RENEWAL_PAUSE_MS);
    if (now < held.expiresAt - lead || isPausing) return null;
    lastRenewal = now;
    return refreshRemoteConfig({ reason: "expiry" });
  }

  /** An account's gateway tokens serve nobody else, also while no other configuration can be fetched. */
  const inForce = () =>
    held && Date.now() <= held.expiresAt && (!held.accountId || held.accountId === signedInId())
      ? held
      : null;

  function fresh(): HeldConfig | null {
    const config = inForce();
    return config && Date.now() < config.tokensStaleAt ? config : null;
  }

  function getRemoteModelCatalogStateSync(): ServiceModelCatalogState {
    if (!held?.catalog) return { status: "unavailable", catalog: null };
    return fresh() ? { status: "ready", catalog: held.catalog } : { status: "stale", catalog: null };
  }

  return {
    refreshRemoteConfig,
    renewRemoteConfigWhenDue,
    onRemoteConfigRefreshed: listeners.add,
    whenCacheRead: () => opened,
    getRemoteEffectiveConfigSync: () => fresh()?.effectiveConfig ?? null,
    getRemoteRuntimeEnvSync: () => ({ ...fresh()?.runtimeEnv }),
    getRemoteModelCatalogStateSync,
    getRemoteModelCatalogSync: () => fresh()?.catalog ?? null,
    hasRemoteModelCatalogSync: () => Boolean(fresh()?.catalog?.presets.length),
    getRemoteModelIdentityAliasesSync: () => aliases,
    getRemoteProviderCatalogSync: () => fresh()?.providers ?? [],
    getRemoteCharacterWorldsPolicySync: () => inForce()?.characterWorlds ?? null,
  };
}

function aliasesOf(stored: unknown): ModelIdentityAliases {
  return Object.fromEntries(Object.entries(fieldsOf(stored)).map(([id, entry]) => [id, identityOf(entry)]));
}

function identityOf(stored: unknown): ModelIdentity | null {
  if (!isPlainRecord(stored)) return null;
  return {
    id: textOf(stored.id),
    modelID: textOf(stored.modelID),
    providerID: textOf(stored.providerID),
    legacyProviderID: textOf(stored.legacyProviderID),
  };
}
