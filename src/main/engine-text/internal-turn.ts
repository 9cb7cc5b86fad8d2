import { extractLayerText } from "./layers.ts";

const INTERNAL_TURN_TAG = /<tovix_internal_turn\s+kind="[a-z0-9_-]+"/i;

/** How the prompts begin that send the engine back to work when it wanted to end a turn too early. */
export const CONTINUATION_STARTS = {
  deliverable: "Completion check: you indicated the deliverable",
  todos: "Task continuity check: the native todo list still has unfinished todo items.",
  words: "Your last step was empty.",
  requiredTool: "Required persistence check failed. Before finishing, you must call",
} as const;

/** Whether the system sent this text to go on by itself, so that it is no message of the user's. */
export function isInternalRecoveryPromptText(text: string): boolean {
  return (
    Object.values(CONTINUATION_STARTS).some((start) => text.startsWith(start)) ||
    INTERNAL_TURN_TAG.test(extractLayerText(text, "execution_constraints", { stripIntro: false }))
  );
}
