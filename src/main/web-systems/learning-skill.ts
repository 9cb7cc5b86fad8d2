import type { Refusal } from "../../shared/channels/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import { findInstalledGuide, type SkillManager, WEB_SYSTEM_LEARNING_SKILL_ID } from "../skills/index.ts";

interface LearningSkillContext {
  readonly sessions: Pick<SessionManager, "findById" | "setEnabledSkillIds">;
  readonly skills: Pick<
    SkillManager,
    | "listSkillsForSessionPublic"
    | "installFromRegistry"
    | "setSkillEnabled"
    | "normalizeSessionSkillSelection"
  >;
}

/** By which the agent learns a web system. Only the model knows that wish in any words and language, and asks for it. */
export interface LearningGuides {
  /** The guide can be read at once. From the next turn on it is also among the conversation's skills. */
  provideLearningGuide(sessionId: string): Promise<{ ok: true; guide: string } | Refusal>;
}

export const createLearningGuides = (context: LearningSkillContext): LearningGuides => ({
  async provideLearningGuide(sessionId) {
    const refusal = await ensureLearningSkill(context, sessionId);
    if (refusal) return refusal;
    const guide = findInstalledGuide(WEB_SYSTEM_LEARNING_SKILL_ID);
    return guide ? { ok: true, guide } : { ok: false, error: "SKILL_NOT_AVAILABLE" };
  },
});

/** The learning skill is heavy: it is installed at the first wish, and is on only where it was wished for. */
async function ensureLearningSkill(
  { sessions, skills }: LearningSkillContext,
  sessionId: string,
): Promise<Refusal | null> {
  // Read anew after the installation: the user may have changed the selection meanwhile.
  const look = () => {
    const session = sessions.findById(sessionId);
    const list = session && skills.listSkillsForSessionPublic(session);
    const skill = list?.skills.find(({ id }) => id === WEB_SYSTEM_LEARNING_SKILL_ID);
    return session && list && { session, skill, effectiveIds: list.effectiveIds };
  };
  const before = look();
  if (before && !before.skill) {
    const installed = await skills.installFromRegistry(WEB_SYSTEM_LEARNING_SKILL_ID);
    if (!installed.ok) return { ok: false, error: "SKILL_NOT_AVAILABLE", detail: installed.error };
    skills.setSkillEnabled(WEB_SYSTEM_LEARNING_SKILL_ID, false);
  }
  const now = look();
  if (!now) return { ok: false, error: "NO_SESSION" };
  if (!now.skill) return { ok: false, error: "SKILL_NOT_AVAILABLE" };
  if (now.skill.sessionEnabled) return null;

  const wanted = [...new Set([...now.effectiveIds, WEB_SYSTEM_LEARNING_SKILL_ID])];
  const selection = skills.normalizeSessionSkillSelection(wanted, now.session.projectId);
  return sessions.setEnabledSkillIds(sessionId, selection) ? null : { ok: false, error: "NOT_FOUND" };
}
