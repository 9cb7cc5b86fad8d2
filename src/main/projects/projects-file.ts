import { isPlainRecord, readJsonFile, writeFileAtomic } from "../base/index.ts";
import type { ProjectRecord } from "./project-record.ts";

export const WORKSPACE_ORDER_VERSION = 1;

export interface StoredProjects {
  workspaceOrderVersion: number;
  activeProjectId: string | null;
  /** In display order; not yet checked. */
  projects: unknown[];
  /** The file is older than the stored display order: pinned workspaces stood on top then. */
  needsOrder: boolean;
}

/** Null when there is no file yet. A damaged one is an error and stays as it is, so that it can be repaired. */
export function readProjectsFile(file: string): StoredProjects | null {
  const read = readJsonFile(file);
  if (read.state === "missing") return null;
  if (read.state === "damaged") throw new Error(`${file} cannot be read: ${read.reason}`);
  const document = read.value;
  if (!isPlainRecord(document)) throw invalidConfig();
  const projects = document.projects ?? [];
  if (!Array.isArray(projects)) throw invalidConfig();

  const version = document.workspaceOrderVersion;
  const hasOrder = typeof version === "number" && version >= 1;
  return {
    workspaceOrderVersion: hasOrder ? version : WORKSPACE_ORDER_VERSION,
    activeProjectId: typeof document.activeProjectId === "string" ? document.activeProjectId : null,
    projects: hasOrder ? projects : pinnedFirst(projects),
    needsOrder: !hasOrder,
  };
}

/** The local media scheme reads this file too, from disk: its keys and their order are fixed. */
export function writeProjectsFile(
  file: string,
  workspaceOrderVersion: number,
  activeProjectId: string | null,
  projects: readonly ProjectRecord[],
): void {
  writeFileAtomic(file, JSON.stringify({ workspaceOrderVersion, activeProjectId, projects }, null, 2));
}

function pinnedFirst(entries: unknown[]): unknown[] {
  const isPinned = (entry: unknown) => isPlainRecord(entry) && entry.pinned === true;
  return [...entries.filter(isPinned), ...entries.filter((entry) => !isPinned(entry))];
}

function invalidConfig(): Error {
  return Object.assign(new Error("INVALID_PROJECTS_CONFIG"), { code: "INVALID_PROJECTS_CONFIG" });
}
