import type { Attachment } from "../../../shared/records/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import type { RescueRequest, SendOptions, TurnCore, TurnRecovery } from "../model/index.ts";
import { correctiveHintFor, instructionLanguage } from "./corrective-hints.ts";
import { isReplaySafe, isStillLast, lastTurnOf } from "./failed-turn.ts";
import { requestOfTurn } from "./repeated-request.ts";
import { answersOf, isSecondPass } from "./replaced-answer.ts";
import type { RescueAttempts } from "./rescue-attempts.ts";
import { type RescueStrategy, rescueStrategyFor } from "./rescue-strategies.ts";

const log = getLogger("turn-recovery");

const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms).unref());

interface Rescue {
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly options: SendOptions;
}

/**
 * Sends a failed request once more by itself, when the failure is one that passes and the turn changed nothing.
 * False when no attempt was made. Without a delay it takes the conversation before it returns its promise, so
 * no waiting message gets in between.
 */
export async function rescueFailedTurn(
  core: TurnCore,
  attempts: RescueAttempts,
  sessionId: string,
  failure: RescueRequest,
): Promise<boolean> {
  const { code } = failure;
  // The user has waited through the engine's own retries; another round of them would only hide the reason.
  const strategy = failure.retried ? null : rescueStrategyFor(code);
  const { wasRescueAttempt, queue } = core._state(sessionId);
  if (!strategy || !mayAttempt(attempts, sessionId, code, strategy, wasRescueAttempt)) return false;
  // Whatever waits goes first: it need not sit through a delay.
  if (queue.length > 0) return false;

  const failed = lastTurnOf(core, sessionId);
  const delayMs = delayOf(strategy);
  if (delayMs > 0) await sleep(delayMs);
  if (!isStillLast(core, sessionId, failed)) return false;
  const turnId = failure.supersedesTurnId ?? failed.turnId;
  const rescue = turnId && prepareRescue(core, sessionId, turnId, strategy, failure);
  if (!rescue) return false;

  attempts.markRescueAttempt(sessionId, code);
  log.info("turn rescue retry: session=%s kind=%s", sessionId, strategy.kind);
  core._emit(sessionId, "turn.self_heal_retry", { errorCode: code, kind: strategy.kind });
  refreshConnections(core, sessionId, strategy);
  const result = await core.sendUserMessage(sessionId, rescue.text, rescue.files, rescue.options);
  if (!result.ok) log.warn("turn rescue retry not sent: %s", result.error);
  return true;
}

function mayAttempt(
  attempts: RescueAttempts,
  sessionId: string,
  code: string,
  strategy: RescueStrategy,
  wasRescueAttempt: boolean,
): boolean {
  const { maxAttempts = 1 } = strategy;
  if (maxAttempts === 1)
    return !wasRescueAttempt && attempts.shouldAttemptRescue(sessionId, code, performance.now());
  // An attempt that fails at once earns the next one; a failure that is merely reported twice does not.
  const debounceMs = Math.max(1, Math.floor(delayOf(strategy) / 2));
  return attempts.shouldAttemptRescue(sessionId, code, performance.now(), maxAttempts, debounceMs);
}

const delayOf = ({ delayMs = 0 }: RescueStrategy): number =>
  Number(process.env.TOVIX_RESCUE_DELAY_MS) || delayMs;

/** Null when the turn must not or cannot be repeated. */
function prepareRescue(
  core: TurnCore,
  sessionId: string,
  turnId: string,
  strategy: RescueStrategy,
  failure: RescueRequest,
): Rescue | null {
  const request = requestOfTurn(core, sessionId, turnId);
  if (!request) return null;
  const { kind } = strategy;
  const { recovery: previous, replacedMessageIds = [] } = core._state(sessionId).lastStartOptions ?? {};
  const options: SendOptions = {
    ...request.options,
    rescueAttempt: true,
    // The runner may have gone with the failure; then a new one needs the whole preparation.
    skipPreflight: !strategy.preflight && core.services.runnerPool.get(sessionId) !== null,
    recovery: recoveryOf(core, kind, failure, previous),
    replacedMessageIds: isSecondPass(kind)
      ? []
      : [...replacedMessageIds, ...answersOf(core, sessionId, turnId)],
  };
  if (kind !== "document_verify_retry")
    return isReplaySafe(core, sessionId) ? { text: request.text, files: request.files, options } : null;

  // Repeats nothing: it has the documents checked that are there already.
  const documents = core.services.evidence.prepareDocumentDeliveryRecovery(failure);
  if (!documents) return null;
  return {
    text: documents.content,
    files: [],
    options: {
      ...options,
      engineText: null,
      recordUser: false,
      requiredSuccessfulTools: [],
      expectedArtifactPaths: documents.paths,
      documentDeliveryRecovery: true,
    },
  };
}

/** The failed turn may have been a continuation itself: what it was told still holds. */
function recoveryOf(
  core: TurnCore,
  kind: string,
  failure: RescueRequest,
  previous: TurnRecovery | null | undefined,
): TurnRecovery {
  const guidance = [previous?.guidance, guidanceFor(core, kind, failure)].filter(Boolean).join("\n\n");
  const gathered = kind === "evidence_verify_retry" ? failure.evidenceRecoveryContext : null;
  return { kind, guidance, evidenceContext: gathered ?? previous?.evidenceContext ?? null };
}

function guidanceFor(core: TurnCore, kind: string, failure: RescueRequest): string {
  if (kind === "tool_call_rescue") return correctiveHintFor(core._modelRecipes());
  if (kind !== "evidence_verify_retry") return "";
  return core.services.evidence.buildEvidenceRecoveryHint({
    language: instructionLanguage(core._modelRecipes()),
    reason: failure.evidenceReason ?? "",
    verificationPlan: failure.verificationPlan ?? null,
    evidenceSummary: failure.evidenceSummary ?? null,
  });
}

function refreshConnections({ services }: TurnCore, sessionId: string, strategy: RescueStrategy): void {
  const { engine, runnerPool } = services;
  try {
    if (strategy.kind === "model_connection_retry")
      engine.applyLiveEnvToPool(engine.buildLiveEngineEnvPatch());
  } catch (error) {
    log.warn("model connection env refresh failed open: %s", errorMessage(error));
  }
  try {
    if (strategy.recycleEngine) runnerPool.get(sessionId)?.recycleIdleEngine?.("turn_rescue");
  } catch (error) {
    log.warn("idle engine not recycled: %s", errorMessage(error));
  }
}
