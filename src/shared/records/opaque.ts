import type { LooseRecord } from "../values/index.ts";

/*
 * Records that turns carry and store for other areas without reading them. Each gets its fields from the area that
 * makes it.
 */

export type TaskCore = LooseRecord;
export type TaskAdmission = LooseRecord;
/** A task contract in the short form in which events and stored turns carry it. */
export type TaskContractSummary = LooseRecord;
export type VerificationPlan = LooseRecord;
export type SubagentTelemetry = LooseRecord;

export type EvidenceSummary = LooseRecord;
export type EvidenceAssessment = LooseRecord;
export type EvidenceGraph = LooseRecord;
export type EvidenceReplayBundle = LooseRecord;
export type ToolEvidence = LooseRecord;
export type DocumentDelivery = LooseRecord;

export type ContextSnapshot = LooseRecord;
export type ContextScorecard = LooseRecord;
export type CompactionDecision = LooseRecord;
/** One thing that is remembered for a prompt. */
export type ContextMemoryItem = LooseRecord;
export type CapabilityReadiness = LooseRecord;
export type CapabilityContext = LooseRecord;
export type ProcessJob = LooseRecord;
export type ExternalCommand = LooseRecord;
export type ModelRecipes = LooseRecord;
export type HookAudit = LooseRecord;
export type WorkspaceVersionBaseline = LooseRecord;

export type CharacterContext = LooseRecord;
export type CharacterWorldsSnapshot = LooseRecord;
