import { errorMessage, getLogger } from "../../base/index.ts";
import { clearTurnState, type TurnCore, type TurnState } from "../model/index.ts";

const log = getLogger("turn-orchestrator");

/** The first match counts. What the storage or the system itself says is never shown. */
const FAILURE_TEXTS: readonly (readonly [RegExp, string])[] = [
  [/ENOSPC|SQLITE_FULL|no space|disk/i, "磁盘空间不足，消息保存失败。请清理磁盘后重试。"],
  [/EACCES|EPERM|permission|权限/i, "数据目录没有写入权限，消息保存失败。请检查应用数据目录权限或重启应用。"],
  [
    /SQLITE_BUSY|database is locked|锁/i,
    "会话数据正被其他进程占用（可能有另一个应用实例在运行）。请关闭其他实例后重试。",
  ],
];

const OTHER_FAILURE = "发送过程遇到内部错误，已自动恢复。请重试；若反复出现请重启应用。";

export function friendlyStartFailureDetail(error: unknown): string {
  const raw = errorMessage(error ?? "");
  return FAILURE_TEXTS.find(([pattern]) => pattern.test(raw))?.[1] ?? OTHER_FAILURE;
}

export interface RecoveryRequest {
  readonly errorCode: string;
  readonly error: unknown;
  /** Given, they must still be the conversation's: a newer turn is left alone. */
  readonly expectedTurnId?: string | null;
  readonly expectedTurnGeneration?: number;
}

/**
 * Ends a turn that hangs or whose start threw, and lets the queue move on. Never rejects. One recovery of a
 * conversation runs at a time, since two would race for the turn's end; whoever comes second joins the first.
 */
export function recoverStuckTurn(core: TurnCore, sessionId: string, request: RecoveryRequest): Promise<void> {
  const state = core._state(sessionId);
  if (state.recoveryInFlight) return state.recoveryInFlight;
  const recovery = Promise.resolve()
    .then(() => recover(core, state, request))
    .catch((error) => log.warn("recovery of a stuck turn failed: %s", errorMessage(error)))
    .finally(() => {
      if (state.recoveryInFlight === recovery) state.recoveryInFlight = null;
    });
  state.recoveryInFlight = recovery;
  return recovery;
}

async function recover(core: TurnCore, state: TurnState, request: RecoveryRequest): Promise<void> {
  const { sessionId } = state;
  if (!isExpected(state, request) || (state.phase === "idle" && !state.turnId)) return;
  const failure = {
    failed: true,
    assistant: friendlyStartFailureDetail(request.error),
    errorCode: request.errorCode,
    errorCategory: "environment",
    retryable: true,
  };
  const wasOpen = state.turnId !== null && !state.terminalEmitted;
  if (wasOpen) {
    try {
      await core._finalize(sessionId, "turn.failed", { ...failure, error: errorMessage(request.error) });
    } catch (error) {
      log.warn("end of a stuck turn failed: %s", errorMessage(error));
    }
  }
  if (state.phase !== "idle") {
    if (!isExpected(state, request)) {
      log.warn("a newer turn took over while a stuck one ended: session=%s", sessionId);
      return;
    }
    resetPhaseHard(core, state, failure);
  } else if (!wasOpen) {
    clearTurnState(state);
  }
  try {
    core._afterTurnFinalized(sessionId);
  } catch (error) {
    log.warn("queue not moved on after a stuck turn: %s", errorMessage(error));
  }
}

function isExpected(
  { turnId, turnGeneration }: TurnState,
  { expectedTurnId, expectedTurnGeneration }: RecoveryRequest,
): boolean {
  return (
    (!expectedTurnId || expectedTurnId === turnId) &&
    (expectedTurnGeneration === undefined || expectedTurnGeneration === turnGeneration)
  );
}

/**
 * The last resort, when the turn could not be ended properly. The page learns of the end; the ledger keeps what it
 * has, so that a restart reports the turn.
 */
function resetPhaseHard(core: TurnCore, state: TurnState, failure: object): void {
  const { sessionId, turnId } = state;
  clearTurnState(state);
  try {
    core._emit(sessionId, "turn.failed", failure, { turnId });
  } catch (error) {
    log.warn("end of a stuck turn not shown: %s", errorMessage(error));
  }
}
