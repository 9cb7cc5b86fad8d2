export type { ConversationItem } from "./conversation-item.ts";
export {
  type ConversationAnswer,
  type ConversationPageOptions,
  type ConversationRecords,
  type ConversationSourceContext,
  getConversationPageFromSource,
  type HistoryRunner,
} from "./conversation-source.ts";
export {
  type EngineTextReader,
  isInjectedUserPromptText,
  isInternalOnlyUserPromptText,
} from "./engine-prompts.ts";
export { stripInternalContinuationTurns } from "./internal-turns.ts";
export { buildMetadataIndex, mergeMetadata } from "./local-metadata.ts";
export { mergeProjectionConversation } from "./merge.ts";
export { scheduledDraftsMatch } from "./scheduled-drafts.ts";
export { mergeUserDisplayText } from "./user-words.ts";
