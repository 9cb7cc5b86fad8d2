import type { ConversationItem } from "./conversation-item.ts";
import { metadataKey } from "./local-metadata.ts";
import { STORED_WORDS } from "./user-words.ts";

/**
 * Which turns a conversation has is for the stored history to say: the engine still holds those that were
 * rewound. So of its items, whose user messages have their stored words already, only exchanges remain in
 * which the store knows a message.
 */
export function keepStoredExchanges(
  items: readonly ConversationItem[],
  stored: ReadonlyMap<string, ConversationItem>,
): ConversationItem[] {
  const exchanges: ConversationItem[][] = [];
  for (const item of items) {
    const current = exchanges.at(-1);
    if (current && item.role !== "user") current.push(item);
    else exchanges.push([item]);
  }
  return exchanges
    .filter((exchange) =>
      exchange.some((item) => item.meta?.displaySource === STORED_WORDS || stored.has(metadataKey(item))),
    )
    .flatMap((exchange, index, kept) => {
      const question = exchange[0];
      const turnId = question?.role === "user" ? question.turnId : null;
      const goesOn = kept[index + 1]?.[0]?.turnId === turnId;
      return turnId && !goesOn ? withTurnOnAnswer(exchange, turnId, stored) : exchange;
    });
}

/** The engine knows no turns: an answer that isn't stored yet belongs to the turn of its question. */
function withTurnOnAnswer(
  exchange: readonly ConversationItem[],
  turnId: string,
  stored: ReadonlyMap<string, ConversationItem>,
): readonly ConversationItem[] {
  const answer = exchange.at(-1);
  if (answer?.role !== "assistant" || stored.has(metadataKey(answer))) return exchange;
  return [...exchange.slice(0, -1), { ...answer, turnId }];
}
