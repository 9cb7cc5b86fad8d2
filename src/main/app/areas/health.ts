import { assistantMembers } from "../../../shared/channels/index.ts";
import { startupProblems } from "../../base/index.ts";
import { publish } from "../../channels/index.ts";
import { checkStoredData } from "../../support/index.ts";
import type { Application } from "../application.ts";
import { scheduleStartupHealthCheck } from "../startup-health.ts";
import { startAppWatchdog } from "../watchdog.ts";
import type { EngineArea } from "./engine.ts";
import type { SessionsArea } from "./sessions.ts";

/** Watches page and main loop, and tells the user of what is broken already. */
export function wireHealth(app: Application & SessionsArea & EngineArea): void {
  const { shell, lifeCycle, getWindow, sessions, engine, agentBootstrap } = app;
  const watchdog = startAppWatchdog({
    channels: shell.channels,
    activeConversation: () => {
      const active = sessions.getActive();
      return active && { sessionId: active.id, projectId: active.projectId };
    },
    engineDiagnostics: (sessionId) => engine.pool.diagnostics(sessionId),
  });
  lifeCycle.onStop("watchdog", () => watchdog.stop());
  lifeCycle.when("windowOpen", "start-up health", () =>
    scheduleStartupHealthCheck({
      getWindow,
      getAgentBootstrap: () => agentBootstrap,
      // What the stores have reported themselves is told once, and taken back when it has passed.
      runDiagnostics: async () => ({ checks: startupProblems().length > 0 ? [] : await checkStoredData() }),
      push: (report) => publish(shell.channels, assistantMembers.onStartupHealth, report),
    }),
  );
}
