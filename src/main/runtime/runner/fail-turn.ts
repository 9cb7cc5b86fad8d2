import {
  classifyAssistantError,
  enrichPermissionFailureMessage,
  isSafeReplayableModelFailure,
  isVisibleFailureRecoverable,
  sanitizeError,
  shouldDropResumeAfterVisibleFailure,
  transientClassificationText,
} from "../policy/index.ts";
import { failureText, log } from "./background.ts";
import type { FailOptions, RunningTurn } from "./running-turn.ts";
import { closeTurn } from "./settle.ts";

/** Ends the turn as failed, unless the failure may pass: then recovery takes over and this gives true. */
export function failTurn(run: RunningTurn, message: string, cause: unknown, options: FailOptions): boolean {
  const { turn } = run;
  if (!turn.open) return false;
  if (!options.force && shouldDeferTransientFailure(run, message, cause)) {
    run.recoverLater(message, cause);
    return true;
  }
  if (cause) log.warn("opencode turn failed: %s", failureText(cause));
  // Read now: whoever hears that the engine session is given up may terminate the runner.
  const workspacePath = run.engine.cwd ?? "";
  closeTurn(run);
  // Without an engine there is nothing to stop, and its session is still good: the next engine resumes it.
  if (!options.engineGone) {
    void run.endEngineWork();
    invalidateEngineSessionAfterVisibleFailure(run, message, cause);
  }
  const { workspaceAccessCheck } = run.collaborators;
  run.notifyError(
    enrichPermissionFailureMessage({
      message,
      cause,
      workspacePath,
      ...(workspaceAccessCheck && { workspaceAccessCheck }),
    }),
  );
  return false;
}

/** Only before any answer text: what the user has read must not begin anew. */
function shouldDeferTransientFailure(run: RunningTurn, message: string, cause: unknown): boolean {
  const { turn, engine } = run;
  if (!engine.view || !turn.sawEngineEvent || turn.collectedOutput.trim() || !cause) return false;
  const raw = transientClassificationText(message, cause);
  return isSafeReplayableModelFailure(classifyAssistantError(raw), raw);
}

/** Some failures leave an engine session behind that the next turn must not, or can't, go on with. */
function invalidateEngineSessionAfterVisibleFailure(
  { engine, turn }: RunningTurn,
  message: string,
  cause: unknown,
): void {
  const raw = transientClassificationText(message, cause);
  const classified = classifyAssistantError(raw);
  const dropsResume = shouldDropResumeAfterVisibleFailure({
    classified,
    raw,
    payload: turn.pendingPromptPayload ?? {},
    wasResumed: engine.engineSessionWasResumed,
  });
  if (dropsResume) {
    engine.abandonSession(sanitizeError(raw || "recoverable engine failure"), classified?.code ?? "");
  } else if (isVisibleFailureRecoverable(classified, raw, engine.spawnOptions ?? undefined)) {
    engine.drop();
  }
}
