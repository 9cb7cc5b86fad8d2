/*
 * Gathers what a support report needs from the engine, the models, the projects and the service,
 * and offers it in two ways: through the support channels and as the function the turns call to
 * report a runtime diagnostic. Both use the same `sources`, whose members read the state when they
 * are called.
 */
import { registerSupportChannels } from "../../channels/index.ts";
import { type DiagnosticsSources, uploadDiagnostic } from "../../support/index.ts";
import type { SupportServices } from "../../turn/index.ts";
import type { Application } from "../application.ts";
import { getLastWatchdogSnapshot } from "../watchdog.ts";
import type { EngineArea } from "./engine.ts";
import type { ModelsArea } from "./models.ts";
import type { ProjectsArea } from "./projects.ts";
import type { ServiceArea } from "./service.ts";

export type SupportArea = { readonly support: SupportServices };

/**
 * Allows the refresh 45 seconds, as 45_000 is in milliseconds.
 */
const REFRESH = { force: true, timeoutMs: 45_000, repairManagedService: true, reason: "support_diagnostics" };

export function wireSupport(
  app: Application & EngineArea & ModelsArea & ProjectsArea & ServiceArea,
): SupportArea {
  const { shell, engine, models, projects, service, hasService } = app;
  const diagnostics: DiagnosticsSources = {
    refreshService: () => engine.refreshRemoteConfigForSend(REFRESH),
    async readConfiguration() {
      // The keys are opened before the overview and the connection status are read; both are
      // collected after this wait.
      await models.openKeys();
      return {
        hasService,
        overview: models.presets.listPresetsPublic(),
        connection: models.presets.getActiveModelConnectionStatus(),
        remoteReady: service.hasRemoteModelCatalogSync(),
        policyRegion: service.getClientPolicy().region,
      };
    },
    resolveTovixEnv: models.resolveTovixEnv,
    openedKeys: models.openedKeys,
    getLastWatchdogSnapshot,
  };
  // The diagnostics are spread last and win over a service member of the same name.
  const sources = { ...service, ...diagnostics };
  // The active project is looked up per call, and without one the path is an empty string.
  registerSupportChannels(shell.channels, sources, () => projects.getActive()?.path ?? "");
  return { support: { reportRuntimeDiagnostic: (diagnostic) => uploadDiagnostic(sources, diagnostic) } };
}
