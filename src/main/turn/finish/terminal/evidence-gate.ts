import type { TurnRecord, VerificationPlan } from "../../../../shared/records/index.ts";
import { withinTime } from "../../../../shared/time-limit/index.ts";
import { recordOf } from "../../../../shared/values/index.ts";
import type { AnswerJudgement, EvidenceRecoveryContext } from "../../model/index.ts";
import { buildEvidenceRecoveryContext } from "../../recovery/evidence-context.ts";
import { type Ending, log } from "./ending.ts";

/** Under the two minutes after which an end counts as stuck: a judge that hangs must not cost the user the answer. */
const JUDGE_LIMIT_MS = 90_000;

export const needsEvidence = ({ type, state }: Ending): boolean =>
  type === "turn.completed" && state.taskContract?.evidencePolicy?.required === true;

/** Holds the answer against what the turn found out. The one thing that the end of a turn waits for. */
export async function judgeAnswer(
  { core, sessionId, state }: Ending,
  text: string,
  record: TurnRecord,
): Promise<AnswerJudgement> {
  const { taskContract, turnPolicy, enginePayload, inheritedEvidenceTools, tools } = state;
  const evidenceSummary = state.evidenceLedger?.summary() ?? null;
  const judged = core.services.evidence.evaluateAnswerEvidenceWithJudge({
    assistant: text,
    taskContract,
    turnPolicy,
    evidenceSummary,
    tools: [...inheritedEvidenceTools, ...tools.values()],
    fileChangeCount: record.fileChanges.length,
    userText: enginePayload?.rawText ?? "",
    inputFiles: enginePayload?.files ?? [],
    artifacts: record.artifacts,
    recoveryAttempt: state.wasRescueAttempt,
  });
  const unjudged = {
    assistant: text,
    assessment: null,
    triggerVerifyRetry: false,
    triggerDocumentVerifyRetry: false,
    documentDelivery: null,
    evidenceSummary,
  };
  const judgement = await withinTime(judged, JUDGE_LIMIT_MS, () => {
    log.warn("answer shown without its evidence check, which took too long: session=%s", sessionId);
    return unjudged;
  });
  const { assessment, documentDelivery } = judgement;
  return {
    ...judgement,
    documentDelivery: documentDelivery ?? recordOf(assessment?.documentDelivery),
    evidenceSummary: judgement.evidenceSummary ?? evidenceSummary,
  };
}

/** Has the turn go over its answer once more, when the check asked for it. Called when the conversation is free. */
export function retryUnverifiedAnswer(
  { core, sessionId, turnId }: Ending,
  judgement: AnswerJudgement,
  asked: {
    readonly userText: string;
    readonly verificationPlan: VerificationPlan | null;
    readonly evidenceRecoveryContext: EvidenceRecoveryContext | null;
  },
): void {
  const { triggerVerifyRetry, triggerDocumentVerifyRetry, assessment } = judgement;
  if (!triggerVerifyRetry && !triggerDocumentVerifyRetry) return;
  void core._maybeToolCallRescueRetry(sessionId, {
    ...asked,
    code: triggerDocumentVerifyRetry ? "DOCUMENT_DELIVERY_UNVERIFIED" : "EVIDENCE_UNVERIFIED",
    supersedesTurnId: turnId,
    documentDelivery: judgement.documentDelivery,
    evidenceReason: typeof assessment?.reason === "string" ? assessment.reason : "",
    evidenceSummary: judgement.evidenceSummary,
  });
}

/** Taken while the turn's tools are still those of the turn. */
export function recoveryContextOf({ core, state, turnId }: Ending): EvidenceRecoveryContext | null {
  const tools = [...state.inheritedEvidenceTools, ...state.tools.values()];
  return buildEvidenceRecoveryContext(core.services.evidence, { sourceTurnId: turnId, tools });
}
