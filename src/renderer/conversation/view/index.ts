import "../styles/messages.css";
import "../styles/minimap.css";
import "./texts/index.ts";

export * from "./answer-model.ts";
export {
  buildMinimapItems,
  COMMITTED_INITIAL_WINDOW,
  COMMITTED_MAX_WINDOW,
  COMMITTED_WINDOW_THRESHOLD,
  committedMessagesForRender,
  mergeSwitchNotices,
  orderCommittedMessages,
  resetCommittedWindowCount,
} from "./committed-model.ts";
export { isConversationRenderCurrent } from "./draw-committed.ts";
export { drawWholeConversation, fillScreen, jumpToTurnForSession } from "./history-scroll.ts";
export { connectView, type TurnArticleFunctions, type ViewHooks } from "./hooks.ts";
export { lateInWords } from "./late-runs.ts";
export { runtimeVisualSig } from "./live-model.ts";
export {
  initMessageUi,
  type RenderConversationOptions,
  type RuntimeRenderOptions,
  refreshWorkbenchEmptyForActiveSession,
  renderConversation,
  renderRuntimeForSession,
  renderRuntimeSession,
  resumeLiveSessionUi,
} from "./render-session.ts";
export { scheduleInWords } from "./schedule-words.ts";
export {
  hasSessionView,
  hideAllSessionMessages,
  isSessionViewAtBottom,
  liveArticleOf,
  messageListOf,
  removeSessionMessages,
  shouldPreserveSessionView,
  showSessionMessages,
} from "./session-panels.ts";
export { timeInWords } from "./times.ts";
