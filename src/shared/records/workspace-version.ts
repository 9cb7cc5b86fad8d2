/** "git" keeps versions in a private repository, "local" keeps copies of the files. */
export type VersionMode = "git" | "local";

export interface WorkspaceVersion {
  id: string;
  /** Milliseconds since the epoch. */
  timestamp: number;
  /** What a repository says of the version; copies have a reason in its place. */
  subject?: string;
  reason?: string;
  fileCount?: number;
  totalBytes?: number;
}

export type SavedVersion = { mode: VersionMode; version: WorkspaceVersion };

/** How the workspace stood to its latest version when a turn began. */
export interface WorkspaceVersionBaseline {
  mode: VersionMode;
  clean: boolean;
  /** The first few that differed. */
  paths: string[];
  revisionId: string | null;
  capturedAt: number;
}
