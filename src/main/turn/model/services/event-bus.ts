import type { RuntimeEvent, RuntimeEventType } from "../../../../shared/runtime-events/index.ts";

/** What an event belongs to beyond its conversation and turn, as far as it is known. */
export type EventContext = {
  readonly ownerScope?: string;
  readonly projectId?: string;
  readonly taskId?: string;
  readonly attemptId?: string;
};

/** An event before it is numbered. */
export type EventDraft = EventContext & {
  readonly type: RuntimeEventType;
  readonly turnId?: string | null;
  readonly source?: string;
  readonly payload?: object;
  readonly id?: string;
  readonly ts?: number;
};

/** The one way to the page, the stores and everyone who follows a conversation. */
export interface EventBus {
  /** Empty when the event came too late for its turn. Throws for an event that the contract doesn't know. */
  emit(sessionId: string, event: EventDraft): RuntimeEvent[];
  snapshot(sessionId: string): {
    readonly sessionId: string;
    readonly seq: number;
    readonly batchSeq: number;
    readonly recent: readonly RuntimeEvent[];
  };
  /** For a conversation whose last turns were removed: its recent events would bring them back to the page. */
  forgetRecent(sessionId: string): void;
}
