/*
 * Goes through the projects in order and gives the first session with this id together with its
 * project, or null where none has it.
 */
import type { SessionSummary } from "../../shared/channels/index.ts";
import type { ProjectSummary } from "../base/index.ts";

export function findConversation(
  projects: readonly ProjectSummary[],
  sessionId: string,
): { project: ProjectSummary; session: SessionSummary } | null {
  for (const project of projects) {
    const session = project.sessions.find(({ id }) => id === sessionId);
    if (session) return { project, session };
  }
  return null;
}
