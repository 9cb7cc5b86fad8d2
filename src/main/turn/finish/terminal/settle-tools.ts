/*
 * Gives each tool call still running at the turn's end a final status and puts it into the
 * timeline again.
 */
import { RAN_OFFLINE } from "../../../../shared/engine-plugins/index.ts";
import { upsertTimelineTool } from "../../../../shared/turn/index.ts";
import type { Ending } from "./ending.ts";

/** Whatever still ran when the turn ended is not heard of again. */
export function settleTools({ core, state, type }: Ending): void {
  const mediaLabels = core.services.mediaPreviewLabels();
  for (const tool of state.tools.values()) {
    if (tool.status !== "running") continue;
    // A call still waiting for permission counts as refused without an answer, so it ends as
    // "failed" even in a completed turn.
    const wasNotAllowed = [...state.pendingPermissions.values()].some(({ callId }) => callId === tool.id);
    if (wasNotAllowed) tool.metadata = { ...tool.metadata, refused: true, userAnswer: "none" };
    if (state.offlineCalls.has(tool.id)) tool.metadata = { ...tool.metadata, [RAN_OFFLINE]: true };
    tool.status = type === "turn.completed" && !tool.metadata?.refused ? "done" : "failed";
    upsertTimelineTool(state, tool, mediaLabels);
  }
}
