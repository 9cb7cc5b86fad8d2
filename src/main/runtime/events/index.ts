export {
  adaptOpencodeMessageItem,
  adaptOpencodeMessagesPage,
  assistantTextFromOpenCodeMessageItem,
} from "./conversation-adapter.ts";
export { coalesceAssistantMessageRuns } from "./message-runs.ts";
export { classifyOpencodeEventOwnership, DIRECTORY_EVENT_TYPES, extractEventRouting } from "./ownership.ts";
export { reduceOpencodeRuntimeEvent, SILENT_EVENTS } from "./reduce.ts";
export { hasBundledGuide } from "./skill-fallback.ts";
export { createOpencodeRuntimeState, resetOpencodeRuntimeState } from "./state.ts";
export { stringifyToolOutput } from "./texts.ts";
export type * from "./types.ts";
