/*
 * Holds back a turn's clean end while a required tool has not yet succeeded, and either prompts
 * the model again or settles the turn as failed. The count of corrections lives in the run's
 * state, so each later end of the turn comes back here and finds it.
 */
import { CONTINUATION_STARTS } from "../../engine-text/index.ts";
import { continueTurn } from "./continuation.ts";
import { missingRequiredTools } from "./required-tool-state.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { RunnerDonePayload } from "./types.ts";
import { isCleanEnd } from "./user-input-gate.ts";

const MAX_CORRECTIONS = 2;
const FAILURE_TEXT =
  "角色没有保存到角色库：持久化工具未成功执行，因此 Tovix 没有把 Markdown 或普通文件当作角色。请重试创建；若问题持续，请检查 Character Worlds 与工具服务。";

/** Keeps the turn open until the tool that it requires has confirmed its work. */
export function requiredToolGate(run: RunningTurn, payload: RunnerDonePayload): boolean {
  const { turn, requiredTools } = run;
  const missing = missingRequiredTools(requiredTools);
  const view = run.engine.view;
  // False leaves the end to the caller; true means that it has been dealt with here.
  if (missing.length === 0 || !isCleanEnd(payload) || !view || turn.awaitsUser) return false;
  // With a limit of 2, the first two ends without the tool send corrections 1/2 and 2/2, and the
  // third fails the turn.
  if (requiredTools.wasRefused || requiredTools.attempts >= MAX_CORRECTIONS) {
    failForMissingTool(run, payload);
    return true;
  }
  requiredTools.attempts += 1;
  const correction = correctionPrompt(missing, requiredTools.attempts);
  // If the follow-up fails, the count is raised to the limit, so that the second call takes the
  // failing branch instead of prompting again.
  continueTurn(run, correction, "required tool completion follow-up failed: %s", () => {
    requiredTools.attempts = MAX_CORRECTIONS;
    requiredToolGate(run, payload);
  });
  return true;
}

/** The fixed text is for the history and outside callers. The page tells the code in its own language. */
function failForMissingTool(run: RunningTurn, payload: RunnerDonePayload): void {
  run.turn.collectedOutput = FAILURE_TEXT;
  run.settle({
    ...payload,
    code: 1,
    error: FAILURE_TEXT,
    failureCode: "CHARACTER_DRAFT_PERSISTENCE_FAILED",
    stalled: false,
    output: FAILURE_TEXT,
  });
}

function correctionPrompt(missing: readonly string[], attempt: number): string {
  return [
    `${CONTINUATION_STARTS.requiredTool} ${missing.join(", ")} natively and receive ok:true.`,
    "A Markdown, text, JSON, or workspace file is not a Character Worlds library entity.",
    "Repair validation errors and retry the tool. Do not claim success until the tool confirms persistence.",
    `Correction attempt: ${attempt}/${MAX_CORRECTIONS}.`,
  ].join(" ");
}
