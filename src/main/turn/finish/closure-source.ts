/*
 * Takes a snapshot of a turn for its parent task, with new maps and a new list of files, so that
 * emptying the originals leaves it whole. The entries in the pending maps are still the same
 * objects as in the turn; only tools are rebuilt.
 */
import type { ToolRecord } from "../../../shared/records/index.ts";
import type { ParentClosureSource, TaskOfTurn, TurnState } from "../model/index.ts";

/** Copies what a parent task needs to go on, before the end of the turn clears it. */
export function captureParentClosureSource(
  state: TurnState,
  { taskCore }: TaskOfTurn,
  payload: ParentClosureSource["payload"],
): ParentClosureSource {
  const { enginePayload, currentPayload } = state;
  const rawText = enginePayload?.rawText ?? "";
  return {
    taskContract: state.taskContract ?? state.pendingTaskContract,
    taskCore,
    objective: (rawText || currentPayload?.rawText || "").trim(),
    files: [...(enginePayload?.files ?? [])],
    payload,
    state: {
      turnId: state.turnId,
      enginePayload: { rawText },
      tools: new Map([...state.tools].map(([key, tool]) => [key, detachedTool(key, tool)])),
      pendingPermissions: new Map(state.pendingPermissions),
      pendingQuestions: new Map(state.pendingQuestions),
      pendingHooks: new Map(state.pendingHooks),
      currentPayload: { parentClosureRecovery: currentPayload?.parentClosureRecovery === true },
    },
  };
}

/**
 * A tool without an id takes its key in the map. The input is copied one level deep, and a missing
 * one becomes an empty object.
 */
const detachedTool = (key: string, { id, name, status, input }: ToolRecord): ToolRecord => ({
  id: id || key,
  name: name ?? "",
  status: status || "running",
  input: { ...input },
});
