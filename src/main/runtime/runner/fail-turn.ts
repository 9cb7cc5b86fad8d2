import {
  classifyAssistantError,
  diagnosePermissionFailure,
  httpStatusOf,
  isManagedModelConfigStale,
  isSafeReplayableModelFailure,
  isUnreachableModel,
  isVisibleFailureRecoverable,
  sanitizeError,
  serviceWords,
  shouldDropResumeAfterVisibleFailure,
  systemWords,
  transientClassificationText,
  wasRetriedByEngine,
} from "../policy/index.ts";
import { failureText, log } from "./background.ts";
import type { FailOptions, RunningTurn } from "./running-turn.ts";
import { closeTurn } from "./settle.ts";
import type { RunnerFailureFacts } from "./types.ts";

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
  const facts = options.facts ?? factsOf(run, message, cause);
  closeTurn(run);
  // Without an engine there is nothing to stop, and its session is still good: the next engine resumes it.
  if (!options.engineGone) {
    void run.endEngineWork();
    if (!options.facts) invalidateEngineSessionAfterVisibleFailure(run, message, cause);
  }
  const { workspaceAccessCheck } = run.collaborators;
  const denied = diagnosePermissionFailure({ message, cause, workspacePath, workspaceAccessCheck });
  if (denied) {
    const params = { ...denied.params, cause: denied.code };
    run.notifyError(`${message}\n\n诊断：${denied.detail}`, { ...facts, params });
  } else run.notifyError(message, facts);
  return false;
}

function factsOf(run: RunningTurn, message: string, cause: unknown): RunnerFailureFacts {
  const raw = transientClassificationText(message, cause);
  const { code, category, retryable } = classifyAssistantError(raw) ?? {};
  const detail =
    (httpStatusOf(raw) !== null && serviceWords(raw)) || (isUnreachableModel(raw) && systemWords(raw));
  return {
    ...(code && { code, category, retryable }),
    ...(detail && { params: { detail } }),
    retried: hasEngineRetried(run, raw),
  };
}

const hasEngineRetried = ({ turn }: RunningTurn, raw: string): boolean =>
  turn.modelTrouble.retryAt > 0 || wasRetriedByEngine(raw);

/** Only before any answer text: what the user has read must not begin anew. */
function shouldDeferTransientFailure(run: RunningTurn, message: string, cause: unknown): boolean {
  const { turn, engine } = run;
  if (!engine.view || !turn.sawEngineEvent || turn.collectedOutput.trim() || !cause) return false;
  const raw = transientClassificationText(message, cause);
  const classified = classifyAssistantError(raw);
  // Only renewed access makes another request of it than those that the engine has made already.
  if (hasEngineRetried(run, raw)) return isManagedModelConfigStale(classified, raw);
  return isSafeReplayableModelFailure(classified, raw);
}

/** Some failures leave an engine session behind that the next turn must not, or can't, go on with. */
function invalidateEngineSessionAfterVisibleFailure(
  { engine }: RunningTurn,
  message: string,
  cause: unknown,
): void {
  const raw = transientClassificationText(message, cause);
  const classified = classifyAssistantError(raw);
  if (shouldDropResumeAfterVisibleFailure(classified)) {
    engine.abandonSession(sanitizeError(raw || "recoverable engine failure"), classified?.code ?? "");
  } else if (isVisibleFailureRecoverable(classified, raw, engine.spawnOptions ?? undefined)) {
    engine.drop();
  }
}
