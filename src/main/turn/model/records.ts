import type {
  Attachment,
  DocumentDeliveryAssessment,
  EvidenceSummary,
  TerminalEventType,
  ToolRecord,
  VerificationPlan,
} from "../../../shared/records/index.ts";
import type { TurnEndFacts } from "../../../shared/runtime-events/index.ts";
import type { LooseRecord } from "../../../shared/values/index.ts";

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

/** Why a turn failed, what the user reads instead of an answer, and whether a retry can help. */
export type TurnFailure = {
  readonly code: string;
  readonly category?: string;
  readonly message: string;
  readonly retryable: boolean;
  /** `message` stands alone, without the summary of what the turn's tools did. */
  readonly suppressIncompleteSummary?: boolean;
  /** The engine has asked the model again and again already. */
  readonly retried?: boolean;
};

/** Asks for a silent second attempt. Everything after `retried` comes from the evidence gate alone. */
export type RescueRequest = {
  readonly code: string;
  readonly category?: string;
  readonly message?: string;
  readonly retryable?: boolean;
  readonly retried?: boolean;
  readonly supersedesTurnId?: string;
  readonly documentDelivery?: DocumentDeliveryAssessment | null;
  readonly evidenceReason?: string;
  readonly verificationPlan?: VerificationPlan | null;
  readonly evidenceSummary?: EvidenceSummary | null;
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

/** The user's side of the current turn. */
export type CurrentPayload = {
  readonly rawText: string;
  readonly text: string;
  readonly files: readonly Attachment[];
  readonly displayFiles: readonly Attachment[];
  readonly parentClosureRecovery?: boolean;
};

export type ScheduledTurn = {
  readonly id: string | null;
  readonly runId: string | null;
  readonly title: string | null;
};

/** What the caller of `_finalize` says of the end. */
export type FinalizePayload = Readonly<TurnEndFacts> & {
  /** The ledger has this end already; only the showing is left. */
  readonly terminalAlreadyRecorded?: boolean;
  /** Follows the words of a failure, and is in the user's language already. */
  readonly closing?: string;
};

export type Finalize = (
  sessionId: string,
  type: TerminalEventType,
  payload?: FinalizePayload,
) => Promise<void>;
