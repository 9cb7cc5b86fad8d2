/*
 * Routes what happens in a conversation to the FollowedRun of its current turn. Work that arrives
 * without a run makes one through ensure, whereas notices, answers and completion only use a run
 * that is already there. Runs live in the TurnRecords handed in; the one thing remembered here
 * across turns is each conversation's failed tests, against which the next completion is judged.
 */
import type {
  EngineNotice,
  TaskContract,
  TerminalEventType,
  ToolRecord,
} from "../../../shared/records/index.ts";
import type { FailedTests } from "../../evidence/index.ts";
import type { TaskTurnOf, TurnRecords } from "../task-turn.ts";
import {
  attempt,
  type EndFacts,
  FollowedRun,
  type ProgressFacts,
  type RunCollaborators,
} from "./followed-run.ts";
import type { NoticeEventType } from "./liveness.ts";
import { createTaskRun, markTaskPhase, mergeResumeState } from "./task-run.ts";
import type { ResumeState } from "./types.ts";
import { failedTestsAfter } from "./verification.ts";

/**
 * Follows the work of each conversation's turn as a task. A turn that did not begin with a run gets one at its first
 * tool call, plan, activity or request to the user. Nothing here throws, and nothing happens between turns.
 */
export interface TaskRunRuntime {
  /** Does nothing when the turn has a run already. */
  begin(sessionId: string, objective: string, options?: { readonly localAssistant?: boolean }): void;
  markProgress(sessionId: string, phase: string, label: string, facts?: ProgressFacts): void;
  markAwaitingUser(sessionId: string, code: string, message: string): void;
  /** No request of the turn waits for the user any more. */
  markUserAnswered(sessionId: string): void;
  /** For a tool call that has ended. */
  addEvidence(sessionId: string, tool: ToolRecord): void;
  updatePlanFromTodos(sessionId: string, todos: readonly unknown[]): void;
  updateLivenessFromNotice(sessionId: string, notice: EngineNotice, eventType: NoticeEventType): void;
  /** Once a turn, also for one without a run: its lifecycle ends here too. */
  complete(sessionId: string, terminalType: TerminalEventType, facts: EndFacts): void;
}

/**
 * A scheduled run, an active contract or any rigor other than "fast" is enough on its own. Other
 * turns start without a run and get one only once there is work to follow, so a plain answer may
 * end without any.
 */
export function shouldBeginTaskRunAtTurnStart(turn: {
  readonly taskContract: TaskContract | null;
  readonly turnPolicy: { readonly rigor: string };
  readonly scheduledTask: { readonly runId: string | null } | null;
}): boolean {
  return Boolean(turn.scheduledTask?.runId || turn.taskContract?.active || turn.turnPolicy.rigor !== "fast");
}

export function createTaskRunRuntime(
  runs: TurnRecords<FollowedRun>,
  turnOf: TaskTurnOf,
  collaborators: RunCollaborators,
): TaskRunRuntime {
  /** By conversation. */
  const failedTests = new Map<string, FailedTests>();

  // Gives null between turns, when there is no turn id. It doesn't look for an existing run:
  // callers check that first, or the turn would get a second one.
  function begin(sessionId: string, objective: string, localAssistant = false): FollowedRun | null {
    const { turnId, taskContract, startedAt, ownerScope, scheduledRunId, scheduledTaskId } =
      turnOf(sessionId);
    if (!turnId) return null;
    const intentContract = taskContract?.intentContract;
    const run = createTaskRun({ sessionId, turnId, objective, intentContract, startedAt });
    if (scheduledRunId)
      mergeResumeState(run, { scheduledTaskId: scheduledTaskId ?? "", scheduledTaskRunId: scheduledRunId });
    // Set before the run is announced, like the ids of the scheduled task above, so that the
    // announcement already finds them in the run.
    if (localAssistant) markTaskPhase(run, "local_assistant", "Preparing local assistant response");
    // Kept before it is announced, so that anything that looks up the turn's run during the
    // announcement finds this one.
    const followed = runs.keep(sessionId, turnOf, new FollowedRun(run, collaborators));
    followed.announce(ownerScope ?? `session:${sessionId}`);
    return followed;
  }

  // The user's text serves as the objective, since work that arrives unannounced brings none.
  // createdBy is written only for a run made here; an existing run keeps what it has.
  function ensure(sessionId: string, createdBy: ResumeState["createdBy"]): FollowedRun | null {
    const known = runs.get(sessionId);
    if (known) return known;
    const followed = begin(sessionId, turnOf(sessionId).userText);
    if (followed) mergeResumeState(followed.run, { createdBy });
    return followed;
  }

  return {
    begin: (sessionId, objective, options) =>
      attempt(
        "TaskRun begin failed: %s",
        () => runs.get(sessionId) ?? begin(sessionId, objective, options?.localAssistant),
      ),

    markProgress: (sessionId, phase, label, facts = {}) =>
      attempt("TaskRun progress failed: %s", () =>
        ensure(sessionId, "tool_or_progress")?.markProgress(phase, label, facts),
      ),

    markAwaitingUser: (sessionId, code, message) =>
      attempt("TaskRun awaiting-user mark failed: %s", () =>
        ensure(sessionId, "awaiting_user")?.markAwaitingUser(code, message),
      ),

    // Uses get rather than ensure: without a run nothing was waiting, and an answer is no reason
    // to make one.
    markUserAnswered: (sessionId) => runs.get(sessionId)?.markUserAnswered(),

    addEvidence: (sessionId, tool) =>
      attempt("TaskRun evidence failed: %s", () => ensure(sessionId, "tool_evidence")?.addEvidence(tool)),

    updatePlanFromTodos: (sessionId, todos) =>
      attempt("TaskRun plan fusion failed: %s", () =>
        ensure(sessionId, "todo_updated")?.updatePlanFromTodos(todos),
      ),

    // A sign of life isn't work, so a notice for a turn without a run is dropped.
    updateLivenessFromNotice: (sessionId, notice, eventType) =>
      attempt("TaskRun liveness update failed: %s", () =>
        runs.get(sessionId)?.updateLivenessFromNotice(notice, eventType),
      ),

    complete: (sessionId, type, facts) =>
      attempt("TaskRun completion failed: %s", () => {
        const turn = turnOf(sessionId);
        const followed = runs.get(sessionId);
        if (followed) {
          // The run is judged against the failures of earlier turns before its own replace them.
          // In the other order, a turn's first failing test would be compared with itself.
          followed.complete(turn, type, facts, failedTests.get(sessionId));
          const failed = failedTestsAfter(followed.run.evidence);
          // When the evidence yields nothing, the earlier entry stays, so a turn without tests in
          // between doesn't wipe out what is known.
          if (failed) failedTests.set(sessionId, failed);
        } else
          collaborators.lifecycles.endTaskLifecycle(turn, type, {
            outcomeUnknown: facts.outcomeUnknown === true,
          });
      }),
  };
}
