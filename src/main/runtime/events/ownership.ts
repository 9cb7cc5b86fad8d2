import { fieldsOf, firstText } from "../../../shared/values/index.ts";
import type { EventRoutingIds, OwnershipQuestion, OwnershipVerdict } from "./types.ts";

/** Events that concern a folder, not a session: every view of the folder gets them. */
export const DIRECTORY_EVENT_TYPES: ReadonlySet<string> = new Set([
  "server.connected",
  "server.heartbeat",
  "server.instance.disposed",
  "plugin.added",
  "catalog.updated",
  "integration.updated",
  "reference.updated",
  "vcs.branch.updated",
  "lsp.updated",
]);

/** Session and message that an event names, wherever its type keeps them. */
export function extractEventRouting(event: unknown): EventRoutingIds {
  const { type, properties } = read(event);
  const part = fieldsOf(properties.part);
  const info = fieldsOf(properties.info);
  const tool = fieldsOf(properties.tool);
  const sid =
    firstText(
      properties.sessionID,
      properties.sessionId,
      part.sessionID,
      part.sessionId,
      info.sessionID,
      info.sessionId,
      tool.sessionID,
      tool.sessionId,
    ) || (type.startsWith("session.") ? firstText(info.id) : "");
  const describesMessage = type.startsWith("message.") && !type.startsWith("message.part");
  const mid =
    firstText(properties.messageID, part.messageID, tool.messageID) ||
    (describesMessage ? firstText(info.id) : "");
  return { sid: sid || null, mid: mid || null };
}

/**
 * Whether an event of the stream that all conversations share belongs to one view. What cannot be told apart
 * is dropped: a stranger's error must not fail a turn, nor its question reach the wrong user.
 */
export function classifyOpencodeEventOwnership(question: OwnershipQuestion): OwnershipVerdict {
  const { directory, cwd, event, sessionID, ownedMessages } = question;
  const nobody = { sid: null, mid: null };
  if (directory && cwd && directory !== cwd) {
    return { action: "drop", scope: "directory", reason: "different_directory", ...nobody };
  }

  const { sid, mid } = extractEventRouting(event);
  if (sid && sessionID && sid !== sessionID) {
    return { action: "drop", scope: "session", reason: "different_session", sid, mid };
  }
  if (sid) {
    return { action: "deliver", scope: "session", reason: "owned_session", sid, mid, rememberMessage: mid };
  }
  if (mid) {
    return ownedMessages?.has(mid)
      ? { action: "deliver", scope: "message", reason: "owned_message", sid, mid }
      : { action: "drop", scope: "message", reason: "unowned_message", sid, mid };
  }

  const { type } = read(event);
  if (!type) return { action: "drop", scope: "unknown", reason: "missing_event_type", ...nobody };
  if (type === "session.error" || type === "message.error") {
    return { action: "drop", scope: "directory_diagnostic", reason: "unowned_error_diagnostic", ...nobody };
  }
  if (DIRECTORY_EVENT_TYPES.has(type)) {
    return { action: "deliver", scope: "directory", reason: "directory_event", ...nobody };
  }
  return { action: "drop", scope: "session", reason: "missing_session_id", ...nobody };
}

function read(event: unknown): { type: string; properties: Record<string, unknown> } {
  const { type, properties } = fieldsOf(event);
  return { type: firstText(type), properties: fieldsOf(properties) };
}
