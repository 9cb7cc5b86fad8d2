import { appendTimelineNotice } from "../../../../shared/turn/index.ts";
import { workspaceFolderOf } from "../archive/index.ts";
import { attempt, type Ending } from "./ending.ts";

/** Takes over the skills that the engine wrote down in this turn, so that the next one can use them. */
export function collectLearnedSkills({ core, sessionId, state }: Ending): void {
  const { sessionManager, context, skills } = core.services;
  attempt("learned skill collection failed: %s", () => {
    const session = sessionManager.findById(sessionId);
    const workspacePath = workspaceFolderOf(core.services, sessionId);
    const projectId = session?.projectId ?? "";
    const learned = context.collectLearnedSkillDrafts({
      projectId,
      tools: [...state.tools.values()],
      isOnlyTurn: () => [...core.states.values()].every((other) => other === state || !other.turnId),
    });
    if (learned.length === 0) return;
    // A conversation with a selection of its own, as each has that asked to learn a web system, inherits nothing.
    const chosen = session?.enabledSkillIds;
    if (chosen) sessionManager.setEnabledSkillIds(sessionId, [...chosen, ...learned.map(({ id }) => id)]);
    if (session)
      attempt("learned skill guide refresh failed: %s", () =>
        skills.writeSessionAgentGuide(sessionId, session, workspacePath),
      );
    const params = { names: learned.map(({ name }) => name).join(", ") };
    appendTimelineNotice(state, {
      code: "learnedSkillDraft",
      params,
      level: "info",
      panel: true,
      done: true,
    });
  });
}
