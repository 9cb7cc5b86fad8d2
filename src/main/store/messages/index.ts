export { BlobLinks } from "./blob-links.ts";
export { currentTurnRecord } from "./earlier-forms.ts";
export type { MessageEnvelope, MessageRole, NewMessage } from "./envelope.ts";
export { messageText, readEnvelope, rowOfMessage, terminalOf, turnIdOf, unpackEnvelope } from "./envelope.ts";
export { historyFlagKey, readFlag, removeFlag, writeFlag } from "./flags.ts";
export {
  LegacyTranscriptImporter,
  type UnreadableTranscript,
} from "./legacy-import.ts";
export { MessageStore } from "./message-store.ts";
export type { MessagePage, PageOptions } from "./pages.ts";
export {
  clampLimit as clampPageLimit,
  latestTimeBefore,
  readRecent as readRecentMessages,
} from "./pages.ts";
