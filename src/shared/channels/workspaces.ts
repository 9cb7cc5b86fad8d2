import type { FileComparison, SavedVersion, VersionMode, WorkspaceVersion } from "../records/index.ts";
import type { SessionSummary } from "./conversations.ts";
import { call, callPacked, inOrder, plain, value } from "./member.ts";
import type { Canceled, IpcResult } from "./result.ts";

export interface WorkspaceSummary {
  id: string;
  name: string;
  path: string;
  /** Set when the folder is a workspace app. */
  workspaceApp?: {
    appId: string;
    name: string;
    version: string;
    /** What one can ask of it, by language. */
    examples?: Record<string, string[]>;
    [field: string]: unknown;
  };
}

/** The workspaces in their order. Every change of them answers the new list. */
export interface WorkspaceState {
  activeProjectId: string | null;
  projects: WorkspaceSummary[];
}

type Changed<Code extends string> = IpcResult<{ state: WorkspaceState }, Code>;

export interface VersionHistory {
  mode: VersionMode;
  /** Newest first. */
  versions: WorkspaceVersion[];
}

/** What bringing a version back does to a file. */
export interface VersionChange {
  path: string;
  kind: "added" | "modified" | "deleted";
}

export interface VersionStatus {
  mode: VersionMode;
  active: true;
  hasVersion: boolean;
  latest: WorkspaceVersion | null;
  protectedFileCount: number;
  /** Changed, added or removed since the latest version: the first hundred. */
  unprotectedFiles: { path: string; kind: string; code?: string }[];
  unprotectedCount: number;
  /** Too large for the latest version, or not readable: the first hundred. */
  leftOut: readonly string[];
  /** A restore broke off, and the files may be of two versions. Holds until the next restore, or save by the user. */
  unfinishedRestore?: boolean;
  currentFileCount?: number;
}

/** What bringing a version back would change; `files` holds the first hundred. */
export interface VersionPreview {
  mode: VersionMode;
  revision: string;
  counts: { added: number; modified: number; deleted: number };
  total: number;
  truncated: boolean;
  files: VersionChange[];
  /** Every file that was not there then, and goes: whoever agrees has to see them all. */
  removed: string[];
  /** Changed or gone since, and not held by that version, since too large for it or not readable then. */
  stays: string[];
}

export interface RestoredVersion {
  mode: VersionMode;
  restoredRevision: string;
  /** When that version was saved. */
  savedAt: number;
  /** The version that holds what was there before. */
  restorePoint: string;
  /** What alone went back; none for the whole workspace. */
  files: readonly string[];
  fileCount: number;
  /** What was left as it is, since another program has it open. */
  inUse: string[];
  /** The same, since somebody has written to it. */
  changedSince: string[];
  /** The same, since the version does not hold it. */
  stays: string[];
  /** The new names of what was there and is too large for a version. */
  keptBeside: string[];
  /** The commit that the restore made; null when nothing differed. */
  version?: string | null;
}

export const workspaceMembers = {
  listProjects: value<WorkspaceState>("project:list"),
  /** Asks for a folder. One that is a workspace already becomes the active one. */
  addProject: call<
    IpcResult<{ state: WorkspaceState; existed: boolean; projectId: string }, "INVALID_WORKDIR"> | Canceled
  >("project:add"),
  switchProject: call<
    [projectId: string],
    IpcResult<{ state: WorkspaceState; sessions: SessionSummary[] }, "NOT_FOUND">
  >("project:switch", plain),
  renameProject: call<[projectId: string, name: string], Changed<"INVALID">>("project:rename", inOrder),
  /** Asks where the workspace's folder is now. */
  findProjectFolder: call<
    [projectId: string],
    Changed<"NOT_FOUND" | "WORKSPACE_BUSY" | "INVALID_WORKDIR" | "FOLDER_TAKEN"> | Canceled
  >("project:find-folder", plain),
  /** Takes every workspace once, in the new order. */
  reorderProjects: call<[projectIds: readonly string[]], Changed<string>>("project:reorder", plain),
  /** Shows the folder in the system's file manager. */
  openProject: call<[projectId: string], IpcResult>("project:open", plain),
  /** Removes the workspace with its conversations; the folder stays. */
  removeProject: call<[projectId: string], Changed<"NOT_FOUND">>("project:remove", plain),

  getProjectVersionStatus: call<[projectId: string], IpcResult<VersionStatus>>(
    "project:version-status",
    plain,
  ),
  getProjectVersionHistory: callPacked<[projectId: string, limit?: number], IpcResult<VersionHistory>>(
    "project:version-history",
  ).as((projectId, limit = 50) => [projectId, limit]),
  getProjectVersionPreview: call<[projectId: string, revision: string], IpcResult<VersionPreview>>(
    "project:version-preview",
    inOrder,
  ),
  saveProjectVersion: call<[projectId: string], IpcResult<SavedVersion>>("project:version-save", plain),
  /** The lines of one file of the preview, as bringing the version back would change them. */
  compareProjectVersionFile: callPacked<
    [projectId: string, revision: string, file: string],
    IpcResult<FileComparison>
  >("project:version-file").as((...file) => file),
  /** With `file`, only that one becomes what it was. */
  restoreProjectVersion: callPacked<
    [projectId: string, revision: string, file?: string],
    IpcResult<RestoredVersion>
  >("project:version-restore").as((projectId, revision, file) =>
    file ? [projectId, revision, file] : [projectId, revision],
  ),
  /** The same for the files of a "Reject", with the version that has them as it found them. What somebody has written since stays. */
  undoReject: callPacked<
    [projectId: string, revision: string, files: readonly string[]],
    IpcResult<RestoredVersion>
  >("project:undo-reject").as((...rejected) => rejected),
};
