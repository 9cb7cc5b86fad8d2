import type {
  ContentBlock,
  HookRequest,
  OutcomeUnknownTurn,
  PermissionRequest,
  ProcessEventPayload,
  QuestionRequest,
  TaskContract,
  TimelineEntry,
  TokenUsage,
  ToolRecord,
  TurnNotice,
  TurnPhase,
  TurnRecord,
  WorkspaceVersionBaseline,
} from "../../../shared/records/index.ts";
import type { TurnFacts } from "../../../shared/turn/index.ts";
import type { TurnNote } from "../../../shared/values/index.ts";
import type { CharacterTurn } from "../../character-worlds/index.ts";
import type { EvidenceLedger } from "../../evidence/index.ts";
import type { TurnBinding, TurnInput } from "../../store/index.ts";
import type { TaskTurn } from "../../tasks/index.ts";
import type { EnginePayload } from "./engine-payload.ts";
import type { QueueItem } from "./queue-item.ts";
import type { CurrentPayload, ModelRouteTrace, ScheduledTurn } from "./records.ts";
import type { TurnStartOptions } from "./turn-options.ts";
import type { TurnPolicy } from "./turn-policy.ts";

/** What belongs to the current turn alone. It is made anew when the turn ends. */
export interface PerTurnState {
  turnId: string | null;
  /** Aborted when the turn is over: it ends the work that only this turn waited for. */
  readonly ended: AbortController;
  /** The turn's place among the conversation's messages, and its row of the ledger. */
  admittedSeq: number | null;
  admittedTurnInput: TurnInput | null;
  dispatchAttemptId: string | null;
  characterWorldsSnapshot: TurnBinding | null;
  characterTurn: CharacterTurn | null;
  requiredToolResults: readonly unknown[];
  assistantText: string;
  thinkingText: string;
  contentBlocks: ContentBlock[];
  protocolUnknown: TurnRecord["protocolUnknown"];
  processEvents: ProcessEventPayload[];
  notices: TurnNotice[];
  /** Of the latest step; what all of the turn took stands beside it. */
  usage: TokenUsage | null;
  turnUsage: TokenUsage | null;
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
  enginePayload: EnginePayload | null;
  currentPayload: CurrentPayload | null;
  scheduledTask: ScheduledTurn | null;
  /** The runner is done with the turn, whose end waits for its round of the event loop. */
  isEndReported: boolean;
  /** The finalizer is at work; a second end of the same turn does nothing. */
  finalizing: boolean;
  /** Aborted when the user stops the turn, or goes on. The turn then ends without the check, whose note comes later. */
  answerCheck: AbortController;
  steerCount: number;
  expectedArtifactPaths: readonly string[];
  documentDeliveryRecovery: boolean;
  timeline: TimelineEntry[];
  activityLabel: string | null;
  durationMs: number | null;
  totalCostUsd: number | null;
  blockIndexToToolId: Map<number, string>;
  pendingPermissions: Map<string, PermissionRequest>;
  pendingQuestions: Map<string, QuestionRequest>;
  pendingHooks: Map<string, HookRequest>;
  /** Commands that run without network. Their records say so only once they have ended. */
  offlineCalls: Set<string>;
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
  /** Stand below the next answer. They outlive a turn that a retry may replace. */
  notesForAnswer: readonly TurnNote[];
  queue: QueueItem[];
  outcomeUnknownTurns: OutcomeUnknownTurn[];
  outcomeUnknownTurnIds: Set<string>;
  /** A guarded start is under way: the conversation counts as busy. */
  startInFlight: { cancelled: boolean } | null;
  /** Settles when a rewind, or another change of the history, is over. Until then messages wait. */
  historyReservation: Promise<void> | null;
  /** Rises when the user stops, rewinds or archives: a silent retry that has waited is then no longer wanted. */
  withdrawals: number;
  /** How many decisions about repeating or continuing the last turn are still open. */
  openDecisions: number;
  recoveryInFlight: Promise<void> | null;
  dispatchBusyRetries: number;
  workspaceVersionBaseline: WorkspaceVersionBaseline | null;
  supersedes: string;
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
    ended: new AbortController(),
    admittedSeq: null,
    admittedTurnInput: null,
    dispatchAttemptId: null,
    characterWorldsSnapshot: null,
    characterTurn: null,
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
    enginePayload: null,
    currentPayload: null,
    scheduledTask: null,
    isEndReported: false,
    finalizing: false,
    answerCheck: new AbortController(),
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
    offlineCalls: new Set(),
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
    notesForAnswer: [],
    queue: [],
    outcomeUnknownTurns: [],
    outcomeUnknownTurnIds: new Set(),
    startInFlight: null,
    historyReservation: null,
    withdrawals: 0,
    openDecisions: 0,
    recoveryInFlight: null,
    dispatchBusyRetries: 0,
    workspaceVersionBaseline: null,
    supersedes: "",
    platformCapabilitySkillFallbackSteers: new Set(),
    startedAt: 0,
    updatedAt: 0,
    ...noTurn(),
  };
}

/** What other areas get in place of the state. Made for every event, so it copies nothing. */
export function factsOf(state: TurnState): TurnFacts {
  return {
    sessionId: state.sessionId,
    turnId: state.turnId,
    generation: state.turnGeneration,
    ownerScope: state.admittedTurnInput?.ownerScope ?? null,
    admittedSeq: state.admittedSeq,
    dispatchAttemptId: state.dispatchAttemptId,
    startedAt: state.startedAt,
    userText: state.currentPayload?.rawText ?? "",
    assistantText: state.assistantText,
    tools: state.tools,
    scheduledRunId: state.scheduledTask?.runId ?? null,
    wasRescueAttempt: state.wasRescueAttempt,
  };
}

/** The facts, and what the tasks need besides. */
export function taskTurnOf(state: TurnState): TaskTurn {
  const { tools, taskContract, turnPolicy, scheduledTask } = state;
  return Object.assign(factsOf(state), {
    tools,
    taskContract,
    taskType: turnPolicy?.taskType ?? taskContract?.taskType ?? "",
    scheduledTaskId: scheduledTask?.id ?? null,
  });
}

/** No turn runs, ends or is about to start, and nobody changes the history. */
export function isConversationFree({ phase, startInFlight, historyReservation }: TurnState): boolean {
  return phase === "idle" && !startInFlight && !historyReservation;
}

/** The turn is over, or was given up: the conversation is free for the next one. */
export function clearTurnState(state: TurnState): void {
  state.ended.abort();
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

/** The name of the character that answers the turn; null for the assistant itself. */
export const speakerOf = ({ characterTurn }: Pick<TurnState, "characterTurn">): string | null =>
  characterTurn?.context?.activationContract?.conversationRole.name ?? null;

/**
 * Whether the application itself began the turn. What it was told is not the user's then, as a card's title. A repeated
 * turn has the user's words, but for one that has finished documents checked.
 */
export const isUnprompted = ({ lastStartOptions }: Pick<TurnState, "lastStartOptions">): boolean =>
  lastStartOptions?.recordUser === false &&
  (!lastStartOptions.repeatedTurnId || lastStartOptions.documentDeliveryRecovery === true);

/** Whether a character of the user's own played its part, and did no work. */
export const isScene = ({ characterTurn }: Pick<TurnState, "characterTurn">): boolean =>
  characterTurn?.context?.expressionProfile === "immersive";
