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
      const turnId = turnOf(exchange);
      if (!turnId) return exchange;
      const goesOn = kept
        .slice(index + 1)
        .some((later) => turnOf(later) === turnId && later.at(-1)?.role === "assistant");
      // The user added to the turn: what the agent had said by then stands among the steps of its answer.
      if (goesOn) return exchange.filter((item) => item.role === "user" || stored.has(metadataKey(item)));
      return withTurnOnAnswer(exchange, turnId, stored);
    });
}

function turnOf([question]: readonly ConversationItem[]): string | null {
  return (question?.role === "user" && question.turnId) || null;
}

/** The engine knows no turns: an answer that isn't stored yet belongs to the turn of its question. */
function withTurnOnAnswer(
  exchange: readonly ConversationItem[],
  turnId: string,
  stored: ReadonlyMap<string, ConversationItem>,
): readonly ConversationItem[] {
  const answer = exchange.at(-1);
  if (answer?.role !== "assistant" || stored.has(metadataKey(answer))) return exchange;
  const known = [...stored.values()].findLast((item) => item.role === "assistant" && item.turnId === turnId);
  // A failed answer may be stored without the engine's name for it, also one that was replaced since.
  if (known?.meta?.superseded === true) return exchange.slice(0, -1);
  return [...exchange.slice(0, -1), { ...answer, turnId }];
}
