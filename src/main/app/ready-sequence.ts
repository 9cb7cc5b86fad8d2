import { errorMessage, getLogger } from "../base/index.ts";
import {
  defaultWorkspacePath,
  fileStagingDir,
  opencodeSharedDir,
  resolveOpencodeCommand,
} from "../config/index.ts";
import { emptyStagingFolder } from "../files/index.ts";
import { resolveCharacterOwnerScope } from "../identity/index.ts";
import { createLocalMedia, installBlobProtocol, installLocalMediaProtocol } from "../media/index.ts";
import { runDataMigrations } from "../migration/index.ts";
import { currentSnapshot, deleteWorldBookCheckpointsForSession } from "../pending/character-worlds.ts";
import { ensureConnectorBridgeStarted } from "../pending/connectors.ts";
import { startLongTasks } from "../pending/long-tasks.ts";
import { clearSessionSummary, memory } from "../pending/memory.ts";
import { registerMobilePairing } from "../pending/phone.ts";
import { getRuntimeSummary, scheduleRuntimePackAutoRepair } from "../pending/runtime-packs.ts";
import { scheduleDrafts, startSchedules } from "../pending/schedules.ts";
import { policy, refreshRemoteConfig, registerDevice } from "../pending/service.ts";
import { runDiagnostics } from "../pending/support.ts";
import { startBackgroundUpdateChecks } from "../pending/updates.ts";
import { registerVoiceDictation } from "../pending/voice.ts";
import { router } from "../pending/web-systems.ts";
import { artifactRegistry, workspace } from "../pending/workspace.ts";
import { getLocale } from "../preferences/index.ts";
import { ProjectManager } from "../projects/index.ts";
import { endLeftoverServers } from "../runtime/server/index.ts";
import { resetSessionEngineCache, SessionManager } from "../sessions/index.ts";
import { createTurnResultBuilder } from "../turn/index.ts";
import type { AgentBootstrap, Application } from "./application.ts";
import { type ChannelNeighbours, createApplicationContext, registerChannels } from "./context/index.ts";
import { maybeHealLegacyInstallsMac } from "./legacy-installs-mac.ts";
import { createMainWindow } from "./main-window.ts";
import { modelSetupHint } from "./model-setup-hint.ts";
import { scheduleStartupHealthCheck } from "./startup-health.ts";
import { createTurns } from "./turns.ts";
import { startAppWatchdog } from "./watchdog.ts";

const engineLog = getLogger("engine");
const LEGACY_INSTALL_CHECK_MS = 20_000;

const localMedia = createLocalMedia(artifactRegistry);

const channelNeighbours: ChannelNeighbours = {
  policy,
  router,
  scheduleDrafts,
  memory,
  inspectLocalMediaPath: localMedia.inspect,
  workspaceVersionService: null,
  publicHooks: null,
  listPresetsPublic: () => [],
  getSetupHint: modelSetupHint,
};

/**
 * Builds the application in an order in which each step finds what it needs. A step that may fail without harm
 * says so by `guarded`; any other failure ends the start. Page requests wait for the channels.
 */
export async function runReadySequence(app: Application, onLastWindowClosed: () => void): Promise<void> {
  const { shell, services } = app;
  installBlobProtocol(shell.schemes);
  installLocalMediaProtocol(shell.schemes, localMedia);
  app.agentBootstrap = findEngine();
  void endLeftoverServers(opencodeSharedDir());
  runDataMigrations({ resetSessionEngineCache });
  reportRuntime();

  const projects = new ProjectManager({
    defaultPath: defaultWorkspacePath(),
    readWorkspaceAppRuntime: () => null,
  });
  projects.load();
  services.projects = projects;
  const sessions = loadSessions(projects);
  services.sessions = sessions;
  await guarded("staged-files", () => emptyStagingFolder(fileStagingDir(), sessions));
  const turns = createTurns(app, projects, sessions);
  const { engine, orchestrator } = turns;
  services.turns = orchestrator;
  services.runners = engine.pool;
  services.schedules = startSchedules();
  services.watchdog = startAppWatchdog({
    channels: shell.channels,
    activeConversation: () => {
      const active = sessions.getActive();
      return active && { sessionId: active.id, projectId: active.projectId };
    },
    engineDiagnostics: (sessionId) => engine.pool.diagnostics(sessionId),
  });
  await guarded("connector-bridge", async () => {
    services.connectorBridge = await ensureConnectorBridgeStarted();
  });

  const window = createMainWindow(app, onLastWindowClosed);
  sessions.setProgressNotifier((progress) => shell.channels.push("sessions:migration-progress", progress));
  void guarded("device-register", introduceDevice);
  registerChannels(
    createApplicationContext({ app, projects, sessions, turns, neighbours: channelNeighbours }),
  );
  await guarded("long-task", () => {
    services.longTasks = startLongTasks();
  });
  registerVoiceDictation();
  await guarded("mobile-pairing", registerMobilePairing);
  startBackgroundUpdateChecks();
  services.runtimePackRepair = scheduleRuntimePackAutoRepair();
  shell.channels.open();
  await window;

  scheduleStartupHealthCheck({
    getWindow: () => app.window,
    getAgentBootstrap: () => app.agentBootstrap,
    runDiagnostics,
    push: (channel, report) => shell.channels.push(channel, report),
  });
  scheduleLegacyInstallCheck(app);
  await guarded("turns", () => orchestrator.startRecoveredTurns());
  const active = sessions.getActive();
  if (active && app.agentBootstrap.ok) void guarded("engine", () => engine.warmUpSession(active.id));
}

async function guarded(area: string, step: () => unknown): Promise<void> {
  try {
    await step();
  } catch (error) {
    getLogger(area).warn(errorMessage(error));
  }
}

/** A missing engine does not stop the start: the page says what is wrong. */
function findEngine(): AgentBootstrap {
  const cliPath = resolveOpencodeCommand();
  if (!cliPath) {
    engineLog.error("OPENCODE_ENGINE_MISSING");
    return { ok: false, error: "OPENCODE_ENGINE_MISSING" };
  }
  engineLog.info("opencode", cliPath);
  return { ok: true, mode: "opencode", cliPath };
}

function reportRuntime(): void {
  const { available, dir } = getRuntimeSummary();
  if (available) getLogger("runtime").info("available at", dir);
}

function loadSessions(projects: ProjectManager): SessionManager {
  const sessions = new SessionManager({
    projects,
    leftovers: { clearSessionSummary, deleteWorldBookCheckpointsForSession },
    resolveOwnerScope: () => resolveCharacterOwnerScope(),
    currentSnapshot,
    turnResults: createTurnResultBuilder(workspace),
  });
  sessions.load();
  const removed = sessions.gcOrphanEngineSessions();
  if (removed > 0) engineLog.info("cleaned %d orphan opencode session cache(s)", removed);
  return sessions;
}

async function introduceDevice(): Promise<void> {
  const steps = [
    ["device-register", registerDevice],
    ["remote-config", refreshRemoteConfig],
  ] as const;
  for (const [area, run] of steps) {
    const answer = await run();
    if (!answer.ok && answer.error !== "NO_SERVICE_URL") {
      getLogger(area).warn(answer.error, answer.detail ?? "");
    }
  }
}

function scheduleLegacyInstallCheck({ shell }: Application): void {
  if (process.platform !== "darwin") return;
  const check = async () => {
    const { dialogs, system } = shell;
    const result = await maybeHealLegacyInstallsMac({ dialogs, system, getLocale });
    if ("found" in result && result.found) getLogger("legacy-installs").info(JSON.stringify(result));
  };
  setTimeout(() => void guarded("legacy-installs", check), LEGACY_INSTALL_CHECK_MS).unref();
}
