import type { Secrets } from "../secrets/index.ts";
import { createAccount } from "./account.ts";
import type { ServiceProfile } from "./addresses.ts";
import { createServiceClient } from "./client.ts";
import { ConfigCache } from "./config-cache.ts";
import { createOperations, type ServiceOperations } from "./operations.ts";
import type { PublisherKeys } from "./publisher-keys.ts";
import { createRemoteConfig, type RemoteConfigSources } from "./remote-config.ts";
import type { Account, Device, Fetch, RemoteConfig, ServiceClient } from "./types.ts";

/** All that the application asks of the publisher's service. Members may be passed on alone. */
export type Service = ServiceClient &
  ServiceOperations &
  Account &
  RemoteConfig &
  Pick<PublisherKeys, "loadPublicKey">;

/** One service: where it is, how it is reached and whose signature counts. */
export interface ServiceConnection {
  readonly profile: ServiceProfile;
  readonly fetch: Fetch;
  readonly keys: PublisherKeys;
  /** Null for a service that hands out nothing worth keeping secret: the key store is then never asked. */
  readonly secrets: Secrets | null;
}

/** Sends nothing until it is asked to. */
export function createService(
  { profile, fetch, keys, secrets }: ServiceConnection,
  { device, legacyAliases }: { readonly device: Device } & Pick<RemoteConfigSources, "legacyAliases">,
): Service {
  const client = createServiceClient(profile, device, fetch);
  const { open, guarded } = createOperations(client, device);
  const account = createAccount(profile, guarded, secrets);
  const remoteConfig = createRemoteConfig({
    account,
    cache: new ConfigCache(profile, secrets),
    fetchClientConfig: guarded.fetchClientConfig,
    loadConfigPublicKey: keys.loadConfigPublicKey,
    legacyAliases,
  });
  return { ...client, ...open, ...account, ...remoteConfig, loadPublicKey: keys.loadPublicKey };
}
