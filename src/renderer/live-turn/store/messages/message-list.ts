import { isSteering, scheduledDraftSignature } from "../../../../shared/conversation/index.ts";
import type { ConversationMessage } from "../../../../shared/records/index.ts";
import type { CopyRule } from "./copy-rules.ts";
import { messageText, messageTime, steerMark } from "./message.ts";
import { scheduledDraftsMatch } from "./scheduled-drafts.ts";

/*
 * One message reaches the page in several copies: live, stored, from the engine's own history. The turn tells them
 * apart, or the id. Only for a copy that knows no turn the words decide, with care: people say "continue" twice,
 * and agents answer "Done." twice.
 */

/** Messages of one conversation, each once. Finding a copy by its turn or id costs the same in a list of any length. */
export interface MessageList {
  readonly messages: ConversationMessage[];
  /** The message that this one is a copy of, merged with it. */
  merged(message: ConversationMessage): ConversationMessage | undefined;
  /** Brings the copy that is there up to date, and answers its place. Null when there is none. */
  absorb(message: ConversationMessage): number | null;
  push(message: ConversationMessage): void;
}

export function createMessageList(rule: CopyRule, initial: readonly ConversationMessage[] = []): MessageList {
  const messages: ConversationMessage[] = [];
  const times: (number | null)[] = [];
  const drafts = new Set<number>();
  const turnless = new Set<number>();
  const places = new Map<string, number>();

  const note = (message: ConversationMessage, index: number): void => {
    messages[index] = message;
    times[index] = messageTime(message);
    if (scheduledDraftSignature(message)) drafts.add(index);
    if (message.turnId) turnless.delete(index);
    else turnless.add(index);
    for (const name of namesOf(message)) if (!places.has(name)) places.set(name, index);
  };
  const findNamed = (message: ConversationMessage): number | undefined => {
    for (const name of namesOf(message)) {
      const index = places.get(name);
      if (index === undefined) continue;
      const turnId = messages[index]?.turnId;
      if (!turnId || !message.turnId || turnId === message.turnId) return index;
    }
    return undefined;
  };
  const findDraft = (message: ConversationMessage): number | undefined => {
    if (drafts.size === 0 || !scheduledDraftSignature(message)) return undefined;
    return [...drafts].find((index) => scheduledDraftsMatch(messages[index] ?? {}, message));
  };
  /** The other side had spoken again before the message was written: the same words, said a second time. */
  const wasFollowedBefore = (
    index: number,
    { role }: ConversationMessage,
    written: number | null,
  ): boolean => {
    for (let place = index + 1; written !== null && place < messages.length; place += 1) {
      const later = messages[place];
      const time = times[place] ?? written;
      if (time < written && later && later.role !== role && !isSteering(later)) return true;
    }
    return false;
  };
  /** Of all that say the same, the one nearest in time. */
  const findWords = (message: ConversationMessage): number | undefined => {
    const written = messageTime(message);
    let nearest: number | undefined;
    let nearestDistance = Number.POSITIVE_INFINITY;
    // Two that both know their turn were told apart by it.
    for (const index of message.turnId ? turnless : messages.keys()) {
      const item = messages[index];
      if (!item || item.role !== message.role) continue;
      const distance = distanceOf(times[index] ?? null, written, rule);
      if (distance > rule.windowMs || distance >= nearestDistance) continue;
      if (!messageText(message)) break;
      if (!rule.isSameText(item, message) || wasFollowedBefore(index, message, written)) continue;
      nearest = index;
      nearestDistance = distance;
    }
    return nearest;
  };
  const find = (message: ConversationMessage): number | undefined =>
    message.role ? (findNamed(message) ?? findDraft(message) ?? findWords(message)) : undefined;

  initial.forEach(note);
  return {
    messages,
    merged(message) {
      const index = find(message);
      const existing = index === undefined ? undefined : messages[index];
      return existing && (existing === message ? message : rule.merge(existing, message));
    },
    absorb(message) {
      const index = find(message);
      const existing = index === undefined ? undefined : messages[index];
      if (index === undefined || !existing) return null;
      note(rule.merge(existing, message), index);
      return index;
    },
    push: (message) => note(message, messages.length),
  };
}

/** Messages are replaced, never changed, and a long conversation is gone through with each page that comes in. */
const names = new WeakMap<ConversationMessage, readonly string[]>();

function namesOf(message: ConversationMessage): readonly string[] {
  const known = names.get(message) ?? readNames(message);
  names.set(message, known);
  return known;
}

/** The turn comes first: it is known to more copies than the id. */
function readNames(message: ConversationMessage): string[] {
  const { role, turnId, id, engineMessageId } = message;
  if (!role) return [];
  const names = [id, engineMessageId].flatMap((name) => (name?.trim() ? `id:${role}:${name.trim()}` : []));
  return turnId ? [`turn:${role}:${turnId}${steerMark(message)}`, ...names] : names;
}

function distanceOf(one: number | null, other: number | null, rule: CopyRule): number {
  if (one !== null && other !== null) return Math.abs(one - other);
  return rule.trustsMissingTime ? rule.windowMs : Number.POSITIVE_INFINITY;
}
