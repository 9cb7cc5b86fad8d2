import type { ModelServices } from "../turn/index.ts";

/** There is one model, the one of the settings file: turns run on the engine's active configuration. */
export const models: ModelServices = {
  resolveTurnModel: () => ({ ok: true, model: null, reason: "legacy_active_model" }),
  activePresetSupportsVision: () => false,
  listRuntimeModelIds: () => [],
  matchesLegacyModelReceipt: () => false,
  classifyModelRoute: () => null,
  isHealableFailureCode: () => false,
  attemptModelSelfHeal: async () => ({ attempted: false }),
  resolveTovixEnv: () => ({}),
};
