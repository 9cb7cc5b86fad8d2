import type { ProjectSummary } from "../base/index.ts";

/**
 * The workspaces with one conversation used at this time, by default now. Null when nothing changes: the
 * conversation is not listed, or its time is the same.
 */
export function withSessionUsed(
  projects: readonly ProjectSummary[],
  sessionId: string,
  time?: number | string,
): readonly ProjectSummary[] | null {
  const given = time === undefined ? new Date() : new Date(time);
  const updatedAt = (Number.isNaN(given.getTime()) ? new Date() : given).toISOString();
  const owner = projects.find(({ sessions }) => sessions.some(({ id }) => id === sessionId));
  const used = owner?.sessions.find(({ id }) => id === sessionId);
  if (!owner || !used || used.updatedAt === updatedAt) return null;
  const sessions = owner.sessions.map((session) => (session === used ? { ...used, updatedAt } : session));
  return projects.map((project) => (project === owner ? { ...owner, sessions } : project));
}
