import type { MessageRouter } from "../channels/index.ts";
import type { WebLogins } from "../connectors/index.ts";

/** No message is taken for a request to make a character or to learn a web system: each goes out as it is. */
export const router: MessageRouter = {
  resolveCharacterWorldsAdjustment: () => null,
  resolveEngineRouting: () => ({ engineText: null, requiredSuccessfulTools: [], webLearningIntent: false }),
  ensureRoutingAvailable: async () => ({ ok: true }),
  ensureWebSystemLearningSkillForSession: async () => ({ ok: false, error: "SKILL_NOT_AVAILABLE" }),
};

/** No login of a web site is stored, so there is none to sign in with. */
export const webLogins: WebLogins = {
  findCredentialForUrl: () => null,
  getCredentialWithSecret: async () => null,
  reloginViaApi: async () => ({ ok: false, status: 0, cookies: [] }),
  mergeCookiesIntoStorageState: (state) => state,
};
