import type { LiveTurn } from "../model/index.ts";
import type { PromptViewModel } from "./types.ts";

/** The cards that wait for the user: permissions first, then questions, then hooks. */
export function buildPromptViewModel({
  permissions,
  questions,
  hooks,
}: Pick<LiveTurn, "permissions" | "questions" | "hooks">): PromptViewModel {
  const entries = [...permissions.values(), ...questions.values(), ...hooks.values()];
  return {
    entries,
    activeQuestionRequestIds: new Set([...questions.values()].map(({ requestId }) => requestId)),
    visible: entries.length > 0,
  };
}
