import type { EvidenceServices } from "../turn/index.ts";

/** Answers are shown as they come: nothing is held against what the turn found out. */
export const evidence: EvidenceServices = {
  createEvidenceLedger: () => ({
    recordTool: () => null,
    recordSourceContentObservation: () => undefined,
    recordVisionObservation: () => undefined,
    recordDocumentExtraction: () => undefined,
    addWorkspaceCandidates: () => undefined,
    summary: () => ({}),
  }),
  normalizeToolEvidence: () => ({}),
  shouldBufferAssistantAnswer: () => false,
  evaluateAnswerEvidenceWithJudge: async ({ assistant }) => ({
    assistant,
    assessment: null,
    triggerVerifyRetry: false,
    triggerDocumentVerifyRetry: false,
    documentDelivery: null,
    evidenceSummary: null,
  }),
  buildEvidenceRecoveryHint: () => "",
  prepareDocumentDeliveryRecovery: () => null,
  documentDeliveryTurnIntelligence: (intelligence) => intelligence,
  buildEvidenceGraph: () => null,
  buildEvidenceReplayBundle: () => null,
};
