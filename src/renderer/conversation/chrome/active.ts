import type { SessionSummary } from "../../../shared/channels/index.ts";
import { type ProjectSummary, store } from "../../base/index.ts";

/** The active workspace; null when none is, or when it is not listed. */
export function activeProject(): ProjectSummary | null {
  const id = store.get("activeProjectId");
  return store.get("projects").find((project) => project.id === id) ?? null;
}

/** The conversation on screen, whichever workspace it is in. */
export function activeSession(): SessionSummary | null {
  const id = store.get("activeSessionId");
  const sessions = store.get("projects").flatMap((project) => project.sessions);
  return sessions.find((session) => session.id === id) ?? null;
}
