import { oneLine } from "../../shared/values/index.ts";
import { type ConversationItem, itemText } from "./conversation-item.ts";

/** Reads the texts that the system and the engine write for each other. */
export interface EngineTextReader {
  /** The user's own words in a layered text, "" without them. */
  extractUserOriginalRequest(text: string): string;
  isInternalRecoveryPromptText(text: string): boolean;
}

/** The engine asks this by itself after it has shortened its context. */
const ENGINE_CONTINUATION =
  "continue if you have next steps, or stop and ask for clarification if you are unsure how to proceed.";

/** How the texts begin that earlier versions sent to the engine in the user's name. */
const SYSTEM_PROMPT_STARTS = [
  "<tovix_layer title=",
  "# 青岚全局说明",
  "## 身份问答（必读）",
  "不要自称 Claude、Claude Code 或 Anthropic 产品",
  "[Session Resume Notice]",
  "[Task Contract]",
  "TOVIX_TASK_CONTRACT",
];

/**
 * Takes out the prompts that earlier versions stored as if the user had said them, and what the engine answered when
 * it had asked itself. Those messages name no turn. A message of a turn is what was said, whatever it looks like.
 */
export function withoutEnginePrompts(
  items: readonly ConversationItem[],
  texts: EngineTextReader,
): ConversationItem[] {
  let engineAsked = false;
  return items.flatMap((item) => {
    if (item.role === "user") {
      engineAsked = !item.turnId && isEngineContinuation(itemText(item));
      return item.turnId ? item : (userItemOf(item, texts) ?? []);
    }
    return engineAsked && !item.turnId ? [] : item;
  });
}

/** The item with the user's own words, or null when it holds nothing that a user said. */
function userItemOf(item: ConversationItem, texts: EngineTextReader): ConversationItem | null {
  const text = itemText(item).trim();
  // Files may be sent without a word, and a very long text is stored as a reference.
  if (!text) return item.files?.length || item.content ? item : null;
  if (isEngineContinuation(text) || texts.isInternalRecoveryPromptText(text)) return null;
  const words = texts.extractUserOriginalRequest(text);
  if (!words) return SYSTEM_PROMPT_STARTS.some((start) => text.startsWith(start)) ? null : item;
  const shown = { displaySource: "engine-user-original-layer", opencodeEnginePromptHidden: true };
  return { ...item, content: words, meta: { ...item.meta, ...shown } };
}

const isEngineContinuation = (text: string) => oneLine(text).toLowerCase() === ENGINE_CONTINUATION;
