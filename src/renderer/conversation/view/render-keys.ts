import { isSteering, ownText } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";

/** Names a message on the page, whichever of its copies it is; its place tells those apart that have no name. */
export function messageKey(message: ConversationMessage, position: number): string {
  const { id, role = "", turnId, timestamp } = message;
  if (!turnId || !role) return id || `${role}:${timestamp || position}:${position}`;
  if (!isSteering(message)) return `${role}:${turnId}`;
  const words = ownText(message).replace(/\s+/g, " ").trim();
  const sequence = message.steerSeq ?? message.meta?.steerSeq ?? (words || position);
  return `${role}:${turnId}:steer:${sequence}`;
}
