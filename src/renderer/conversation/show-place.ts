import { getActiveMessagesEl } from "../base/index.ts";
import { loadNewestPage } from "./chrome/conversation-pages.ts";
import { whileShown } from "./chrome/switches.ts";
import { jumpToTurnForSession, messageListOf } from "./view/index.ts";

/** Brings a turn of the conversation on screen into sight, however far back it lies. */
export async function showTurn(sessionId: string, turnId: string): Promise<void> {
  if (!messageListOf(sessionId)?.hasChildNodes()) await loadNewestPage(sessionId, whileShown(sessionId));
  await jumpToTurnForSession(sessionId, getActiveMessagesEl(), turnId);
}
