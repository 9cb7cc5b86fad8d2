export {
  activeProject,
  activeSession,
  applySessionSwitch,
  loadOlderConversationForSession,
  projectIdOf,
  refreshState,
  refreshStateLight,
  type SwitchAnswer,
  updateTopbarTitles,
} from "./chrome/index.ts";
export { connectPageParts, NO_PAGE_PARTS, type PageParts } from "./page-parts.ts";
export { rangesOf } from "./said-words.ts";
export { scrollPanelToElement } from "./scroll-to-element.ts";
export { showTurn } from "./show-place.ts";
export { type ConversationArticles, initConversation } from "./start.ts";
export {
  drawWholeConversation,
  hideAllSessionMessages,
  lateInWords,
  refreshWorkbenchEmptyForActiveSession,
  removeSessionMessages,
  renderConversation,
  scheduleInWords,
  timeInWords,
} from "./view/index.ts";
export {
  focusSession,
  hasPendingUserQuestion,
  refreshTaskCards,
  respondPendingUserQuestionFromComposer,
  syncComposerForActiveSession,
  wireMessageIpc,
} from "./wiring/index.ts";
