/*
 * Closes a turn whose finalizing failed: it clears the state, marks the end as emitted, and emits
 * a terminal event unless one went out before or the turn has no id. A type that is not terminal
 * is shown as "turn.failed".
 */
import { inUserLanguage } from "../../../preferences/index.ts";
import { isTerminalType } from "../../events/index.ts";
import { clearTurnState, type TurnCore, type TurnState } from "../../model/index.ts";
import { attempt, type Ending } from "./ending.ts";

export const FINALIZE_RECOVERY_ASSISTANT =
  "本次任务在收尾时遇到内部错误，已停止继续执行。请核对结果后手动重试。";

/** Frees the conversation when the end of a turn itself went wrong, and shows the end if nobody has seen it. */
export function recoverFinalizationFailure(
  core: TurnCore,
  state: TurnState,
  { type, payload }: Pick<Ending, "type" | "payload">,
): void {
  // Taken out before the state is cleared and its flag set to true below; read later, the flag
  // would suppress every event here.
  const { sessionId, turnId, terminalEmitted, assistantText } = state;
  const ownWords = inUserLanguage(FINALIZE_RECOVERY_ASSISTANT, { code: "TURN_FINALIZE_FAILED" });
  const assistant = (payload.assistant || assistantText || ownWords).trim();
  clearTurnState(state);
  state.terminalEmitted = true;
  if (!turnId || terminalEmitted) return;
  const { terminalAlreadyRecorded: _, ...shown } = payload;
  const errorCode = payload.errorCode || payload.code || "TURN_FINALIZE_FAILED";
  attempt("end of a turn not shown: %s", () =>
    core._emit(
      sessionId,
      isTerminalType(type) ? type : "turn.failed",
      { ...shown, assistant, errorCode, finalizationRecovered: true },
      { turnId },
    ),
  );
}
