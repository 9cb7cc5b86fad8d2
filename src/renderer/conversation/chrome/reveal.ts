import {
  fillScreen,
  isConversationRenderCurrent,
  renderConversation,
  resumeLiveSessionUi,
  showSessionMessages,
} from "../view/index.ts";
import { updateTopbarTitles } from "./top-bar.ts";

/** Brings a conversation on screen with the messages that are here, and draws only what it does not show yet. */
export function revealConversation(sessionId: string, forceScrollBottom = true): void {
  showSessionMessages(sessionId);
  updateTopbarTitles();
  if (!isConversationRenderCurrent(sessionId))
    renderConversation(sessionId, { force: true, forceScrollBottom, preserveScroll: !forceScrollBottom });
  resumeLiveSessionUi(sessionId, { forceScrollBottom });
  void fillScreen(sessionId);
}
