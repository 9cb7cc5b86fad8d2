import { existsSync } from "node:fs";
import path from "node:path";
import type { InstalledWorkspaceApp } from "../../../shared/channels/index.ts";
import { isFolderOrInside, isInsideFolder } from "../../base/index.ts";
import type { ProjectManager } from "../../projects/index.ts";
import type { AppCopies } from "./installed-apps.ts";

export const installRoot = (defaultWorkspacePath: string) =>
  path.resolve(path.dirname(defaultWorkspacePath), "Tovix Apps");

/** Only a folder that an install has made is updated in place or deleted; never one that holds the install root. */
export function canRemoveInstalledWorkspace(
  defaultWorkspacePath: string,
  record: InstalledWorkspaceApp,
): boolean {
  const [root, folder] = [installRoot(defaultWorkspacePath), record.path];
  if (!path.isAbsolute(folder) || isFolderOrInside(folder, root)) return false;
  if (isInsideFolder(root, folder)) return true;
  return (
    record.managedByAppStore && path.dirname(path.resolve(folder)) === path.resolve(record.installParentDir)
  );
}

export const isAvailable = (projects: Pick<ProjectManager, "find">, record: InstalledWorkspaceApp): boolean =>
  projects.find(record.projectId) !== null && existsSync(record.path);

/** What the store opens: the active copy, else the newest that still exists. */
export const openableCopy = (projects: Pick<ProjectManager, "find">, { active, instances }: AppCopies) =>
  [active, ...instances].find((copy) => copy !== null && isAvailable(projects, copy));
