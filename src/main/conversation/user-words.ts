/*
 * Puts the user's own words back into a conversation that comes from the engine, whose user
 * messages hold a longer prompt built around them. Both lists are first cut down to user items,
 * then two passes fill one map from engine item to local item: pairByTime takes what lies close in
 * time, and pairInOrder gives what is left to injected prompts. The map is keyed by the item
 * objects themselves, so the engine's items must not be copied between pairing and lookup.
 */
import {
  type ConversationItem,
  contentOf,
  isSteering,
  itemText,
  steerSeqOf,
  timeDistance,
} from "./conversation-item.ts";
import {
  type EngineTextReader,
  isInjectedUserPromptText,
  isInternalOnlyUserPromptText,
  visibleUserItem,
} from "./engine-prompts.ts";

/**
 * The limit is inclusive: two items exactly 600,000 apart can still be paired.
 */
const USER_TIME_MATCH_WINDOW_MS = 10 * 60 * 1000;

export const STORED_WORDS = "tovix-raw-user";

/** Shows on the engine's user messages what the user typed, instead of the prompt that was built from it. */
export function mergeUserDisplayText(
  engineItems: readonly ConversationItem[],
  localItems: readonly ConversationItem[],
  texts: EngineTextReader,
): ConversationItem[] {
  const candidates = localItems.flatMap((item) =>
    item.role === "user" ? (visibleUserItem(item, texts) ?? []) : [],
  );
  const engineUsers = engineItems.filter((item) => item.role === "user");
  const counterparts = pairByTime(engineUsers, candidates);
  pairInOrder(engineUsers, candidates, counterparts, texts);
  // The engine's list sets the order and the number of messages: a local item without a
  // counterpart is not added.
  return engineItems.flatMap((item) => {
    if (item.role !== "user") return item;
    const counterpart = counterparts.get(item);
    return (counterpart ? withWordsOf(counterpart, item, texts) : visibleUserItem(item, texts)) ?? [];
  });
}

/** The closest pairs first, so that a message that only the engine knows takes no other's words. */
function pairByTime(
  engineUsers: readonly ConversationItem[],
  candidates: readonly ConversationItem[],
): Map<ConversationItem, ConversationItem> {
  // With engine messages at 0 s and 60 s and a local one at 55 s, the distances are 55 and 5, so
  // the second message gets the words.
  const pairs = engineUsers
    .filter((item) => !isInternalOnlyUserPromptText(itemText(item)))
    .flatMap((item) =>
      candidates.map((candidate) => ({ item, candidate, distance: timeDistance(item, candidate) })),
    )
    .filter(({ distance }) => distance <= USER_TIME_MATCH_WINDOW_MS)
    .sort((one, other) => one.distance - other.distance);
  const counterparts = new Map<ConversationItem, ConversationItem>();
  const paired = new Set<ConversationItem>();
  for (const { item, candidate } of pairs) {
    if (counterparts.has(item) || paired.has(candidate)) continue;
    counterparts.set(item, candidate);
    paired.add(candidate);
  }
  return counterparts;
}

/** Prompts of the system whose time tells nothing: the last ones belong to the last messages of the user. */
function pairInOrder(
  engineUsers: readonly ConversationItem[],
  candidates: readonly ConversationItem[],
  counterparts: Map<ConversationItem, ConversationItem>,
  texts: EngineTextReader,
): void {
  const paired = new Set(counterparts.values());
  // Cut first, then filtered: of five candidates for three engine messages the last three count,
  // less those already paired.
  const unpaired = candidates
    .slice(Math.max(0, candidates.length - engineUsers.length))
    .filter((candidate) => !paired.has(candidate));
  for (const item of engineUsers) {
    const text = itemText(item);
    if (counterparts.has(item) || isInternalOnlyUserPromptText(text)) continue;
    // Taken from the queue just for an injected prompt, so that another unpaired message does not
    // use up words.
    const next = isInjectedUserPromptText(text, texts) ? unpaired.shift() : undefined;
    if (next) counterparts.set(item, next);
  }
}

function withWordsOf(
  counterpart: ConversationItem,
  item: ConversationItem,
  texts: EngineTextReader,
): ConversationItem {
  return {
    ...item,
    content: contentOf(counterpart),
    files: counterpart.files,
    turnId: counterpart.turnId || item.turnId,
    meta: {
      ...item.meta,
      ...(isSteering(counterpart) && { steer: true, steerSeq: steerSeqOf(counterpart) }),
      displaySource: STORED_WORDS,
      opencodeEnginePromptHidden: isInjectedUserPromptText(itemText(item), texts),
    },
  };
}
