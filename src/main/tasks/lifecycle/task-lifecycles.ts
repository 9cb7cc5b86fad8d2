import type { TerminalEventType } from "../../../shared/records/index.ts";
import type { EventDraft, RuntimeEventType } from "../../../shared/runtime-events/index.ts";
import type { TurnFacts } from "../../../shared/turn/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import type {
  EnsureTaskLifecycleInput,
  TaskLifecycleIdentity,
  TaskLifecycleRecord,
  TaskLifecycleStatus,
  TaskVerificationStatus,
  TransitionTaskLifecycleInput,
} from "../../store/index.ts";
import { failsOpen } from "../fail-open.ts";

/** Takes complete events, past the emitter of the turns. */
export type EmitEvent = <Type extends RuntimeEventType>(
  sessionId: string,
  event: EventDraft<Type>,
) => unknown;

type Turn = Pick<TurnFacts, "sessionId" | "turnId">;
type Stores = SessionManager["tasks"];
type Patch<Input> = Omit<Input, keyof TaskLifecycleIdentity>;
type Answer = ReturnType<Stores["transitionTaskLifecycle"]>;

interface Verdict {
  readonly verification: {
    readonly status: TaskVerificationStatus | "not_verified";
    readonly reason: string;
  };
  readonly graphId?: string;
  readonly attemptId?: string;
}

/** How an answer reached its conversation. */
export interface Delivery {
  readonly terminalType: TerminalEventType;
  /** "" when the turn left no message. */
  readonly messageId: string;
  readonly archived: boolean;
  readonly emitted: true;
}

const WITHOUT_RUN: Verdict = {
  verification: { status: "not_required", reason: "ordinary_turn_without_task_run" },
};

const attempt = failsOpen("task-lifecycle-runtime");

/**
 * The stored way of each turn from admission to delivery. Its task id is the turn's id, since it exists before any
 * task run. Every change that the store accepts is announced; one that it refuses changes nothing. Nothing throws.
 */
export class TaskLifecycles {
  readonly #stores: Stores;
  readonly #emitEvent: EmitEvent;

  constructor(stores: Stores, emitEvent: EmitEvent) {
    this.#stores = stores;
    this.#emitEvent = emitEvent;
  }

  ensureTaskLifecycle(turn: Turn, patch: Patch<EnsureTaskLifecycleInput>): void {
    this.#write(turn, (turnId) => this.#stores.ensureTaskLifecycle(turn.sessionId, { ...patch, turnId }));
  }

  transitionTaskLifecycle(
    turn: Turn,
    status: TaskLifecycleStatus,
    patch: Omit<Patch<TransitionTaskLifecycleInput>, "status"> = {},
  ): void {
    this.#write(turn, (turnId) =>
      this.#stores.transitionTaskLifecycle(turn.sessionId, { ...patch, turnId, status }),
    );
  }

  /** `verdict` is that of the turn's task run, if it has one. */
  endTaskLifecycle(
    turn: Turn,
    terminalType: TerminalEventType,
    {
      outcomeUnknown,
      verdict = WITHOUT_RUN,
    }: { readonly outcomeUnknown: boolean; readonly verdict?: Verdict },
  ): void {
    if (terminalType === "turn.completed") {
      const { status } = verdict.verification;
      this.transitionTaskLifecycle(turn, "verifying");
      this.transitionTaskLifecycle(turn, status === "not_verified" ? "unverified" : status, verdict);
    } else if (outcomeUnknown || terminalType === "turn.stalled") {
      const reason = outcomeUnknown ? "dispatch_outcome_unknown" : "stalled";
      this.transitionTaskLifecycle(turn, "outcome_unknown", { metadata: { terminalType, reason } });
    } else {
      const status = terminalType === "turn.interrupted" ? "cancelled" : "failed";
      this.transitionTaskLifecycle(turn, status, { metadata: { terminalType } });
    }
  }

  /** Whatever the status: the end of a failed turn is delivered too. */
  markTaskLifecycleDelivered(turn: Turn, delivery: Delivery): void {
    this.#write(turn, (turnId) =>
      this.#stores.markTaskLifecycleDelivered(turn.sessionId, { turnId, delivery }),
    );
  }

  #write({ turnId }: Turn, change: (turnId: string) => Answer): void {
    if (!turnId) return;
    attempt("task lifecycle not changed: %s", () => {
      const answer = change(turnId);
      if (answer.ok && !answer.idempotent) this.#emitLifecycle(answer.lifecycle);
    });
  }

  #emitLifecycle(lifecycle: TaskLifecycleRecord): void {
    const { sessionId, turnId, taskId, status, version, deliveryStatus, verification, delivery } = lifecycle;
    const { graphId, attemptId, checkpointId, processJobId } = lifecycle;
    const links = { graphId, attemptId, checkpointId, processJobId };
    this.#emitEvent(sessionId, {
      type: "task.lifecycle.updated",
      turnId,
      source: "task-lifecycle",
      payload: { taskId, status, version, deliveryStatus, ...links, verification, delivery },
    });
  }
}
