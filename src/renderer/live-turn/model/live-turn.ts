import type { TurnPhase } from "../../../shared/channels/index.ts";
import type {
  DispatchOutcomeEventType,
  LooseRecord,
  PermissionRequestedPayload,
  RuntimeEventOf,
  RuntimeEventPayload,
  TerminalEventType,
  TurnTerminalPayload,
} from "../../../shared/runtime-events/index.ts";
import type { TimelineEntry, TimelineTarget } from "../../../shared/turn/index.ts";
import type { CompactTaskRun } from "./task-run.ts";

/** What a conversation is at. The last three are known to the page alone. */
export type SessionPhase = TurnPhase | "verifying" | "recovery_required" | "stopping";

export type LivePhase = SessionPhase | "paused" | "done";

/** A tool call as far as its events have told. */
export interface LiveTool {
  id: string;
  name?: string;
  input?: LooseRecord;
  partialJson?: string;
  status?: string;
  result?: unknown;
  metadata?: LooseRecord;
  title?: string;
  parentToolUseId?: string | null;
  [field: string]: unknown;
}

/** What one sub-agent is at. It is known by the engine session that it runs in. */
export interface SubagentRecord {
  sessionId: string;
  /** The tool call that started it. */
  parentToolId?: string;
  label?: string;
  description?: string;
  status?: string;
  metadata?: LooseRecord;
  currentToolId?: string;
  /** Its latest calls. */
  tools: LiveTool[];
  textPreview?: string;
  textFull?: string;
  phase?: string;
  phaseDetail?: string;
  stats?: LooseRecord;
  [field: string]: unknown;
}

export interface ContentBlock {
  blockType: string;
  mediaType: string;
  data: unknown;
  ts: number;
  alt?: string;
}

export type ProcessEvent = { type: "process.event"; payload: LooseRecord; ts?: number };
export type NoticeEvent = { type: string; payload: LooseRecord; ts?: number };

export type QuestionRequest = RuntimeEventPayload<"user_question.requested">;
export type HookRequest = LooseRecord;

/** How a turn ended: the event that said so, or what stands in its place for a stored turn. */
export interface TurnEnd {
  type: TerminalEventType | DispatchOutcomeEventType;
  payload: TurnTerminalPayload;
  ts: number;
}

/**
 * One turn as the page shows it, running or long over. Running, the runtime store changes it in place; a turn
 * that starts gets a record of its own.
 */
export interface LiveTurn extends TimelineTarget {
  readonly turnId: string;
  phase: LivePhase;
  assistantText: string;
  thinkingText: string;
  /** What happened, in its order. */
  timeline: TimelineEntry[];
  /** What the turn is at, in words for a person. */
  activityLabel: string | null;
  /** By the id of the call. */
  tools: Map<string, LiveTool>;
  /** By the engine session that they run in. */
  subagents: Map<string, SubagentRecord>;
  contentBlocks: ContentBlock[];
  protocolUnknown: LooseRecord[];
  processEvents: ProcessEvent[];
  notices: NoticeEvent[];
  /** What waits for the user, by request id. Empty once the turn is over. */
  permissions: Map<string, PermissionRequestedPayload>;
  questions: Map<string, QuestionRequest>;
  hooks: Map<string, HookRequest>;
  startedAt: number;
  updatedAt: number;
  /** Null while the turn is not over. */
  final: TurnEnd | null;
  /** The narrative has drawn the answer whole. */
  finalRendered: boolean;
  /** Dispatch ended in doubt, and the batch that says so may still bring the real end. */
  recoveryEvent: RuntimeEventOf<DispatchOutcomeEventType> | null;
  fileChanges: LooseRecord[];
  artifacts: LooseRecord[];
  resultBlocks: LooseRecord[];
  durationMs: number | null;
  totalCostUsd: number | null;
  usage: LooseRecord | null;
  taskRun: CompactTaskRun | null;
  taskLifecycle: LooseRecord | null;
  memoryUsage: LooseRecord | null;
}

export function newLiveTurn(turnId: string, ts: number): LiveTurn {
  return {
    turnId,
    phase: "starting",
    assistantText: "",
    thinkingText: "",
    timeline: [],
    activityLabel: null,
    tools: new Map(),
    subagents: new Map(),
    contentBlocks: [],
    protocolUnknown: [],
    processEvents: [],
    notices: [],
    permissions: new Map(),
    questions: new Map(),
    hooks: new Map(),
    startedAt: ts,
    updatedAt: ts,
    final: null,
    finalRendered: false,
    recoveryEvent: null,
    fileChanges: [],
    artifacts: [],
    resultBlocks: [],
    durationMs: null,
    totalCostUsd: null,
    usage: null,
    taskRun: null,
    taskLifecycle: null,
    memoryUsage: null,
  };
}

/** The turn waits for an answer of the user. */
export const hasPendingPrompts = ({ permissions, questions, hooks }: LiveTurn): boolean =>
  permissions.size + questions.size + hooks.size > 0;
