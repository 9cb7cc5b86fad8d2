/*
 * Joins two lists of workspaces into one keyed by path and settles which is active, passing the
 * records on uncopied.
 */
import { isPlainRecord } from "../base/index.ts";
import type { JsonRecord } from "./session-store.ts";

export interface MergedProjects {
  activeProjectId: unknown;
  projects: JsonRecord[];
}

/** Workspaces are told apart by their folders. Today's come first and win. */
export function mergeProjectsJson(
  current: JsonRecord | undefined,
  earlier: JsonRecord,
): { merged: MergedProjects; added: number } {
  const earlierProjects = projectsIn(earlier);
  // Here the earlier list is taken whole, even entries without a path.
  if (!Array.isArray(current?.projects)) {
    const activeProjectId = earlier.activeProjectId ?? earlierProjects[0]?.id ?? null;
    return { merged: { activeProjectId, projects: earlierProjects }, added: earlierProjects.length };
  }

  const byPath = new Map<unknown, JsonRecord>();
  for (const project of projectsIn(current)) if (project.path) byPath.set(project.path, project);
  // Counted once entries without a path and repeated paths have fallen away, so that `added` is
  // only what the earlier list brings: A, B and then B, C give 3 - 2 = 1.
  const before = byPath.size;
  for (const project of earlierProjects) {
    if (project.path && !byPath.has(project.path)) byPath.set(project.path, project);
  }
  const projects = [...byPath.values()];
  const active = current.activeProjectId ?? null;
  // An active id whose entry is gone gives way to the first workspace; null stays null.
  const isKnown = active === null || projects.some((project) => project.id === active);
  return {
    merged: { activeProjectId: isKnown ? active : (projects[0]?.id ?? null), projects },
    added: projects.length - before,
  };
}

export function projectsIn(document: JsonRecord | undefined): JsonRecord[] {
  return Array.isArray(document?.projects) ? document.projects.filter(isPlainRecord) : [];
}
