import type { ContextServices } from "../turn/index.ts";

const none = () => null;
const CHARACTERS_IN_A_TOKEN = 4;

/** The engine's own memory of a conversation is all there is: no summary, no workspace memory, no recall. */
export const context: ContextServices = {
  createContextCompactionRuntime: () => ({
    maybeCompactBeforeTurn: async () => null,
    scheduleBackgroundCompaction: () => undefined,
  }),
  buildContextMemoryAsync: async () => ({ items: [], skipped: [], text: "", fingerprint: "", totalChars: 0 }),
  explainContextMemory: () => ({}),
  markContextMemoryInjected: () => undefined,
  readSessionSummary: none,
  updateSessionSummaryFromRecord: none,
  readMemoryPreferences: () => ({ disabledKinds: [] }),
  readProjectMemoryIndex: none,
  readLearnedConventions: () => "",
  buildWorkspaceDigest: () => "",
  buildProcedureCardContext: () => "",
  recordProcedureCardFromTurn: none,
  promoteMemoryProposalsFromRecord: none,
  summarizeMemoryUsage: none,
  evaluateContextOsScorecard: none,
  estimateTokensForText: (text) => ({
    tokens: Math.ceil(text.length / CHARACTERS_IN_A_TOKEN),
    source: "estimate",
  }),
  withSessionRehydratePrefix: ({ userText }) => ({
    text: userText,
    rehydrated: false,
    legacyContextHydrated: false,
  }),
  withShortFollowupContext: ({ engineText }) => ({ text: engineText, applied: false }),
  collectLearnedSkillDrafts: () => [],
};
