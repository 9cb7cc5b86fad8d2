import { DISPATCH_OUTCOME_EVENT_TYPES } from "../../shared/records/index.ts";
import type { TurnFacts } from "../../shared/turn/index.ts";
import { cancelTurn, isOpenTurn } from "./dispatch/index.ts";
import { earlierWorkOn, openClosedFiles, tellOfClosedFiles, workAtHand } from "./finish/index.ts";
import { attempt } from "./finish/terminal/ending.ts";
import {
  type BUSY,
  changeHistory,
  type RewindResult,
  rewindConversation,
  withdrawConversation,
} from "./history/index.ts";
import type { AccessLimits, TurnCore, TurnServices } from "./model/index.ts";
import { accessLimits, factsOf, isConversationFree } from "./model/index.ts";
import { lastRequest, successorOf } from "./recovery/index.ts";
import { createTurnOrchestrator, type TurnOrchestrator } from "./turn-orchestrator.ts";
import { turnParts } from "./turn-parts.ts";

const DISPATCH_OUTCOMES: ReadonlySet<string> = new Set(DISPATCH_OUTCOME_EVENT_TYPES);

/**
 * The turns of all conversations, as the page's channels, schedules, phones and outside programs use them. Whoever
 * only watches adds an observer to the event bus instead.
 */
export interface Turns
  extends Pick<
    TurnOrchestrator,
    // Messages
    | "sendUserMessage"
    | "interruptAndSend"
    | "completeLocalAssistantTurn"
    | "retryLastMessage"
    | "admitExternalCommand"
    // Answers to what a running turn asks
    | "respondPermission"
    | "respondUserQuestion"
    | "respondHook"
    // Stopping
    | "interrupt"
    | "cancelQueuedMessage"
    | "interruptScheduledRun"
    | "cancelQueuedScheduledRun"
    | "forgetConversation"
    | "handlePrincipalChange"
    // How a conversation stands
    | "snapshot"
    // For the composition root
    | "bindRunner"
    | "startRecoveredTurns"
    | "close"
  > {
  facts(sessionId: string): TurnFacts;
  /** Continues the tasks that broke off just before the application's last end. They go before what waits. */
  resumePendingParentClosures(): Promise<void>;
  /** What an earlier turn was held to, also after a restart. A turn that continues it gets the same. */
  limitsOf(sessionId: string, turnId: string): AccessLimits;
  /** A turn runs, ends or is about to start, or the history is being changed. */
  isAtWork(sessionId: string): boolean;
  /** The turn runs or waits in the queue. */
  isOpenTurn(sessionId: string, turnId: string): boolean;
  /** Stops this turn or takes it out of the queue, and leaves all others alone. */
  cancelTurn(sessionId: string, turnId: string): ReturnType<typeof cancelTurn>;
  /** For a turn that has ended: the one that silently repeats or continues it. Waits until that is decided. */
  successorOf(sessionId: string, turnId: string): Promise<string | null>;
  /** The conversations that are at work or have messages waiting. Reads none of the others. */
  busyConversations(): string[];
  /** The conversations in which a turn was lost, as the user is told since this start. */
  conversationsWithLostTurns(): string[];
  /** What the turns that run have written and heard so far. */
  workAtHand(): ReturnType<typeof workAtHand>;
  /** What the conversation's turns have done to these files, by their real paths, also before the application's last end. */
  earlierWorkOn(sessionId: string, files: readonly string[]): ReturnType<typeof earlierWorkOn>;
  /** Tells below the answers that have written these files why they are closed to others. False when that has to wait. */
  tellOfClosedFiles(sessionId: string, files: Parameters<typeof tellOfClosedFiles>[2]): boolean;
  /** Opens to all conversations what was closed for what this turn has written there. False where some of it stays closed. */
  openClosedFiles(sessionId: string, turnId: string): Promise<boolean>;
  /** Removes the request that a turn answers, with all attempts at it and all that followed, also from the engine. */
  rewind(sessionId: string, turnId: string): Promise<RewindResult>;
  /** The conversation's one reservation: no turn runs beside `change`, and messages wait for its end. */
  changeHistory<Result>(sessionId: string, change: () => Promise<Result>): Promise<Result | typeof BUSY>;
  /** For a conversation that was archived: ends its turn, its queue, a silent retry that pauses, and its runner. */
  withdraw(sessionId: string): Promise<void>;
  /** For a conversation whose last turns were removed: its recent events would bring them back to the page. */
  forgetRecentEvents(sessionId: string): void;
  /** Whether the request that `retryLastMessage` would repeat had to save a character. */
  isLastRequestAuthoring(sessionId: string): boolean;
  /** Makes an engine session the conversation's own. Refused when another conversation has it. */
  claimEngineSession: TurnCore["_claimAgentResumeId"];
}

/** Messages that waited at the last end of the application are put back, and wait for `startRecoveredTurns`. */
export function createTurns(services: TurnServices): Turns {
  const core = createTurnOrchestrator(services, turnParts);
  return {
    ...core,
    facts: (sessionId) => factsOf(core._state(sessionId)),
    resumePendingParentClosures: () => core.parentClosures.resumePendingParentClosures(),
    limitsOf(sessionId, turnId) {
      const metadata = services.sessionManager.turns.getTurnInputByTurnId(sessionId, turnId)?.metadata;
      return accessLimits({ ...metadata?.queueRecovery?.options, ...metadata } as AccessLimits);
    },
    isLastRequestAuthoring: (sessionId) =>
      Boolean(lastRequest(core, sessionId)?.options.requiredSuccessfulTools?.length),
    isAtWork: (sessionId) => !isConversationFree(core._state(sessionId)),
    isOpenTurn: (sessionId, turnId) => isOpenTurn(core, sessionId, turnId),
    cancelTurn: (sessionId, turnId) => cancelTurn(core, sessionId, turnId),
    successorOf: (sessionId, turnId) => successorOf(core, sessionId, turnId),
    busyConversations: () =>
      [...core.states]
        .filter(([, state]) => !isConversationFree(state) || state.queue.length > 0)
        .map(([sessionId]) => sessionId),
    conversationsWithLostTurns: () =>
      [...core.states.keys()].filter((sessionId) =>
        services.eventBus.snapshot(sessionId).recent.some(({ type }) => DISPATCH_OUTCOMES.has(type)),
      ),
    workAtHand: () => workAtHand(core),
    earlierWorkOn: (sessionId, files) => earlierWorkOn(services, sessionId, files),
    tellOfClosedFiles: (sessionId, files) =>
      attempt("closed files not told: %s", () => tellOfClosedFiles(core, sessionId, files)) ?? false,
    openClosedFiles: (sessionId, turnId) => openClosedFiles(core, sessionId, turnId),
    rewind: (sessionId, turnId) => rewindConversation(core, sessionId, turnId),
    changeHistory: (sessionId, change) => changeHistory(core, sessionId, change),
    withdraw: (sessionId) => withdrawConversation(core, sessionId),
    forgetRecentEvents: (sessionId) => services.eventBus.forgetRecent(sessionId),
    claimEngineSession: core._claimAgentResumeId,
  };
}
