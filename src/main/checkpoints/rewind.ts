import type { SessionManager } from "../sessions/index.ts";

/** Gives the number of messages that went. Of a turn that the transcript doesn't hold, nothing is known to follow. */
export function deleteMessagesAfterTurn(
  sessions: Pick<SessionManager, "getConversation" | "deleteMessagesFromTurn">,
  sessionId: string,
  turnId: string,
): number {
  const turns = sessions.getConversation(sessionId).map((message) => message.turnId);
  const last = turns.lastIndexOf(turnId);
  const next = last < 0 ? undefined : turns.slice(last + 1).find(Boolean);
  return next ? sessions.deleteMessagesFromTurn(sessionId, next) : 0;
}
