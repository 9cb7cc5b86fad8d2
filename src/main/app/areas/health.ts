import { assistantMembers } from "../../../shared/channels/index.ts";
import { publish } from "../../channels/index.ts";
import { runDiagnostics } from "../../pending/support.ts";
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
      runDiagnostics,
      push: (report) => publish(shell.channels, assistantMembers.onStartupHealth, report),
    }),
  );
}
