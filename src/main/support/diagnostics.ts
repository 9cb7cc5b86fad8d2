import os from "node:os";
import path from "node:path";
import type { DiagnosticCheck, DiagnosticsReport } from "../../shared/channels/index.ts";
import {
  appVersion,
  defaultWorkspacePath,
  longTaskDbPath,
  PROJECT_ROOT,
  type ProductEnvironment,
  resolveOpencodeCommand,
  userDataPath,
} from "../config/index.ts";
import {
  type Configuration,
  defaultModelFinding,
  isActiveCustom,
  serviceConfigFinding,
} from "./checks/configuration.ts";
import { engineBootFinding, engineFileFinding } from "./checks/engine.ts";
import { conformanceFinding, connectivityFinding } from "./checks/model-endpoint.ts";
import { currentInstallRoot, listProcesses, processesFinding } from "./checks/processes.ts";
import { longTaskFinding, sessionStoreFinding } from "./checks/stores.ts";
import { workspaceAccessCheck } from "./checks/workspace-access.ts";
import { checkOf, recommendedActionsOf } from "./finding.ts";
import { keysOf, redact } from "./redact.ts";

export interface DiagnosticsSources {
  /** Fetches the service's settings anew. Never rejects. */
  refreshService(): Promise<Configuration["refresh"]>;
  /** Waits for the stored keys: before that they count as missing. */
  readConfiguration(): Promise<Omit<Configuration, "refresh"> & { readonly policyRegion: string }>;
  resolveTovixEnv(): ProductEnvironment;
  /** A conversation may use another model than the active one. */
  openedKeys(): readonly string[];
  getLastWatchdogSnapshot(): object | null;
}

/** Checks all that a conversation depends on. Asks the user's model, so it runs only when the user says so. */
export async function runSupportDiagnosticsPublic(
  sources: DiagnosticsSources,
  { refreshService = true, workspacePath = "" } = {},
): Promise<DiagnosticsReport> {
  const refresh = refreshService ? await sources.refreshService() : null;
  const configuration = { ...(await sources.readConfiguration()), refresh };
  const env = sources.resolveTovixEnv();
  const enginePath = resolveOpencodeCommand();
  const ownFolders = [
    currentInstallRoot(PROJECT_ROOT),
    userDataPath(),
    // It bears the product's name, and so does every program that has one of its files open.
    defaultWorkspacePath(),
    enginePath ? path.dirname(enginePath) : "",
  ];
  const checks = [
    checkOf("model.default", defaultModelFinding(configuration)),
    checkOf("service.config", serviceConfigFinding(configuration)),
    checkOf("engine.available", engineFileFinding(enginePath)),
    checkOf("model.connectivity", await connectivityFinding(env)),
    checkOf("model.agent_conformance", await conformanceFinding(env)),
    checkOf("engine.boot", await engineBootFinding(enginePath)),
    ...(await checkStoredData(workspacePath)),
    checkOf("environment.processes", processesFinding(await listProcesses(), ownFolders)),
    checkOf("long_task.store", longTaskFinding(longTaskDbPath())),
  ];
  const report: DiagnosticsReport = {
    ok: true,
    generatedAt: new Date().toISOString(),
    summary: summaryOf(checks),
    checks,
    recommendedActions: recommendedActionsOf(checks),
    context: { ...contextOf(configuration), watchdog: sources.getLastWatchdogSnapshot() },
  };
  return redact(report, keysOf(env, sources.openedKeys()));
}

/** The checks that need no network and start no process. They are all that runs unasked, after the start. */
export async function checkStoredData(workspacePath = ""): Promise<DiagnosticCheck[]> {
  return [checkOf("session.store", await sessionStoreFinding()), workspaceAccessCheck({ workspacePath })];
}

function summaryOf(checks: readonly DiagnosticCheck[]): DiagnosticsReport["summary"] {
  const issues = checks.filter(({ status }) => status !== "ok");
  if (issues.length === 0) return { status: "ok", title: "未发现明显异常", issueCount: 0 };
  const status = issues.some((issue) => issue.status === "error") ? "error" : "warning";
  return { status, title: "发现可修复问题", issueCount: issues.length };
}

function contextOf({
  overview,
  remoteReady,
  refresh,
  policyRegion,
}: Configuration & { policyRegion: string }) {
  return {
    appVersion: appVersion(),
    platform: process.platform,
    arch: process.arch,
    osRelease: os.release(),
    policyRegion,
    model: {
      activePresetId: overview.activePresetId,
      managedByService: overview.managedByService,
      activeIsCustom: isActiveCustom(overview),
      apiGatewayMode: overview.apiGateway.mode,
      presetCount: overview.presets.length,
    },
    service: {
      remoteReady,
      refreshOk: refresh?.ok ?? null,
      refreshError: refresh && !refresh.ok ? refresh.error : "",
    },
  };
}
