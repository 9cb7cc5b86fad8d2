import { errorMessage, getLogger } from "../../base/index.ts";
import { findInstalledGuide } from "../../skills/index.ts";
import type { LocalTurnMethods, TurnCore } from "../model/index.ts";
import { allowImageFileParts } from "../start/index.ts";

const log = getLogger("turn-orchestrator");

const FALLBACK_REASONS: readonly unknown[] = ["platformCapabilitySkillFallback", "tovixNativeSkillFallback"];
const SKILL_ID = /^[a-z0-9][a-z0-9-]*$/i;

const trimmed = (value: unknown): string => (typeof value === "string" ? value.trim() : "");

/**
 * Corrects a model that took a guide of ours for a skill of the engine, once a guide in each conversation. The user
 * sees the notice that the engine's reports bring; this message is for the model alone.
 */
export function createRuntimeControl(
  core: TurnCore,
  findGuide: (skillId: string) => string | null = findInstalledGuide,
): Pick<LocalTurnMethods, "_handleRuntimeControl"> {
  return {
    _handleRuntimeControl(sessionId, control) {
      const skillId = trimmed(control.skillId);
      const text = trimmed(control.text);
      const isKnown = control.action === "steer" && FALLBACK_REASONS.includes(control.reason);
      if (!isKnown || process.env.TOVIX_ENABLE_STEER === "0" || !text) return;
      if (!SKILL_ID.test(skillId) || !findGuide(skillId)) return;
      const state = core._state(sessionId);
      const { platformCapabilitySkillFallbackSteers: sent } = state;
      if (!state.turnId || state.terminalEmitted || sent.has(skillId)) return;
      sent.add(skillId);

      const { runnerPool, models } = core.services;
      const runner = runnerPool.get(sessionId);
      if (!runner?.isBusy()) return;
      runner.steer({ text, files: [], allowImageFileParts: allowImageFileParts(models, { ok: true }) }).then(
        (taken) => {
          if (!taken) log.warn("native Tovix skill fallback steer was rejected for %s", skillId);
        },
        (error: unknown) =>
          log.warn("native Tovix skill fallback steer failed for %s: %s", skillId, errorMessage(error)),
      );
    },
  };
}
