import type { Refusal } from "../../shared/channels/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import type { SkillManager } from "../skills/index.ts";
import { buildWebSystemLearningPrompt, looksLikeWebSystemLearningIntent } from "./learning-intent.ts";

const WEB_SYSTEM_LEARNING_SKILL_ID = "tovix-web-system-learning";

interface LearningSkillContext {
  readonly sessions: Pick<SessionManager, "findById" | "setEnabledSkillIds">;
  readonly skills: Pick<
    SkillManager,
    | "listSkillsForSessionPublic"
    | "installFromRegistry"
    | "setSkillEnabled"
    | "normalizeSessionSkillSelection"
  >;
  isAtWork(sessionId: string): boolean;
  /** The next turn then gets a runner with the new selection, and a guide that lists it. */
  endRunner(sessionId: string): void;
}

type Ensured = { ok: true; needsReloadBeforeNextTurn: boolean } | Refusal;

/** What the routing of a message needs to take it for a wish to learn a web system. */
export interface WebLearning {
  looksLikeWebSystemLearningIntent(text: string, files: readonly unknown[]): boolean;
  buildWebSystemLearningPrompt(text: string): string;
  ensureWebSystemLearningSkillForSession(sessionId: string): Promise<Ensured>;
}

export const createWebLearning = (context: LearningSkillContext): WebLearning => ({
  looksLikeWebSystemLearningIntent,
  buildWebSystemLearningPrompt,
  ensureWebSystemLearningSkillForSession: (sessionId) => ensureLearningSkill(context, sessionId),
});

/** The learning skill is heavy: it is installed at the first wish, and is on only where it was wished for. */
async function ensureLearningSkill(
  { sessions, skills, isAtWork, endRunner }: LearningSkillContext,
  sessionId: string,
): Promise<Ensured> {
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
  if (now.skill.sessionEnabled) return { ok: true, needsReloadBeforeNextTurn: false };

  const wanted = [...new Set([...now.effectiveIds, WEB_SYSTEM_LEARNING_SKILL_ID])];
  const selection = skills.normalizeSessionSkillSelection(wanted, now.session.projectId);
  if (!sessions.setEnabledSkillIds(sessionId, selection)) return { ok: false, error: "NOT_FOUND" };
  const isBusy = isAtWork(sessionId);
  if (!isBusy) endRunner(sessionId);
  return { ok: true, needsReloadBeforeNextTurn: isBusy };
}
