/*
 * Keeps one record per session for the current turn: first its admission, then the task core that
 * the ledger accepted. Binding comes first and opens the task's lifecycle; capture needs that
 * record, builds a core that fits, offers its snapshot to the registry and the core to the ledger,
 * and then moves the lifecycle to running. A registry failure only costs the core its registry id,
 * while a ledger failure refuses the turn unless an earlier start already stored a core.
 */
import type { RecoveryContext, TaskAdmission, TaskCore } from "../../../shared/records/index.ts";
import type { TurnFacts } from "../../../shared/turn/index.ts";
import { getLogger } from "../../base/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import type { TurnInput } from "../../store/index.ts";
import { failsOpen } from "../fail-open.ts";
import { TurnRecords } from "../task-turn.ts";
import type { TaskWork } from "../work.ts";
import { compareContextSources } from "./context-snapshot.ts";
import { buildFittingTaskCore, createTaskCoreEnvelope, isTaskCore } from "./envelope.ts";
import { createTaskAdmissionSnapshot } from "./references.ts";
import type { CoreSources } from "./sources.ts";

export interface CoreOfTurn {
  readonly admission: TaskAdmission;
  /** Null until the ledger has it. */
  taskCore: TaskCore | null;
}

/**
 * Failure is a value here, so the caller must test `ok` before it uses the core.
 */
export type TaskCorePersistResult =
  | {
      readonly ok: true;
      readonly taskCore: TaskCore;
      /** Null for a turn that continues no other. */
      readonly recoveryContext: RecoveryContext | null;
    }
  | { readonly ok: false; readonly reason: string };

interface Stores {
  readonly tasks: Pick<SessionManager["tasks"], "persistTaskContextSnapshot">;
  readonly turns: Pick<SessionManager["turns"], "persistTurnTaskCore">;
}
type Work = Pick<TaskWork, "taskRunOf" | "lifecycles">;

const log = getLogger("task-core-runtime");
/**
 * Wraps calls that may throw: the failure is logged and the caller goes on without an answer.
 */
const attempt = failsOpen("task-core-runtime");

/** Writes down what each turn is asked to do, before the engine sees it. */
export class TaskCores {
  readonly #stores: Stores;
  readonly #work: Work;
  readonly #current = new TurnRecords<CoreOfTurn>();

  constructor(stores: Stores, work: Work) {
    this.#stores = stores;
    this.#work = work;
  }

  /** Null between turns. */
  of(sessionId: string): CoreOfTurn | null {
    return this.#current.get(sessionId);
  }

  /**
   * Has to run before `captureAndPersistTaskCore` in the same turn. It takes `turnNow` as a
   * function because the record is kept against the turn as it stands later, not as it is now.
   * Without a run at this point, the admission's run id is "".
   */
  bindTurnAdmission(turnNow: () => TurnFacts, admitted: TurnInput, delivery: "direct" | "local"): void {
    const turn = turnNow();
    const admission = createTaskAdmissionSnapshot(admitted, this.#work.taskRunOf(turn.sessionId)?.id ?? "");
    this.#current.keep(turn.sessionId, turnNow, { admission, taskCore: null });
    const { scheduledTaskRunId, externalCommandId } = admitted;
    this.#work.lifecycles.ensureTaskLifecycle(turn, {
      status: "admitted",
      ...this.#agentIds(turn),
      metadata: { delivery, scheduledTaskRunId, externalCommandId },
    });
  }

  captureAndPersistTaskCore(turn: TurnFacts, sources: CoreSources): TaskCorePersistResult {
    const { sessionId, turnId } = turn;
    const current = this.of(sessionId);
    // Also catches a missing record, since undefined never equals the session id.
    if (current?.admission.sessionId !== sessionId) return refusal(turn, "TASK_CORE_BUILD_FAILED");
    const taskRun = this.#work.taskRunOf(sessionId);
    // The capture time is the start of the turn and not the clock, so it does not depend on how
    // long the building takes.
    const built = buildFittingTaskCore({
      ...sources,
      admission: current.admission,
      taskRun,
      capturedAt: turn.startedAt,
    });
    // A core must not name a registry entry that was not stored. It is made again from the same
    // snapshot without the id, which also gives it a new fingerprint.
    const offered = this.#register(built)
      ? built
      : createTaskCoreEnvelope(sources, built.contextSnapshot, "");

    const written = this.#stores.turns.persistTurnTaskCore(sessionId, turnId ?? "", offered);
    // A refused write is no failure yet: the row may hold the core of an earlier start, which then
    // replaces the one just built.
    const taskCore = written.ok ? offered : coreOfEarlierStart(written.turn);
    if (!taskCore) return refusal(turn, written.reason ?? "TASK_CORE_PERSIST_FAILED");
    // Set only after the ledger has answered, so `of` does not show a core that was merely built.
    current.taskCore = taskCore;
    // Uses the fingerprint of the core that counts, which may be the earlier one and not `built`.
    this.#work.lifecycles.transitionTaskLifecycle(turn, "running", {
      taskCoreFingerprint: taskCore.fingerprint,
      ...this.#agentIds(turn),
      metadata: { taskRunId: taskRun?.id ?? "", taskCoreTaskId: taskCore.taskId },
    });
    const source = sources.sourceTaskCore;
    // The comparison uses the fresh snapshot even when an earlier core is returned, so it tells of
    // the sources as they are at this start.
    return {
      ok: true,
      taskCore,
      recoveryContext: source ? compareContextSources(source, built.contextSnapshot) : null,
    };
  }

  /** The registry never fails a turn. */
  #register({
    sessionId,
    turnId,
    taskId,
    contextRegistryId,
    contextSnapshot,
    capturedAt,
  }: TaskCore): boolean {
    const entry = {
      registryId: contextRegistryId,
      taskId,
      turnId,
      snapshot: contextSnapshot,
      now: capturedAt,
    };
    // A throw and an answer that is not ok end the same way: a warning, and false for the caller
    // to act on.
    const answer = attempt("task context registry threw: %s", () =>
      this.#stores.tasks.persistTaskContextSnapshot(sessionId, entry),
    );
    if (answer?.ok) return true;
    const warning =
      "task context registry unavailable; continuing with in-memory snapshot: session=%s turn=%s reason=%s";
    log.warn(warning, sessionId, turnId, answer?.reason ?? "unknown");
    return false;
  }

  /**
   * The turn's own dispatch attempt wins over the lead attempt of the run's resume state. Without
   * either, the id is "".
   */
  #agentIds({ sessionId, dispatchAttemptId }: TurnFacts) {
    const run = this.#work.taskRunOf(sessionId);
    return {
      graphId: run?.agentGraphId ?? "",
      attemptId: dispatchAttemptId ?? run?.resumeState.leadAttemptId ?? "",
    };
  }
}

/**
 * A message that was prepared but never dispatched starts again, after a busy engine or a restart, with new ids and
 * times. Its first core cannot be replaced, and stays its own.
 */
function coreOfEarlierStart(row: TurnInput | null): TaskCore | null {
  // Any status but "admitted" gives null, so the caller refuses the turn. The stored core must
  // also have the right shape.
  const stored = row?.status === "admitted" ? row.taskCore : null;
  return isTaskCore(stored) ? stored : null;
}

/**
 * Logs and answers, but leaves the lifecycle alone: a refused turn does not get to "running" here.
 */
function refusal({ sessionId, turnId }: TurnFacts, reason: string): TaskCorePersistResult {
  log.error("task core persistence failed: session=%s turn=%s reason=%s", sessionId, turnId, reason);
  return { ok: false, reason };
}
