/*
 * Builds the constraint layer that a recovery turn adds to its engine text: marker first, then the
 * second-pass text where the kind calls for it, then the guidance. Without a recovery the text
 * passes through unchanged.
 */
import { addLayersToEngineText, SECOND_PASS } from "../../engine-text/index.ts";
import type { TurnRecovery } from "../model/index.ts";
import { boundedText } from "./evidence-context.ts";
import { isSecondPass } from "./replaced-answer.ts";

const MAX_GUIDANCE_CHARS = 16_000;
const MAX_KIND_CHARS = 64;

const INTERNAL_SENTENCE =
  "This is an internal automatic recovery continuation. Do not present it as a new user request or quote this marker.";

/** Tells the model that the system goes on by itself, and how. The marker keeps the text out of the page. */
export function applyInternalRecoveryLayer(engineText: string, recovery?: TurnRecovery | null): string {
  if (!recovery) return engineText;
  // Each run of other characters becomes one underscore, so no quote or bracket can end the
  // attribute: "Retry >now" gives "retry_now".
  const kind = recovery.kind.toLowerCase().replace(/[^a-z0-9_-]+/g, "_");
  const marker = [
    `<tovix_internal_turn kind="${kind.slice(0, MAX_KIND_CHARS) || "automatic_retry"}">`,
    INTERNAL_SENTENCE,
    "</tovix_internal_turn>",
  ].join("\n");
  const guidance = boundedText(recovery.guidance ?? "", MAX_GUIDANCE_CHARS);
  const addition = isSecondPass(recovery.kind) && SECOND_PASS;
  return addLayersToEngineText(engineText, {
    executionConstraints: [marker, addition, guidance].filter(Boolean).join("\n\n"),
  });
}
