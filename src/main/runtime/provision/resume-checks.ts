/*
 * Decides whether a conversation goes on with its stored engine session or starts a new one. The
 * stored id passes through a chain of checks on ownership, binding and artifacts, and the first
 * that fails yields a text for the log. Any such text leads to one cleanup of the stored id, the
 * session's engine cache and its pooled runner, after which the caller gets null.
 */
import { getLogger } from "../../base/index.ts";
import type { ProjectRecord } from "../../projects/index.ts";
import {
  buildResumeBinding,
  hasResumeArtifacts,
  migrateGlobalResumeArtifacts,
  resetSessionEngineCache,
  type SessionRecord,
  verifyResumeBinding,
} from "../../sessions/index.ts";
import type { PreparationContext } from "./types.ts";

const log = getLogger("runner");

/**
 * The engine session that the conversation may go on with, or null. One that belongs elsewhere, or that was opened
 * for other circumstances, is given up together with the runner that holds it.
 */
export function resumableEngineSession(
  context: PreparationContext,
  session: SessionRecord,
  project: ProjectRecord,
  activeSkillIds: readonly string[],
): string | null {
  const resumeId = session.agentResumeId;
  // Without an id there is nothing to give up: no warning is logged and a pooled runner stays.
  if (!resumeId) return null;
  const obstacle = findObstacle(context, session, project, activeSkillIds, resumeId);
  if (!obstacle) return resumeId;
  log.warn("[runner] %s - starting fresh", obstacle);
  context.sessions.clearAgentResumeId(session.id);
  resetSessionEngineCache(session.id);
  context.pool.terminateSession(session.id);
  return null;
}

/**
 * Null means that nothing stands in the way.
 */
function findObstacle(
  { sessions }: PreparationContext,
  session: SessionRecord,
  project: ProjectRecord,
  activeSkillIds: readonly string[],
  resumeId: string,
): string | null {
  const owner = sessions.findAgentResumeOwner(resumeId, session.id);
  if (owner)
    return `agentResumeId ${resumeId} of session ${session.id} already belongs to session ${owner.id}`;

  const expected = buildResumeBinding({
    session,
    project,
    activeSkillIds,
    sessionManager: sessions,
    resumeId,
  });
  const binding = verifyResumeBinding(session, expected);
  if (!binding.ok) return `agentResumeId binding mismatch for session ${session.id} (${binding.reason})`;

  // Comes after the owner and binding checks, so nothing is migrated for an id that they reject,
  // and before the artifact check, which therefore sees the result.
  migrateGlobalResumeArtifacts(session.id, resumeId);
  return hasResumeArtifacts(session.id, resumeId) ? null : `stale agentResumeId for session ${session.id}`;
}
