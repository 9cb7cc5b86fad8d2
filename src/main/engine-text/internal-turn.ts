import { extractLayerText } from "./layers.ts";

const INTERNAL_TURN_TAG = /<tovix_internal_turn\s+kind="[a-z0-9_-]+"/i;

/** Whether the system sent this text to go on by itself, so that it is no message of the user's. */
export function isInternalRecoveryPromptText(text: string): boolean {
  return INTERNAL_TURN_TAG.test(extractLayerText(text, "execution_constraints", { stripIntro: false }));
}
