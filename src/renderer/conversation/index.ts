export {
  activeProject,
  activeSession,
  applySessionSwitch,
  loadOlderConversationForSession,
  refreshState,
  refreshStateLight,
  type SwitchAnswer,
  updateTopbarTitles,
} from "./chrome/index.ts";
export { connectPageParts, NO_PAGE_PARTS, type PageParts, type ScheduledDraftAction } from "./page-parts.ts";
export { type ConversationArticles, initConversation } from "./start.ts";
export {
  hideAllSessionMessages,
  refreshWorkbenchEmptyForActiveSession,
  removeSessionMessages,
  renderConversation,
} from "./view/index.ts";
export {
  hasPendingUserQuestion,
  respondPendingUserQuestionFromComposer,
  syncComposerForActiveSession,
  wireMessageIpc,
} from "./wiring/index.ts";
