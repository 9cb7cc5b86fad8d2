import { appRoutes, LOCAL_ROUTES, LOCAL_SERVICE_URL, LocalService } from "../../../local-service/index.ts";
import { assistantMembers } from "../../../shared/channels/index.ts";
import { getLogger } from "../../base/index.ts";
import { publish, registerServiceChannels } from "../../channels/index.ts";
import { appEdition, builtScriptsDir, findResource } from "../../config/index.ts";
import { DeviceIdentity, getDeviceId, type IdentitySource } from "../../identity/index.ts";
import { legacyAliases } from "../../models/index.ts";
import type { EngineHost } from "../../runtime/index.ts";
import {
  configuredPublisherKeys,
  createService,
  fixedServiceProfile,
  proxyAwareFetch,
  readServiceProfile,
  type Service,
  type ServiceConnection,
  type ServiceFailure,
} from "../../service/index.ts";
import type { Turns } from "../../turn/index.ts";
import { packShippedApps, renewBuiltPrograms } from "../../workspace/index.ts";
import type { Application } from "../application.ts";
import type { SecretsArea } from "./secrets.ts";

const RENEWAL_CHECK_MS = 5_000;

export interface ServiceArea {
  readonly service: Service;
  /** False while the local service stands in for the publisher's. */
  readonly hasService: boolean;
  /** Who owns what is stored from now on. `service.onPrincipalChange` says when that changes. */
  readonly identity: IdentitySource;
  /** Settles when the first request for the configuration has ended, however it went. */
  readonly firstConfigRefresh: Promise<void>;
}

/** The only place that knows whether the publisher's service or the local one is in use. */
export function wireService(app: Application & SecretsArea): ServiceArea {
  const profile = readServiceProfile(process.env, appEdition());
  const connection = profile
    ? { profile, fetch: proxyAwareFetch, keys: configuredPublisherKeys, secrets: app.secrets }
    : connectLocalService(app);
  const service = createService(connection, {
    device: new DeviceIdentity(connection.secrets),
    legacyAliases,
  });

  // Without it the characters would leave running conversations when the configuration ends.
  const renewal = setInterval(
    () => void service.renewRemoteConfigWhenDue()?.then(logFailure("remote-config")),
    RENEWAL_CHECK_MS,
  );
  app.lifeCycle.onStop("service", () => clearInterval(renewal));
  const firstConfigRefresh = new Promise<void>((resolve) => {
    app.lifeCycle.when("working", "service", () => void introduceDevice(service).finally(resolve));
  });
  return {
    service,
    firstConfigRefresh,
    hasService: Boolean(profile),
    identity: { accountStatus: service.accountStatus, getDeviceId },
  };
}

/** Comes after the turns, which the service itself comes before. */
export function wireAccount(app: Application & ServiceArea & { engine: EngineHost; turns: Turns }): void {
  const { service, engine, turns } = app;
  registerServiceChannels(app);
  app.lifeCycle.when("windowOpen", "programs of apps", () =>
    renewBuiltPrograms(findResource("workspace-apps") ?? "", builtScriptsDir()),
  );
  service.onPrincipalChange(() => turns.handlePrincipalChange());
  service.onPrincipalChange(() => publish(app.shell.channels, assistantMembers.onPrincipalChanged, null));
  // Idle runners hold the gateway tokens of the user before.
  service.onPrincipalChange(() => engine.terminateIdleRunners());
  service.onPrincipalChange(() => {
    if (service.accountStatus().loggedIn) return;
    void service.refreshRemoteConfig({ reason: "account_logout" }).then(logFailure("remote-config"));
  });
}

/** Its key is trusted only here, and nothing of it is secret, so the key store is never asked. */
function connectLocalService({ lifeCycle }: Application): ServiceConnection {
  const packApps = () => packShippedApps(findResource("workspace-apps") ?? "", builtScriptsDir());
  const local = new LocalService({ ...LOCAL_ROUTES, ...appRoutes(packApps) });
  lifeCycle.onStop("local service", () => local.close());
  return {
    profile: fixedServiceProfile("local", LOCAL_SERVICE_URL),
    fetch: (url, options) => (local.serves(url) ? local.fetch(url, options) : proxyAwareFetch(url, options)),
    keys: { loadPublicKey: () => local.publicKey, loadConfigPublicKey: () => local.publicKey },
    secrets: null,
  };
}

async function introduceDevice(service: Service): Promise<void> {
  await service.registerDevice().then(logFailure("device-register"));
  await service.refreshRemoteConfig().then(logFailure("remote-config"));
}

function logFailure(area: string) {
  return (answer: { readonly ok: true } | ServiceFailure): void => {
    if (!answer.ok && answer.error !== "NO_SERVICE_URL")
      getLogger(area).warn("%s %s", answer.error, answer.detail ?? "");
  };
}
