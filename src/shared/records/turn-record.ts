import type { LooseRecord, MessageParams, TurnNote } from "../values/index.ts";
import type { Attachment } from "./attachment.ts";
import type { ContextScorecard } from "./context.ts";
import type {
  DocumentDeliveryAssessment,
  EvidenceGraph,
  EvidenceReplayBundle,
  EvidenceSummary,
  EvidenceVerdict,
} from "./evidence.ts";
import type { ProcessEventPayload, TurnNotice, UnknownEngineEvent } from "./notices.ts";
import type { ScheduledDraftCard } from "./scheduled-draft.ts";
import type { SubagentTelemetry } from "./subagent-telemetry.ts";
import type { ArchivedTaskContract } from "./task-contract.ts";
import type { TaskCore } from "./task-core.ts";
import type { TaskRunSummary } from "./tasks.ts";
import type { TimelineEntry } from "./timeline-entries.ts";
import type { TokenUsage, ToolRecord } from "./tools.ts";
import type { TerminalEventType, TurnEndType } from "./turn-ends.ts";
import type { WorkspaceVersionBaseline } from "./workspace-version.ts";

/** All that a turn leaves behind: stored with the answer, and sent to the page with the turn's end. */
export type TurnRecord = {
  turnId: string;
  sessionId: string;
  startedAt: number;
  endedAt: number;
  terminal: TerminalEventType;
  user: { text: string; files: readonly Attachment[] | null } | null;
  assistantText: string;
  thinkingText: string;
  contentBlocks: ContentBlock[];
  protocolUnknown: (UnknownEngineEvent & { ts: number })[];
  tools: ToolRecord[];
  fileChanges: FileChange[];
  artifacts: TurnArtifact[];
  artifactSchemaVersion: number;
  resultBlocks: ResultBlock[];
  resultBlockSchemaVersion: number;
  timeline: TimelineEntry[];
  activityLabel: string | null;
  durationMs: number | null;
  totalCostUsd: number | null;
  /** The engine's message of this turn: where a rewind of the engine can go back to. */
  engineMessageId: string | null;
  processEvents: ProcessEventPayload[];
  notices: TurnNotice[];
  usage: TokenUsage | null;
  meta: TurnMeta;
};

type UnknownToHistory = "turnId" | "sessionId" | "startedAt" | "endedAt";

/**
 * A turn's record as a message holds it. One that comes from the engine's history, from stored events or from an
 * earlier version has only what was known there.
 */
export type StoredTurnRecord = Partial<Omit<TurnRecord, UnknownToHistory | "terminal">> & {
  [Field in UnknownToHistory]?: TurnRecord[Field] | null;
} & {
  terminal?: TurnEndType;
  /** Stored in short form: whatever it lists is only the beginning. */
  persistenceCompact?: boolean;
};

/** Something other than text in an answer. */
export type ContentBlock = { blockType: string; mediaType: string; data: unknown; ts: number; alt?: string };

/** A place in a workbook or a letter where it says something else than before. */
export type DocumentChange = {
  /** Where the row of a table stands, as far as that helps to find it. */
  sheet?: string;
  row?: number;
  /** The row's first cells, or what a comment is about. */
  name?: string;
  /** Empty for a comment without an author. */
  commentBy?: string;
  /** The row's changed cells, under the headings of their columns. */
  cells?: { heading: string; before: string; after: string }[];
  /** A whole paragraph, row or comment. */
  words?: FileChange["diff"];
};

/** The lines of a text, or what has changed in a document. */
export type FileComparison = { diff: FileChange["diff"]; changes: DocumentChange[] };

/** What a turn did to one file. */
export type FileChange = {
  turnId: string;
  /** The turn that the same request had first, where this one repeats it or goes on with it. */
  firstTurnId?: string;
  toolId: string;
  filePath: string;
  fileName: string;
  status: "added" | "modified" | "deleted";
  /** Empty for what is no text. */
  diff: { type: "add" | "del" | "ctx"; content: string }[];
  originalContent: string | null;
  /** In its place for what is no UTF-8, as Base64. */
  originalBytes?: string;
  /** When that had last been written. */
  originalWrittenAt?: number;
  /** The version of the workspace that holds the file as it was, where the record does not. */
  revision?: string;
  /** Of the file as the turn left it. */
  digest?: string | null;
  /** Of one that is too large for a digest: when it was last written. */
  leftAt?: number;
  stats: { adds: number; dels: number };
  /** Where a file that is gone from its place stands now. */
  movedTo?: string;
  /** Where a new file stood before. */
  movedFrom?: string;
  /** The folders that the turn has moved with all that they hold, and in which the file stands or has stood, the outer ones first. */
  movedFolders?: readonly { readonly from: string; readonly to: string; readonly id?: string }[];
  /** Of the user's files outside of the workspace, which no version has: what was only "moved" can go back, and nothing else. */
  outside?: "moved" | "changed";
  /**
   * "between": somebody else has written to the file between two changes of the turn, and taking it back would take
   * that along. "perhaps": the file changed while a command ran, and the user may have saved something there too.
   * "unclear": something speaks for the user or a background job, so the change may be theirs altogether. It is no result, and
   * goes back only when the user means that very file.
   */
  userWork?: "between" | "perhaps" | "unclear";
  /** Others have written the same lines, as in a conflict of git's: nobody can tell what the file would hold without the turn. */
  hasOthersLines?: boolean;
};

/** One file that a turn produced. */
export type TurnArtifact = {
  id: string;
  artifactId: string;
  kind: "image" | "video" | "audio" | "file";
  path: string;
  /** Within the workspace, with "/"; the absolute path of a file outside of it. */
  relativePath: string;
  fileName: string;
  ext: string;
  mimeType: string;
  bytes: number;
  updatedAt: number;
  /** Where the file was found, comma-separated. */
  source: string;
  /** Others have written it: the turn has only renamed, moved or unpacked it, or saved it as it came with a mail. */
  isMoved?: boolean;
};

/**
 * One piece of what a turn shows below its answer. Every other field belongs to its type and stays as the tool
 * wrote it; the page shows a type that it doesn't know as data.
 */
export type ResultBlock = { type: string; id?: string; [field: string]: unknown };

/** Which memories went into a turn. */
export type MemoryUsage = {
  used: boolean;
  count: number;
  mode?: string;
  truncated?: boolean;
  scopes?: { session: number; workspace: number };
  items?: { kind?: string; label?: string; labelEn?: string; scope?: string; source?: string }[];
};

/** How a turn ended and what it ran under. */
export type TurnMeta = RecoveryMeta &
  AssessmentsMeta & {
    terminal?: TurnEndType;
    interrupted?: boolean;
    stalled?: boolean;
    failed?: boolean;
    failure?: FailureMeta | null;
    /** The turn whose answer this one was added to, after a further look at what that turn had done. */
    addsTo?: string;
    /** The turns whose answers the user has had replaced by this one, the oldest first. */
    earlierTurns?: readonly string[];
    /** The turn ended before the check of its answer did. */
    awaitsCheck?: boolean;
    /** What the application added to the answer. */
    notes?: readonly TurnNote[];
    resultFromCli?: boolean;
    /** How many drafts that the turn reported could not be proved by the library. */
    characterWorldsReceiptRejected?: number;
    toolsSummary?: { count: number };
    scheduledDraft?: ScheduledDraftCard;
    taskContract?: ArchivedTaskContract | null;
    /** Only a part of it for a turn that ended while it was being prepared. */
    taskCore?: Partial<TaskCore> | null;
    taskRun?: TaskRunSummary | null;
    turnPolicy?: TurnPolicySummary | null;
    engine?: EngineMeta | null;
    workspaceVersionBaseline?: WorkspaceVersionBaseline | null;
    /** Which history the message was taken from, and what the stored copy is to that one. */
    canonicalSource?: string;
    tovixStorageRole?: string;
    /** Rebuilt from what was stored of the turn, not written down when it was said. */
    projected?: boolean;
    opencode?: EngineMessageMeta | null;
  };

/** Of a turn whose dispatch ended in doubt, or never reached the engine. */
export type RecoveryMeta = {
  outcomeUnknown?: boolean;
  dispatchBlocked?: boolean;
  manualRecoveryRequired?: boolean;
  automaticReplay?: boolean;
  recoveryId?: string;
  errorCode?: string;
  retryable?: boolean;
};

/** What other areas make of a finished turn; null where one of them failed. */
export type AssessmentsMeta = {
  evidenceSummary?: EvidenceSummary | null;
  evidenceGate?: EvidenceVerdict | null;
  documentDelivery?: DocumentDeliveryAssessment | null;
  evidenceGraph?: EvidenceGraph | null;
  evidenceReplayBundle?: EvidenceReplayBundle | null;
  skillUsageAudit?: SkillUsageAudit | null;
  subagentTelemetry?: SubagentTelemetry | null;
  contextOsScorecard?: ContextScorecard | null;
  memoryUsage?: MemoryUsage | null;
  /** The name of the character that answered; null for the assistant itself. */
  speaker?: string | null;
};

export type FailureMeta = {
  error: string;
  errorCode: string;
  errorParams?: MessageParams;
  errorCategory: string;
  retryable: boolean;
  source: string;
  exitCode: number | null;
};

export type TurnPolicySummary = {
  schemaVersion?: number;
  taskType: string;
  rigor: string;
  requiresFreshness: boolean;
  requiresSourceCoverage: boolean;
  requiresWorkspaceGrounding?: boolean;
  allowedClaimStrength?: string;
};

/** What the engine was given, and about how many tokens went each way. */
export type EngineMeta = {
  textChanged: boolean;
  effectiveTextPreview: string | null;
  promptChars: number;
  estimatedPromptTokens: number;
  estimatedPromptTokenSource: string;
  estimatedOutputTokens: number;
  estimatedOutputTokenSource: string;
  /** For diagnosis: what shaped the engine's text. */
  trace: LooseRecord | null;
};

export type EngineMessageMeta = {
  messageId?: string;
  providerID?: string;
  modelID?: string;
  agent?: string;
  finish?: string;
  /** The engine's messages that are shown as this one answer. */
  mergedAssistantMessageIds?: string[];
};

/** Which skills a request called for, and whether the agent read their guides. */
export interface SkillUsageAudit {
  schemaVersion: 1;
  mode: "advisory";
  candidateCount: number;
  candidates: { id: string; guidePath: string; matched: "explicit" | "token_overlap"; score: number }[];
  guideReads: string[];
  usedSkillIds: string[];
  missingGuideReads: string[];
  ok: boolean;
}
