export { compactRuntimeEventForPersistence } from "./compaction/compact-event.ts";
export type { AppendableEvent, StoredRuntimeEvent } from "./event-rows.ts";
export type { CompactionOptions, CompactionReport } from "./payload-maintenance.ts";
export type { ProjectedConversationItem } from "./projected-conversation.ts";
export { RuntimeEventStore } from "./runtime-event-store.ts";
export type { TurnProjection, TurnProjectionStatus } from "./turn-projection.ts";
export type { ProjectedUserMessage } from "./user-messages.ts";
