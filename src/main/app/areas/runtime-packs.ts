import { getLogger } from "../../base/index.ts";
import { registerRuntimePackChannels } from "../../channels/index.ts";
import { anyRunnerBusy } from "../../runtime/index.ts";
import {
  createRuntimePackServices,
  type InstallOptions,
  RuntimePackInstaller,
  type RuntimePackServices,
  resolveBundledRuntimeRoot,
  scheduleRuntimePackAutoRepair,
  serveInstallRequests,
} from "../../runtime-packs/index.ts";
import type { Application } from "../application.ts";
import type { CapabilitiesArea } from "./capabilities.ts";
import type { EngineArea } from "./engine.ts";
import type { ServiceArea } from "./service.ts";

export interface RuntimePacksArea {
  readonly packInstaller: RuntimePackInstaller;
  readonly runtimePacks: RuntimePackServices;
}

const log = getLogger("runtime");
const REPAIR_AFTER_IDLE_SECONDS = 60;

export function wireRuntimePacks(
  app: Application & ServiceArea & EngineArea & CapabilitiesArea,
): RuntimePacksArea {
  const { lifeCycle, engine, capabilities } = app;
  const packInstaller = new RuntimePackInstaller(app.service);
  const runtimePacks = createRuntimePackServices(
    packInstaller,
    (request) => capabilities.planCapabilityReadiness(request).requiredPackIds ?? [],
  );
  registerRuntimePackChannels({ ...app, packInstaller, runtimePacks });

  const installInBackground = async (id: string, options: InstallOptions) => {
    if ((await packInstaller.installRuntimePack(id, options)).ok) engine.terminateIdleRunners();
  };
  lifeCycle.when("windowOpen", "runtime packs", () => {
    const root = resolveBundledRuntimeRoot();
    if (root) log.info("available at", root);
    else log.warn("no base runtime: the agent's scripts have no document libraries");
    const repair = scheduleRuntimePackAutoRepair({
      isIdle: () => !anyRunnerBusy(engine.pool) && app.shell.power.idleSeconds() >= REPAIR_AFTER_IDLE_SECONDS,
      startRepair: (id) => installInBackground(id, { force: true }),
    });
    lifeCycle.onStop("runtime pack repair", repair.cancel);
    lifeCycle.onStop("runtime pack requests", serveInstallRequests(packInstaller, installInBackground));
  });
  return { packInstaller, runtimePacks };
}
