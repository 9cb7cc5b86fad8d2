import type { LooseRecord } from "../values/index.ts";
import type { ExternalFactRiskTier } from "./external-facts.ts";

export type EvidenceKind =
  | "file_search"
  | "file_read"
  | "file_write"
  | "verification"
  | "command"
  | "web_search"
  | "web_fetch"
  | "external_observation"
  | "knowledge_base"
  | "tool_observation";

/** What one tool call observed. */
export type EvidenceEvent = {
  readonly tool: string;
  /** False also for a command that ran to its end with an exit code other than 0. */
  readonly success: boolean;
  readonly timestamp: number;
  readonly kind: EvidenceKind;
  readonly query?: string;
  /** The paths that a file search found. */
  readonly candidates?: readonly string[];
  readonly path?: string;
  readonly lines?: readonly [first: number, last: number] | null;
  readonly command?: string;
  /** The step of the command that alone has failed. */
  readonly failedEnd?: string;
};

/** How much of the attached documents or images reached the model. */
/** An attachment that did not reach the model, or only with its first `charsRead` characters, which end on `lastPage`. */
export type UnreadSource = {
  readonly name: string;
  readonly isLocked?: boolean;
  readonly charsRead?: number;
  readonly lastPage?: number;
  /** The file with its whole text, which goes on at that line. */
  readonly textPath?: string;
  readonly nextLine?: number;
};

export type SourceContentEvent = {
  readonly kind: "source_content";
  readonly sourceType: string;
  readonly method: string;
  readonly status: string;
  readonly sourceCount: number;
  readonly observedCount: number;
  readonly failedCount: number;
  readonly extractedChars: number;
  readonly coverageLimited: boolean;
  readonly unread?: readonly UnreadSource[];
  readonly complete: boolean;
  readonly success: boolean;
  readonly timestamp: number;
};

export type LedgerEvent =
  | EvidenceEvent
  | SourceContentEvent
  | { readonly kind: "document_evidence"; readonly success: true; readonly timestamp: number };

export type DocumentExtractionRecord = {
  readonly kind: "document_extraction";
  readonly documents: readonly { readonly id: string; readonly label: string; readonly charLength: number }[];
  readonly chunkCount: number;
  readonly timestamp: number;
};

export type SourceContentCoverage = {
  readonly status: "none" | "unavailable" | "partial" | "available" | "complete";
  readonly sourceCount: number;
  readonly observedCount: number;
  readonly complete: boolean;
};

/** What a turn really observed, in short. Counts include failed calls; its lists are bounded. */
export type EvidenceSummary = {
  readonly schemaVersion: 1;
  readonly counts: {
    readonly events: number;
    readonly fileSearches: number;
    readonly filesRead: number;
    readonly verifications: number;
    readonly fileWrites: number;
    readonly webSources: number;
    readonly externalSources: number;
    readonly documents: number;
    readonly documentChunks: number;
    readonly sourceContentSources: number;
    readonly sourceContentObservations: number;
    readonly knowledgeBaseQueries: number;
    readonly documentOutputs?: number;
  };
  /** The files that searches named, and which of them were read. */
  readonly coverage: {
    readonly candidateCount: number;
    readonly inspectedCount: number;
    readonly inspectedRatio: number;
    readonly fullInspection: boolean;
    readonly candidates: readonly string[];
    readonly inspectedCandidates: readonly string[];
    readonly missingCandidates: readonly string[];
    readonly inspected: readonly string[];
    readonly readFiles: readonly string[];
  };
  readonly hasSearchEvidence: boolean;
  readonly hasFileReadEvidence: boolean;
  readonly hasVerificationEvidence: boolean;
  readonly hasCommandEvidence: boolean;
  readonly hasFileChangeEvidence: boolean;
  readonly hasFreshEvidence: boolean;
  readonly hasDocumentEvidence: boolean;
  readonly hasSourceContentEvidence: boolean;
  readonly hasKnowledgeBaseEvidence: boolean;
  readonly hasDocumentOutputEvidence?: boolean;
  readonly sourceContentCoverage: SourceContentCoverage;
  readonly sourceContent: readonly SourceContentEvent[];
  readonly documents: readonly DocumentExtractionRecord[];
  readonly events: readonly LedgerEvent[];
};

/** Whether an answer is backed by what its turn observed, and what was done about it. */
export type EvidenceVerdict = {
  readonly ok: boolean;
  readonly required: boolean;
  readonly strongClaim: boolean;
  /** It only asks what the user means. */
  readonly clarification?: boolean;
  /** Of an answer that passed: whether it reports work of its own as done. */
  readonly claimsWork?: boolean;
  /** It says that tests pass, which a build or a lint does not prove. */
  readonly claimsTests?: boolean;
  /** The request only sounded like one for a document, or about a source: words or another kind of file answer it. */
  readonly owesNothing?: boolean;
  /** Of an answer that passed: some of it was held against nothing, so it does not count as verified. */
  readonly isPartlyChecked?: boolean;
  readonly hasEvidence: boolean;
  /** Empty on a pass. Matched by its beginning, and never shown. */
  readonly reason: string;
  readonly ungroundedNumbers?: readonly string[];
  /** Findings that never fail an answer. */
  readonly advisoryReasons?: readonly string[];

  readonly riskTier?: ExternalFactRiskTier;
  readonly documentDelivery?: DocumentDeliveryAssessment;
  readonly deliveredUnverifiedWithNote?: boolean;
  readonly failedOpen?: boolean;
  /** What sources, files or calls do not bear out, in words of the answer or in short. */
  readonly unsupportedClaims?: readonly string[];
  /** The sites of links that stand in no source, and have lost their addresses. */
  readonly inventedSites?: readonly string[];
  readonly semanticJudged?: boolean;
  readonly judgeUnavailable?: string;
};

export type DeliveryCheck =
  "output_file" | "structure" | "render" | "visual_inspection" | "formula_recalculation";

export type ArtifactDeliveryCheck = {
  readonly path: string;
  readonly ext: string;
  readonly ok: boolean;
  readonly missing: readonly DeliveryCheck[];
  readonly checks: {
    readonly structure: { readonly ok: boolean; readonly reason: string };
    readonly rendered: boolean;
    readonly pageCount: number;
    readonly visual: { readonly ok: boolean; readonly inspected: number; readonly total: number };
    /** True also when there was nothing to recalculate. */
    readonly recalculated: boolean;
  };
  /** Nobody but the user is to see it, so the model isn't sent to it again. */
  readonly isPrivate?: boolean;
  /** It has gone out by mail as it is, before which the model was told to look at its pages: now that would help nobody. */
  readonly isMailed?: boolean;
};

/** Whether the documents that a turn was asked for exist, and were looked at. */
export type DocumentDeliveryAssessment = {
  readonly required: boolean;
  readonly ok: boolean;
  readonly status: "not_required" | "verified" | "unverified";
  readonly reason?: string;
  readonly artifacts: readonly ArtifactDeliveryCheck[];
  readonly missing: readonly DeliveryCheck[];
  readonly retryRecommended?: boolean;
  /** The files that the turn has sent by mail and left as they were. Nobody is to change them now without a word. */
  readonly mailed?: readonly string[];
};

export type EvidenceGraphNode = {
  readonly id: string;
  readonly type: "turn" | "tool" | "subagent_handoff" | "file_change" | "artifact" | "evidence_gap";
  readonly label: string;
  readonly data: LooseRecord;
};

export type EvidenceGraphEdge = { readonly from: string; readonly to: string; readonly type: string };

/** What a finished turn did, and how it hangs together. */
export type EvidenceGraph = {
  readonly schemaVersion: 1;
  readonly nodes: readonly EvidenceGraphNode[];
  readonly edges: readonly EvidenceGraphEdge[];
};

export type ReplayItem = {
  readonly id: string;
  readonly kind: Exclude<EvidenceGraphNode["type"], "turn"> | "subagent_child_tool";
  readonly title: string;
  readonly status: string;
  readonly sourceId: string;
  readonly durationMs?: number;
  readonly replay: LooseRecord & { readonly type: string };
};

/** The steps of a finished turn, each with enough to go through it again without the engine. */
export type EvidenceReplayBundle = {
  readonly schemaVersion: 1;
  readonly turnId: string;
  readonly itemCount: number;
  readonly items: readonly ReplayItem[];
};
