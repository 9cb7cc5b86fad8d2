import type { LooseRecord } from "../../../shared/runtime-events/index.ts";
import type { TimelineEntry } from "../../../shared/turn/index.ts";
import type { TurnInput } from "../../store/turn-inputs/index.ts";
import type { EnginePayload } from "./engine-payload.ts";
import type { TurnPhase } from "./phases.ts";
import type { QueueItem } from "./queue-item.ts";
import type {
  CurrentPayload,
  ModelRouteTrace,
  OutcomeUnknownTurn,
  ScheduledTurn,
  TaskContract,
  TaskRun,
  ToolRecord,
  TurnNotice,
} from "./records.ts";
import type { EvidenceLedger } from "./services/evidence.ts";
import type { TurnStartOptions } from "./turn-options.ts";
import type { TurnPolicy } from "./turn-policy.ts";

/** What belongs to the current turn alone. It is made anew when the turn ends. */
export interface PerTurnState {
  turnId: string | null;
  /** The turn's place among the conversation's messages, and its row of the ledger. */
  admittedSeq: number | null;
  admittedTurnInput: TurnInput | null;
  dispatchAttemptId: string | null;
  characterWorldsSnapshot: LooseRecord | null;
  characterWorldsRuntimeSnapshot: LooseRecord | null;
  pendingWorldBookCheckpoint: LooseRecord | null;
  requiredToolResults: readonly unknown[];
  assistantText: string;
  thinkingText: string;
  contentBlocks: LooseRecord[];
  protocolUnknown: LooseRecord[];
  processEvents: LooseRecord[];
  notices: TurnNotice[];
  /** Of the latest step; what all of the turn took stands beside it. */
  usage: LooseRecord | null;
  turnUsage: LooseRecord | null;
  lastStopReason: string;
  sawRecognizedStopReason: boolean;
  /** Whether the answer's head may still be an echoed hand-off text: null before any text came. */
  scaffoldStreamGate: null | "pending" | "open";
  taskContract: TaskContract | null;
  /** The contract as it was worked out, also when it is not active. */
  pendingTaskContract: TaskContract | null;
  turnPolicy: TurnPolicy | null;
  evidenceLedger: EvidenceLedger | null;
  inheritedEvidenceTools: readonly ToolRecord[];
  taskRun: TaskRun | null;
  taskAdmission: LooseRecord | null;
  lifecycleTaskId: string | null;
  contextSnapshot: LooseRecord | null;
  contextRegistryId: string | null;
  taskCore: LooseRecord | null;
  enginePayload: EnginePayload | null;
  currentPayload: CurrentPayload | null;
  scheduledTask: ScheduledTurn | null;
  /** The finalizer is at work; a second end of the same turn does nothing. */
  finalizing: boolean;
  steerCount: number;
  expectedArtifactPaths: readonly string[];
  documentDeliveryRecovery: boolean;
  timeline: TimelineEntry[];
  activityLabel: string | null;
  durationMs: number | null;
  totalCostUsd: number | null;
  blockIndexToToolId: Map<number, string>;
  pendingPermissions: Map<string, LooseRecord>;
  pendingQuestions: Map<string, LooseRecord>;
  pendingHooks: Map<string, LooseRecord>;
}

/** What outlives a turn: the rescue and self-heal steps that follow an end read some of it. */
export interface LastingState {
  readonly sessionId: string;
  phase: TurnPhase;
  /** Rises at every start, so that code that waited recognises a turn that is no longer its own. */
  turnGeneration: number;
  /** The last turn's tools, until the next turn starts. */
  tools: Map<string, ToolRecord>;
  /** The current turn's end is out. True until the next start. */
  terminalEmitted: boolean;
  /** The turn is an internal second attempt, which gets no further one. */
  wasRescueAttempt: boolean;
  /** The last turn that reached "starting": what a retry repeats. */
  lastTurnId: string | null;
  /** That turn's start options: a retry runs under the same limits. */
  lastStartOptions: TurnStartOptions | null;
  turnModelRoute: ModelRouteTrace | null;
  legacyContextHydrated: boolean;
  queue: QueueItem[];
  outcomeUnknownTurns: OutcomeUnknownTurn[];
  outcomeUnknownTurnIds: Set<string>;
  /** Both belong to the sub-agent runtime. */
  subagents: Map<string, LooseRecord>;
  subagentTimers: Map<string, unknown>;
  /** A guarded start is under way: the conversation counts as busy. */
  startInFlight: { cancelled: boolean } | null;
  recoveryInFlight: Promise<void> | null;
  dispatchBusyRetries: number;
  workspaceVersionBaseline: LooseRecord | null;
  legalKnowledge: LooseRecord | null;
  supersedes: string;
  characterWorldsPolicyReason: string | null;
  characterWorldsSpeakerDecision: LooseRecord | null;
  platformCapabilitySkillFallbackSteers: Set<string>;
  startedAt: number;
  /** The last sign of progress of a start or an end. */
  updatedAt: number;
}

/** A conversation's current turn and its queue. The record lives as long as the process. */
export interface TurnState extends LastingState, PerTurnState {}

function noTurn(): PerTurnState {
  return {
    turnId: null,
    admittedSeq: null,
    admittedTurnInput: null,
    dispatchAttemptId: null,
    characterWorldsSnapshot: null,
    characterWorldsRuntimeSnapshot: null,
    pendingWorldBookCheckpoint: null,
    requiredToolResults: [],
    assistantText: "",
    thinkingText: "",
    contentBlocks: [],
    protocolUnknown: [],
    processEvents: [],
    notices: [],
    usage: null,
    turnUsage: null,
    lastStopReason: "",
    sawRecognizedStopReason: false,
    scaffoldStreamGate: null,
    taskContract: null,
    pendingTaskContract: null,
    turnPolicy: null,
    evidenceLedger: null,
    inheritedEvidenceTools: [],
    taskRun: null,
    taskAdmission: null,
    lifecycleTaskId: null,
    contextSnapshot: null,
    contextRegistryId: null,
    taskCore: null,
    enginePayload: null,
    currentPayload: null,
    scheduledTask: null,
    finalizing: false,
    steerCount: 0,
    expectedArtifactPaths: [],
    documentDeliveryRecovery: false,
    timeline: [],
    activityLabel: null,
    durationMs: null,
    totalCostUsd: null,
    blockIndexToToolId: new Map(),
    pendingPermissions: new Map(),
    pendingQuestions: new Map(),
    pendingHooks: new Map(),
  };
}

export function createTurnState(sessionId: string): TurnState {
  return {
    sessionId,
    phase: "idle",
    turnGeneration: 0,
    tools: new Map(),
    terminalEmitted: false,
    wasRescueAttempt: false,
    lastTurnId: null,
    lastStartOptions: null,
    turnModelRoute: null,
    legacyContextHydrated: false,
    queue: [],
    outcomeUnknownTurns: [],
    outcomeUnknownTurnIds: new Set(),
    subagents: new Map(),
    subagentTimers: new Map(),
    startInFlight: null,
    recoveryInFlight: null,
    dispatchBusyRetries: 0,
    workspaceVersionBaseline: null,
    legalKnowledge: null,
    supersedes: "",
    characterWorldsPolicyReason: null,
    characterWorldsSpeakerDecision: null,
    platformCapabilitySkillFallbackSteers: new Set(),
    startedAt: 0,
    updatedAt: 0,
    ...noTurn(),
  };
}

/** The turn is over, or was given up: the conversation is free for the next one. */
export function clearTurnState(state: TurnState): void {
  Object.assign(state, noTurn());
  state.phase = "idle";
}

export interface TurnBeginning {
  readonly turnId: string;
  readonly options: TurnStartOptions;
  /** Null for a turn that is answered without a model. */
  readonly modelRoute: ModelRouteTrace | null;
  readonly now?: number;
}

/**
 * Takes the conversation for a new turn, in one step: from here on the phase is "starting". The caller gives
 * the turn its evidence ledger, and keeps the returned generation to recognise its own turn after a wait.
 */
export function beginTurnState(
  state: TurnState,
  { turnId, options, modelRoute, now }: TurnBeginning,
): number {
  const { recovery } = options;
  const startedAt = now ?? Date.now();
  Object.assign(state, noTurn());
  state.phase = "starting";
  state.turnGeneration += 1;
  state.turnId = turnId;
  state.dispatchAttemptId = options.dispatchAttemptId ?? null;
  state.wasRescueAttempt =
    options.rescueAttempt === true || Boolean(recovery && recovery.kind !== "parent_task_closure");
  state.lastTurnId = turnId;
  state.lastStartOptions = options;
  state.expectedArtifactPaths = options.expectedArtifactPaths ?? [];
  state.documentDeliveryRecovery = options.documentDeliveryRecovery === true;
  state.turnModelRoute = modelRoute;
  state.legacyContextHydrated = false;
  state.terminalEmitted = false;
  state.tools = new Map();
  state.startedAt = startedAt;
  state.updatedAt = startedAt;
  return state.turnGeneration;
}
