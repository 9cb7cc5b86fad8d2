import { defaultWorkspacePath } from "../../config/index.ts";
import { ProjectManager } from "../../projects/index.ts";
import { readWorkspaceAppRuntime } from "../../workspace/index.ts";

export type ProjectsArea = { readonly projects: ProjectManager };

export function wireProjects(): ProjectsArea {
  const projects = new ProjectManager({
    defaultPath: defaultWorkspacePath(),
    readWorkspaceAppRuntime,
  });
  projects.load();
  return { projects };
}
