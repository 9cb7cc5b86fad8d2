import type { EventDraft, RuntimeEventType } from "../../shared/runtime-events/index.ts";
import type { CheckpointComponentData, RuntimeCheckpointStore, StoredCheckpoint } from "../store/index.ts";
import type { CapturedComponent } from "./file-components.ts";

/** The record of a conversation, as far as a fork names it. */
export type ForkedSession = { readonly id: string; readonly [field: string]: unknown };

export type RestoreRequest = {
  readonly checkpointId: string;
  readonly sessionId: string;
  readonly workspacePath: string;
  readonly safetyCheckpointId?: string;
  /** The turn whose state the safety checkpoint holds. */
  readonly currentTurnId?: string;
};

type Component = Pick<CheckpointComponentData, "type" | "refId">;

export type CheckpointEvent = EventDraft<Extract<RuntimeEventType, `checkpoint.${string}`>>;

/** What the service needs of others. Without an adapter, what it would take back or copy is left out or refused. */
export interface RuntimeCheckpointServiceOptions {
  readonly store: RuntimeCheckpointStore;
  /** All or nothing, over the database that holds both the checkpoints and the transcript. */
  runInTransaction<Result>(work: () => Result): Result;
  readonly hooks?: {
    run(
      event: "checkpoint.before" | "checkpoint.after" | "checkpoint.restore",
      payload: Record<string, unknown>,
    ): Promise<{ readonly allow: boolean; readonly reason?: string }>;
  } | null;
  emit?(event: CheckpointEvent): void;
  /** Takes the engine's conversation back to right after that message: it stays, and what followed goes. */
  revertEngine?(
    sessionId: string,
    checkpoint: Pick<StoredCheckpoint, "turnId" | "engineMessageId">,
  ): Promise<boolean>;
  unrevertEngine?(sessionId: string): Promise<unknown>;
  /** Removes what the transcript holds after that turn; the turn stays. See `deleteMessagesAfterTurn`. */
  rewindSession?(sessionId: string, turnId: string): unknown;
  /** Makes a conversation that goes on from the checkpoint's turn. */
  createForkSession?(fork: {
    readonly sourceSessionId: string;
    readonly checkpoint: StoredCheckpoint;
    readonly title?: string;
  }): Promise<ForkedSession>;
  /** These two know every component that is not a file. */
  captureComponent?(component: Component, request: RestoreRequest): Promise<CapturedComponent>;
  restoreComponent?(component: CheckpointComponentData, request: RestoreRequest): Promise<unknown>;
  now?(): number;
}
