import { defaultWorkspacePath } from "../../config/index.ts";
import { ProjectManager } from "../../projects/index.ts";

export type ProjectsArea = { readonly projects: ProjectManager };

export function wireProjects(): ProjectsArea {
  const projects = new ProjectManager({
    defaultPath: defaultWorkspacePath(),
    readWorkspaceAppRuntime: () => null,
  });
  projects.load();
  return { projects };
}
