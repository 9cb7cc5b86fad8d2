export {
  amendAnswer,
  dedupeCommittedMessages,
  mergeIncomingCommittedMessages,
  removeSupersededAssistant,
  syncCommittedMessages,
  upsertCommittedMessage,
} from "./committed.ts";
export * from "./pages.ts";
