import { byTime, type ConversationItem, itemText } from "./conversation-item.ts";
import { type EngineTextReader, isInternalOnlyUserPromptText } from "./engine-prompts.ts";

/** Takes out the turns that the engine held with itself, and the notes that an answer opens with. */
export function stripInternalContinuationTurns(
  items: readonly ConversationItem[],
  texts: EngineTextReader,
): readonly ConversationItem[] {
  const changed = new Map<ConversationItem, ConversationItem | null>();
  let internalPrompt: ConversationItem | null = null;
  for (const item of [...items].sort(byTime)) {
    if (item.role === "user") {
      internalPrompt = isInternalOnlyUserPromptText(itemText(item)) ? item : null;
      if (internalPrompt) changed.set(item, null);
    } else if (item.role === "assistant") {
      const shown = internalPrompt && mayAnswer(item, internalPrompt) ? null : withoutNotes(item, texts);
      if (shown !== item) changed.set(item, shown);
    }
  }
  if (changed.size === 0) return items;
  return items.flatMap((item) => (changed.has(item) ? (changed.get(item) ?? []) : item));
}

function mayAnswer(answer: ConversationItem, prompt: ConversationItem): boolean {
  return !prompt.turnId || !answer.turnId || prompt.turnId === answer.turnId;
}

/** The answer behind its notes; null when there is none, or when nobody can tell where it begins. */
function withoutNotes(item: ConversationItem, texts: EngineTextReader): ConversationItem | null {
  const text = itemText(item);
  if (!texts.analyzeStatusScaffold(text).isScaffold) return item;
  const { text: reply, stripped } = texts.stripStatusScaffoldPrefix(text);
  if (!stripped || !reply) return null;
  return {
    ...item,
    content: reply,
    ...(item.record && { record: { ...item.record, assistantText: reply } }),
  };
}
