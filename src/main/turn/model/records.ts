import type { LooseRecord, TerminalEventType } from "../../../shared/runtime-events/index.ts";

/** A file of a message, as the composer, a channel or the ledger hands it on. */
export type FileRecord = {
  readonly id?: string;
  readonly name?: string;
  readonly path?: string;
  readonly sourcePath?: string;
  readonly staged?: boolean;
  readonly pathOnly?: boolean;
  readonly readable?: boolean;
  readonly kind?: string;
  readonly isDirectory?: boolean;
  readonly extension?: string;
  readonly type?: string;
  readonly size?: number;
  readonly isImage?: boolean;
  readonly [field: string]: unknown;
};

/** What a task contract says of the turn, as far as the turn core reads it. */
export type TaskContract = {
  active?: boolean;
  kind?: string;
  taskType?: string;
  categories?: string[];
  workspaceProfile?: string;
  workspaceSignals?: string[];
  verificationStrategy?: unknown[];
  intentContract?: IntentContract | null;
  externalFactPolicy?: {
    required?: boolean;
    requiresFreshness?: boolean;
    verificationPlan?: LooseRecord | null;
    [field: string]: unknown;
  } | null;
  sourceCoveragePolicy?: { required?: boolean; explicitTerms?: string[]; [field: string]: unknown } | null;
  workspaceGroundingPolicy?: { required?: boolean; [field: string]: unknown } | null;
  evidencePolicy?: { required?: boolean; [field: string]: unknown } | null;
  priorSourceContentEvidence?: { sourceCount?: number; [field: string]: unknown } | null;
  [field: string]: unknown;
};

export type IntentContract = {
  relation?: string;
  neededCapabilities?: string[];
  [field: string]: unknown;
};

/** The task run of a turn; the task runtime owns its inside. */
export type TaskRun = { id: string; leadAttemptId?: string | null; [field: string]: unknown };

/** Names the model that a turn ran on, so that a repetition runs on the same. */
export type ModelRouteTrace = {
  readonly identityVersion: 2;
  readonly mode: string;
  readonly reason: string;
  readonly modelId: string;
  readonly providerId: string;
  readonly selectionId: string;
  readonly selection: LooseRecord | null;
  readonly label: string;
};

/** One tool call of a turn. */
export type ToolRecord = {
  id: string;
  name?: string;
  input?: LooseRecord;
  metadata?: LooseRecord;
  title?: string;
  /** "running" until the engine reports the end: "done", "failed" or a word of the engine. */
  status?: string;
  parentToolUseId?: string | null;
  startedAt?: number;
  endedAt?: number;
  durationMs?: number;
  /** Input as it streamed in, when it came in pieces. */
  partialJson?: string;
  result?: unknown;
};

/** A notice of a turn, in the form in which the turn is stored. */
export type TurnNotice = {
  readonly type: "engine.notice" | "engine.warning" | "engine.stderr";
  readonly turnId: string;
  readonly source: string;
  readonly payload: LooseRecord;
  readonly ts: number;
};

/** Why a turn failed, what the user reads instead of an answer, and whether a retry can help. */
export type TurnFailure = {
  readonly code: string;
  readonly category?: string;
  readonly message: string;
  readonly retryable: boolean;
  /** `message` stands alone, without the summary of what the turn's tools did. */
  readonly suppressIncompleteSummary?: boolean;
};

/** Asks for a silent second attempt. Everything after `retryable` comes from the evidence gate alone. */
export type RescueRequest = {
  readonly code: string;
  readonly category?: string;
  readonly message?: string;
  readonly retryable?: boolean;
  readonly supersedesTurnId?: string;
  readonly documentDelivery?: LooseRecord | null;
  readonly evidenceReason?: string;
  readonly verificationPlan?: LooseRecord | null;
  readonly evidenceSummary?: LooseRecord | null;
  readonly evidenceRecoveryContext?: EvidenceRecoveryContext | null;
  readonly userText?: string;
};

/** Lookups of a first pass that its second pass need not repeat. */
export type EvidenceRecoveryContext = {
  readonly schemaVersion: 1;
  readonly mode: "evidence_verify_retry";
  readonly sourceTurnId: string;
  readonly tools: readonly ToolRecord[];
  readonly summary: { readonly toolCount: number; readonly totalChars: number };
};

/** Marks a turn as an internal continuation, which is no new request of the user. */
export type TurnRecovery = {
  readonly kind: string;
  readonly guidance?: string;
  readonly evidenceContext?: EvidenceRecoveryContext | null;
};

/** A turn that was handed to the engine and whose end nobody knows. It is never sent again by itself. */
export type OutcomeUnknownTurn = {
  readonly turnId: string;
  readonly status: string;
  readonly delivery: string;
  readonly userText: string;
  readonly dispatchAttemptId: string | null;
  readonly dispatchStartedAt: number | null;
  readonly acceptedAt: number | null;
  readonly queueItemId: string | null;
  readonly scheduledTaskId: string | null;
  readonly scheduledTaskRunId: string | null;
  readonly commandId: string | null;
  readonly reason: string;
  readonly assistant: string;
  readonly errorCode: "DISPATCH_OUTCOME_UNKNOWN";
  readonly automaticReplay: false;
  readonly manualRecoveryRequired: true;
};

/** The user's side of the current turn. */
export type CurrentPayload = {
  readonly rawText: string;
  readonly text: string;
  readonly files: readonly FileRecord[];
  readonly displayFiles: readonly FileRecord[];
  readonly parentClosureRecovery?: boolean;
};

export type ScheduledTurn = {
  readonly id: string | null;
  readonly runId: string | null;
  readonly title: string | null;
};

/** What the caller of `_finalize` says of the end. Unknown fields go on into the terminal event. */
export type FinalizePayload = {
  readonly assistant?: string;
  readonly errorCode?: string;
  readonly code?: string;
  readonly errorCategory?: string;
  readonly retryable?: boolean;
  readonly scheduledDraft?: LooseRecord | null;
  /** The ledger has this end already; only the showing is left. */
  readonly terminalAlreadyRecorded?: boolean;
  readonly [field: string]: unknown;
};

export type Finalize = (
  sessionId: string,
  type: TerminalEventType,
  payload?: FinalizePayload,
) => Promise<void>;

/** A detached copy of a turn's end, for continuing its parent task after the state was cleared. */
export type ParentClosureSource = {
  readonly taskContract: TaskContract | null;
  readonly taskCore: LooseRecord | null;
  readonly objective: string;
  readonly files: readonly FileRecord[];
  readonly payload: LooseRecord;
  readonly state: {
    readonly turnId: string | null;
    readonly enginePayload: { readonly rawText: string };
    readonly tools: ReadonlyMap<string, ToolRecord>;
    readonly pendingPermissions: ReadonlyMap<string, unknown>;
    readonly pendingQuestions: ReadonlyMap<string, unknown>;
    readonly pendingHooks: ReadonlyMap<string, unknown>;
    readonly currentPayload: { readonly parentClosureRecovery: boolean };
  };
};
