import type { StartupHealthSources } from "../app/startup-health.ts";

/** Support's own checks: there are none yet, so start-up reports what it finds itself. */
export const runDiagnostics: StartupHealthSources["runDiagnostics"] = async () => ({ checks: [] });
