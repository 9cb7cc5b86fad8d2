/*
 * Wires the update manager, which checks, shows and installs updates, and the scheduler, which
 * runs background checks through it. Both ask the same question about running turns. The scheduler
 * also syncs the skill packages and can end idle runners, so it needs the skills and the engine as
 * well as the service.
 */
import { spawn } from "node:child_process";
import { assistantMembers } from "../../../shared/channels/index.ts";
import { publish, registerUpdateChannels } from "../../channels/index.ts";
import { isPackaged, PROJECT_ROOT } from "../../config/index.ts";
import { checkForUpdates, PackageUpdater, UpdateManager, UpdateScheduler } from "../../updates/index.ts";
import type { Application } from "../application.ts";
import type { EngineArea } from "./engine.ts";
import type { ServiceArea } from "./service.ts";
import type { SkillsArea } from "./skills.ts";
import type { TurnsArea } from "./turns.ts";

export function wireUpdates(app: Application & ServiceArea & SkillsArea & EngineArea & TurnsArea): void {
  const { shell, lifeCycle, service, skills, engine, turns } = app;
  // Null when the application is not packaged; `restart` below then quits without launching
  // anything.
  const updater = isPackaged() ? new PackageUpdater(PROJECT_ROOT, service.loadPublicKey) : null;
  const isAnyTurnRunning = () => turns.busyConversations().length > 0;
  const updates = new UpdateManager({
    updater,
    isAnyTurnRunning,
    checkForUpdates: () => checkForUpdates(service),
    serviceBaseUrl: () => service.getServiceSettings().apiBaseUrl,
    openExternal: (url) => shell.system.openExternal(url),
    onState: (state) => publish(shell.channels, assistantMembers.onUpdateState, state),
    // The exit listener is registered before quitting, or it could come too late. An exit handler
    // can do synchronous work only, which `spawn` is enough for; `detached` and ignored streams
    // let the launcher outlive this process.
    restart() {
      // Only then is the data folder free for the new version.
      if (updater) process.once("exit", () => spawn(updater.launcher, { detached: true, stdio: "ignore" }));
      app.quit();
    },
  });
  const scheduler = new UpdateScheduler({
    isAnyTurnRunning,
    checkForUpdatesState: () => updates.checkForUpdatesState(),
    syncServiceSkillPackages: () => skills.syncServiceSkillPackages(),
    terminateIdleRunners: engine.terminateIdleRunners,
  });

  registerUpdateChannels(shell.channels, updates, scheduler);
  lifeCycle.when("windowOpen", "updates", () => scheduler.startBackgroundUpdateChecks());
  // The scheduler stops first, so that it starts no further check on a manager that is already
  // closed.
  lifeCycle.onStop("updates", () => {
    scheduler.stop();
    updates.close();
  });
}
