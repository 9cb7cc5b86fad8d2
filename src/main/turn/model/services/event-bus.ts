import type {
  EventDraft,
  RecentEvents,
  RuntimeEvent,
  RuntimeEventPayload,
  RuntimeEventType,
} from "../../../../shared/runtime-events/index.ts";

/** Emits in the name of the conversation's current turn. Answers nothing when the event came too late for it. */
export type EmitForTurn = <Type extends RuntimeEventType>(
  sessionId: string,
  type: Type,
  payload: RuntimeEventPayload<Type>,
  /** `turnId`, also null, replaces the current one. */
  options?: { readonly turnId?: string | null; readonly source?: string },
) => RuntimeEvent | undefined;

/** The one way to the page, the stores and everyone who follows a conversation. */
export interface EventBus {
  /** Empty when the event came too late for its turn. Throws for an event that the contract doesn't know. */
  emit<Type extends RuntimeEventType>(sessionId: string, event: EventDraft<Type>): RuntimeEvent[];
  snapshot(sessionId: string): RecentEvents;
  /** For a conversation whose last turns were removed: its recent events would bring them back to the page. */
  forgetRecent(sessionId: string): void;
}
