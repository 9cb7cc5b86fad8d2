import { failureText, log } from "./background.ts";
import type { RunningTurn } from "./running-turn.ts";

/** Sends the engine back to work within the turn. `onFailure` runs only while the turn is still open. */
export function continueTurn(run: RunningTurn, text: string, failed: string, onFailure: () => void): void {
  const view = run.engine.view;
  if (!view || run.turn.mustEnd) return;
  run.liveness.armResponseTimer();
  run.liveness.armProgressNoticeTimer();
  run.sendPrompt(view, { text, files: [] }).catch((error: unknown) => {
    if (!run.turn.open) return;
    log.warn(failed, failureText(error));
    onFailure();
  });
}
