/*
 * Connects a runner to the core once, then turns its events into changes of resume ownership and
 * runner lifetime. A reported resume id is claimed for the runner's conversation, and a claim may
 * end the runner of whichever conversation loses. When such a runner was in the middle of a turn,
 * that turn is finalized as failed and the next dispatch follows. The one piece of state kept here
 * is the set of runners already bound.
 */
import { errorMessage, getLogger } from "../../base/index.ts";
import { buildResumeBinding, type ResumeBinding, type ResumeClaim } from "../../sessions/index.ts";
import type { TurnCore, TurnFinishMethods, TurnRunner } from "../model/index.ts";
import { textForEmptyEngineSession } from "../start/index.ts";

type Binding = Pick<
  TurnFinishMethods,
  "bindRunner" | "ingest" | "textForEmptyEngineSession" | "isTurnKept" | "_claimAgentResumeId"
>;

const log = getLogger("turn-orchestrator");

/** Ties runners to the conversations whose turns they run. */
export function createRunnerBinding(core: TurnCore): Binding {
  // Held weakly, so membership alone doesn't keep a discarded runner in memory.
  const boundRunners = new WeakSet<TurnRunner>();
  return {
    bindRunner(runner) {
      if (boundRunners.has(runner)) return;
      // Marked before any other call, so a nested bind of the same runner returns at once and its
      // listeners are attached only once.
      boundRunners.add(runner);
      runner.bindOrchestrator(core);
      // Pending turns are restored before the dispatch, so that the dispatch can take them into
      // account.
      core.restorePendingTurns(runner.sessionId);
      void core._dispatchNext(runner.sessionId);
      listenTo(core, runner);
    },

    ingest(sessionId, drafts) {
      for (const draft of drafts) core.runtimeEventRouter.applyDraft(sessionId, draft);
    },

    textForEmptyEngineSession: (sessionId, text) => textForEmptyEngineSession(core, sessionId, text),

    isTurnKept(sessionId, turnId) {
      const { sessionManager } = core.services;
      // The message is looked up under the first attempt's id, so a retry is judged by the message
      // its first attempt stored.
      return sessionManager.hasTurnMessage(sessionId, sessionManager.turns.firstAttemptOf(turnId), "user");
    },

    _claimAgentResumeId(sessionId, agentResumeId) {
      const { sessionManager, runnerPool } = core.services;
      const owner = sessionManager.findAgentResumeOwner(agentResumeId, sessionId);
      // A living owner wins: the claimant loses its stored id and its runner, while the owner is
      // left alone. An owner whose runner is absent or dead doesn't block, and the claim below
      // decides.
      if (owner && runnerPool.get(owner.id)?.isAlive()) {
        // Two conversations on one engine session would get each other's events.
        sessionManager.clearAgentResumeId(sessionId);
        endRunner(core, sessionId);
        return { ok: false, conflictOwnerId: owner.id, evictedSessionIds: [sessionId] };
      }
      const claim = sessionManager.claimAgentResumeId(
        sessionId,
        agentResumeId,
        resumeBindingOf(core, sessionId, agentResumeId),
      );
      // The claimant is skipped because its runner must survive its own claim. If A claims and the
      // evicted ids are A and B, only B's runner is ended.
      for (const evicted of claim.evictedSessionIds) if (evicted !== sessionId) endRunner(core, evicted);
      return claim;
    },
  };
}

function listenTo(core: TurnCore, runner: TurnRunner): void {
  const { sessionManager, runnerPool } = core.services;
  const { sessionId } = runner;
  runner.on("agent-resume-id", (agentResumeId: string) => {
    const claim: ResumeClaim = core._claimAgentResumeId(sessionId, agentResumeId);
    // After a refused claim the id doesn't belong to this conversation, so neither event may
    // announce it.
    if (!claim.ok) return;
    core._emit(sessionId, "session.hydrated", { agentResumeId });
    core._emit(sessionId, "resume.updated", { agentResumeId });
  });
  // The runner reports a failure that goes with it by itself, after this.
  runner.on(
    "engine-session-invalidated",
    ({ resetResume, errorCode = "", reason = "" }: InvalidatedSession) => {
      // The runner is terminated in either case; the flag decides only whether the stored resume
      // id goes as well.
      if (resetResume) sessionManager.clearAgentResumeId(sessionId);
      runnerPool.terminateSession(sessionId);
      log.warn(
        "engine session invalidated after recoverable failure: session=%s resetResume=%s error=%s reason=%s",
        sessionId,
        String(resetResume === true),
        errorCode,
        reason,
      );
    },
  );
}

type InvalidatedSession = {
  readonly resetResume?: boolean;
  readonly errorCode?: string;
  readonly reason?: string;
};

/**
 * Returns null when building throws, and the claim then goes ahead with a null binding instead of
 * failing.
 */
function resumeBindingOf(core: TurnCore, sessionId: string, agentResumeId: unknown): ResumeBinding | null {
  const { sessionManager, projectManager, skills } = core.services;
  try {
    const session = sessionManager.findById(sessionId);
    return buildResumeBinding({
      session,
      project: session && projectManager.find(session.projectId),
      activeSkillIds: session && skills.resolveSessionSkillIds(session),
      sessionManager,
      resumeId: String(agentResumeId ?? ""),
    });
  } catch (error) {
    log.warn("agent resume binding build failed open: %s", errorMessage(error));
    return null;
  }
}

const RESEND = "Connection refreshed. Please resend your message.";

/** A runner that is ended reports nothing more, so a turn that it still ran ends here. */
function endRunner(core: TurnCore, sessionId: string): void {
  // Read before the termination, since the pool can't be relied on to tell afterwards whether the
  // runner was busy.
  const wasBusy = core.services.runnerPool.get(sessionId)?.isBusy() === true;
  core.services.runnerPool.terminateSession(sessionId);
  // Read after the termination, so a turn that reached its end during it is not finalized a second
  // time.
  const { turnId, terminalEmitted, dispatchAttemptId } = core._state(sessionId);
  if (!wasBusy || !turnId || terminalEmitted || !dispatchAttemptId) return;
  // The next dispatch waits until the failed turn is finalized, but the caller doesn't wait: a
  // claim can return while this is still running.
  void core
    ._finalize(sessionId, "turn.failed", {
      failed: true,
      assistant: RESEND,
      errorCode: "RESUME_INVALID",
      retryable: true,
    })
    .then(() => core._afterTurnFinalized(sessionId));
}
