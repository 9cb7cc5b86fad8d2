/** One tool call of a turn, as far as it has come. */
export interface ToolFacts {
  readonly id: string;
  readonly name?: string;
  /** As the model wrote it. */
  readonly input?: Readonly<Record<string, unknown>>;
  readonly status?: string;
  readonly result?: unknown;
}

/**
 * What an area may know of a conversation's current turn. It is a view of this moment: ask again after a wait,
 * and compare `turnId` and `generation` before acting on the turn. An area answers with a result and keeps what it
 * must remember in a record of its own.
 */
export interface TurnFacts {
  readonly sessionId: string;
  /** Null between turns. */
  readonly turnId: string | null;
  /** Rises at every start of a turn in this conversation. */
  readonly generation: number;
  /** Who sent the message. Null until it is admitted. */
  readonly ownerScope: string | null;
  /** The message's place in the ledger. Null until it is admitted. */
  readonly admittedSeq: number | null;
  /** Null until the turn is handed to the engine. */
  readonly dispatchAttemptId: string | null;
  readonly startedAt: number;
  /** The user's own words, without what is put around them for the engine. */
  readonly userText: string;
  readonly assistantText: string;
  /** By call id. Between turns these are the last turn's. */
  readonly tools: ReadonlyMap<string, ToolFacts>;
  readonly scheduledRunId: string | null;
  /** The turn is a silent second attempt. */
  readonly wasRescueAttempt: boolean;
}
