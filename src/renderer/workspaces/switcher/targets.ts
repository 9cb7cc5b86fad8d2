import type { SaidHit, SessionSummary } from "../../../shared/channels/index.ts";
import type { ProjectSummary } from "../../base/index.ts";
import { latestSession, recentSessions, searchWorkspaceTargets } from "../search-model.ts";

/** A first letter fits thousands of conversations, and drawing them all would hold up the second. */
const MOST_FOUND_SESSIONS = 100;

/** A workspace leads to its latest conversation, if it has one. */
export interface Target {
  readonly type: "workspace" | "session";
  /** The same from one drawing to the next. */
  readonly key: string;
  readonly project: ProjectSummary;
  readonly session: SessionSummary | null;
  /** Where in the conversation the words were said. */
  readonly said?: SaidHit;
}

/** What the switcher offers, in the order of the arrow keys: the workspaces, then the conversations. */
export interface Offer {
  readonly query: string;
  readonly workspaces: readonly Target[];
  readonly sessions: readonly Target[];
  /** Conversations in which the words were said. They are found a little later. */
  readonly said: readonly Target[];
  /** Conversations that fit the query too. */
  readonly leftOut: number;
  /** Whose recent conversations are shown while there is no query. */
  readonly selected: ProjectSummary | undefined;
}

export function offerFor(projects: readonly ProjectSummary[], activeId: string | null, query: string): Offer {
  const selected = projects.find(({ id }) => id === activeId) ?? projects[0];
  const recent = selected ? recentSessions(selected).map((session) => ({ project: selected, session })) : [];
  const found = query ? searchWorkspaceTargets(projects, query) : { workspaces: projects, sessions: recent };
  return {
    query,
    selected,
    workspaces: found.workspaces.map((project) => ({
      type: "workspace",
      key: `workspace:${project.id}`,
      project,
      session: latestSession(project),
    })),
    sessions: found.sessions.slice(0, MOST_FOUND_SESSIONS).map(({ project, session }) => ({
      type: "session",
      key: `session:${project.id}:${session.id}`,
      project,
      session,
    })),
    said: [],
    leftOut: Math.max(0, found.sessions.length - MOST_FOUND_SESSIONS),
  };
}

/** A conversation that is not in the tree is not offered. */
export const saidTargets = (projects: readonly ProjectSummary[], hits: readonly SaidHit[]): Target[] =>
  hits.flatMap((said): Target[] => {
    const project = projects.find(({ sessions }) => sessions.some(({ id }) => id === said.sessionId));
    const session = project?.sessions.find(({ id }) => id === said.sessionId);
    return project && session ? [{ type: "session", key: `said:${session.id}`, project, session, said }] : [];
  });
