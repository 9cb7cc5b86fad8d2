export type { AppendableEvent, StoredRuntimeEvent } from "./event-rows.ts";

export type { ProjectedConversationItem } from "./projected-conversation.ts";
export { RuntimeEventStore } from "./runtime-event-store.ts";
export type { TurnProjection } from "./turn-projection.ts";
