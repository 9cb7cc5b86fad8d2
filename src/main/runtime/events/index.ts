export {
  adaptOpencodeMessageItem,
  adaptOpencodeMessagesPage,
  assistantTextFromOpenCodeMessageItem,
} from "./conversation-adapter.ts";

export { classifyOpencodeEventOwnership, extractEventRouting } from "./ownership.ts";
export { addedMessageOf, markPromptParts, turnOfPrompt } from "./prompt-turn.ts";
export { reduceOpencodeRuntimeEvent } from "./reduce.ts";
export { createOpencodeRuntimeState, resetOpencodeRuntimeState } from "./state.ts";
export { engineFailureText, isOverflowError } from "./texts.ts";
export type * from "./types.ts";
