/*
 * Ends a turn when its runner reports that it is done or has failed. The two notify methods mark
 * the open turn as reported and start the matching handler without waiting for it. The handler
 * works out the terminal type and payload, prepares the parent closure recovery, finalizes the
 * turn and only then lets the recovery follow. What the later steps need from the turn's state is
 * read before `_finalize` is called. A handler that rejects ends in `endAnyway`, which finalizes
 * the turn as failed.
 */
import type { TerminalEventType } from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { inUserLanguage } from "../../preferences/index.ts";
import { normalizeAssistantOutput, sanitizeError } from "../../runtime/index.ts";
import { refuseParentClosure } from "../../tasks/index.ts";
import type {
  FinalizePayload,
  RunnerDone,
  TurnCore,
  TurnFailure,
  TurnFinishMethods,
  TurnState,
} from "../model/index.ts";
import { captureParentClosureSource } from "../recovery/index.ts";
import { classifyRunnerError, classifyTurnFailure } from "./failure/classify-failure.ts";
import { cutOffNotes, failureNotes, failureParams, GOES_ON, stallNotes } from "./failure/ending-notes.ts";
import { reportModelFailureDiagnostic } from "./failure/failure-diagnostics.ts";
import { collectFailureTextFromState } from "./failure/failure-text.ts";
import { appendIncompleteTurnSummary } from "./failure/incomplete-summary.ts";

type TurnEnds = Pick<
  TurnFinishMethods,
  "notifyRunnerDone" | "notifyRunnerError" | "_handleDone" | "_handleError"
>;

/**
 * The verdict on a done report. `failure` is set together with `turn.failed`; the stalled,
 * interrupted and completed ends carry null.
 */
interface RunnerEnd {
  readonly type: TerminalEventType;
  readonly payload: FinalizePayload;
  readonly failure: TurnFailure | null;
}

const log = getLogger("turn-orchestrator");

/** What the runner's two reports do: each ends the turn that it is about, and what follows an end comes after. */
export function createTurnEnds(core: TurnCore): TurnEnds {
  return {
    notifyRunnerDone: (sessionId, payload) =>
      endTurn(core, sessionId, payload, () => core._handleDone(sessionId, payload)),

    // An error report has no word on who stopped the turn, so it waits for its round unless the
    // core is closed.
    notifyRunnerError: (sessionId, message, attemptId, facts) =>
      endTurn(core, sessionId, { attemptId }, () => core._handleError(sessionId, message, attemptId, facts)),

    async _handleDone(sessionId, payload) {
      const state = core._state(sessionId);
      // A report on an attempt that is no longer the open one must not end the turn that runs now.
      if (!isAboutOpenTurn(state, payload.attemptId)) {
        // The runner is free now, which a waiting message may have been waiting for.
        void core._dispatchNext(sessionId);
        return;
      }
      const { turnId, legacyContextHydrated } = state;
      // Put on the state first, because the classification below is given the state along with the
      // payload.
      state.requiredToolResults = payload.requiredToolResults ?? [];
      // Text that was streamed stands in when the report brings no output of its own.
      const output = normalizeAssistantOutput(payload.output || state.assistantText).text;
      const end = runnerEndOf(core, state, payload, output);
      const { type, failure } = end;
      // Captured while the turn is still open. The same source is used for preparing the recovery
      // and, after the end, for carrying it out.
      const source = captureParentClosureSource(core, state, closureEndOf(type, payload), failure);
      core.parentClosures.prepareParentClosureRecovery(sessionId, source);
      // The first text that is not empty wins: what the state tells of a failure, then the output,
      // the reported error, the message, and last what the user gets to read.
      const raw =
        collectFailureTextFromState(state) ||
        output ||
        payload.error ||
        payload.message ||
        end.payload.assistant;
      // The tools are copied into an array before the turn is finalized, so later changes to the
      // map do not reach the procedure card.
      const procedure = { rawText: state.enginePayload?.rawText ?? "", tools: [...state.tools.values()] };

      // Started here but awaited further down: the diagnostic, the procedure card and the
      // hydration mark do not wait for it. `terminalMeta` runs before the call and also writes
      // duration and cost to the state.
      const ended = core._finalize(sessionId, type, { ...end.payload, ...terminalMeta(state, payload) });
      if (failure) {
        // Within this block `source` is the one from the report and hides the closure source of
        // the same name, which is needed again after it.
        const { source, exitCode, engineMessageId } = payload;
        const about = { source, exitCode, engineMessageId };
        reportModelFailureDiagnostic(core, sessionId, {
          source: "terminal_failed",
          turnId,
          raw: raw ?? "",
          classified: failure,
          payload: about,
        });
      }
      if (type === "turn.completed") void core._maybeRecordProcedureCard(sessionId, procedure);
      if (legacyContextHydrated && payload.engineMessageId) noteHydration(core, sessionId);
      // The closure may start a follow-up, so it has to find the turn finalized.
      await ended;
      await core._afterParentClosureTerminal(sessionId, source, { failed: failure !== null, failure });
    },

    async _handleError(sessionId, message, attemptId, facts = {}) {
      const state = core._state(sessionId);
      if (!isAboutOpenTurn(state, attemptId)) return;
      // An error after a stop counts as the stop. It takes the path of a done report, so that it
      // is not classified as a failure.
      if (state.answerCheck.signal.aborted) {
        await core._handleDone(sessionId, { attemptId, interruptedByUser: true });
        return;
      }
      const { turnId } = state;
      const failure = classifyRunnerError(message, facts);
      // The category falls back to an empty string, as it does in `failedEnd`.
      const { code: errorCode, category: errorCategory = "", retryable } = failure;
      const source = captureParentClosureSource(core, state, "incomplete", failure);
      core.parentClosures.prepareParentClosureRecovery(sessionId, source);
      reportModelFailureDiagnostic(core, sessionId, {
        source: "runner_error",
        turnId,
        raw: message,
        classified: failure,
      });
      // Parameters that came with the facts win over those derived from the message. Spreading
      // `false` adds no key, so `notes` is present only when the closure is not refused.
      await core._finalize(sessionId, "turn.failed", {
        failed: true,
        assistant: failure.message,
        errorCode,
        errorParams: facts.params ?? failureParams(errorCode, message),
        ...(refuseParentClosure(source) === null && { notes: [GOES_ON] }),
        errorCategory,
        retryable,
        error: message,
      });
      await core._afterParentClosureTerminal(sessionId, source, { failed: true, failure });
    },
  };
}

/** Many turns can end at the same moment. One that was stopped ends before whoever stopped it goes on. */
function endTurn(
  core: TurnCore,
  sessionId: string,
  { attemptId, interruptedByUser }: Pick<RunnerDone, "attemptId" | "interruptedByUser">,
  end: () => Promise<void>,
): void {
  const state = core._state(sessionId);
  // Set at once, before the handler gets its round, so that code running in between can see that
  // an end is on its way.
  if (isAboutOpenTurn(state, attemptId)) state.isEndReported = true;
  // Called directly, the handler runs up to its first await within this call. Through `loopRounds`
  // it may start later.
  const ended = interruptedByUser || core.isClosed ? end() : core.services.loopRounds.run(end);
  ended.catch((error) => endAnyway(core, sessionId, error));
}

/** A stopped turn's own report may come only when the next turn runs already. */
function isAboutOpenTurn(state: TurnState, attemptId: string | undefined): boolean {
  if (!state.turnId || state.terminalEmitted) return false;
  return !attemptId || attemptId === state.dispatchAttemptId;
}

/** The runner is done with the turn: whatever went wrong here, no other report will end it. */
async function endAnyway(core: TurnCore, sessionId: string, error: unknown): Promise<void> {
  const message = errorMessage(error);
  log.error("the end of a turn went wrong: session=%s %s", sessionId, message);
  // The user reads the sanitized message, while `error` keeps the text as it was thrown.
  await core._finalize(sessionId, "turn.failed", {
    failed: true,
    assistant: sanitizeError(message),
    errorCode: "TURN_END_FAILED",
    error: message,
  });
  core._afterTurnFinalized(sessionId);
}

/**
 * An interruption by the engine outweighs the type: even a completed turn then counts as
 * "interrupted". Failed and stalled turns both give "incomplete".
 */
function closureEndOf(type: RunnerEnd["type"], { engineInterrupted }: RunnerDone) {
  if (type === "turn.interrupted" || engineInterrupted) return "interrupted";
  return type === "turn.completed" ? "completed" : "incomplete";
}

/** Whether another turn takes up the task of this one, which has not completed it. */
function goesOnByItself(
  core: TurnCore,
  state: TurnState,
  payload: RunnerDone,
  failure: TurnFailure | null,
): boolean {
  // The end is not built yet, so its type is inferred: without a failure the callers are about to
  // report a stall.
  const end = closureEndOf(failure ? "turn.failed" : "turn.stalled", payload);
  return refuseParentClosure(captureParentClosureSource(core, state, end, failure)) === null;
}

function runnerEndOf(core: TurnCore, state: TurnState, payload: RunnerDone, output: string): RunnerEnd {
  // Normalizing can leave nothing of the output; the text as it was streamed is then kept.
  const assistant = output || state.assistantText;
  const stopped = {
    type: "turn.interrupted",
    payload: { interrupted: true, assistant },
    failure: null,
  } as const;
  // A stop named in the report is decided before anything is classified, so an error that comes
  // with it does not make the turn a failed one.
  if (payload.interruptedByUser || payload.userInterrupted) return stopped;
  const end = reportedEndOf(core, state, payload, output);
  // Stopped in its last moment, a turn has completed or is a stopped one: a failure would have it tried again.
  return end.type !== "turn.completed" && state.answerCheck.signal.aborted ? stopped : end;
}

function reportedEndOf(core: TurnCore, state: TurnState, payload: RunnerDone, output: string): RunnerEnd {
  const assistant = output || state.assistantText;
  // A stall is settled before classification, so an error in the same report does not turn it into
  // a failure.
  if (payload.stalled) {
    const goesOn = goesOnByItself(core, state, payload, null);
    const text = appendIncompleteTurnSummary(assistant, state, payload, goesOn);
    // The note holds only what was added. This relies on the text starting with the trimmed
    // answer: with "Half " the cut is at 4, not 5.
    const notes = stallNotes(state, text.slice(assistant.trim().length), goesOn);
    return { type: "turn.stalled", payload: { stalled: true, assistant: text, notes }, failure: null };
  }
  const failure = classifyTurnFailure(payload, output, state);
  return failure
    ? failedEnd(core, state, payload, output, failure)
    : finishedEnd(core, state, payload, assistant);
}

function failedEnd(
  core: TurnCore,
  state: TurnState,
  payload: RunnerDone,
  output: string,
  failure: TurnFailure,
): RunnerEnd {
  const text = failure.message || output || sanitizeError(collectFailureTextFromState(state));
  const retries = state.wasRescueAttempt ? core._rescueRetryCount(state.sessionId) : 0;
  // The notice directly follows the message, so `told` begins with `text` and the cut at
  // `text.length` below separates the two again.
  const told = text + core._rescueRetryNotice(state.sessionId, state.wasRescueAttempt);
  const goesOn = goesOnByItself(core, state, payload, failure);
  const whole = failure.suppressIncompleteSummary
    ? told
    : appendIncompleteTurnSummary(told, state, payload, goesOn);
  // `assistant` keeps the bare message; the retry notice and the summary travel in `closing`.
  return {
    type: "turn.failed",
    failure,
    payload: {
      failed: true,
      assistant: text,
      closing: whole.slice(text.length),
      errorCode: failure.code,
      errorParams: failureParams(failure.code, payload.error || collectFailureTextFromState(state)),
      notes: failureNotes(state, retries, goesOn),
      errorCategory: failure.category ?? "",
      retryable: failure.retryable,
      source: payload.source ?? "",
      exitCode: payload.exitCode ?? null,
    },
  };
}

/** A turn is not complete while files are to come of which nobody would tell the user. */
function finishedEnd(core: TurnCore, state: TurnState, payload: RunnerDone, assistant: string): RunnerEnd {
  const blockingProcessJobs = core.services.processJobs.findUnreportedWork(state);
  if (blockingProcessJobs.length === 0) {
    const resultFromCli = payload.resultFromCli === true;
    const notes = cutOffNotes(state);
    return { type: "turn.completed", payload: { assistant, resultFromCli, notes }, failure: null };
  }
  const code = "PROCESS_JOBS_RUNNING";
  const notice = inUserLanguage(code, { code });
  // An empty answer is dropped, so the notice does not begin with blank lines.
  const told = [assistant, notice].filter(Boolean).join("\n\n");
  const text = appendIncompleteTurnSummary(told, state, payload, goesOnByItself(core, state, payload, null));
  return {
    type: "turn.stalled",
    failure: null,
    payload: {
      stalled: true,
      assistant: text,
      notes: [{ code, text: text.slice(assistant.trim().length) }],
      blockingProcessJobs,
    },
  };
}

function terminalMeta(state: TurnState, { durationMs, totalCostUsd, engineMessageId }: RunnerDone) {
  // A reported duration wins, even 0. Otherwise it is measured: started at 1000 and ended at 1750
  // gives 750. The floor of 0 covers a clock that was set back, and without a start time the state
  // keeps its value.
  if (Number.isFinite(durationMs)) state.durationMs = durationMs ?? null;
  else if (state.startedAt > 0) state.durationMs = Math.max(0, Date.now() - state.startedAt);
  if (Number.isFinite(totalCostUsd)) state.totalCostUsd = totalCostUsd ?? null;
  return {
    durationMs: state.durationMs,
    totalCostUsd: state.totalCostUsd,
    engineMessageId: engineMessageId ?? null,
  };
}

/**
 * Without a runner in the pool, or one without a resume id, the hydration is marked with null.
 */
function noteHydration({ services }: TurnCore, sessionId: string): void {
  const engineSessionId = services.runnerPool.get(sessionId)?.agentResumeId ?? null;
  services.sessionManager.markLegacyContextHydrated(sessionId, engineSessionId);
}
