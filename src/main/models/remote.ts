import type { RemoteConfig } from "../service/index.ts";

/** The service's configuration, as far as it is about models. */
export type RemoteModelConfig = Pick<
  RemoteConfig,
  | "getRemoteModelCatalogStateSync"
  | "getRemoteModelIdentityAliasesSync"
  | "getRemoteProviderCatalogSync"
  | "getRemoteRuntimeEnvSync"
  | "getRemoteEffectiveConfigSync"
  | "onRemoteConfigRefreshed"
  | "whenCacheRead"
>;
