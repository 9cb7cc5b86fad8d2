import type { StartupHealthSources } from "../app/startup-health.ts";
import type { SupportServices } from "../turn/index.ts";

/** Support's own checks: there are none yet, so start-up reports what it finds itself. */
export const runDiagnostics: StartupHealthSources["runDiagnostics"] = async () => ({ checks: [] });

/** Nothing is reported to anybody. */
export const support: SupportServices = { reportRuntimeDiagnostic: async () => undefined };
