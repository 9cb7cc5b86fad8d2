import type { LiveTurn } from "../model/index.ts";
import type { PromptItem, PromptViewModel } from "./types.ts";

function kindOf(item: PromptItem): "question" | "hook" | "permission" {
  if ("questions" in item && item.questions) return "question";
  return "hookName" in item && item.hookName ? "hook" : "permission";
}

const requestIdOf = ({ requestId }: PromptItem): string => (requestId ? String(requestId) : "");

/** The cards that wait for the user: permissions first, then questions, then hooks. */
export function buildPromptViewModel({
  permissions,
  questions,
  hooks,
}: Pick<LiveTurn, "permissions" | "questions" | "hooks">): PromptViewModel {
  const entries = [...permissions.values(), ...questions.values(), ...hooks.values()];
  return {
    entries,
    signature: entries.map((item) => `${kindOf(item).charAt(0)}:${requestIdOf(item)}`).join("|"),
    activeQuestionRequestIds: new Set([...questions.values()].map(requestIdOf)),
    visible: entries.length > 0,
  };
}
