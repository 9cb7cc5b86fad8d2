export {
  dedupeCommittedMessages,
  mergeIncomingCommittedMessages,
  removeSupersededAssistant,
  replaceAnswerText,
  syncCommittedMessages,
  upsertCommittedMessage,
} from "./committed.ts";
export * from "./pages.ts";
