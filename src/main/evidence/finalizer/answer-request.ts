import type { Locale } from "../../../shared/locales/index.ts";
import type {
  Attachment,
  DocumentDeliveryAssessment,
  EvidenceSummary,
  EvidenceVerdict,
  FileChange,
  TaskContract,
  ToolRecord,
} from "../../../shared/records/index.ts";
import type { Artifact } from "../documents/delivery.ts";
import type { GateTurnPolicy } from "../gate/gate-input.ts";

/** A finished turn's answer, and what the turn did. */
export interface AnswerRequest {
  readonly assistant: string;
  readonly taskContract: TaskContract | null;
  readonly turnPolicy: GateTurnPolicy | null;
  readonly evidenceSummary: EvidenceSummary;
  readonly tools: readonly ToolRecord[];
  /** What the workspace shows of the turn, with the call that changed each file last. */
  readonly fileChanges: readonly (Pick<FileChange, "filePath" | "toolId"> &
    Partial<Pick<FileChange, "status" | "movedFrom" | "movedTo">>)[];
  readonly userText: string;
  /** Of the window. */
  readonly locale?: Locale;
  /** A character of the user's own played its part, and did no work. */
  readonly isScene?: boolean;
  /** What was read out of the attachments for the model. */
  readonly attachmentText?: string;
  /** The attachments that went to the engine as they are. */
  readonly inputFiles: readonly Attachment[];
  readonly artifacts: readonly Artifact[];
  /** Where files that the answer reports are looked for. Without it they are taken for granted. */
  readonly workspacePath?: string;
  /** Those of the conversation, with this one: what they were given, what they called, and what they answered. */
  readonly turnsSoFar?: () => readonly {
    readonly assistantText?: unknown;
    /** Null for a turn that the application has begun, as when a background job has ended. */
    readonly user?: { readonly files: unknown; readonly text?: unknown } | null;
    readonly endedAt?: number | null;
    readonly tools?: readonly ToolRecord[];
    readonly meta?: { readonly evidenceSummary?: Pick<EvidenceSummary, "hasFreshEvidence"> | null };
  }[];
  /** All that the application has told the model beside the request, among it the text of rule files and excerpts of others. */
  readonly guidance?: () => string;
  /** Those of the user that will run, in whichever conversation: a line each. */
  readonly scheduledTasks?: () => string;
  /** The model can look at pictures, by itself or through a service. Taken for granted when absent. */
  readonly seesPictures?: boolean;
  /** The turn is itself a further pass, and gets no other. */
  readonly recoveryAttempt: boolean;
  /** The application's end had cut off its first check, so nobody has asked yet whether it leaves files open. */
  readonly isResumed?: boolean;
}

const MAX_EARLIER_TURNS = 12;

/** Those before the answer that it may still draw on. */
export const earlierTurns = ({ turnsSoFar }: Pick<AnswerRequest, "turnsSoFar">) =>
  turnsSoFar?.().slice(0, -1).slice(-MAX_EARLIER_TURNS) ?? [];

export interface AnswerEvidenceResult {
  /** Fit to stand for good, also when a further pass is asked for: that pass may be declined, fail or be stopped. */
  readonly assistant: string;
  /** Null when the answer was not checked. */
  readonly assessment: EvidenceVerdict | null;
  readonly documentDelivery: DocumentDeliveryAssessment | null;
  /** With the documents that the turn produced. */
  readonly evidenceSummary: EvidenceSummary;
  readonly triggerVerifyRetry: boolean;
  /** What the further pass is to mend, where the verdict no longer says so: a repaired answer may pass. */
  readonly retryReason?: string;
  readonly triggerDocumentVerifyRetry: boolean;
  /** The user wants files kept from others, and the turn has closed none. */
  readonly leavesOpen?: boolean;
  /** A question got no reply, as without a network: a later check may find more. */
  readonly isUnsettled?: boolean;
  /** A check that can at most add a note, so that nobody is to wait for it. Never rejects. */
  readonly checkFurther?: () => Promise<AnswerEvidenceResult>;
}

/** What a check changes of `asWritten`. */
export type Outcome = Partial<AnswerEvidenceResult>;

export const asWritten = ({ assistant, evidenceSummary }: AnswerRequest): AnswerEvidenceResult => ({
  assistant,
  assessment: null,
  documentDelivery: null,
  evidenceSummary,
  triggerVerifyRetry: false,
  triggerDocumentVerifyRetry: false,
});

export const isSourceContentContract = (contract: TaskContract | null): boolean =>
  contract?.taskType === "content_extraction";

export const isExternalFactContract = (contract: TaskContract | null): boolean =>
  contract?.externalFactPolicy?.required === true;
