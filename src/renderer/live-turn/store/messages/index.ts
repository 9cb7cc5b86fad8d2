export {
  committedMessageKey,
  dedupeCommittedMessages,
  mergeIncomingCommittedMessages,
  removeSupersededAssistant,
  syncCommittedMessages,
  upsertCommittedMessage,
} from "./committed.ts";
export { isSteering, messageText } from "./message.ts";
export * from "./pages.ts";
