import type { MemoryServices } from "../channels/index.ts";
import type { ConversationLeftovers } from "../sessions/index.ts";
import type { LearnedContext } from "../skills/index.ts";

/** Nothing is learned about a workspace, so nothing follows the guide. */
export const learnedContext: LearnedContext = { contextSignature: () => "", buildLearnedSections: () => "" };

/** No conversation has a summary file. */
export const clearSessionSummary: ConversationLeftovers["clearSessionSummary"] = () => undefined;

/** Nothing is remembered, and whoever asks for it is refused. */
export const memory: MemoryServices = {
  MEMORY_CATEGORIES: [],
  appendLearnedConvention: () => null,
  listLearnedConventions: () => [],
  removeLearnedConvention: () => null,
  clearLearnedConventions: () => true,
  listMemoryProposals: () => [],
  approveMemoryProposal: () => null,
  dismissMemoryProposal: () => null,
  readMemoryPreferences: () => ({ schemaVersion: 1, disabledKinds: [] }),
  setMemoryCategoryEnabled: () => null,
  readSessionSummary: () => null,
};
