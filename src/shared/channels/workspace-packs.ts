import type { ScheduledTask, SkippedTemplate, TaskTemplate } from "../records/index.ts";
import type { PackCharactersOutcome, PackCharactersPreview } from "./characters/index.ts";
import type { SessionSummary } from "./conversations.ts";
import { call, callPacked, plain, removablePush } from "./member.ts";
import type { Canceled, IpcResult, Refusal } from "./result.ts";
import type { WorkspaceState } from "./workspaces.ts";

export interface PackExportOptions {
  includeCharacterWorlds?: boolean;
  includeWorkspaceSkills?: boolean;
  /** With what the user keeps from the assistant. */
  includePrivateFiles?: boolean;
  /** Names of the preview's `groups`. */
  leftOutGroups?: readonly string[];
  selectedScheduledTaskIds?: readonly string[];
}

export interface FileTotals {
  fileCount: number;
  totalBytes: number;
}

/** A file at the top of the workspace, or a folder there, whose name then ends in "/". */
export interface FileGroup {
  name: string;
  count: number;
  totalBytes: number;
  /** Paths of the first files in the folder. */
  firstFiles: string[];
}

/** What a workspace app says of itself and of its export. */
export interface WorkspaceAppExportInfo {
  appId: string;
  name: string;
  version: string;
  publisher: string;
  requiredSkills: string[];
  requiredRuntimePacks: string[];
  dataPaths: string[];
  excludePaths: string[];
  confirmPaths: string[];
}

/** Which of a folder's files travel. The lists of what is left out are samples; the counts are whole. */
export interface ExportSummary extends FileTotals {
  groups: FileGroup[];
  categorySummary: ({ category: string } & FileTotals)[];
  workspaceApp: WorkspaceAppExportInfo | null;
  appDataPaths: ({ path: string } & FileTotals)[];
  skippedFiles: { relPath: string; reason: string; size: number }[];
  skippedDirs: { relPath: string; reason: string }[];
  skippedFileCount: number;
  skippedDirCount: number;
  /** Files and folders that stay behind because the user keeps them private. */
  privatePaths: string[];
  /** The walk stopped at the limit of files. */
  truncated: boolean;
  limits: { maxFileBytes: number; maxTotalFiles: number };
}

export interface SecretWarning {
  relPath: string;
  kinds: string[];
}

export interface WorkspaceExportPreview extends ExportSummary {
  secretWarnings: SecretWarning[];
  excludedDirs: string[];
}

export interface SkillRiskWarning {
  kind: "workspace-identity" | "secret" | "domain" | "credential-term";
  relPath?: string;
  label: string;
  value?: string;
}

export interface WorkspaceSkillPreview extends FileTotals {
  id: string;
  name: string;
  version: string;
  enabled: boolean;
  workspaceOnly: true;
  riskWarnings: SkillRiskWarning[];
}

/** What a pack of the workspace would hold. */
export interface PackExportPreview {
  name: string;
  preview: WorkspaceExportPreview;
  requiredSkills: string[];
  workspaceSkills: WorkspaceSkillPreview[];
  scheduledTasks: (TaskTemplate & { id: string; enabled: boolean })[];
  characterWorlds?: PackCharactersPreview;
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
      hasCharacters: boolean;
      automationCount: number;
      automationTemplates: TaskTemplate[];
      skippedAutomations: SkippedTemplate[];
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

/** How far an export or an import has come. `subject` is the workspace's id or the pack's path, as in the request. */
export interface PackProgress {
  subject: string;
  percent: number;
}

/** One installed copy of an app. */
export interface InstalledWorkspaceApp {
  id: string;
  instanceId: string;
  name: string;
  version: string;
  catalogVersion: string;
  projectId: string;
  projectName: string;
  path: string;
  installParentDir: string;
  managedByAppStore: boolean;
  sha256: string;
  downloadUrl: string;
  installedAt: string;
  updatedAt: string;
  installedDependencies: InstalledDependencies;
  appRuntime: { manifestPath: string; defaultEntrypoint: string; resultPath: string } | null;
}

export interface RecordedApp extends InstalledWorkspaceApp {
  supersededProjectId: string | null;
  supersededPath: string | null;
  /** Where an update has put the files that it replaced. */
  backupPath?: string;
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
  importedAutomations: ScheduledTask[];
  skippedAutomations: SkippedTemplate[];
  installedApp: RecordedApp | null;
  characterWorlds: PackCharactersOutcome | null;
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
  installedPath?: string;
  installedCount?: number;
  installedInstances?: { path: string; available: boolean; [field: string]: unknown }[];
  /** The workspace and the folder of some copy still exist. */
  installedAvailable?: boolean;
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
  installedApp: RecordedApp | null;
  restoredWorkspaceSkills: string[];
}

export const workspacePackMembers = {
  exportPackPreview: callPacked<
    [projectId: string, options?: PackExportOptions],
    IpcResult<PackExportPreview, "NOT_FOUND">
  >("project:export-preview").as((projectId, options = {}) => [projectId, options]),
  exportPack: callPacked<
    [projectId: string, options?: PackExportOptions],
    IpcResult<{ filePath: string; truncated: boolean }> | Canceled
  >("project:export-pack").as((projectId, options = {}) => [projectId, options]),
  inspectWorkspacePackage: call<[filePath: string], PackInspection>("project:inspect-pack-path", plain),
  pickWorkspacePackage: call<PackInspection | Canceled>("project:pick-pack"),
  importWorkspacePackagePath: call<
    [request: PackImportRequest],
    IpcResult<ImportedPack> | DependencyRefusal | Canceled
  >("project:import-pack-path", plain),
  onWorkspacePackProgress: removablePush<PackProgress>("project:pack-progress"),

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
  uninstallWorkspaceApp: callPacked<[appId: string], IpcResult<{ state: WorkspaceState; appId: string }>>(
    "apps:uninstall",
  ).as((id) => [{ id }]),
};
