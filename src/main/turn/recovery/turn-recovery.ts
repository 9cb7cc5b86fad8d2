/*
 * Repeats a conversation's last request, either when the user asks or after a failed turn. At the
 * end of a turn a parent closure is tried first, then a rescue of the failed turn, then a check of
 * the model's settings that leads to a retry if they were mended. Waits lie between these steps,
 * so the turn is noted beforehand and compared again before anything is sent. Open decisions are
 * counted in the session's state, and the queue is released when they are done.
 */
import { fieldsOf } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { isHealableFailureCode } from "../../models/index.ts";
import { inUserLanguage } from "../../preferences/index.ts";
import type { RescueRequest, TurnCore, TurnRecoveryMethods, TurnState } from "../model/index.ts";
import { isReplaySafe, isStillLast, isStillWanted, lastTurnOf } from "./failed-turn.ts";
import { lastRequest } from "./repeated-request.ts";
import { answersToRequest, markAskedAgain, replaceAnswers, storeWordlessEnd } from "./replaced-answer.ts";
import { rescueFailedTurn } from "./rescue.ts";
import { RescueAttempts } from "./rescue-attempts.ts";
import { whileDeciding } from "./successor.ts";

const log = getLogger("turn-recovery");

/** Sends a request again: for the user, or silently after a failure that a second attempt plausibly mends. */
export function createTurnRecoveryMethods(core: TurnCore): TurnRecoveryMethods {
  // Shared by all sessions of this core and kept in memory, so the counts begin anew whenever
  // these methods are created.
  const attempts = new RescueAttempts();
  return {
    async retryLastMessage(sessionId, options = {}) {
      if (!core.services.sessionManager.findById(sessionId)) return { ok: false, error: "NO_SESSION" };
      // Its request may be about to go, and would come back with the retry.
      if (core._state(sessionId).historyReservation) return { ok: false, error: "BUSY" };
      // Comes before the check for work in progress, which needs the id of the turn that made the
      // request.
      const request = lastRequest(core, sessionId);
      if (!request) return { ok: false, error: "NO_USER_MESSAGE" };
      if (isAtWorkOn(core._state(sessionId), request.turnId)) return { ok: false, error: "BUSY" };
      // Must precede the collecting of answers: a turn stopped before its first word gets a stored
      // end here, which can then be replaced like any other answer.
      storeWordlessEnd(core.services.sessionManager, sessionId);
      const { text, files } = request;
      // Another model or character may have been chosen since.
      const present = { modelSelection: null, takesPresentCharacter: true };
      // The ids are fixed now and travel with the options, so a retry that first waits in the
      // queue still replaces these answers.
      const replacedMessageIds = answersToRequest(core, sessionId, request.turnId);
      markAskedAgain(core, sessionId, replacedMessageIds);
      // Later spreads win: the present choices override those of the old request, and the caller
      // overrides both. `selfHeal` uses this to set `takesPresentCharacter` back to false.
      const again = { ...request.options, ...present, replacedMessageIds, ...options };
      return core.sendUserMessage(sessionId, text, files, again);
    },

    _replaceRetriedAnswers: (sessionId, turnId, options, isAnswered) =>
      replaceAnswers(core, sessionId, turnId, options, isAnswered),

    async _maybeSelfHealAndRetry(sessionId, failure) {
      try {
        // The count is a number because decisions nest: it is 1 here, 2 while `selfHeal` awaits
        // the rescue, then 1 again. `successorOf` keeps looking until it is back at 0.
        if (failure) await whileDeciding(core, sessionId, () => selfHeal(core, sessionId, failure));
      } catch (error) {
        log.warn("model self-heal failed open: %s", errorMessage(error));
      }
    },

    async _maybeToolCallRescueRetry(sessionId, failure) {
      try {
        if (!failure) return false;
        // Without the `await`, a rejection would leave the method past the `catch` below and reach
        // the caller.
        return await whileDeciding(core, sessionId, () =>
          rescueFailedTurn(core, attempts, sessionId, failure),
        );
      } catch (error) {
        log.warn("turn rescue failed open: %s", errorMessage(error));
        return false;
      }
    },

    async _afterParentClosureTerminal(sessionId, source, steps) {
      const { selfHeal = core._maybeSelfHealAndRetry, afterFinalize = core._afterTurnFinalized } = steps;
      // Noted before the first wait, since a newer turn may be the last one by the time the
      // closure has been decided.
      const ended = lastTurnOf(core, sessionId);
      try {
        const closure =
          source &&
          (await whileDeciding(core, sessionId, () =>
            core.parentClosures.maybeParentClosureRecovery(sessionId, source),
          ));
        const isWanted = isStillWanted(core, sessionId, ended);
        // A closure that was attempted already goes on with the work, so a self-heal on top could
        // send the request a second time.
        if (!closure?.attempted && steps.failed && isWanted) await selfHeal(sessionId, steps.failure);
      } finally {
        // Runs even when a step above throws; otherwise the messages waiting behind this turn
        // would be stuck.
        afterFinalize(sessionId);
      }
    },

    // At least 1, so that the notice never speaks of zero attempts, even after the count has
    // lapsed.
    _rescueRetryCount: (sessionId) => Math.max(1, attempts.rescueAttemptCount(sessionId)),

    _rescueRetryNotice(sessionId, wasRescueAttempt) {
      if (!wasRescueAttempt) return "";
      const count = core._rescueRetryCount(sessionId);
      const notice = `（平台已自动修复重试 ${count} 次仍未恢复，判定为持续性故障。服务恢复后可随时继续。）`;
      return `\n\n${inUserLanguage(notice, { code: "RETRIES_USED_UP", params: { count } })}`;
    },

    _modelRecipes() {
      try {
        const recipes: unknown = JSON.parse(
          core.services.models.resolveTovixEnv().TOVIX_MODEL_RECIPES ?? "{}",
        );
        return fieldsOf(recipes);
      } catch {
        // A model that was never probed has none, and an unreadable record is as good as none.
        return {};
      }
    },

    _selfHealProbeText: (sessionId) => core.services.engine.readProbeText(sessionId),
  };
}

/** A turn that repeats or continues this one runs or waits already. Another behind it would do the same work twice. */
const isAtWorkOn = ({ phase, lastStartOptions, queue }: TurnState, turnId: string | null): boolean =>
  turnId !== null &&
  [...queue.map(({ options }) => options), phase !== "idle" && lastStartOptions].some(
    (options) => options && options.sourceTurnId === turnId,
  );

/** Rescues the turn, or finds out whether the active model has changed, and repeats the turn if it has. */
async function selfHeal(core: TurnCore, sessionId: string, failure: RescueRequest): Promise<void> {
  const { models, engine } = core.services;
  const { code } = failure;
  // The rescue and the probe below both take time. This is the turn that must still be the last
  // one afterwards.
  const failed = lastTurnOf(core, sessionId);
  if (await core._maybeToolCallRescueRetry(sessionId, failure)) return;
  if (!isHealableFailureCode(code)) return;
  const systemPromptProbeText = core._selfHealProbeText(sessionId);
  const { attempted, healed, unchecked } = await models.attemptModelSelfHeal({
    code,
    systemPromptProbeText,
  });
  // Stays silent for an unchecked probe, because nothing is then known about the settings.
  if (attempted && !healed && !unchecked)
    core._emit(sessionId, "turn.self_heal_notice", { kind: "probe_no_change", errorCode: code });
  if (!healed || !isStillLast(core, sessionId, failed)) return;
  if (!isReplaySafe(core, sessionId)) {
    log.info("model self-heal retry skipped (non-read-only tools ran): session=%s", sessionId);
    return;
  }
  // They start again with what the probe found out.
  engine.terminateIdleRunners();
  core._emit(sessionId, "turn.self_heal_retry", { errorCode: code });
  const result = await core.retryLastMessage(sessionId, { takesPresentCharacter: false });
  if (!result.ok) log.warn("model self-heal retry not sent: %s", result.error);
}
