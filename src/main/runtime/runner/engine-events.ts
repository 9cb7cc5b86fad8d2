import { ANSWER_WITHOUT_END } from "../../../shared/engine-plugins/index.ts";
import { firstText, textOf } from "../../../shared/values/index.ts";
import { isPlainRecord } from "../../base/index.ts";
import { engineFailureText } from "../events/index.ts";
import type { Turn } from "./turn.ts";

type Properties = Readonly<Record<string, unknown>>;

interface ReadEvent {
  readonly type: string;
  readonly properties: Properties;
}

const EMPTY: Properties = {};
const record = (value: unknown): Properties => (isPlainRecord(value) ? value : EMPTY);

export function readEngineEvent(event: unknown): ReadEvent {
  const { type, properties } = record(event);
  return { type: textOf(type), properties: record(properties) };
}

/** Set by the session view on the events of a sub-agent's session; empty on the turn's own. */
export function subagentSessionOf(event: unknown): string {
  return firstText(record(event).__tovixSubagentSessionID);
}

/** The engine message that an event tells of. */
export function messageIdOf({ properties }: ReadEvent): string {
  const id = firstText(properties.messageID, record(properties.part).messageID, record(properties.info).id);
  return id.startsWith("msg_") ? id : "";
}

/** True for events that only the work on a prompt brings about. */
export function isTurnOwnedEngineEvent(event: unknown): boolean {
  const { type, properties } = readEngineEvent(event);
  if (/^(message|permission|question)\./.test(type)) return true;
  if (!type.startsWith("session.")) return false;
  const { sessionID, sessionId, info, session } = properties;
  return firstText(sessionID, sessionId, record(info).id, record(session).id) !== "";
}

/**
 * After a turn, or an aborted attempt, the engine still reports on it: late updates of its messages, and the
 * "idle" that answers an abort. In the next turn they would pass for signs of life, or for its end. When the engine
 * clears old results to make room, it also sends calls of long ago again, which would pass for work of this turn.
 */
export function isLeftover(event: unknown, turn: Turn): boolean {
  const read = readEngineEvent(event);
  const messageId = messageIdOf(read);
  if (messageId) return isOfEarlierMessage(read, messageId, turn);
  // The turn's own prompt comes first of all that the engine tells of the turn.
  if (turn.messageIds.size > 0) return false;
  if (read.type === "session.status") return record(read.properties.status).type === "idle";
  if (read.type === "session.error") return isAbortError(read.properties.error);
  return ["session.idle", "idle", "session.updated", "session.diff"].includes(read.type);
}

function isOfEarlierMessage(
  { type, properties }: ReadEvent,
  messageId: string,
  { earlierMessageIds, messageIds }: Turn,
): boolean {
  const parentId = firstText(record(properties.info).parentID);
  // Its parts come as events of their own, which don't name the parent.
  if (earlierMessageIds.has(parentId)) earlierMessageIds.add(messageId);
  if (earlierMessageIds.has(messageId)) return true;
  // The engine tells of a message before it tells of its parts, and its ids ascend.
  if (type === "message.updated" || messageIds.has(messageId)) return false;
  const [prompt] = messageIds;
  return prompt === undefined || messageId < prompt;
}

function isAbortError(error: unknown): boolean {
  return /^(MessageAborted|Abort)/.test(firstText(record(error).name));
}

/** The engine has reported by then that it is idle, and what the answer holds decides how the turn ended. */
export function isEndByPlugin(event: unknown): boolean {
  const { type, properties } = readEngineEvent(event);
  return type === "session.error" && engineFailureText(properties.error).includes(ANSWER_WITHOUT_END);
}

/** The engine asks for something that only a running turn can give, or says that it works. */
export function isSignOfWork({ type, properties }: ReadEvent): boolean {
  return (
    type === "question.asked" || (type === "session.status" && record(properties.status).type === "busy")
  );
}

export function permissionRequestOf(event: unknown): { id: string; sessionID: string } | null {
  const { type, properties } = readEngineEvent(event);
  if (type !== "permission.asked" && type !== "permission.updated") return null;
  const id = firstText(properties.id, properties.requestID, properties.permissionID);
  return id ? { id, sessionID: subagentSessionOf(event) || firstText(properties.sessionID) } : null;
}

export interface RawTool {
  readonly id: string;
  readonly name: string;
  readonly input: Properties;
  readonly title: string;
  readonly status: string;
}

/** What an event says of a tool call, or null. */
export function rawToolFromEvent(event: unknown): RawTool | null {
  const { type, properties } = readEngineEvent(event);
  const part = record(properties.part);
  if (type === "message.part.updated" && part.type === "tool") {
    const id = firstText(part.callID, part.id);
    const state = record(part.state);
    return id
      ? {
          id,
          name: firstText(part.tool) || "unknown",
          input: record(state.input),
          title: firstText(state.title, part.title),
          status: firstText(state.status),
        }
      : null;
  }
  if (!type.startsWith("session.next.tool.")) return null;
  const id = firstText(properties.callID, properties.id);
  return id
    ? {
        id,
        name: firstText(properties.tool, properties.name) || "unknown",
        input: record(properties.input),
        title: firstText(properties.title, record(properties.metadata).title),
        status: NEXT_TOOL_STATUS[type] ?? "running",
      }
    : null;
}

const NEXT_TOOL_STATUS: Readonly<Record<string, string>> = {
  "session.next.tool.success": "completed",
  "session.next.tool.failed": "error",
};
