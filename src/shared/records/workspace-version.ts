/** "git" keeps versions in a private repository, "local" keeps copies of the files. */
export type VersionMode = "git" | "local";

export interface WorkspaceVersion {
  id: string;
  /** Milliseconds since the epoch. */
  timestamp: number;
  /** What a repository says of the version; copies have a reason in its place. */
  subject?: string;
  reason?: string;
  /** What the user asked of the task that the version belongs to. It is stored as the id of their message, which they may delete. */
  request?: string;
  /** What something has cost the user since: only that goes back. */
  files?: readonly string[];
  fileCount?: number;
  totalBytes?: number;
}

export type SavedVersion = { mode: VersionMode; version: WorkspaceVersion };

/** How the workspace stood when a turn began. */
export interface WorkspaceVersionBaseline {
  mode: VersionMode;
  /** The version `revisionId` holds the workspace as it was. */
  clean: boolean;
  /** The first few that no version had held before. */
  paths: string[];
  revisionId: string | null;
  capturedAt: number;
}
