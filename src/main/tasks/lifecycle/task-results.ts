/*
 * Writes a run's result to the store, and separately how that result was delivered. Both functions
 * catch and log what the store throws, so a storage error doesn't break off the caller's work.
 * Only the first tells its caller whether the write succeeded.
 */
import type { TerminalEventType } from "../../../shared/records/index.ts";
import type { TurnFacts } from "../../../shared/turn/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { SessionManager } from "../../sessions/index.ts";
import type { TaskRun } from "../run/index.ts";
import type { Delivery } from "./task-lifecycles.ts";

type Stores = SessionManager["tasks"];

const log = getLogger("task-result-runtime");

/** Writes what came of a completed run, once. False when the store did not take it. */
export function persistTaskResult(
  stores: Stores,
  { dispatchAttemptId }: TurnFacts,
  { id: taskId, sessionId, turnId, resumeState, verification }: TaskRun,
  terminalType: TerminalEventType,
): boolean {
  // The turn's own dispatch attempt goes first, then the lead agent's attempt from the graph; null
  // when the run has neither.
  const attemptId = dispatchAttemptId ?? resumeState.leadAttemptId ?? null;
  try {
    const { ok, reason } = stores.persistTaskResult(sessionId, {
      taskId,
      turnId,
      attemptId,
      terminalType,
      verification,
    });
    // A refusal comes back as ok false with a reason, not as an exception, so it needs its own log
    // line.
    if (!ok)
      log.error("task result persistence failed: session=%s turn=%s reason=%s", sessionId, turnId, reason);
    return ok;
  } catch (error) {
    log.error(
      "task result persistence threw: session=%s turn=%s error=%s",
      sessionId,
      turnId,
      errorMessage(error),
    );
    return false;
  }
}

export function markTaskResultDelivered(
  stores: Stores,
  { sessionId, turnId }: TaskRun,
  delivery: Delivery,
): void {
  try {
    // The caller gets no sign of a failure here; the log line is its only trace.
    stores.markTaskResultDelivered(sessionId, turnId, delivery);
  } catch (error) {
    log.error(
      "task delivery persistence threw: session=%s turn=%s error=%s",
      sessionId,
      turnId,
      errorMessage(error),
    );
  }
}
