import { errorMessage, getLogger } from "../../base/index.ts";
import { isEngineAheadOfClock, verifyRunnerResumeContinuity } from "../../sessions/index.ts";
import { accessLimits, type RunnerOffer, type TurnRunner } from "../model/index.ts";
import { mustBeCurrent, StartEnded, type StartingTurn, unlessEnded } from "./starting-turn.ts";

export interface ReadyRunner extends RunnerOffer {
  readonly runner: TurnRunner;
}

const log = getLogger("turn-orchestrator");

/** The engine session that a runner was found to continue. Only it writes there, so one look is enough. */
const knownSessions = new WeakMap<TurnRunner, string>();

const NO_RUNNER_DETAIL =
  "Unable to start the assistant process. Please check the terminal logs or restart the application.";

/** Gives the conversation's runner, set up for this turn's model and limits. */
export async function prepareRunner(turn: StartingTurn): Promise<ReadyRunner> {
  const { session, options } = turn;
  const ensured = await ensureRunner(turn);
  const continues = !options.skipPreflight && ensured.usedResume && session.agentResumeId;
  if (!continues || (await canContinue(turn, ensured.runner))) return ensured;
  leaveEngineSession(turn);
  return ensureRunner(turn);
}

function leaveEngineSession({ core, session }: StartingTurn): void {
  core.services.sessionManager.clearAgentResumeId(session.id);
  core.services.runnerPool.terminateSession(session.id);
}

/** A runner counts as idle until it has its prompt, so a change of settings or skills may have ended it meanwhile. */
export async function runnerToDispatchTo(turn: StartingTurn, { runner }: ReadyRunner): Promise<TurnRunner> {
  mustBeCurrent(turn);
  const isEnded = turn.core.services.runnerPool.get(turn.session.id) !== runner;
  return isEnded ? (await ensureRunner(turn)).runner : runner;
}

async function ensureRunner(turn: StartingTurn): Promise<ReadyRunner> {
  const { core, session, options, route, turnId } = turn;
  const { runnerPool, engine } = core.services;
  const ensured: RunnerOffer = options.skipPreflight
    ? { runner: runnerPool.get(session.id) }
    : await engine.ensureSessionRunner(session.id, {
        spawn: options.spawnEngine !== false,
        ...accessLimits(options),
        modelExecution: route.execution ?? null,
        turnId,
        ...(options.nonInteractive && { isUnattended: true }),
      });
  mustBeCurrent(turn);
  const { runner } = ensured;
  return runner ? { ...ensured, runner } : failWithoutRunner(turn, ensured);
}

async function failWithoutRunner(turn: StartingTurn, { error, detail }: RunnerOffer): Promise<never> {
  const { core, session, options } = turn;
  const code = error || "RUNNER_ERROR";
  // The page has its own words for an engine that isn't there.
  const reason = detail || (code === "OPENCODE_NOT_READY" ? "" : NO_RUNNER_DETAIL);
  await core._finalize(session.id, "turn.failed", { failed: true, assistant: reason || code, code });
  if (!options.rescueAttempt) void core._maybeSelfHealAndRetry(session.id, { code, retryable: true });
  throw new StartEnded({ ok: false, error: code, ...(reason && { detail: reason }) });
}

/** Only a definite "no" costs the engine its memory. */
async function canContinue(turn: StartingTurn, runner: TurnRunner): Promise<boolean> {
  // Unless the clock was set back since, the engine need not be asked again for its last message.
  const isKnown = knownSessions.get(runner) === turn.session.agentResumeId;
  if (isKnown && !runner.hasClockGoneBack()) return true;
  // The engine may have to start first, as it would for the prompt.
  const isAhead = await unlessEnded(turn, () =>
    isEngineAheadOfClock(runner).catch((error: unknown) => {
      log.warn("time of the engine's last message not known: %s", errorMessage(error));
      return false;
    }),
  );
  if (isAhead) log.warn("clock set back, engine history started anew: session=%s", turn.session.id);
  return !isAhead && (isKnown || isSameConversation(turn, runner));
}

/** Whether the engine's history belongs to this conversation. */
async function isSameConversation(turn: StartingTurn, runner: TurnRunner): Promise<boolean> {
  const { core, session } = turn;
  const { sessionManager } = core.services;
  const engineSession = session.agentResumeId ?? "";
  const answer = await verifyRunnerResumeContinuity({ runner, sessionManager, sessionId: session.id }).catch(
    (error: unknown) => {
      log.warn("resume continuity not checked: %s", errorMessage(error));
      return null;
    },
  );
  mustBeCurrent(turn);
  if (answer?.ok) knownSessions.set(runner, engineSession);
  if (!answer || answer.ok) return true;
  log.warn(
    "engine history is another conversation's, started anew: session=%s reason=%s",
    session.id,
    answer.reason,
  );
  return false;
}
