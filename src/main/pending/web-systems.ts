import type { MessageRouter } from "../channels/index.ts";

/** No message is taken for a request to make a character or to learn a web system: each goes out as it is. */
export const router: MessageRouter = {
  resolveCharacterWorldsAdjustment: () => null,
  resolveEngineRouting: () => ({ engineText: null, requiredSuccessfulTools: [], webLearningIntent: false }),
  ensureRoutingAvailable: async () => ({ ok: true }),
  ensureWebSystemLearningSkillForSession: async () => ({ ok: false, error: "SKILL_NOT_AVAILABLE" }),
};
