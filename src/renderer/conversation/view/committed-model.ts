import { ownText, readTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { numberOf } from "../../../shared/values/index.ts";
import type { RuntimeSession, SwitchNotice } from "../../live-turn/index.ts";

/* Which of a conversation's messages are drawn, and in what order. */

/** Conversations of more messages than the threshold open with their latest ones. */
export const COMMITTED_INITIAL_WINDOW = 80;
export const COMMITTED_WINDOW_THRESHOLD = 160;
/** How many messages a conversation remembers to draw, however far back its reader went. */
export const COMMITTED_MAX_WINDOW = 240;

type Messages = readonly ConversationMessage[];

interface TurnGroup {
  time: number | null;
  position: number;
}

/** Milliseconds; null for a message that does not say when it was. */
export function messageTimestampMs(message: ConversationMessage): number | null {
  return numberOf(message.timestamp ? Date.parse(message.timestamp) : message.record?.startedAt);
}

/** Lists of messages are replaced, never changed, and one is drawn many times while an answer streams. */
const ordered = new WeakMap<Messages, Messages>();

/** Turns by their earliest time, and within a turn the prompt before its answer, however they arrived. */
export function orderCommittedMessages(messages: Messages): Messages {
  const known = ordered.get(messages);
  if (known) return known;
  const groups = new Map<string, TurnGroup>();
  const placed = messages.map((message, position) => {
    const time = messageTimestampMs(message);
    const group = (message.turnId && groups.get(message.turnId)) || { time, position };
    if (message.turnId) groups.set(message.turnId, group);
    if (time !== null && (group.time === null || time < group.time)) group.time = time;
    return { message, group, position, rank: roleRank(message.role) };
  });
  const result = placed
    .sort(
      (one, other) =>
        compareGroups(one.group, other.group) || one.rank - other.rank || one.position - other.position,
    )
    .map(({ message }) => message);
  ordered.set(messages, result);
  ordered.set(result, result);
  return result;
}

function compareGroups(one: TurnGroup, other: TurnGroup): number {
  if (one.time !== null && other.time !== null && one.time !== other.time) return one.time - other.time;
  if ((one.time === null) !== (other.time === null)) return one.time === null ? 1 : -1;
  return one.position - other.position;
}

const roleRank = (role: string | undefined): number => (role === "user" ? 0 : role === "assistant" ? 1 : 2);

/** Lets the lines that say who speaks take their place among the messages. */
export function mergeSwitchNotices(
  messages: Messages,
  notices: readonly SwitchNotice[] | undefined,
): Messages {
  if (!Array.isArray(notices) || notices.length === 0) return messages;
  return [...messages, ...(notices as readonly SwitchNotice[]).map(noticeMessage)];
}

const noticeMessage = ({ bindingVersion, mode, characterName, ts }: SwitchNotice): ConversationMessage => ({
  id: `character-binding-notice:${bindingVersion}`,
  role: "notice",
  content: "",
  timestamp: new Date(ts).toISOString(),
  meta: {
    characterSwitch: {
      mode: mode === "character" ? "character" : "native",
      characterName: characterName || "",
    },
  },
});

const committedWindowCounts = new Map<string, number>();

/** The latest messages of a conversation, in their order; at least as many as were drawn of it before. */
export function committedMessagesForRender(
  messages: Messages | null | undefined,
  { sessionId = "", windowCount }: { sessionId?: string; windowCount?: number } = {},
): Messages {
  if (!Array.isArray(messages)) return [];
  const all = orderCommittedMessages(messages);
  const count = Math.min(all.length, wantedCount(all.length, sessionId, windowCount));
  if (sessionId && count > 0) committedWindowCounts.set(sessionId, Math.min(count, COMMITTED_MAX_WINDOW));
  return all.slice(all.length - count);
}

function wantedCount(total: number, sessionId: string, windowCount: number | undefined): number {
  // What the reader has scrolled up for is drawn, however much it is.
  if (windowCount !== undefined && Number.isInteger(windowCount) && windowCount > 0) return windowCount;
  const usual = total <= COMMITTED_WINDOW_THRESHOLD ? total : COMMITTED_INITIAL_WINDOW;
  return Math.max(usual, committedWindowCounts.get(sessionId) ?? 0);
}

export function resetCommittedWindowCount(sessionId: string): void {
  committedWindowCounts.delete(sessionId);
}

export interface MinimapPrompt {
  turnId: string;
  label: string;
}

const minimapItems = new WeakMap<Messages, MinimapPrompt[]>();

/** Every question of the conversation, drawn or not. The same list of messages has the same answer. */
export function buildMinimapItems({
  committedMessages,
}: Pick<RuntimeSession, "committedMessages">): MinimapPrompt[] {
  const known = minimapItems.get(committedMessages);
  if (known) return known;
  const items = orderCommittedMessages(committedMessages)
    .filter(({ role }) => role === "user")
    .map((message): MinimapPrompt => {
      const text = ownText(message);
      return { turnId: message.turnId || "", label: readTaskPrompt(text)?.prompt ?? text };
    });
  minimapItems.set(committedMessages, items);
  return items;
}

export const isCommittedRenderCurrent = (drawn: {
  hasSessionView: boolean;
  hasRenderedContent: boolean;
  renderedKeyCount: number;
  renderMessageCount: number;
  unrenderedCount?: number;
}): boolean =>
  drawn.hasSessionView &&
  drawn.hasRenderedContent &&
  drawn.renderedKeyCount > 0 &&
  drawn.renderedKeyCount === drawn.renderMessageCount &&
  !drawn.unrenderedCount;
