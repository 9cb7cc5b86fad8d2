import { setImmediate as nextRound } from "node:timers/promises";
import { errorMessage, getLogger } from "../../base/index.ts";
import { hasTurnEnded, type TurnInput } from "../../store/index.ts";
import { clearTurnState, type Refusal, type TurnRunner, type TurnStartRefusal } from "../model/index.ts";
import type { EngineInput } from "./engine-input.ts";
import { routeMetadata } from "./model-route.ts";
import { mustBeCurrent, StartEnded, type StartingTurn } from "./starting-turn.ts";

const log = getLogger("turn-orchestrator");

const NOT_ACCEPTED = "The assistant engine did not accept the message. Please retry.";

/** Hands the turn to the engine, once. From here on the engine's reports say how it goes. */
export async function dispatchTurn(
  turn: StartingTurn,
  runner: TurnRunner,
  input: EngineInput,
  textChanged: boolean,
): Promise<void> {
  const { core, session, options, state, turnId } = turn;
  mustBeCurrent(turn);
  const dispatched = core._invokePreparedEngineDispatch(session, state, runner, options);
  if (!dispatched.ok) throw new StartEnded(await endRefusedDispatch(turn, runner, dispatched));
  state.phase = "running";
  const { attemptId } = dispatched;
  core._injectTurnDispatchFault("after_engine_accept", {
    sessionId: session.id,
    turnId,
    dispatchAttemptId: attemptId,
  });
  // The runner goes on in this round. What is noted here would hold the prompt up.
  await nextRound();
  try {
    core._markTurnDispatchAccepted(turnId, attemptId, {
      engineTextChanged: textChanged,
      taskContract: state.taskContract !== null,
      ...routeMetadata(turn.route),
    });
    core.services.usage.recordUserSend(session.id, input.payload.files, turn.route.model ?? null);
    noteInjectedMemory(turn, input);
  } catch (error) {
    // The engine has the turn: a failure to note it down must not end it, nor start it again.
    log.warn("accepted turn not noted: session=%s turn=%s %s", session.id, turnId, errorMessage(error));
  }
}

function noteInjectedMemory({ core, session }: StartingTurn, { memory }: EngineInput): void {
  const { trace } = memory;
  if (trace.injected && !trace.deduped) core.services.context.markContextMemoryInjected(session.id, trace);
}

async function endRefusedDispatch(
  turn: StartingTurn,
  runner: TurnRunner,
  refusal: Refusal,
): Promise<TurnStartRefusal> {
  if (refusal.ownerPause) return endForeignTurn(turn, refusal.error || "OWNER_SCOPE_MISMATCH");
  if (refusal.retry) {
    clearTurnState(turn.state);
    return { ok: false, retry: true, error: refusal.error || "DISPATCH_LINEARIZATION_BUSY" };
  }
  if (refusal.preSendFailure) return endRejectedTurn(turn, runner, refusal);
  // The claim was refused; whoever refused it has shown why and cleared the turn.
  return refusal;
}

/** The message is not the present user's any more, or has been taken back. */
async function endForeignTurn(turn: StartingTurn, error: string): Promise<TurnStartRefusal> {
  const { core, session, options, state, turnId } = turn;
  const code = "PRINCIPAL_CHANGED";
  const answer = { ok: false, ownerPause: true, error } as const;
  const ended = options.fromQueue ? findEndedRow(turn) : null;
  if (ended) {
    state.admittedTurnInput = ended;
    const errorCode = ended.errorCode ?? error;
    const payload = { interrupted: true, assistant: "", code: errorCode, errorCode };
    await core._finalize(session.id, "turn.interrupted", { ...payload, terminalAlreadyRecorded: true });
  } else if (options.fromQueue) {
    clearTurnState(state);
    // No end: the same turn runs when its owner is back, and an ended turn shows nothing more.
    const paused = { paused: true, principalChanged: true, resumable: true, code, errorCode: code } as const;
    core._emit(session.id, "turn.paused", paused, { turnId });
  } else {
    const payload = { interrupted: true, assistant: "", code, errorCode: code };
    await core._finalize(session.id, "turn.interrupted", payload);
  }
  return answer;
}

/** The row of a message that was cancelled while its turn was being prepared. */
function findEndedRow({ core, session, turnId }: StartingTurn): TurnInput | null {
  const row = core.services.sessionManager.turns.getTurnInputByTurnId(session.id, turnId);
  return row && hasTurnEnded(row) ? row : null;
}

async function endRejectedTurn(
  { core, session }: StartingTurn,
  runner: TurnRunner,
  refusal: Refusal,
): Promise<TurnStartRefusal> {
  await core._finalize(session.id, "turn.failed", {
    failed: true,
    assistant: NOT_ACCEPTED,
    code: refusal.error === "PRE_SEND_THROW" ? "PRE_SEND_THROW" : "RUNNER_REJECTED",
    terminalAlreadyRecorded: refusal.terminal?.ok === true,
  });
  const detail = refusal.detail || runner.lastSpawnError || NOT_ACCEPTED;
  return { ok: false, error: "RUNNER_ERROR", detail };
}
