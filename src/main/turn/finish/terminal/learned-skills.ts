import { appendTimelineNotice } from "../../../../shared/turn/index.ts";
import type { DraftingTurn } from "../../../memory/index.ts";
import { WEB_SYSTEM_LEARNING_SKILL_ID } from "../../../skills/index.ts";
import type { TurnCore } from "../../model/index.ts";
import { workspaceFolderOf } from "../archive/index.ts";
import { attempt, type Ending } from "./ending.ts";

/** Installs the new skills of the conversation's workspace, and answers them. */
function takeInLearnedSkills(
  { services }: TurnCore,
  sessionId: string,
  turn: Pick<DraftingTurn, "tools" | "isOnlyTurn">,
): readonly { readonly name: string }[] {
  const { sessionManager, context, skills } = services;
  const session = sessionManager.findById(sessionId);
  const workspacePath = workspaceFolderOf(services, sessionId);
  const learned = context.collectLearnedSkillDrafts({ projectId: session?.projectId ?? "", ...turn });
  if (learned.length === 0) return [];
  // A conversation with a selection of its own inherits nothing. Each that asked to learn a web system has one, and
  // another's turn may be the first to end after that.
  for (const { id, projectId, enabledSkillIds: chosen } of sessionManager.iterateSessions())
    if (
      chosen &&
      (id === sessionId ||
        (projectId === session?.projectId && chosen.includes(WEB_SYSTEM_LEARNING_SKILL_ID)))
    )
      sessionManager.setEnabledSkillIds(id, [...chosen, ...learned.map((skill) => skill.id)]);
  if (session)
    attempt("learned skill guide refresh failed: %s", () =>
      skills.writeSessionAgentGuide(sessionId, session, workspacePath),
    );
  return learned;
}

const noticeOf = (learned: readonly { readonly name: string }[]) =>
  ({
    code: "learnedSkillDraft",
    params: { names: learned.map(({ name }) => name).join(", ") },
    level: "info",
    panel: true,
    done: true,
  }) as const;

/** Takes over the skills that the engine wrote down in this turn, so that the next one can use them. */
export function collectLearnedSkills({ core, sessionId, state }: Ending): void {
  attempt("learned skill collection failed: %s", () => {
    const learned = takeInLearnedSkills(core, sessionId, {
      tools: [...state.tools.values()],
      isOnlyTurn: () => [...core.states.values()].every((other) => other === state || !other.turnId),
    });
    if (learned.length === 0) return;
    appendTimelineNotice(state, noticeOf(learned));
  });
}

/**
 * Learning goes on when its turn, or the application, has ended. Its skill is there for the turn that begins, which
 * shows the notice. Null without one.
 */
export function takeInWaitingSkills(core: TurnCore, sessionId: string) {
  const learned = attempt("learned skill collection failed: %s", () =>
    takeInLearnedSkills(core, sessionId, { tools: [], isOnlyTurn: () => false }),
  );
  return learned?.length ? noticeOf(learned) : null;
}
