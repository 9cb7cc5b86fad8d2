/*
 * Reacts to a failed turn by probing the active custom preset again and reports whether that
 * changed its compatibility profile. A request passes the switch in the environment, the list of
 * healable codes and the cooldown before it starts a probe or joins the one under way. The outcome
 * comes back as a result and errors are caught, so a failed heal does not add a second failure to
 * the turn.
 */
import { errorMessage, getLogger } from "../base/index.ts";
import type { CustomPresets } from "./presets/custom-presets.ts";
import type { ModelPresets } from "./presets/model-presets.ts";
import type { SelfHealRequest, SelfHealResult } from "./types.ts";

/** The failures of a turn that another compatibility profile might mend. */
const HEALABLE_CODES = [
  "EMPTY_ASSISTANT_COMPLETION",
  "MALFORMED_TOOL_CALL_TEXT",
  "RESPONSE_ERROR",
  "TRUNCATED_TURN_END",
];
const COOLDOWN_MS = 600_000;

/** For each request of a probe that nobody has just asked for. */
export const REPAIR_TIMEOUT_MS = 15_000;

const log = getLogger("model-self-heal");

export const isHealableFailureCode = (code: string) => HEALABLE_CODES.includes(code);

/** Probes the active model again after a failed turn: one heal at a time, and one a preset in ten minutes. */
export function createSelfHeal(
  presets: Pick<ModelPresets, "getActivePresetId">,
  custom: Pick<CustomPresets, "repairCustomPresetCompatibilityProfiles">,
): (request: SelfHealRequest) => Promise<SelfHealResult> {
  // The times live as long as the returned function and are not stored, so a restart clears the
  // cooldown.
  const startedAt = new Map<string, number>();
  let running: Promise<SelfHealResult> | null = null;

  async function heal(preset: string, { code, systemPromptProbeText }: SelfHealRequest) {
    log.info("self-heal probe start: preset=%s trigger=%s", preset, code);
    const { repairedCount, changedCount, errors } = await custom.repairCustomPresetCompatibilityProfiles({
      activeOnly: true,
      force: true,
      systemPromptProbeText,
      timeoutMs: REPAIR_TIMEOUT_MS,
    });
    const failures = errors.length ? ` errors=${JSON.stringify(errors)}` : "";
    log.info(
      "self-heal probe done: preset=%s repaired=%s changed=%s%s",
      preset,
      repairedCount,
      changedCount,
      failures,
    );
    // No repaired preset, or any error, marks the result as unchecked. That is separate from
    // healed, which only asks whether something changed, so both can be true.
    const wasAnswered = repairedCount > 0 && errors.length === 0;
    return { attempted: true, healed: changedCount > 0, errors, ...(!wasAnswered && { unchecked: true }) };
  }

  return async (request) => {
    const { code, now = Date.now() } = request;
    if (process.env.TOVIX_ENABLE_MODEL_SELF_HEAL === "0") return { attempted: false, reason: "disabled" };
    if (!isHealableFailureCode(code)) return { attempted: false, reason: "code_not_healable" };
    try {
      const presetId = presets.getActivePresetId();
      // A preset without an earlier start counts from minus infinity and passes. After a start,
      // 599,999 ms is still too early and 600,000 ms is enough.
      if (now - (startedAt.get(presetId) ?? -Infinity) < COOLDOWN_MS)
        return { attempted: false, reason: "cooldown" };
      // Nothing is awaited between this check and the assignment, so two requests cannot both
      // start a probe. One for another preset joins the running probe and gets its result without
      // starting a cooldown of its own.
      if (!running) {
        // Set before the outcome is known, so a failed probe uses up the cooldown too.
        startedAt.set(presetId, now);
        running = heal(presetId || "-", request).finally(() => {
          running = null;
        });
      }
      // The await is needed: without it a rejected probe would bypass the catch below and reach
      // the caller.
      return await running;
    } catch (error) {
      log.warn("self-heal failed open: %s", errorMessage(error));
      return { attempted: false, reason: "error", error: errorMessage(error) };
    }
  };
}
