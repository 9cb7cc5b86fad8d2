import { errorMessage, getLogger } from "../../base/index.ts";
import { inUserLanguage } from "../../preferences/index.ts";
import { clearTurnState, type TurnCore, type TurnState } from "../model/index.ts";

const log = getLogger("turn-orchestrator");

/** The first match counts. What the storage or the system itself says is never shown. */
const FAILURE_TEXTS: readonly (readonly [pattern: RegExp, cause: string, text: string])[] = [
  [
    /malformed|not a database|corrupt/i,
    "STORAGE_DAMAGED",
    "已保存的对话数据已损坏。请重启 Tovix 以进行修复。",
  ],
  [/disk I\/O error/i, "STORAGE_UNAVAILABLE", "磁盘无法写入，消息保存失败。请检查磁盘空间后重试。"],
  [
    /ENOSPC|SQLITE_FULL|no space|disk (is )?full/i,
    "ENOSPC",
    "磁盘空间不足，消息保存失败。请清理磁盘后重试。",
  ],
  [
    /EACCES|EPERM|permission|权限/i,
    "EACCES",
    "数据目录没有写入权限，消息保存失败。请检查应用数据目录权限或重启应用。",
  ],
  [
    /SQLITE_BUSY|database is locked|锁/i,
    "SQLITE_BUSY",
    "会话数据正被其他进程占用（可能有另一个应用实例在运行）。请关闭其他实例后重试。",
  ],
];

const OTHER_FAILURE = "发送过程遇到内部错误，已自动恢复。请重试；若反复出现请重启应用。";

const knownFailure = (error: unknown) =>
  FAILURE_TEXTS.find(([pattern]) => pattern.test(errorMessage(error ?? "")));

export function friendlyStartFailureDetail(error: unknown): string {
  const [, code, text] = knownFailure(error) ?? [null, "TURN_START_FAILED", OTHER_FAILURE];
  return inUserLanguage(text, { code });
}

/** The same for the page. */
export const startFailureParams = (error: unknown) => ({
  cause: knownFailure(error)?.[1] ?? "TURN_START_FAILED",
});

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
    errorParams: startFailureParams(request.error),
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
