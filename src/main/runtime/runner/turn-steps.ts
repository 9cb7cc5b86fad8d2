/*
 * Builds the one object through which the steps of a turn reach each other, the engine and the
 * orchestrator. Prompts go out through the engine's view, drafts and the final report go to the
 * orchestrator, and the steps that end a turn are bound to this object. History recovery,
 * sub-agents and liveness are made along with it and get callbacks that lead back into it, so
 * progress or a failure seen by one of them acts on the whole turn. The shared state lies in the
 * turn record, whose `open` flag guards what must not happen after the end.
 */
import type { RuntimeDraft } from "../events/index.ts";
import { SENDING_TOOLS } from "../policy/index.ts";
import { failureText, log } from "./background.ts";
import type { RunnerCollaborators } from "./collaborators.ts";
import { armPromptAcceptanceCheck } from "./dispatch-checks.ts";
import { failForOverflow, takeEngineRetry } from "./engine-retries.ts";
import { failTurn } from "./fail-turn.ts";
import { createOpencodeHistoryRecovery } from "./history-recovery.ts";
import { createOpencodeTurnLiveness } from "./liveness.ts";
import { readMailNamed } from "./mail-looks.ts";
import type { PermissionGrants } from "./permission-grants.ts";
import { createRequiredToolCompletionState } from "./required-tool-state.ts";
import type { RunningTurn } from "./running-turn.ts";
import { armIdleProbe, completeTurn, scheduleCompleteTurn, settleTurn } from "./settle.ts";
import type { EngineBinding } from "./start.ts";
import type { EngineStop } from "./stop.ts";
import { grantSubagentIdentity } from "./subagent-identity.ts";
import { createOpencodeSubagentRuntime } from "./subagents.ts";
import { livenessConfig, type RunnerTiming } from "./timing.ts";
import { scheduleTransientFailureRecovery } from "./transient-recovery.ts";
import type { Turn } from "./turn.ts";
import type { RunnerOrchestrator } from "./types.ts";
import {
  answerUnasked,
  factsForCard,
  followCard,
  judgeForTurn,
  lookAtMail,
  refuseUnasked,
} from "./user-requests.ts";

/**
 * All of this is spread into the running turn first, so a member that the turn defines itself
 * would replace one of the same name.
 */
export interface TurnSurroundings {
  readonly sessionId: string;
  readonly timing: RunnerTiming;
  readonly engine: EngineBinding;
  readonly stop: EngineStop;
  readonly collaborators: RunnerCollaborators;
  readonly grants: PermissionGrants;
  getOrchestrator(): RunnerOrchestrator | null;
  /** The engine runs but no longer answers. */
  onEngineHung(error: Error): void;
}

/** Joins the steps of a turn. */
export function createRunningTurn(turn: Turn, surroundings: TurnSurroundings): RunningTurn {
  // The function is called on its own below, so an implementation of it can't rely on `this`.
  const { sessionId, timing, engine, stop, getOrchestrator } = surroundings;
  const { attemptId } = turn.payload;
  // The view is looked up at each call, so the collaborators made once below follow the binding
  // when its view changes or is null.
  const getServer = () => engine.view;
  const ingest = (drafts: readonly RuntimeDraft[]) => {
    // Drafts are dropped while there is no orchestrator; nothing stores them for later.
    if (drafts.length > 0) getOrchestrator()?.ingest(sessionId, drafts);
  };

  // The members name `run` only inside functions that are called later. Reading it while this
  // literal is still being built would throw, since the constant has no value yet.
  const run: RunningTurn = {
    ...surroundings,
    turn,
    requiredTools: createRequiredToolCompletionState(turn.payload.requiredSuccessfulTools),

    ingest,
    // The attempt's id stands last, so it replaces one that the payload brings along.
    notifyDone: (payload) => getOrchestrator()?.notifyRunnerDone(sessionId, { ...payload, attemptId }),
    notifyError: (message, facts) =>
      getOrchestrator()?.notifyRunnerError(sessionId, message, attemptId, facts),
    // Without an orchestrator a turn counts as not kept, while the text for an empty session goes
    // on unchanged.
    isTurnKept: (turnId) => getOrchestrator()?.isTurnKept(sessionId, turnId) ?? false,
    textForEmptyEngineSession: (text) =>
      getOrchestrator()?.textForEmptyEngineSession(sessionId, text) ?? text,

    async getSessionStatus() {
      try {
        // A missing view and a failed read both give "unknown" and no rejection. Callers that test
        // for "idle" then don't take the engine for finished: the transient recovery, for one,
        // polls again until its time is up.
        return (await engine.view?.getSessionStatus()) ?? "unknown";
      } catch (error) {
        log.warn("opencode session status read failed: %s", failureText(error));
        return "unknown";
      }
    },
    markAccepted(source) {
      // The draft goes out once in a turn, whichever source reports first. A replay doesn't reset
      // the flag, so it raises no second one; the result tells the caller whether this call was
      // the first.
      if (!turn.open || turn.turnAcceptedEmitted) return false;
      turn.turnAcceptedEmitted = true;
      ingest([{ type: "turn.accepted", source: "opencode", payload: { status: "thinking", source } }]);
      return true;
    },
    async sendPrompt(view, prompt) {
      // This check also counts: each call during an open turn adds one to `promptsPosted`. After
      // the end it answers false and counts nothing.
      const isWanted = () => {
        if (turn.open) turn.promptsPosted += 1;
        return turn.open;
      };
      // The engine takes its system text from the latest prompt: a steer or a correction without it would end the role.
      const { characterContext, guidance = "" } = turn.pendingPromptPayload ?? {};
      const role = characterContext ? { characterContext, guidance } : {};
      // Fields of `prompt` win over those of the role, and the turn's id and the check stand last
      // so that no prompt can replace them.
      const post = view.sendPrompt({ ...role, ...prompt, turnId: turn.payload.turnId, isWanted });
      // This promise fulfils whether the post succeeds or fails, so whoever waits for
      // `promptPosts` learns only that the post is over. The error itself reaches the caller
      // through the await of `post` below.
      const ended = post.then(
        () => undefined,
        () => undefined,
      );
      turn.promptPosts.add(ended);
      try {
        await post;
      } finally {
        turn.promptPosts.delete(ended);
      }
    },
    noteProgress() {
      // A late event must not start the waits again for a turn that is over.
      if (!turn.open) return;
      turn.sawActivity = true;
      run.liveness.armResponseTimer();
      run.liveness.armProgressNoticeTimer();
      armIdleProbe(run);
    },
    expectAcceptance: () => armPromptAcceptanceCheck(run),
    endEngineWork: async () => {
      // Without a view there is nothing to stop, and the promise fulfils at once.
      if (engine.view) await stop.end(engine.view, turn);
    },

    scheduleComplete: (payload) => scheduleCompleteTurn(run, payload),
    complete: (payload) => completeTurn(run, payload),
    settle: (payload) => settleTurn(run, payload),
    fail: (message, cause, options = {}) => failTurn(run, message, cause, options),
    recoverLater: (message, cause) => scheduleTransientFailureRecovery(run, message, cause),

    history: createOpencodeHistoryRecovery({
      getServer,
      getTurnStartedAt: () => (turn.open ? turn.turnStartedAt : 0),
      getPendingPromptPayload: () => turn.pendingPromptPayload,
      getSessionStatus: () => run.getSessionStatus(),
      getSyncTimeoutMs: () => timing.STALLED_HISTORY_SYNC_MS,
      onSupplementalOutput({ official }) {
        // Some of it may have arrived while the history was read, and is shown already.
        const shown = turn.collectedOutput.trim();
        // If "Hello wor" is shown and the record holds "Hello world", only "ld" goes out. A record
        // that doesn't begin with the shown text adds nothing, and the collected output stays as
        // it is, since a delta can only append.
        const text = official.startsWith(shown) ? official.slice(shown.length) : "";
        if (!text) return;
        turn.collectedOutput = official;
        ingest([{ type: "assistant.delta", source: "opencode", payload: { text } }]);
      },
    }),
    subagents: createOpencodeSubagentRuntime({
      getServer,
      decide: (subject) => judgeForTurn(run, subject),
      factsForCard: (subject) => factsForCard(run, subject),
      getFolder: () => engine.cwd ?? "",
      answerPermission: ({ judgement, ...request }) => answerUnasked(run, request, judgement),
      refuseUnasked: (request) => refuseUnasked(run, request),
      readMailNamed: (subject) => readMailNamed(run, subject),
      lookAtMail: (request) =>
        SENDING_TOOLS.includes(request.subject.toolName) ? lookAtMail(run, request) : null,
      onCard: (requestId) => followCard(run, requestId),
      pendingPermissions: turn.pendingPermissions,
      pendingQuestions: turn.pendingQuestions,
      ingest,
      // A sub-agent's progress counts as the turn's own and arms the same timers.
      onProgress: () => run.noteProgress(),
      // Nobody waits for the grant, so the sub-agent's events are not held up by it.
      onSubagent: (child) => void grantSubagentIdentity(run, child),
      onEndlessOverflow: (message) => failForOverflow(run, message),
      onRetry: (effect) => takeEngineRetry(run, effect),
    }),
    liveness: createOpencodeTurnLiveness({
      sessionId,
      activeTools: turn.activeTools,
      // Built anew at each call, so liveness sees the turn as it stands. A `retryAt` of 0, or one
      // that has passed, no longer counts as waiting for a retry.
      getState: () => ({
        busy: turn.open,
        turnSettled: !turn.open,
        collectedOutput: turn.collectedOutput,
        pendingUserInput: turn.awaitsUser,
        awaitsRetry: turn.modelTrouble.retryAt > Date.now(),
      }),
      getConfig: () => livenessConfig(timing),
      getServer,
      hasKnownSubagents: () => run.subagents.hasKnownSubagents(),
      ingest,
      recoverStalledFinal: () => run.history.recoverStalledFinal(),
      endEngineWork: () => void run.endEngineWork(),
      completeTurn: (payload) => run.complete(payload),
      onServerError: surroundings.onEngineHung,
    }),
  };
  return run;
}
