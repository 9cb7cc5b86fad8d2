import type { RuntimeEventPayload } from "./payloads.ts";
import type { RuntimeEventType } from "./runtime-contract.ts";

/** One event of one type. `seq` rises by one for each event of a session, also across restarts. */
export type RuntimeEventOf<Type extends RuntimeEventType> = {
  schemaVersion: number;
  id: string;
  type: Type;
  sessionId: string;
  /** Null only for the types that the contract lists as turn-optional. */
  turnId: string | null;
  seq: number;
  /** Milliseconds since the epoch. */
  ts: number;
  /** Who emitted it: "orchestrator", "task-run", "turn_archive" and so on. */
  source: string;
  payload: RuntimeEventPayload<Type>;
  ownerScope?: string;
  projectId?: string;
  taskId?: string;
  attemptId?: string;
};

/** Any runtime event; comparing `type` narrows the payload. */
export type RuntimeEvent = { [Type in RuntimeEventType]: RuntimeEventOf<Type> }[RuntimeEventType];

/** What the page receives in one push: a session's new events in `seq` order. */
export type RuntimeEventBatch = {
  sessionId: string;
  /** 1 for a session's first batch in this run of the application, rising by 1. */
  batchSeq: number;
  events: readonly RuntimeEvent[];
};

/** What an event belongs to beyond its conversation and turn, as far as it is known. */
export type EventContext = {
  readonly ownerScope?: string;
  readonly projectId?: string;
  readonly taskId?: string;
  readonly attemptId?: string;
};

/** An event before it is numbered. */
export type EventDraft<Type extends RuntimeEventType = RuntimeEventType> = {
  [Each in Type]: EventContext & {
    readonly type: Each;
    readonly payload: RuntimeEventPayload<Each>;
    readonly turnId?: string | null;
    readonly source?: string;
    readonly id?: string;
    readonly ts?: number;
  };
}[Type];

/** The latest events of a conversation, as far as they are still held. */
export type RecentEvents = {
  readonly sessionId: string;
  readonly seq: number;
  readonly batchSeq: number;
  readonly recent: readonly RuntimeEvent[];
};
