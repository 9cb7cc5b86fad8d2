import { oneLine } from "../../shared/values/index.ts";
import { type ConversationItem, itemText } from "./conversation-item.ts";

/** Reads the texts that the system and the engine write for each other. */
export interface EngineTextReader {
  hasLayeredEngineText(text: string): boolean;
  /** The user's own words in a layered text, "" without them. */
  extractUserOriginalRequest(text: string): string;
  isInternalRecoveryPromptText(text: string): boolean;
  /** Whether an answer holds the hand-off notes that a model writes for itself when its context is shortened. */
  analyzeStatusScaffold(text: string): { isScaffold: boolean };
  stripStatusScaffoldPrefix(text: string): { text: string; stripped: boolean };
}

/** The engine asks this by itself after it has shortened its context. */
const INTERNAL_ONLY_USER_PROMPTS: ReadonlySet<string> = new Set([
  "continue if you have next steps, or stop and ask for clarification if you are unsure how to proceed.",
]);

const INJECTED_USER_PROMPT_MARKERS = [
  "# 青岚全局说明",
  "## 身份问答（必读）",
  "不要自称 Claude、Claude Code 或 Anthropic 产品",
  "[Session Resume Notice]",
  "[Task Contract]",
  "TOVIX_TASK_CONTRACT",
];

export function isInternalOnlyUserPromptText(text: string): boolean {
  return INTERNAL_ONLY_USER_PROMPTS.has(oneLine(text).toLowerCase());
}

/** Whether the system wrote this user message, around the user's words or without any. */
export function isInjectedUserPromptText(text: string, texts: EngineTextReader): boolean {
  if (!text.trim()) return false;
  return (
    isInternalOnlyUserPromptText(text) ||
    texts.hasLayeredEngineText(text) ||
    INJECTED_USER_PROMPT_MARKERS.some((marker) => text.includes(marker))
  );
}

/** The item with the user's own words, or null when it holds nothing that a user said. */
export function visibleUserItem(item: ConversationItem, texts: EngineTextReader): ConversationItem | null {
  const text = itemText(item).trim();
  // Files may be sent without a word, and a very long text is stored as a reference.
  if (!text) return item.files?.length || item.content ? item : null;
  if (texts.isInternalRecoveryPromptText(text) || isInternalOnlyUserPromptText(text)) return null;
  if (!isInjectedUserPromptText(text, texts)) return item;
  const words = texts.extractUserOriginalRequest(text);
  if (!words) return null;
  const shown = { displaySource: "engine-user-original-layer", opencodeEnginePromptHidden: true };
  return { ...item, content: words, meta: { ...item.meta, ...shown } };
}

/** Leaves out what no user said, and answers that a later one has replaced. */
export function visibleItems(
  items: readonly ConversationItem[],
  texts: EngineTextReader,
): ConversationItem[] {
  return items.flatMap((item) => {
    if (item.role === "user") return visibleUserItem(item, texts) ?? [];
    return item.role === "assistant" && item.meta?.superseded === true ? [] : item;
  });
}
