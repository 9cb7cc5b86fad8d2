import { isPlainRecord } from "../../base/index.ts";
import {
  classifyAssistantError,
  isManagedModelConfigStale,
  sanitizeError,
  shouldRebuildEngineForRetry,
} from "../policy/index.ts";
import type { EngineSessionView } from "../view/index.ts";
import { failureText, log } from "./background.ts";
import type { RunningTurn } from "./running-turn.ts";

/** The view for another try after a failure. The engine session stays, unless the failure lies in it. */
export async function viewForRetry(run: RunningTurn, raw: string): Promise<EngineSessionView> {
  const { engine, turn } = run;
  const classified = classifyAssistantError(raw);
  if (isManagedModelConfigStale(classified, raw, engine.spawnOptions ?? undefined)) {
    if (!(await refreshManagedModelConfigForRetry(run, raw))) {
      throw new Error(raw || "managed model config refresh failed");
    }
    if (turn.open) await run.endEngineWork();
    if (turn.open) engine.drop();
  }
  const rebuild = turn.open && shouldRebuildEngineForRetry(classified);
  return rebuild ? restartEngineSessionForSafeReplay(run, raw) : engine.ensureStarted();
}

/** Takes the turn to a new engine session, for failures that the old one would repeat. */
async function restartEngineSessionForSafeReplay(
  run: RunningTurn,
  reason: string,
): Promise<EngineSessionView> {
  log.warn(
    "isolating safe replay in a fresh OpenCode session: %s",
    sanitizeError(reason || "transient replay failure"),
  );
  const { engine } = run;
  await run.endEngineWork();
  engine.drop();
  const previous = engine.agentResumeId;
  engine.agentResumeId = null;
  try {
    return await engine.ensureStarted();
  } catch (error) {
    // Without a new engine session the old one still carries the conversation.
    engine.agentResumeId ??= previous;
    throw error;
  }
}

/** Asks for fresh access to the managed models. On success the next start uses it. */
async function refreshManagedModelConfigForRetry(run: RunningTurn, reason: string): Promise<boolean> {
  const refresh =
    run.engine.spawnOptions?.refreshManagedModelConfig ?? run.collaborators.refreshManagedModelConfig;
  if (!refresh) return false;
  try {
    const result = await refresh({
      sessionId: run.sessionId,
      reason: "gateway_token_invalid",
      error: reason,
    });
    return result === true || (isPlainRecord(result) && result.ok === true);
  } catch (error) {
    log.warn("managed model config refresh before retry failed: %s", failureText(error));
    return false;
  }
}
