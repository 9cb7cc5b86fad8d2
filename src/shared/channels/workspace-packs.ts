import type { LooseRecord } from "../values/index.ts";
import type { SessionSummary } from "./conversations.ts";
import { call, callPacked, plain } from "./member.ts";
import type { Canceled, IpcResult, Refusal } from "./result.ts";
import type { WorkspaceState } from "./workspaces.ts";

export interface PackExportOptions {
  includeCharacterWorlds?: boolean;
  includeWorkspaceSkills?: boolean;
  selectedScheduledTaskIds?: readonly string[];
}

/** What a pack of the workspace would hold. */
export interface PackExportPreview {
  name: string;
  /** The plan of the files, with what is left out and what looks like a secret. */
  preview: { fileCount: number; totalBytes: number; truncated: boolean; [field: string]: unknown };
  requiredSkills: string[];
  workspaceSkills: { id: string; name: string; version: string; [field: string]: unknown }[];
  scheduledTasks: { id: string; title: string; prompt: string; scheduleText: string; enabled: boolean }[];
  characterWorlds?: {
    enabled: boolean;
    entityCount?: number;
    bindingCount?: number;
    entities?: LooseRecord[];
  };
}

/** What a file says of itself before it is imported. */
export type PackInspection =
  | { ok: true; recognized: false; reason: string }
  | {
      ok: true;
      recognized: true;
      filePath: string;
      sizeBytes: number;
      kind: string;
      appId: string;
      name: string;
      version: string;
      publisher: string;
      signaturePresent: boolean;
      requiredSkills: string[];
      requiredRuntimePacks: string[];
      workspaceSkills: { id: string; name: string; version: string }[];
      automationCount: number;
      automationTemplates: LooseRecord[];
      skippedAutomations: unknown;
      riskWarnings: string[];
    };

export interface PackImportRequest {
  filePath: string;
  /** The folder in which the new workspace's folder is made; without it the user is asked. */
  targetParent?: string;
  /** False keeps the user from being asked. */
  chooseTarget?: boolean;
  /** Places in the inspection's `automationTemplates`. */
  selectedAutomationIndexes?: readonly number[];
}

export interface InstalledDependencies {
  skills: string[];
  runtimePacks: string[];
}

/** The dependencies that were installed before one failed stay installed. */
export interface DependencyRefusal extends Refusal<"APP_DEPENDENCY_INSTALL_FAILED"> {
  failedDependencies: Record<keyof InstalledDependencies, { id: string; error: string }[]>;
  installedDependencies: InstalledDependencies;
}

interface OpenedWorkspace {
  state: WorkspaceState;
  projectId: string;
  projectName: string;
  workspacePath: string;
}

export interface ImportedPack extends OpenedWorkspace {
  sessionId: string;
  missingSkills: string[];
  restoredWorkspaceSkills: string[];
  importedAutomations: unknown;
  skippedAutomations: unknown;
  installedApp: LooseRecord | null;
  characterWorlds: LooseRecord | null;
}

/** An entry of the app catalogue. It goes back to be installed as it came, so fields unknown here stay in it. */
export interface WorkspaceAppEntry {
  id: string;
  name?: string;
  latestVersion?: string;
  downloadUrl?: string;
  requiredSkillPackages?: string[];
  requiredRuntimePacks?: string[];
  installed?: boolean;
  updateAvailable?: boolean;
  /** Asks for one more copy of an app that is installed already. */
  forceNewInstance?: boolean;
  [field: string]: unknown;
}

/** `cached` marks an earlier catalogue, shown because the service could not be reached. */
export interface WorkspaceAppCatalog {
  json: { publisher?: string; updatedAt?: string; apps: WorkspaceAppEntry[] };
  cached?: boolean;
}

export interface InstalledApp extends OpenedWorkspace {
  missingSkills: string[];
  missingRuntimePacks: string[];
  installedDependencies: InstalledDependencies;
  installedApp: LooseRecord & { path: string };
  restoredWorkspaceSkills: string[];
}

export const workspacePackMembers = {
  exportPackPreview: call<[projectId: string], IpcResult<PackExportPreview, "NOT_FOUND">>(
    "project:export-preview",
    plain,
  ),
  exportPack: callPacked<
    [projectId: string, options?: PackExportOptions],
    IpcResult<{ filePath: string }> | Canceled
  >("project:export-pack").as((projectId, options = {}) => [projectId, options]),
  inspectWorkspacePackage: call<[filePath: string], PackInspection>("project:inspect-pack-path", plain),
  pickWorkspacePackage: call<PackInspection | Canceled>("project:pick-pack"),
  importWorkspacePackagePath: call<
    [request: PackImportRequest],
    IpcResult<ImportedPack> | DependencyRefusal | Canceled
  >("project:import-pack-path", plain),

  listWorkspaceApps: call<IpcResult<WorkspaceAppCatalog>>("apps:catalog"),
  installWorkspaceApp: call<[app: WorkspaceAppEntry], IpcResult<InstalledApp> | DependencyRefusal | Canceled>(
    "apps:install",
    plain,
  ),
  openInstalledWorkspaceApp: callPacked<
    [appId: string],
    IpcResult<OpenedWorkspace & { sessions: SessionSummary[] }, "NOT_FOUND" | "PROJECT_NOT_FOUND">
  >("apps:open-installed").as((id) => [{ id }]),
  /** Removes every copy of the app, its folders included. */
  uninstallWorkspaceApp: callPacked<
    [appId: string],
    IpcResult<{ state: WorkspaceState; appId: string }, "NOT_FOUND" | "UNSAFE_APP_PATH">
  >("apps:uninstall").as((id) => [{ id }]),
};
