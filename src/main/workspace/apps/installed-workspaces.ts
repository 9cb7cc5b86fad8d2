import type { PackNeighbours } from "../packs/neighbours.ts";
import { removeFolder } from "../packs/new-workspace.ts";
import { forgetInstalled, installedCopiesOf } from "./installed-apps.ts";
import { canRemoveInstalledWorkspace, openableCopy } from "./placement.ts";

const NOT_FOUND = { ok: false, error: "NOT_FOUND" } as const;

/** Makes a copy of the app the active workspace. */
export function openInstalledApp({ projects, sessions }: PackNeighbours, appId: string) {
  const copies = installedCopiesOf(appId);
  const record = openableCopy(projects, copies) ?? copies.active;
  if (!record) return NOT_FOUND;
  const project = projects.find(record.projectId);
  if (!project) return { ok: false, error: "PROJECT_NOT_FOUND" } as const;
  const listed = sessions.listForProject(project.id);
  projects.undoOnFailure(() => {
    projects.switchTo(project.id);
    // Also when there is none: the next message must not go to another workspace's conversation.
    sessions.switchTo(listed[0]?.id ?? null);
  });
  const opened = { projectId: project.id, projectName: project.name, workspacePath: project.path };
  return { ok: true, state: projects.getAppState(), ...opened, sessions: listed } as const;
}

/** Every copy, with its workspace and its folder. The backups of updates stay. */
export async function uninstallApp({ projects, removeWorkspace }: PackNeighbours, appId: string) {
  const { instances } = installedCopiesOf(appId);
  if (instances.length === 0) return NOT_FOUND;
  if (!instances.every((instance) => canRemoveInstalledWorkspace(projects.defaultPath, instance)))
    return { ok: false, error: "UNSAFE_APP_PATH" } as const;
  for (const { projectId, path } of instances) {
    // The user may have taken the folder off the list and added it again, under another id.
    const listed = projects.projects.filter((project) => project.id === projectId || project.path === path);
    for (const { id } of listed) removeWorkspace(id);
    await removeFolder(path);
  }
  forgetInstalled(appId);
  return { ok: true, state: projects.getAppState(), appId } as const;
}
