export {
  dedupeCommittedMessages,
  mergeIncomingCommittedMessages,
  removeSupersededAssistant,
  syncCommittedMessages,
  upsertCommittedMessage,
} from "./committed.ts";
export { isSteering } from "./message.ts";
export * from "./pages.ts";
