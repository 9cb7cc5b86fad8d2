import { getActiveMessagesEl } from "../base/index.ts";
import { runtimeStore } from "../live-turn/index.ts";
import { loadNewestPage } from "./chrome/conversation-pages.ts";
import { revealConversation } from "./chrome/reveal.ts";
import { whileShown } from "./chrome/switches.ts";
import { jumpToTurnForSession } from "./view/index.ts";

/** Brings a turn of the conversation on screen into sight, however far back it lies. */
export async function showTurn(sessionId: string, turnId: string): Promise<void> {
  // One that was just opened may still be read.
  if (runtimeStore.getRuntimeSession(sessionId).committedMessages.length === 0) {
    const isCurrent = whileShown(sessionId);
    await loadNewestPage(sessionId, isCurrent);
    if (isCurrent()) revealConversation(sessionId);
  }
  await jumpToTurnForSession(sessionId, getActiveMessagesEl(), turnId);
}
