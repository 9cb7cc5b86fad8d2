import { isPlainRecord, JsonDocument } from "../base/index.ts";
import { projectsConfigPath } from "../config/index.ts";

export const WORKSPACE_ORDER_VERSION = 1;

/** The local media scheme reads this file too, from disk: its keys and their order are fixed. */
export interface StoredProjects {
  /** 0 when the file is older than the stored display order: pinned workspaces stood on top then. */
  workspaceOrderVersion: number;
  activeProjectId: string | null;
  /** Not yet checked. */
  projects: readonly unknown[];
}

/** The backup is as new as the file: a workspace that it lacked would take its conversations out of sight. */
export function createProjectsFile(): JsonDocument<StoredProjects> {
  return new JsonDocument({ file: projectsConfigPath, parse: parseProjects, backup: "same" });
}

export function inDisplayOrder({ workspaceOrderVersion, projects }: StoredProjects): readonly unknown[] {
  if (workspaceOrderVersion > 0) return projects;
  const isPinned = (entry: unknown) => isPlainRecord(entry) && entry.pinned === true;
  return [...projects.filter(isPinned), ...projects.filter((entry) => !isPinned(entry))];
}

/** Every version has written the list, also an empty one: a record without it is what damage has left. */
function parseProjects(content: unknown): StoredProjects | undefined {
  if (!isPlainRecord(content) || !Array.isArray(content.projects)) return undefined;
  const { workspaceOrderVersion: version, activeProjectId, projects } = content;
  return {
    workspaceOrderVersion: typeof version === "number" && version >= 1 ? version : 0,
    activeProjectId: typeof activeProjectId === "string" ? activeProjectId : null,
    projects,
  };
}
