import type { Account, RemoteConfig } from "../service/index.ts";

/** The service's configuration, as far as it is about models, and the sign-in that it depends on. */
export type RemoteModelConfig = Pick<Account, "accountStatus"> &
  Pick<
    RemoteConfig,
    | "getRemoteModelCatalogStateSync"
    | "getRemoteModelIdentityAliasesSync"
    | "getRemoteProviderCatalogSync"
    | "getRemoteRuntimeEnvSync"
    | "getRemoteEffectiveConfigSync"
    | "onRemoteConfigRefreshed"
    | "whenCacheRead"
  >;
