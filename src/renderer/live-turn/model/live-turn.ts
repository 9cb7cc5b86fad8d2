import type {
  ContentBlock,
  DispatchOutcomeEventType,
  FileChange,
  HookRequest,
  MemoryUsage,
  PermissionRequest,
  ProcessEventPayload,
  QuestionRequest,
  ResultBlock,
  SubagentRecord,
  TaskRunSummary,
  TimelineEntry,
  TimelineTarget,
  TokenUsage,
  ToolRecord,
  TurnArtifact,
  TurnEndType,
  TurnNotice,
  TurnPhase,
  TurnRecord,
} from "../../../shared/records/index.ts";
import type { RuntimeEventOf, TurnTerminalPayload } from "../../../shared/runtime-events/index.ts";

/** What a conversation is at. The last three are known to the page alone. */
export type SessionPhase = TurnPhase | "verifying" | "recovery_required" | "stopping";

export type LivePhase = SessionPhase | "paused" | "done";

export type ProcessEvent = { type: "process.event"; payload: ProcessEventPayload; ts?: number };

/** How a turn ended: the event that said so, or what stands in its place for a stored turn. */
export interface TurnEnd {
  type: TurnEndType;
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
  tools: Map<string, ToolRecord>;
  /** By the engine session that they run in. */
  subagents: Map<string, SubagentRecord>;
  contentBlocks: ContentBlock[];
  protocolUnknown: TurnRecord["protocolUnknown"];
  processEvents: ProcessEvent[];
  notices: TurnNotice[];
  /** What waits for the user, by request id. Empty once the turn is over. */
  permissions: Map<string, PermissionRequest>;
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
  fileChanges: FileChange[];
  artifacts: TurnArtifact[];
  resultBlocks: ResultBlock[];
  durationMs: number | null;
  totalCostUsd: number | null;
  usage: TokenUsage | null;
  taskRun: TaskRunSummary | null;
  memoryUsage: MemoryUsage | null;
  /** The character that answers; null for the assistant itself, undefined until the turn has begun. */
  speaker: string | null | undefined;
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
    memoryUsage: null,
    speaker: undefined,
  };
}

/** The turn waits for an answer of the user. */
export const hasPendingPrompts = ({ permissions, questions, hooks }: LiveTurn): boolean =>
  permissions.size + questions.size + hooks.size > 0;
