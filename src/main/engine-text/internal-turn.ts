import { extractLayerText } from "./layers.ts";

const INTERNAL_TURN_TAG = /<tovix_internal_turn\s+kind="[a-z0-9_-]+"/i;

/** How the prompts begin that send the engine back to work when it wanted to end a turn too early. */
export const CONTINUATION_STARTS = {
  deliverable: "Completion check: you indicated the deliverable",
  todos: "Task continuity check: the native todo list still has unfinished todo items.",
  words: "Your last step was empty.",
  requiredTool: "Required persistence check failed. Before finishing, you must call",
} as const;

/** Stands in a text by which the system has the model go over its answer. */
export const SECOND_PASS =
  "The user keeps your earlier answer to this request and reads the next one below it: give what is new or corrected, and do not repeat the rest.";

const isContinuation = (text: string) =>
  Object.values(CONTINUATION_STARTS).some((start) => text.startsWith(start));
const limitsIn = (text: string) => extractLayerText(text, "execution_constraints", { stripIntro: false });

/** Whether a text holds nothing new of the user's: their request, which it may repeat, stands before it. */
export const isSystemsOwn = (text: string): boolean =>
  isContinuation(text) || limitsIn(text).includes(SECOND_PASS);

/** Whether the system sent this text to go on by itself, so that it is no message of the user's. */
export const isInternalRecoveryPromptText = (text: string): boolean =>
  isContinuation(text) || INTERNAL_TURN_TAG.test(limitsIn(text));
