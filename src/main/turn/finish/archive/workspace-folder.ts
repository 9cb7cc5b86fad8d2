import type { TurnServices } from "../../model/index.ts";

/** The folder in which a conversation works; "" when it has none. */
export function workspaceFolderOf(
  { sessionManager, projectManager }: Pick<TurnServices, "sessionManager" | "projectManager">,
  sessionId: string,
): string {
  const session = sessionManager.findById(sessionId);
  const project = session && projectManager.find(session.projectId);
  if (project?.path) return project.path;
  return typeof session?.workspacePath === "string" ? session.workspacePath : "";
}
