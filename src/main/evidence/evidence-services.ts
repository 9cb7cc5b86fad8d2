import type {
  EvidenceEvent,
  EvidenceGraph,
  EvidenceReplayBundle,
  ToolRecord,
  TurnRecord,
} from "../../shared/records/index.ts";
import {
  documentDeliveryTurnIntelligence,
  prepareDocumentDeliveryRecovery,
} from "./documents/continuation.ts";
import { evaluateAnswerEvidenceWithJudge } from "./finalizer/answer-finalizer.ts";
import type { AnswerEvidenceResult, AnswerRequest } from "./finalizer/answer-request.ts";
import { type JudgeGateway, SemanticJudge } from "./judge/semantic-judge.ts";
import { type SaidRules, wordRules } from "./judge/worded-rules.ts";
import { askYesOrNo, isAnswering, PATIENT_TIMEOUT_MS, type YesOrNoQuestion } from "./judge/yes-or-no.ts";
import { EvidenceLedger } from "./ledger/evidence-ledger.ts";
import { normalizeToolEvidence } from "./ledger/tool-evidence.ts";
import { buildEvidenceGraph } from "./record/evidence-graph.ts";
import { buildEvidenceReplayBundle } from "./record/replay-bundle.ts";
import { buildEvidenceRecoveryHint } from "./recovery/recovery-hint.ts";

/** Whether an answer holds what its turn found out, as turns ask it. */
export interface EvidenceServices {
  createEvidenceLedger(): EvidenceLedger;
  normalizeToolEvidence(tool: ToolRecord): EvidenceEvent;
  /** Never rejects. */
  evaluateAnswerEvidenceWithJudge(sessionId: string, request: AnswerRequest): Promise<AnswerEvidenceResult>;
  /** Asks the conversation's model what no rule can decide. Null without a clear reply. Never rejects. */
  askYesOrNo(
    sessionId: string,
    question: YesOrNoQuestion,
    stop?: AbortSignal,
    timeoutMs?: number,
  ): Promise<readonly boolean[] | null>;
  /** Whether that model answers at all now, for what can be asked again later. Never rejects. */
  isAnswering(sessionId: string): Promise<boolean>;
  /** Asks the same model what to keep for later conversations. Null without a clear reply. Never rejects. */
  wordRules(sessionId: string, said: SaidRules): Promise<readonly string[] | null>;
  readonly buildEvidenceRecoveryHint: typeof buildEvidenceRecoveryHint;
  readonly prepareDocumentDeliveryRecovery: typeof prepareDocumentDeliveryRecovery;
  readonly documentDeliveryTurnIntelligence: typeof documentDeliveryTurnIntelligence;
  buildEvidenceGraph(record: TurnRecord): EvidenceGraph | null;
  buildEvidenceReplayBundle(record: TurnRecord): EvidenceReplayBundle | null;
}

export function createEvidenceServices(neighbours: {
  readonly gateway: JudgeGateway;
  canRenderOfficeFiles(): boolean;
}): EvidenceServices {
  const judge = new SemanticJudge(neighbours.gateway);
  return {
    createEvidenceLedger: () => new EvidenceLedger(),
    normalizeToolEvidence,
    evaluateAnswerEvidenceWithJudge: (sessionId, request) =>
      evaluateAnswerEvidenceWithJudge(request, {
        judge: (question) => judge.judgeTurnSemantics(sessionId, question),
        askYesOrNo: (question, stop) =>
          askYesOrNo(neighbours.gateway, sessionId, question, stop, PATIENT_TIMEOUT_MS),
        canRenderOfficeFiles: neighbours.canRenderOfficeFiles,
      }),
    askYesOrNo: (sessionId, ...question) => askYesOrNo(neighbours.gateway, sessionId, ...question),
    isAnswering: (sessionId) => isAnswering(neighbours.gateway, sessionId),
    wordRules: (sessionId, said) => wordRules(neighbours.gateway, sessionId, said),
    buildEvidenceRecoveryHint,
    prepareDocumentDeliveryRecovery,
    documentDeliveryTurnIntelligence,
    buildEvidenceGraph,
    buildEvidenceReplayBundle,
  };
}
