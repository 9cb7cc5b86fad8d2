import type { CharacterApplicationPayload } from "../../../shared/runtime-events/index.ts";
import { fieldsOf, textOf } from "../../../shared/values/index.ts";
import type { CharacterApplicationReceipt } from "./types.ts";

/** From why a turn got no context to what the page is told. Any other reason is "activation_invalid". */
const BYPASS_REASONS = new Map([
  ["remote_disabled", "policy_disabled"],
  ["kill_switch", "policy_disabled"],
  ["identity_over_budget", "prompt_budget_exhausted"],
  ["envelope_over_budget", "prompt_budget_exhausted"],
  ...["snapshot_not_ready", "revision_missing", "identity_missing", "budget_zero"].map(
    (reason) => [reason, reason] as const,
  ),
]);

/**
 * A prompt without a character context reads as "native". When the turn's trace names a bound character, its context
 * could not be compiled, and the user is told so.
 */
export function characterApplicationForTrace(
  receipt: CharacterApplicationReceipt,
  trace: unknown,
): CharacterApplicationPayload {
  const { status, revisionId, policyReason } = fieldsOf(trace);
  if (receipt.status !== "native" || status !== "native" || !revisionId) return receipt;
  const reason = BYPASS_REASONS.get(textOf(policyReason)) ?? "activation_invalid";
  return { status: "bypassed", reason, revisionId: textOf(revisionId) };
}
