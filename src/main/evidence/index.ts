export { documentsToLookAt } from "./documents/delivery.ts";
export { createEvidenceServices, type EvidenceServices } from "./evidence-services.ts";
export {
  classifyExternalFactIntent,
  inactiveExternalFactIntent,
  inheritExternalFactIntent,
  shouldActivateExternalFact,
} from "./external-facts/intent.ts";
export {
  activateExternalFactPolicyFromObservation,
  applyModelVerificationPlanCandidate,
  buildExternalFactPolicy,
} from "./external-facts/policy.ts";
export { evaluateAnswerEvidenceWithJudge, whenToCheck } from "./finalizer/answer-finalizer.ts";
export { type AnswerEvidenceResult, type AnswerRequest, asWritten } from "./finalizer/answer-request.ts";
export { fewAtOnce } from "./judge/few-at-once.ts";
export { HarmlessValues } from "./judge/harmless-values.ts";
export { findSecretMarks } from "./judge/secret-marks.ts";
export { askForRulings, askYesOrNo, type Ruling, type YesOrNoQuestion } from "./judge/yes-or-no.ts";
export { attemptsOf, mayReachOthers, wasCutOff, whyNotRun } from "./ledger/attempts.ts";
export {
  checksRunBy,
  type FailedTests,
  failedEndOf,
  failedTestsIn,
  hidesFailedCheck,
  possibleChecksOf,
  programCallsOf,
  tellsOfTests,
  wordsOfCommand,
} from "./ledger/check-commands.ts";
export { EvidenceLedger } from "./ledger/evidence-ledger.ts";
export { filesSentIn, findSavedFromMail, SAVE_TOOL } from "./ledger/mail-calls.ts";
export { bringsOutsideFacts, isResearch, pageLeftBy } from "./ledger/tool-evidence.ts";
export { toolResultText } from "./ledger/tool-outcome.ts";
export { ensureVerificationHooks } from "./verification-hook.ts";
export { assessWorkspaceWrite } from "./workspace-grounding.ts";
