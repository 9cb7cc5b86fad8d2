import type { ShownMessage } from "../../../shared/channels/index.ts";
import { textOf } from "../../../shared/values/index.ts";
import { isSteering } from "../../live-turn/store/index.ts";

/** Names a message on the page, whichever of its copies it is; its place tells those apart that have no name. */
export function messageKey(message: ShownMessage, position: number): string {
  const { id, role = "", turnId, timestamp } = message;
  if (!turnId || !role) return id || `${role}:${timestamp || position}:${position}`;
  if (!isSteering(message)) return `${role}:${turnId}`;
  const words = (textOf(message.content) || textOf(message.text)).replace(/\s+/g, " ").trim();
  const sequence = message.steerSeq ?? message.meta?.steerSeq ?? (words || position);
  return `${role}:${turnId}:steer:${sequence}`;
}
