import type { AccountUser, ClientPolicy, Organization } from "../../shared/channels/index.ts";
import type { LooseRecord } from "../../shared/values/index.ts";
import type { ProductEnvironment } from "../config/index.ts";

/** Has `status` when the service answered, `detail` when the request got no answer; never both. */
export interface ServiceFailure {
  readonly ok: false;
  readonly error: string;
  readonly status?: number;
  readonly detail?: string;
}

/** The answer of every call to the service. "NO_SERVICE_URL" is neither retried nor queued: nobody offers that. */
export type ServiceResult = { readonly ok: true; readonly json: LooseRecord } | ServiceFailure;

export interface ServiceRequestOptions {
  readonly method?: string;
  /** JSON text. */
  readonly body?: string;
  /** These win over the client's own. */
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal;
}

export type Fetch = (url: string | URL, options?: RequestInit) => Promise<Response>;

export interface ServiceClient {
  /** What the service said last, or what holds until it was asked. */
  getClientPolicy(): ClientPolicy;
  /** Asks when that is due. A failure answers the policy in force, with `ok` false and the reason. */
  refreshClientBootstrap(options?: { readonly force?: boolean }): Promise<ClientPolicy>;
  getServiceSettings(): { ok: true; apiBaseUrl: string; configurable: false; policy: ClientPolicy };
  configuredServiceApiBaseUrl(): string;
  /** One request, signed with the device's key. Never rejects. */
  serviceFetch(pathname: string, options?: ServiceRequestOptions): Promise<ServiceResult>;
  /** An unsigned request to any address. Addresses that the service gave out are reached only through this. */
  readonly proxyAwareFetch: Fetch;
}

export interface Account {
  accountStatus(): { ok: true; loggedIn: boolean; user: AccountUser | null; hasEnded: boolean };
  sendSmsCode(phone: string): Promise<ServiceResult>;
  /** Throws a `StorageError`, and changes nothing, when the sign-in cannot be written down. */
  loginWithSms(input: {
    readonly phone: string;
    readonly code: string;
  }): Promise<{ ok: true; user: AccountUser } | ServiceFailure>;
  /**
   * A failure that is `transient` has left the user signed in. With `renewed` the service is asked even while the last
   * token should still hold, since it may have ended the sign-in earlier.
   */
  accessTokenForService(options?: {
    readonly renewed?: boolean;
  }): Promise<{ ok: true; accessToken: string } | (ServiceFailure & { transient?: true })>;
  fetchOrganizations(): Promise<{ ok: true; organizations: Organization[] } | ServiceFailure>;
  /** Empty for the personal account. */
  getCurrentOrganizationId(): string;
  setCurrentOrganizationId(id: string): string;
  /** Has its effect at once; the service is told afterwards. Throws like `loginWithSms`. */
  logout(): { ok: true };
  /**
   * Fires when another user, or nobody, is signed in from now on: by a sign-in, a sign-out, or because the
   * sign-in was lost. Gives the way to stop listening.
   */
  onPrincipalChange(listener: () => void): () => void;
}

export interface ServiceModelPreset {
  readonly id: string;
  readonly label: string;
  readonly description: string;
  readonly capabilities: LooseRecord & { readonly vision: boolean };
  readonly routing: LooseRecord | null;
  readonly enabled: boolean;
  readonly env: ProductEnvironment;
}

export interface ServiceModelCatalog {
  readonly activePresetId: string;
  readonly presets: readonly ServiceModelPreset[];
}

export type ServiceModelCatalogState =
  | { readonly status: "ready"; readonly catalog: ServiceModelCatalog }
  | { readonly status: "stale" | "unavailable"; readonly catalog: null };

/** A provider that the service suggests for the user's own key. */
export interface ServiceProvider {
  readonly id: string;
  readonly label: string;
  readonly baseUrl: string;
  readonly protocol: "openai" | "anthropic";
  readonly models: readonly string[];
}

/** What a bare preset id meant when it was first seen. */
export interface ModelIdentity {
  readonly id: string;
  readonly modelID: string;
  readonly providerID: string;
  readonly legacyProviderID: string;
}

/** By bare preset id. Null where one catalogue gave the id two meanings. */
export type ModelIdentityAliases = Readonly<Record<string, ModelIdentity | null>>;

export interface CharacterWorldsRollout {
  readonly enabled: boolean;
  readonly compatibilityProfile: string;
  readonly minimumClientVersion: string;
}

export type RemoteConfigRefreshResult =
  { readonly ok: true; readonly configVersion: unknown } | ServiceFailure;

/**
 * The configuration that the service signed. The getters read memory only. They answer "none" for a configuration
 * that has expired, whose gateway token is about to, or that was made for a user who is not signed in.
 */
export interface RemoteConfig {
  /** A failure leaves the configuration in force as it is. */
  refreshRemoteConfig(payload?: { readonly reason?: string }): Promise<RemoteConfigRefreshResult>;
  /** Null while the configuration in force lasts. To be called every few seconds, since a long timer sleeps too. */
  renewRemoteConfigWhenDue(): Promise<RemoteConfigRefreshResult> | null;
  /**
   * Fires whenever the getters may answer anew, except by the passing of time: after a refresh, when the stored
   * configuration has been opened, and when the account changed. Gives the way to stop listening.
   */
  onRemoteConfigRefreshed(listener: () => void): () => void;
  /** Until the stored configuration has been opened, or will not open, the getters answer as if there were none. */
  whenCacheRead(): Promise<void>;
  getRemoteEffectiveConfigSync(): LooseRecord | null;
  getRemoteRuntimeEnvSync(): ProductEnvironment;
  /** The catalogue is the same object until the configuration changes. */
  getRemoteModelCatalogStateSync(): ServiceModelCatalogState;
  getRemoteModelCatalogSync(): ServiceModelCatalog | null;
  hasRemoteModelCatalogSync(): boolean;
  /** Of every configuration seen so far, stale ones too. */
  getRemoteModelIdentityAliasesSync(): ModelIdentityAliases;
  getRemoteProviderCatalogSync(): readonly ServiceProvider[];
  /** Heeds the configuration's expiry but not that of gateway tokens: a role must not drop out with them. */
  getRemoteCharacterWorldsPolicySync(): CharacterWorldsRollout | null;
}

/** This installation as the service knows it. */
export interface Device {
  getDeviceId(): string;
  /** What most request bodies begin with. */
  devicePayload(): Promise<LooseRecord>;
  requestSignatureHeaders(method: string, pathname: string, body: string): Promise<Record<string, string>>;
  /** Makes a new key pair and takes it into use if `announce`, which is signed with the old one, succeeds. */
  rotateKeypair<Answer extends { readonly ok: boolean }>(
    announce: (next: { readonly publicKey: string; readonly keyAlg: string }) => Promise<Answer>,
  ): Promise<Answer>;
}
