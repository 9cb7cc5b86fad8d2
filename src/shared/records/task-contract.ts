import type { ExternalFactPolicy, VerificationPlan } from "./external-facts.ts";
import type { IntentContract } from "./intent-contract.ts";

export type SourceKind = "image" | "pdf" | "document" | "spreadsheet" | "presentation" | "audio" | "video";
export type ContentOperation = "extract" | "understand" | "create" | "modify" | "convert" | "unknown";
export type ProgramOperation = "debug" | "refactor" | "optimize" | "implement" | "inspect" | "unknown";
type Confidence = "high" | "medium" | "low";

/** Whether a request is about reading, making or changing documents and media. */
export type ContentTaskIntent = {
  readonly schemaVersion: 1;
  readonly active: boolean;
  readonly operation: ContentOperation;
  /** The attached kinds, then those that the text names. */
  readonly sourceKinds: readonly SourceKind[];
  readonly attachmentKinds: readonly SourceKind[];
  readonly targetKinds: readonly SourceKind[];
  /** Beside a file the words say too little: "open" means either, as the request says. */
  readonly outputMode: "artifact" | "answer" | "open";
  readonly confidence: Confidence;
  readonly routeTaskType: "content_extraction" | "media_generation" | "document_work" | "";
  readonly reasonCodes: readonly string[];
};

/** Whether a request is about programming. */
export type ProgramTaskIntent = {
  readonly schemaVersion: 1;
  readonly active: boolean;
  readonly domain: "programming";
  readonly operation: ProgramOperation;
  readonly sourceKinds: readonly string[];
  readonly targetKinds: readonly string[];
  readonly outputMode: "answer" | "workspace_change";
  readonly confidence: Confidence;
  readonly routeTaskType: "code_change" | "";
  readonly qualitySignals: readonly string[];
  readonly reasonCodes: readonly string[];
};

/** What the leading one of the two intents says of the task. */
export type SemanticIntent = {
  readonly domain?: "content" | "programming";
  readonly operation: ContentOperation | ProgramOperation;
  readonly sourceKinds?: readonly string[];
  /** Only the turn that checks a document again names a single kind. */
  readonly sourceKind?: SourceKind;
  readonly targetKinds?: readonly string[];
  readonly outputMode: "artifact" | "answer" | "open" | "workspace_change";
};

/** What the answer must rest on. */
export type EvidencePolicy = {
  readonly required: boolean;
  readonly allowedSources: readonly string[];
  readonly requiredEvidenceKinds: readonly string[];
  readonly externalFact: boolean;
  readonly externalFactReasonCodes: readonly string[];
  readonly requireSourceLinks: boolean;
  /** An answer that only asks back may stand without evidence. */
  readonly allowClarificationWithoutEvidence: boolean;
  readonly scopeClarificationRequired: boolean;
  readonly scopeDisclosureRequired: boolean;
  readonly verificationPlan: VerificationPlan | null;
  readonly sourceAuthority: VerificationPlan["sourceAuthority"];
  readonly entityEvidenceRequired: boolean;
  readonly unsupportedClaimPolicy: string;
  readonly finalAnswerRequirements: readonly string[];
};

export type NegativeConstraint = {
  readonly intent: "scheduled_task_creation" | "user_negative_constraint";
  readonly rule: string;
  /** What in the request gave rise to it. */
  readonly evidence: string;
};

export type SourceCoveragePolicy = {
  readonly required: boolean;
  readonly explicitTerms: readonly string[];
};

export type WorkspaceGroundingPolicy = {
  readonly required: boolean;
  readonly mode: "greenfield_allowed" | "reuse_existing_workspace";
  readonly allowNewTopLevel: boolean;
  readonly workspaceProfile: string;
};

export type TaskClass = {
  /** The request deserves the discipline of a task. Plain talk does not. */
  readonly active: boolean;
  /** The leading category. */
  readonly kind: string;
  readonly taskType: string;
  readonly categories: readonly string[];
};

export type TaskIntents = {
  readonly contentIntent: ContentTaskIntent | null;
  readonly programIntent: ProgramTaskIntent | null;
  readonly semanticIntent: SemanticIntent | null;
};

/** Of every request that was classified. What is not read-only is replaced when a tool's result sharpens it. */
type TaskPolicies = TaskIntents & {
  readonly negativeConstraints: readonly NegativeConstraint[];
  /** What earlier turns have read, for a message that brings no source of its own. */
  readonly priorSourceContentEvidence: { readonly sourceCount?: number } | null;
  readonly sourceCoveragePolicy: SourceCoveragePolicy;
  readonly workspaceGroundingPolicy: WorkspaceGroundingPolicy;
  externalFactPolicy: ExternalFactPolicy;
  evidencePolicy: EvidencePolicy;
  intentContract: IntentContract | null;
};

/** Only of a request that was classified as active. */
type TaskDiscipline = {
  readonly schemaVersion: number;
  readonly projectPath: string;
  readonly workspaceProfile: string;
  readonly workspaceSignals: readonly string[];
  readonly registryVersion: string;
  readonly platformRules: readonly string[];
  readonly checklist: readonly string[];
  readonly verificationStrategy: readonly string[];
};

/**
 * What kind of task a request is, and what its answer owes. `active` does not promise the optional members: the
 * turn that checks a document again makes any contract active, also that of a classification that failed.
 */
export type TaskContract = TaskClass & Partial<TaskPolicies & TaskDiscipline>;

/** A task contract as the event of a turn's start carries it. */
export type TaskContractSummary = Omit<TaskClass, "active"> &
  Pick<TaskDiscipline, "workspaceProfile" | "workspaceSignals">;

/** A task contract as it is stored with the answer, from where the next turn continues the task. */
export type ArchivedTaskContract = TaskContractSummary &
  TaskIntents & {
    readonly active: boolean;
    readonly verificationStrategy: readonly string[];
    readonly intentContract: IntentContract | null;
    readonly externalFact: Omit<
      ExternalFactPolicy,
      "required" | "sourceAuthority" | "entityEvidenceRequired" | "policy" | "finalAnswerRequirements"
    > | null;
  };
