export { BlobLinks } from "./blob-links.ts";
export type { MessageEnvelope, MessageRole, NewMessage, StoredTurnRecord } from "./envelope.ts";
export { messageText, unpackEnvelope } from "./envelope.ts";
export { historyFlagKey } from "./flags.ts";
export {
  type ImportTarget,
  LegacyTranscriptImporter,
  type LegacyTranscriptPaths,
  type SweepCallbacks,
  type UnreadableTranscript,
} from "./legacy-import.ts";
export { MessageStore } from "./message-store.ts";
export type { MessagePage, PageOptions, RecentMessage, SessionSummary } from "./pages.ts";
export { clampLimit as clampPageLimit } from "./pages.ts";
export type { SearchHit } from "./search.ts";
