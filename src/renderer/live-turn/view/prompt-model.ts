import type { PermissionRequest } from "../../../shared/records/index.ts";
import type { LiveTurn } from "../model/index.ts";
import type { PromptViewModel } from "./types.ts";

/**
 * The cards that wait for the user: permissions first, then questions, then hooks. What is looked up for a card takes its
 * time, so permissions are asked for in any order, and stand in that of their calls.
 */
export function buildPromptViewModel({
  permissions,
  questions,
  hooks,
  tools,
}: Pick<LiveTurn, "permissions" | "questions" | "hooks" | "tools">): PromptViewModel {
  const places = new Map([...tools.keys()].map((callId, place) => [callId, place]));
  // The calls of a helper are not among them.
  const placeOf = ({ callId = "" }: PermissionRequest) => places.get(callId) ?? places.size;
  const inOrder = [...permissions.values()].sort((one, other) => placeOf(one) - placeOf(other));
  const entries = [...inOrder, ...questions.values(), ...hooks.values()];
  return {
    entries,
    activeQuestionRequestIds: new Set([...questions.values()].map(({ requestId }) => requestId)),
    visible: entries.length > 0,
  };
}
