/*
 * Holds one state per conversation, created when first asked for, and sends events out in its
 * name. `_emit` is the gate before the event bus: it adds the turn's id and drops what comes after
 * the turn's end or lacks a turn it needs. Queue updates and engine notices go through it as well.
 * `snapshot` joins the state with the bus's recent events and the tasks' data into one picture for
 * the page.
 */
import type { TaskRunSummary, TurnSoFar } from "../../../shared/records/index.ts";
import {
  activityFromEngineNotice,
  appendTimelineNotice,
  sanitizeNoticeForIngest,
  setActivityLabel,
} from "../../../shared/turn/index.ts";
import { getLogger, storageFailureOf } from "../../base/index.ts";
import { compactTaskRun } from "../../tasks/index.ts";
import {
  compactQueueItem,
  createTurnState,
  type TurnCore,
  type TurnState,
  type TurnStateMethods,
} from "../model/index.ts";
import { isTerminalType, TURN_OPTIONAL_TYPES } from "./event-types.ts";

/**
 * The most task lifecycles that one snapshot asks the store for.
 */
const SNAPSHOT_LIFECYCLES = 20;

/** The conversations' turn states, and the events that go out in their name. */
export function createTurnStateMethods(
  core: Pick<TurnCore, "services" | "states" | keyof TurnStateMethods | "_restorePendingTurnsIntoState">,
): TurnStateMethods {
  const log = getLogger("turn-orchestrator");
  return {
    _state(sessionId) {
      const known = core.states.get(sessionId);
      if (known) return known;
      const state = createTurnState(sessionId);
      // Kept first: putting the waiting messages back asks for this very state.
      core.states.set(sessionId, state);
      core._restorePendingTurnsIntoState(sessionId, state);
      return state;
    },

    _emit(sessionId, type, payload, options = {}) {
      const state = core._state(sessionId);
      // Done before the checks below, so a notice refreshes the time of a starting turn even if
      // its event is then dropped.
      if (state.phase === "starting" && (type === "engine.notice" || type === "engine.warning"))
        state.updatedAt = Date.now();
      // Holds as long as the ended turn's id is still in the state, and also for events sent with
      // `turnId: null`. This is stricter than the bus, which lets some types follow an end.
      if (state.terminalEmitted && state.turnId && !isTerminalType(type)) return undefined;
      // Null is a choice here and sends the event without a turn; only a missing value falls back
      // to the current one.
      const turnId = options.turnId === undefined ? state.turnId : options.turnId;
      if (!turnId && !TURN_OPTIONAL_TYPES.has(type)) {
        log.debug("dropped orphan %s emit (no active turn)", type);
        return undefined;
      }
      const { source = "orchestrator" } = options;
      // The bus answers a list, which is empty if it held the event back, so the caller gets
      // undefined in that case too.
      return core.services.eventBus.emit(sessionId, { type, turnId, source, payload })[0];
    },

    _emitQueue(sessionId) {
      const state = core._state(sessionId);
      core._emit(sessionId, "queue.updated", { items: waitingItems(state) }, { turnId: state.turnId });
    },

    // Label and timeline are changed before the event goes out and stay changed if `_emit` drops
    // it. Without a turn the notice still reaches both, but not `state.notices`.
    _emitEngineNotice(sessionId, given) {
      if (!given) return;
      const notice = sanitizeNoticeForIngest(given);
      const state = core._state(sessionId);
      const { turnId } = state;
      const ts = Date.now();
      setActivityLabel(state, activityFromEngineNotice(notice));
      appendTimelineNotice(state, notice, ts);
      const type = notice.level === "warning" ? "engine.warning" : "engine.notice";
      if (turnId) state.notices.push({ type, turnId, source: "orchestrator", payload: { notice }, ts });
      core._emit(sessionId, type, { notice }, { turnId });
    },

    // Reads everything without an await, so no other work can change the state between two fields.
    snapshot(sessionId) {
      const state = core._state(sessionId);
      const { phase, turnId, outcomeUnknownTurns } = state;
      const queue = waitingItems(state);
      const { eventBus, tasks } = core.services;
      const task = tasks.taskOfTurn(sessionId);
      const taskRun = task.taskRun && compactTaskRun(task.taskRun);
      return {
        ok: true,
        sessionId,
        phase,
        turnId,
        canSend: phase === "idle",
        canInterrupt: phase !== "idle" && phase !== "finalizing",
        queueLength: queue.length,
        queue,
        outcomeUnknownTurns: [...outcomeUnknownTurns],
        runtime: eventBus.snapshot(sessionId),
        liveTurn: turnId
          ? { ...liveTurnOf(state, turnId, taskRun), subagents: tasks.subagentsOf(sessionId) }
          : null,
        taskRun,
        taskLifecycles: storedLifecycles(core, sessionId),
      };
    },
  };
}

/** One whose turn has begun stands in the conversation: a stop must not also give it back to the composer. */
const waitingItems = ({ queue, turnId }: TurnState) =>
  queue.filter((item) => !turnId || item.admittedTurnInput?.turnId !== turnId).map(compactQueueItem);

/** The page draws itself from snapshots, so they don't fail with the database. The user is told of that elsewhere. */
function storedLifecycles({ services }: Pick<TurnCore, "services">, sessionId: string) {
  try {
    return services.sessionManager.tasks.listTaskLifecycles(sessionId, { limit: SNAPSHOT_LIFECYCLES });
  } catch (error) {
    // Only a failure of the storage turns into an empty list. Any other error goes on to the
    // caller of `snapshot`.
    if (!storageFailureOf(error)) throw error;
    return [];
  }
}

/**
 * Lists such as `timeline` and `notices` are the state's own, not copies, so whoever gets the
 * result must not change them. The maps of tools and open requests become new arrays, in the order
 * of their insertion, though the records inside are still shared.
 */
function liveTurnOf(
  state: TurnState,
  turnId: string,
  taskRun: TaskRunSummary | null,
): Omit<TurnSoFar, "subagents"> {
  const { phase, startedAt, assistantText, thinkingText, contentBlocks, timeline } = state;
  const { protocolUnknown, processEvents, notices, activityLabel, usage } = state;
  return {
    turnId,
    phase,
    startedAt,
    assistantText,
    thinkingText,
    contentBlocks,
    timeline,
    protocolUnknown,
    processEvents,
    notices,
    activityLabel,
    usage,
    taskRun,
    tools: [...state.tools.values()],
    permissions: [...state.pendingPermissions.values()],
    questions: [...state.pendingQuestions.values()],
    hooks: [...state.pendingHooks.values()],
  };
}
