import type { Attachment } from "../../../shared/records/index.ts";
import { errorCode, errorMessage, getLogger } from "../../base/index.ts";
import type { SessionRecord } from "../../sessions/index.ts";
import type {
  LocalTurnOptions,
  TurnCore,
  TurnStartOptions,
  TurnStartRefusal,
  TurnStartResult,
  TurnState,
} from "../model/index.ts";
import { friendlyStartFailureDetail, recoverStuckTurn, startFailureParams } from "./stuck-turn.ts";

const log = getLogger("turn-orchestrator");

/** Codes of a refused admission, which the sender may tell apart from a failure. */
const ADMISSION_CODES = ["OWNER_SCOPE_UNAVAILABLE", "TURN_ADMISSION_FAILED"];

/** Stands for a crash of the whole application: nothing may tidy up after it. */
const SIMULATED_CRASH = "TURN_DISPATCH_CRASH_INJECTION";

/**
 * Starts a turn of an idle conversation. At most one start of a conversation runs at a time, and a start that
 * throws ends visibly, with the conversation free again.
 */
export function guardTurnStart(
  core: TurnCore,
  session: SessionRecord,
  text: string,
  files: readonly Attachment[],
  options: TurnStartOptions,
): Promise<TurnStartResult> {
  return guardStart(core, session, () => core._startTurn(session, text, files, options));
}

/** The same for a turn that is answered without the engine. */
export function guardLocalAssistantTurn(
  core: TurnCore,
  session: SessionRecord,
  text: string,
  files: readonly Attachment[],
  options: LocalTurnOptions,
): Promise<TurnStartResult> {
  return guardStart(core, session, () => core._startLocalAssistantTurn(session, text, files, options));
}

async function guardStart(
  core: TurnCore,
  { id: sessionId }: SessionRecord,
  start: () => Promise<TurnStartResult>,
): Promise<TurnStartResult> {
  const state = core._state(sessionId);
  if (state.startInFlight || state.historyReservation)
    return { ok: false, error: "TURN_START_BUSY", retry: true };
  const reservation = { cancelled: false };
  state.startInFlight = reservation;
  const generation = state.turnGeneration + 1;
  try {
    return await start();
  } catch (error) {
    if (errorCode(error) === SIMULATED_CRASH) throw error;
    log.error("turn start failed: %s", error instanceof Error ? error.stack : errorMessage(error));
    await recoverStuckTurn(core, sessionId, {
      errorCode: "TURN_START_FAILED",
      error,
      // A start that threw before it took a turn has nothing to recover: the generation never matches.
      expectedTurnGeneration: generation,
      ...(state.turnGeneration === generation && { expectedTurnId: state.turnId }),
    });
    const code = errorCode(error);
    return {
      ok: false,
      error: ADMISSION_CODES.includes(code) ? code : "TURN_START_FAILED",
      params: startFailureParams(error),
      detail: friendlyStartFailureDetail(error),
    };
  } finally {
    if (state.startInFlight === reservation) {
      state.startInFlight = null;
      startWaitingMessages(core, state);
    }
  }
}

/** While the reservation stood, no message that arrived could be started. */
function startWaitingMessages(core: TurnCore, state: TurnState): void {
  const waits = state.phase === "idle" && state.queue.length > 0;
  if (waits && !core.dispatchRetryTimers.has(state.sessionId))
    queueMicrotask(() => void core._dispatchNext(state.sessionId));
}

/** Stops a start before it shows a turn. False when none is under way. */
export function cancelTurnStart(core: TurnCore, sessionId: string): boolean {
  const { startInFlight } = core._state(sessionId);
  if (startInFlight) startInFlight.cancelled = true;
  return startInFlight !== null;
}

export function isTurnStartCancelled({ startInFlight }: TurnState): boolean {
  return startInFlight?.cancelled === true;
}

export function startCancellationResult(core: TurnCore, sessionId: string): TurnStartRefusal | null {
  return isTurnStartCancelled(core._state(sessionId))
    ? { ok: false, error: "TURN_START_ABORTED", cancelled: true }
    : null;
}

/** Whether a start that waited may go on: nobody has ended, cleared or replaced its turn. */
export function isCurrentTurnStart(state: TurnState, turnId: string, generation: number): boolean {
  return (
    !isTurnStartCancelled(state) &&
    state.phase === "starting" &&
    !state.terminalEmitted &&
    state.turnId === turnId &&
    state.turnGeneration === generation
  );
}
