/*
 * Runs the side work that surrounds a turn: starting the next dispatch, closing a queued scheduled
 * run, recording a procedure card and handling a sub-agent's engine error. The methods share no
 * state of their own and reach everything through the core passed to the factory. Except for the
 * dispatch, each one catches what its services throw and logs a warning, so the caller carries on.
 * The sub-agent path goes furthest: notice first, then diagnostic, then an attempt at healing if
 * the failure code allows it.
 */
import { firstUnits } from "../../../shared/values/index.ts";
import { errorMessage, getLogger } from "../../base/index.ts";
import { isHealableFailureCode } from "../../models/index.ts";
import { classifyAssistantError } from "../../runtime/index.ts";
import type { TurnCore, TurnFinishMethods } from "../model/index.ts";
import { reportModelFailureDiagnostic } from "./failure/failure-diagnostics.ts";
import { cut } from "./failure/failure-text.ts";

type FollowUps = Pick<
  TurnFinishMethods,
  | "_afterTurnFinalized"
  | "_completeQueuedScheduledRun"
  | "_maybeRecordProcedureCard"
  | "_noteSubagentEngineError"
>;

const SUBAGENT_DETAIL_CHARS = 260;
const LOGGED_CHARS = 200;

const log = getLogger("turn-orchestrator");

/** What others learn from a turn and its end. None of it reaches the turn. */
export function createFollowUps(core: TurnCore): FollowUps {
  return {
    _afterTurnFinalized(sessionId) {
      // Not awaited, so the caller returns without waiting for the next turn to be dispatched.
      void core._dispatchNext(sessionId);
    },

    _completeQueuedScheduledRun({ options }, terminalType, payload) {
      // Turns that carry no scheduled run id have no run to complete and leave here.
      if (!options.scheduledTaskRunId) return;
      try {
        core.services.schedules.completeQueuedRun(options.scheduledTaskRunId, terminalType, payload);
      } catch (error) {
        log.warn("scheduled queued run completion failed: %s", errorMessage(error));
      }
    },

    async _maybeRecordProcedureCard(sessionId, { rawText, tools }) {
      try {
        const { sessionManager, context, models } = core.services;
        const projectId = sessionManager.findById(sessionId)?.projectId;
        // A card needs text that is not just whitespace, at least one tool and a project; a
        // session that can't be found yields no project id and ends here too.
        if (!rawText.trim() || tools.length === 0 || !projectId) return;
        const capabilityGrade = models.resolveTovixEnv().TOVIX_MODEL_CAPABILITY_GRADE ?? "";
        const card = context.recordProcedureCardFromTurn({
          projectId,
          sessionId,
          userText: rawText,
          tools,
          capabilityGrade,
        });
        if (card) log.info("procedure card recorded: project=%s steps=%d", projectId, card.steps.length);
      } catch (error) {
        log.warn("procedure card record failed open: %s", errorMessage(error));
      }
    },

    _noteSubagentEngineError(sessionId, childSessionId, message) {
      try {
        noteSubagentError(core, sessionId, childSessionId, message);
      } catch (error) {
        log.warn("subagent engine error handling failed open: %s", errorMessage(error));
      }
    },
  };
}

/** The parent turn goes on. Only what the next sub-task runs on may be mended. */
function noteSubagentError(core: TurnCore, sessionId: string, childSessionId: string, message: string): void {
  const detail = cut(message, SUBAGENT_DETAIL_CHARS);
  log.warn(
    "subagent engine error: session=%s child=%s msg=%s",
    sessionId,
    childSessionId,
    firstUnits(detail, LOGGED_CHARS),
  );
  core._emitEngineNotice(sessionId, {
    code: "subagentEngineError",
    level: "warning",
    detail,
    replacesCode: `subagentEngineError:${childSessionId}`,
  });
  // Classification and the diagnostic get the whole message, not the shortened detail, so a
  // telling phrase near its end still counts.
  const classified = classifyAssistantError(message);
  reportModelFailureDiagnostic(core, sessionId, {
    source: "subagent_engine_error",
    turnId: core._state(sessionId).turnId,
    raw: message,
    classified,
    payload: { childSessionId },
  });
  const { models } = core.services;
  // Checked after the diagnostic, so unclassified and unhealable failures are still reported; they
  // just start no healing.
  if (!classified || !isHealableFailureCode(classified.code)) return;
  const systemPromptProbeText = core._selfHealProbeText(sessionId);
  void models.attemptModelSelfHeal({ code: classified.code, systemPromptProbeText });
}
