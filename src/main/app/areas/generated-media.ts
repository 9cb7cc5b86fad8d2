import { createMediaResultTracker } from "../../media/index.ts";
import type { Application } from "../application.ts";
import type { ProjectsArea } from "./projects.ts";
import type { SessionsArea } from "./sessions.ts";
import type { TurnsArea } from "./turns.ts";

export function wireGeneratedMedia(app: Application & ProjectsArea & SessionsArea & TurnsArea): void {
  const { lifeCycle, projects, sessions, turns } = app;
  const tracker = createMediaResultTracker({
    workspaces: () => projects.getAppState().projects,
    conversationsOf: (workspaceId) => sessions.listForProject(workspaceId),
    activeConversation: () => sessions.activeSessionId,
    ownerOfEngineSession: (id) => sessions.findAgentResumeOwner(id)?.id,
    busyConversations: () => turns.busyConversations(),
    recentMessages: (sessionId, limit) => sessions.getConversationPage(sessionId, { limit }).conversation,
    post: (sessionId, label, assistant) =>
      turns.completeLocalAssistantTurn(sessionId, label, [], { recordUser: false, assistant }),
  });
  lifeCycle.when("windowOpen", "generated media", () => tracker.start());
  lifeCycle.onStop("generated media", () => tracker.stop());
}
