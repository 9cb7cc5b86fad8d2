import type { TaskContract, ToolRecord } from "../../shared/records/index.ts";
import type { TurnFacts } from "../../shared/turn/index.ts";

/** What following a turn's work needs to know of it. A view of this moment, like all facts of a turn. */
export interface TaskTurn extends TurnFacts {
  readonly tools: ReadonlyMap<string, ToolRecord>;
  /** Null when it is not active. */
  readonly taskContract: TaskContract | null;
  /** By the turn's policy, else by its contract. */
  readonly taskType: string;
  readonly scheduledTaskId: string | null;
}

export type TaskTurnOf = (sessionId: string) => TaskTurn;

/** One record a conversation, which is gone when the turn that it was made in is over, however that ended. */
export class TurnRecords<Record> {
  readonly #kept = new Map<string, { readonly record: Record; isCurrent(): boolean }>();

  keep(sessionId: string, turnOf: (sessionId: string) => TurnFacts, record: Record): Record {
    const { turnId, generation } = turnOf(sessionId);
    const isCurrent = () => {
      const now = turnOf(sessionId);
      return now.turnId === turnId && now.generation === generation;
    };
    this.#kept.set(sessionId, { record, isCurrent });
    return record;
  }

  get(sessionId: string): Record | null {
    const kept = this.#kept.get(sessionId);
    if (kept?.isCurrent()) return kept.record;
    this.#kept.delete(sessionId);
    return null;
  }
}
