import type { IntentContract, SubagentRecord, TerminalEventType } from "../../shared/records/index.ts";
import type { RuntimeEvent } from "../../shared/runtime-events/index.ts";
import type { TurnFacts } from "../../shared/turn/index.ts";
import type { SessionManager } from "../sessions/index.ts";
import {
  createParentClosureRecoveryRuntime,
  type ParentClosureHost,
  type ParentClosureRecovery,
} from "./closure/index.ts";
import type { GraphStore } from "./graph/index.ts";
import {
  closeTaskOfLostTurn,
  type EmitEvent,
  markTaskResultDelivered,
  persistTaskResult,
  TaskLifecycles,
} from "./lifecycle/index.ts";
import {
  applyIntentContractToTaskRun,
  createTaskRunRuntime,
  type FollowedRun,
  type TaskRun,
  type TaskRunRuntime,
} from "./run/index.ts";
import {
  createSubagentRuntimeProjection,
  type SubagentProjection,
  type SubagentProjectionHost,
  type TurnSubagents,
} from "./subagents/index.ts";
import { type TaskTurnOf, TurnRecords } from "./task-turn.ts";

/** What the turns call to have their work followed. They make each runtime once, with their own way to their state. */
export interface TaskWorkServices {
  createTaskRunRuntime(turnOf: TaskTurnOf, workspaceOf: (sessionId: string) => string): TaskRunRuntime;
  createSubagentRuntimeProjection(host: SubagentProjectionHost): SubagentProjection;
  createParentClosureRecoveryRuntime(host: ParentClosureHost): ParentClosureRecovery;
  /** Of the conversation's current turn. */
  subagentsOf(sessionId: string): SubagentRecord[];
  /** After the run was completed. False for a turn without one, and when the store refused. */
  persistTerminalTaskResult(turn: TurnFacts, type: TerminalEventType): boolean;
  /** After the answer was stored, and before the turn's last event. */
  markTerminalTaskResultDelivered(
    turn: TurnFacts,
    type: TerminalEventType,
    stored: { readonly messageId: string; readonly persisted: boolean },
  ): void;
}

export interface TaskWork extends TaskWorkServices {
  readonly lifecycles: TaskLifecycles;
  /** Of the conversation's current turn; null between turns. */
  taskRunOf(sessionId: string): TaskRun | null;
  /** The model has sharpened what the current turn is to achieve. */
  refineTaskRun(sessionId: string, intentContract: IntentContract): void;
  /** An observer of the event bus. */
  closeTasksOfLostTurns(sessionId: string, events: readonly RuntimeEvent[]): void;
}

export function createTaskWork(needs: {
  readonly sessions: Pick<SessionManager, "tasks" | "turns">;
  readonly graphs: GraphStore;
  readonly emitEvent: EmitEvent;
}): TaskWork {
  const { sessions, graphs, emitEvent } = needs;
  const stores = sessions.tasks;
  const lifecycles = new TaskLifecycles(stores, emitEvent);
  const runs = new TurnRecords<FollowedRun>();
  const subagents = new TurnRecords<TurnSubagents>();
  const taskRunOf = (sessionId: string) => runs.get(sessionId)?.run ?? null;
  return {
    lifecycles,
    taskRunOf,
    createTaskRunRuntime: (turnOf, workspaceOf) =>
      createTaskRunRuntime(runs, turnOf, { lifecycles, graphs, emitEvent, workspaceOf }),
    createSubagentRuntimeProjection: (host) => createSubagentRuntimeProjection(subagents, host),
    createParentClosureRecoveryRuntime: (host) => createParentClosureRecoveryRuntime(sessions, host),

    subagentsOf: (sessionId) =>
      [...(subagents.get(sessionId)?.children.values() ?? [])].map(({ subagent }) => subagent.snapshot()),

    refineTaskRun(sessionId, intentContract) {
      const run = taskRunOf(sessionId);
      if (run) applyIntentContractToTaskRun(run, intentContract);
    },

    persistTerminalTaskResult(turn, type) {
      const run = taskRunOf(turn.sessionId);
      return run !== null && persistTaskResult(stores, turn, run, type);
    },

    markTerminalTaskResultDelivered(turn, terminalType, { messageId, persisted }) {
      const delivery = { terminalType, messageId, archived: messageId !== "", emitted: true } as const;
      const run = taskRunOf(turn.sessionId);
      if (run && persisted) markTaskResultDelivered(stores, run, delivery);
      lifecycles.markTaskLifecycleDelivered(turn, delivery);
    },

    closeTasksOfLostTurns(_sessionId, events) {
      for (const event of events) closeTaskOfLostTurn({ stores, lifecycles, graphs }, event);
    },
  };
}
