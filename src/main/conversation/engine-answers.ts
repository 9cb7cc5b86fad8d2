import { type ConversationItem, itemText } from "./conversation-item.ts";

/**
 * The engine's answers to turns that have a message in the conversation and no answer. All else that the engine holds
 * is not for it to say: it knows repeated and rewound requests as well, and takes a stopped turn for a failed one.
 * A prompt names its turn, and the answer behind a turn's last prompt is that turn's.
 */
export function answersOnlyEngineHas(
  history: readonly ConversationItem[],
  known: readonly ConversationItem[],
): ConversationItem[] {
  const turnsOf = (role: string) => known.flatMap((item) => (item.role === role && item.turnId) || []);
  const answered = new Set(turnsOf("assistant"));
  const open = new Set(turnsOf("user").filter((turnId) => !answered.has(turnId)));
  const answers = new Map<string, ConversationItem>();
  let turnId = "";
  for (const item of history) {
    if (item.role === "user") turnId = item.turnId ?? "";
    else if (open.has(turnId) && itemText(item)) answers.set(turnId, { ...item, turnId });
  }
  return [...answers.values()];
}
