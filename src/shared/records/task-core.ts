/*
 * These types nest into one record: a `TaskCore` holds the admission, the contract envelope and
 * the context snapshot of a turn. The same ids and the admission stand at several levels, and the
 * types don't tie these copies together, so the code that builds them has to keep them equal.
 * `Readonly` guards only the top level of each type, not the fields of object literals within it.
 * No text field admits null, while a number that may be unknown does, which keeps it apart from 0.
 */
import type { IntentContract } from "./intent-contract.ts";
import type { TaskContractSummary } from "./task-contract.ts";

/*
 * What a turn was asked to do and from which context it started: references, counts and fingerprints, never
 * contents. None of these records changes once it is built.
 */

export type TaskAdmission = Readonly<{
  schemaVersion: 1;
  sessionId: string;
  taskRunId: string;
  turnId: string;
  admittedSeq: number;
  source: string;
  status: string;
  ownerScope: string;
  sourceTurnId: string;
  metadata: { fromQueue: boolean; scheduledTaskId: string; scheduledTaskRunId: string; queueOrigin: string };
  external: { commandId: string; idempotencyKey: string; present: boolean };
}>;

/**
 * `TaskContractSummary` leaves out `active`, so it is added again here.
 */
export type ContractReference = TaskContractSummary &
  Readonly<{ active: boolean; intentContractId: string; intentRevision: number; intentRelation: string }>;

export type TaskRunReference = Readonly<{
  id: string;
  agentGraphId: string;
  leadAttemptId: string;
  lastToolId: string;
  hasSideEffects: boolean;
  nextAction: string;
  processJobId: string;
  phase: string;
  status: string;
  completionStatus: string;
  activeStep: string;
  /**
   * A `value` of null is no number at all, whereas 0 is a real one.
   */
  progress: { label: string; value: number | null };
}>;

export type MemoryItemReference = Readonly<{
  id: string;
  kind: string;
  reason: string;
  sourceVersion: string;
  sourcePointers: readonly string[];
  proof: boolean;
  relevance: number | null;
  semanticRelevance: number | null;
  size: number | null;
  /**
   * Optional because `items` and `skipped` share this type, so the compiler doesn't ask for a
   * reason in a skipped entry.
   */
  skipReason?: string;
}>;

export type MemoryReference = Readonly<{
  injected: boolean;
  fingerprint: string;
  contextEpoch: number;
  totalChars: number;
  /**
   * The counts are stored beside the lists, not derived from them, so they have to be set
   * together.
   */
  itemCount: number;
  skippedCount: number;
  items: readonly MemoryItemReference[];
  skipped: readonly MemoryItemReference[];
  diagnostics: { selectedCount: number | null; skippedCount: number | null; semanticIndex: string } | null;
}>;

export type InputReference = Readonly<{
  path: string;
  name: string;
  kind: string;
  size: number | null;
  modifiedAt: number | null;
  contentHash: string;
  contentRef: string;
  source: string;
}>;

export type DocumentReference = Readonly<{
  documentCount: number;
  extractedPathCount: number;
  chunkCount: number;
  indexAvailable: boolean;
}>;

export type CharacterReference = Readonly<{
  status: string;
  fingerprint: string;
  revisionId: string;
  worldBookRevisionIds: readonly string[];
  activatedFields: readonly string[];
  activatedEntryCount: number;
  tokenEstimate: number | null;
}>;

export type CapabilityReference = Readonly<{
  status: string;
  unavailablePackIds: readonly string[];
  failedPackIds: readonly string[];
}>;

export type ContextSnapshot = Readonly<{
  schemaVersion: 1;
  sessionId: string;
  taskId: string;
  turnId: string;
  capturedAt: number;
  admission: TaskAdmission;
  /**
   * The only part of the snapshot that may be null; the others have to be filled in even where
   * little is known.
   */
  contract: ContractReference | null;
  taskRun: TaskRunReference;
  context: { memory: MemoryReference };
  sources: { projectId: string; files: readonly InputReference[]; documents: DocumentReference };
  character: CharacterReference;
  capabilities: CapabilityReference;
  /** Changes when the sources of the task change, and only then. */
  sourceFingerprint: string;
  /**
   * Separate from `sourceFingerprint`, which stays the same when, for example, only the injected
   * memories differ.
   */
  fingerprint: string;
}>;

export type TaskContractEnvelope = Readonly<{
  schemaVersion: 1;
  taskId: string;
  sessionId: string;
  ownerScope: string;
  projectId: string;
  objective: string;
  currentInstruction: string;
  inputs: readonly InputReference[];
  constraints: readonly string[];
  requestedDeliverables: readonly string[];
  acceptanceCriteria: readonly string[];
  requiredCapabilities: readonly string[];
  permissionBoundary: { nonInteractive: boolean; workspaceProfile: string; platformRules: readonly string[] };
  /**
   * Check `required` first: only the true case has the other fields, and TypeScript narrows to it.
   */
  externalFactRequirement:
    | { required: false }
    | {
        required: true;
        reasonCodes: readonly string[];
        requiresFreshness: boolean;
        requiresSourceLinks: boolean;
        verificationPlan: { profileIds: string[]; claimKinds: string[]; authorityUrlPolicy: string };
      };
  verificationPolicy: {
    required: boolean;
    allowedSources: readonly string[];
    requiredEvidenceKinds: readonly string[];
    strategy: readonly string[];
  };
  status: "active" | "inactive";
  assumptions: readonly string[];
  criticalUnknowns: readonly string[];
  amendments: readonly string[];
  /**
   * Not nullable, unlike `intentContract` in `TaskContract`, so an envelope needs one even where
   * the contract has null.
   */
  intentContract: Omit<IntentContract, "clarificationPolicy" | "provenance">;
}>;

/** Whether a turn that continues another still has that one's sources. */
export type RecoveryContext = Readonly<{
  /**
   * Read this before `drifted`: without a comparison, a false `drifted` doesn't show that the
   * sources are the same.
   */
  compared: boolean;
  drifted: boolean;
  reasons: readonly "SOURCE_CONTEXT_CHANGED"[];
}>;

/** Written once onto the turn's row of the ledger. */
export type TaskCore = Readonly<{
  schemaVersion: 1;
  taskId: string;
  sessionId: string;
  turnId: string;
  ownerScope: string;
  projectId: string;
  contextRegistryId?: string;
  admission: TaskAdmission;
  contract: TaskContractEnvelope;
  contextSnapshot: ContextSnapshot;
  sourceTaskCoreFingerprint?: string;
  /**
   * Has no `compared` of its own. The reasons take their type from `RecoveryContext`, so a code
   * added there is allowed here too.
   */
  recovery?: {
    sourceContextFingerprint: string;
    currentContextFingerprint: string;
    contextDrifted: boolean;
    contextDriftReasons: RecoveryContext["reasons"];
  };
  capturedAt: number;
  fingerprint: string;
}>;
