import { ownText, readTaskPrompt } from "../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../shared/records/index.ts";
import { numberOf } from "../../../shared/values/index.ts";
import type { RuntimeSession, SwitchNotice } from "../../live-turn/index.ts";
import { isQuietRun } from "./quiet-runs.ts";

/* Which of a conversation's messages are drawn, and in what order. */

/** Conversations of more messages than the threshold open with their latest ones. */
export const COMMITTED_INITIAL_WINDOW = 80;
export const COMMITTED_WINDOW_THRESHOLD = 160;
/** How many messages a conversation remembers to draw, however far back its reader went. */
export const COMMITTED_MAX_WINDOW = 240;

type Messages = readonly ConversationMessage[];

interface TurnGroup {
  /** The earliest that one of its messages tells. */
  time: number | null;
  readonly messages: ConversationMessage[];
}

/** Milliseconds; null for a message that does not say when it was. */
export function messageTimestampMs(message: ConversationMessage): number | null {
  return numberOf(message.timestamp ? Date.parse(message.timestamp) : message.record?.startedAt);
}

/** Lists of messages are replaced, never changed, and one is drawn many times while an answer streams. */
const ordered = new WeakMap<Messages, Messages>();

/**
 * Turns in the order in which they are stored, since a clock may be set back, and within a turn the prompt before its
 * answer, however they arrived. Only a line that says who speaks has no other place than its time.
 */
export function orderCommittedMessages(messages: Messages): Messages {
  const known = ordered.get(messages);
  if (known) return known;
  const turns = new Map<string, TurnGroup>();
  const groups: TurnGroup[] = [];
  for (const message of messages) {
    const time = messageTimestampMs(message);
    const group = (message.turnId && turns.get(message.turnId)) || { time, messages: [] };
    if (group.messages.length === 0) groups.splice(placeOf(message, time, groups), 0, group);
    if (message.turnId) turns.set(message.turnId, group);
    if (time !== null && (group.time === null || time < group.time)) group.time = time;
    group.messages.push(message);
  }
  const result = groups.flatMap((group) =>
    group.messages.sort((one, other) => roleRank(one.role) - roleRank(other.role)),
  );
  ordered.set(messages, result);
  ordered.set(result, result);
  return result;
}

function placeOf({ role }: ConversationMessage, time: number | null, groups: readonly TurnGroup[]): number {
  if (role !== "notice" || time === null) return groups.length;
  return groups.findLastIndex((group) => group.time !== null && group.time <= time) + 1;
}

const roleRank = (role: string | undefined): number => (role === "user" ? 0 : role === "assistant" ? 1 : 2);

/**
 * Adds the lines that say who speaks. They take their place when the messages are put in order. Who was chosen while an answer
 * runs gives the next one, so that line waits for its end.
 */
export function mergeSwitchNotices(
  messages: Messages,
  notices: readonly SwitchNotice[] | undefined,
  running: Pick<NonNullable<RuntimeSession["liveTurn"]>, "startedAt" | "final"> | null = null,
): Messages {
  if (!Array.isArray(notices)) return messages;
  const end = running && !running.final ? running.startedAt : Number.POSITIVE_INFINITY;
  const shown = (notices as readonly SwitchNotice[]).filter(({ ts }) => ts < end);
  return shown.length === 0 ? messages : [...messages, ...shown.map(noticeMessage)];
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

/**
 * Every question of the conversation, drawn or not, but no run that had nothing to tell. The same list of messages has
 * the same answer.
 */
export function buildMinimapItems({
  committedMessages,
}: Pick<RuntimeSession, "committedMessages">): MinimapPrompt[] {
  const known = minimapItems.get(committedMessages);
  if (known) return known;
  const items = orderCommittedMessages(committedMessages)
    .filter((message, index, all) => message.role === "user" && !isQuietRun(message, all[index + 1]))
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
