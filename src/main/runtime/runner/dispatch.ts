/*
 * Waits for a started engine, posts the prompt built from the turn and its engine, and marks the
 * turn accepted once the post returns. One check is armed while the post is under way, and another
 * takes over after it. An error ends up in the scheduled failure handling, provided the turn is
 * still open.
 */
import { characterApplicationForTrace } from "../prompt/index.ts";
import { failureText, log } from "./background.ts";
import { refreshCompactionMemory } from "./compaction.ts";
import {
  armPromptAcceptanceCheck,
  armPromptDispatchPendingCheck,
  scheduleDispatchFailure,
} from "./dispatch-checks.ts";
import { postTurnPrompt } from "./post-prompt.ts";
import type { RunningTurn } from "./running-turn.ts";
import type { PromptPayload } from "./types.ts";

/** Brings the turn's prompt to the engine. The turn can end during each wait; then nothing more is sent. */
export async function dispatchTurn(run: RunningTurn): Promise<void> {
  const { turn, engine } = run;
  try {
    const view = await engine.ensureStarted();
    if (!turn.open) return;
    refreshCompactionMemory(run.collaborators, run.sessionId, view);
    armPromptDispatchPendingCheck(run);
    await postTurnPrompt(run, view, promptOf(run));
    turn.timers.clear("promptDispatchPending");
    run.markAccepted("prompt_async_returned");
    armPromptAcceptanceCheck(run);
  } catch (error) {
    // Cleared before the open check, so that it doesn't stay armed when the turn ended during the
    // wait.
    turn.timers.clear("promptDispatchPending");
    if (!turn.open) return;
    log.warn("opencode prompt dispatch failed: %s", failureText(error));
    scheduleDispatchFailure(run, error);
  }
}

function promptOf(run: RunningTurn): PromptPayload {
  const { payload, text, files } = run.turn;
  return {
    text,
    files,
    guidance: run.engine.spawnOptions?.guidance ?? "",
    model: payload.model ?? null,
    allowImageFileParts: payload.allowImageFileParts === true,
    characterContext: payload.characterContext ?? null,
    // Holds on to the run, so that the receipt joins the run's events whenever this is called.
    onCharacterApplication: (application) => {
      const receipt = characterApplicationForTrace(application, payload.trace?.characterContext);
      run.ingest([{ type: "character.application", source: "opencode", payload: receipt }]);
    },
  };
}
