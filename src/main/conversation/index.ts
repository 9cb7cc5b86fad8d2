export {
  type ConversationSourceContext,
  getConversationPageFromSource,
  type HistoryRunner,
} from "./conversation-source.ts";
export type { EngineTextReader } from "./engine-prompts.ts";
export { mergeProjectionConversation } from "./merge.ts";
export { scheduledDraftsMatch } from "./scheduled-drafts.ts";
export { createTitleObserver } from "./titles.ts";
