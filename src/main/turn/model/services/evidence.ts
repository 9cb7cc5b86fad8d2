/*
 * Declares how a turn's findings are collected and its answer held against them. A ledger takes in
 * tool records, observations and document extractions while the turn works, and condenses them
 * into a summary. That summary has the type which the judge and the recovery hint accept, so one
 * ledger can serve both. The graph and the replay bundle are built from a turn record instead and
 * need no ledger.
 */
import type {
  Attachment,
  DocumentDelivery,
  EvidenceAssessment,
  EvidenceGraph,
  EvidenceReplayBundle,
  EvidenceSummary,
  TaskContract,
  ToolRecord,
  TurnArtifact,
  TurnRecord,
  VerificationPlan,
} from "../../../../shared/records/index.ts";
import type { LooseRecord } from "../../../../shared/values/index.ts";
import type { RescueRequest } from "../records.ts";
import type { TurnPolicy } from "../turn-policy.ts";

export type EvidenceEvent = {
  readonly tool?: string;
  readonly success?: boolean;
  readonly kind?: string;
  readonly query?: string;
  readonly command?: string;
};

/** What one turn looked at and found out; its answer is held against it. */
export interface EvidenceLedger {
  /**
   * Null means the call yielded no event. `applyToolTurnContractRefinement` accepts that null as
   * its `evidenceEvent`, so it can be passed on unchecked.
   */
  recordTool(tool: ToolRecord): EvidenceEvent | null;
  recordSourceContentObservation(observation: LooseRecord): void;
  recordVisionObservation(evidence: LooseRecord): void;
  recordDocumentExtraction(evidence: LooseRecord): void;
  addWorkspaceCandidates(candidates: readonly unknown[]): void;
  summary(): EvidenceSummary;
}

export type AnswerJudgement = {
  readonly assistant: string;
  readonly assessment: EvidenceAssessment | null;
  /**
   * Separate from the document flag below: the type lets either be set without the other, so check
   * both.
   */
  readonly triggerVerifyRetry: boolean;
  readonly triggerDocumentVerifyRetry: boolean;
  readonly documentDelivery: DocumentDelivery | null;
  readonly evidenceSummary: EvidenceSummary | null;
};

/** Whether an answer holds what the turn found out. None of these rejects. */
export interface EvidenceServices {
  createEvidenceLedger(): EvidenceLedger;
  normalizeToolEvidence(tool: ToolRecord): EvidenceEvent;
  /** The answer is shown only after it was judged. */
  shouldBufferAssistantAnswer(taskContract: TaskContract | null): boolean;
  /**
   * Contract, policy and summary are required keys but may be null, so a caller without one must
   * say so explicitly.
   */
  evaluateAnswerEvidenceWithJudge(input: {
    readonly assistant: string;
    readonly taskContract: TaskContract | null;
    readonly turnPolicy: TurnPolicy | null;
    readonly evidenceSummary: EvidenceSummary | null;
    readonly tools: readonly ToolRecord[];
    readonly fileChangeCount: number;
    readonly userText: string;
    readonly inputFiles: readonly Attachment[];
    readonly artifacts: readonly TurnArtifact[];
    readonly recoveryAttempt: boolean;
  }): Promise<AnswerJudgement>;
  buildEvidenceRecoveryHint(input: {
    readonly language: "zh" | "en";
    readonly reason: string;
    readonly verificationPlan: VerificationPlan | null;
    readonly evidenceSummary: EvidenceSummary | null;
  }): string;
  prepareDocumentDeliveryRecovery(failure: RescueRequest): { paths: string[]; content: string } | null;
  /**
   * Generic in its first argument: the caller gets back the type it passed in, and this contract
   * needs no knowledge of its fields.
   */
  documentDeliveryTurnIntelligence<Intelligence>(intelligence: Intelligence, recovery: boolean): Intelligence;
  buildEvidenceGraph(record: TurnRecord): EvidenceGraph | null;
  buildEvidenceReplayBundle(record: TurnRecord): EvidenceReplayBundle | null;
}
